#pragma once

#include <cstdint>

#include "camfirm/drivers/FOCUS/SoftLanding.h"
#include "camfirm/filters/IC/IcDevices.h"

// Moves of the focus actuator.
struct IcFocusState {
  static constexpr std::uint32_t kDelayedMax = 8;

  sSoftLanding move;
  bool multiStepAllowed = false;
  std::uint16_t resumePosition = 0;  // Where the next stream's lens starts.

  IcTransientTask parkTask;       // Puts the actuator into standby.
  std::uint32_t parkDelayNs = 0;  // What the driver asks for before the next step; 0: none.

  sTimeSensitiveUpdate delayed[kDelayedMax];  // Oldest first.
  std::uint32_t delayedCount = 0;
  std::uint16_t framesUntilValid = 0;  // Frames that the moving lens still blurs.

  bool movedByExposure = false;  // An exposure update has moved the lens, outside a bracket sequence.
  bool moved = false;            // Auto-focus did not own the lens for its latest result.

  // The host's latest request, and the one whose position the lens has reached.
  std::uint32_t latestRequestId = 0;
  std::uint32_t settledRequestId = 0;

  std::uint32_t apsTarget = 0;
  std::uint32_t apsStatus[2] = {};
};
