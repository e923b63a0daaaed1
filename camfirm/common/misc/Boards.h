#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/BoardDesign.h"
#include "camfirm/common/misc/sConnectivity.h"

// The cameras of a board, and how they are connected.
struct sBoard {
  static constexpr std::uint32_t kMaxChannels = 6;
  static constexpr std::uint32_t kMaxGroups = 2;
  static constexpr std::uint32_t kCameras = 4;  // with lines in the ISP's GPIO block
  static constexpr std::uint32_t kBuses = 4;

  eBoard design;
  std::span<const sConnectivity> channels;
  std::span<const sMultiChannelGroup> groups;
  std::span<const sSMBSetupRegs, kBuses> buses;
  std::uint32_t resetLines[kCameras];  // offsets in the ISP's GPIO block
  std::uint32_t clockLines[kCameras];
  std::uint32_t strobeNtcMillivolts = 400;
  std::uint32_t strobeIvfmMillivolts = 3100;
  bool selectsExternalInterrupt = false;
};

// A platform without records of its own gets the default ones.
const sBoard& BoardOf(std::uint32_t platform);
