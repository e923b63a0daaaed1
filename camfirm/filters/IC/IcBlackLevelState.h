#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/filters/IC/BlackLevel.h"

// How the host has it measured.
struct IcBlackLevelWishes {
  bool perChannel = false;  // Every level is measured, if only to be reported.
  bool sameLevel = true;    // All four colour channels get the common level.
  bool statsUseSlin = false;
  std::optional<std::uint16_t> pedestalOverride;  // In the sensor's bit depth.
};

// The estimate of the black level.
struct IcBlackLevelState : IcBlackLevelWishes {
  ic::BlackLevelHistory history;
  sBlackLevels levels = {};     // As of the latest start of frame.
  bool softwareMode = false;    // The ISP subtracts the measured level; the sensor does not clamp it.
  std::uint16_t modeLevel = 0;  // The sensor mode's pedestal, scaled to 16 bits.
};
