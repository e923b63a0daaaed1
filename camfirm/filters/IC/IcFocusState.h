#pragma once

#include <cstdint>

#include "camfirm/bases/sAFMetaData.h"
#include "camfirm/drivers/FOCUS/SoftLanding.h"
#include "camfirm/filters/IC/IcDevices.h"

// The lens in one stream.
struct IcFocusStream {
  static constexpr std::uint32_t kDelayedMax = 8;

  sTimeSensitiveUpdate delayed[kDelayedMax];  // Oldest first.
  std::uint32_t delayedCount = 0;
  std::uint16_t framesUntilValid = 0;  // Frames that the moving lens still blurs.

  bool movedByExposure = false;  // An exposure update has moved the lens, outside a bracket sequence.
  bool moved = false;            // Auto-focus did not own the lens for its latest result.

  // The host's latest request, and the one whose position the lens has reached.
  std::uint32_t latestRequestId = sAFMetaData::kNoRequest;
  std::uint32_t settledRequestId = sAFMetaData::kNoRequest;
};

// Moves of the focus actuator.
struct IcFocusState : IcFocusStream {
  sSoftLanding move;
  bool multiStepAllowed = false;

  IcTransientTask parkTask;       // Puts the actuator into standby.
  std::uint32_t parkDelayNs = 0;  // What the driver asks for before the next step; 0: none.

  std::uint32_t apsTarget = 0;
  std::uint32_t apsStatus[2] = {};
};
