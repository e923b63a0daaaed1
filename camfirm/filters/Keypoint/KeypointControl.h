#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/KeypointRecords.h"

// The control law of key-point detection.
namespace keypoint {

// What the filter's properties set for one channel.
struct Settings {
  static constexpr std::uint32_t kNoOverride = ~0u;

  bool adaptiveThresholds = false;
  bool useFixedThreshold = false;
  std::uint32_t fixedThreshold = 1000;
  bool adaptKeyOutShift = false;
  std::uint32_t lowerMagnitude = 200;  // the band in which the strongest key point is kept
  std::uint32_t upperMagnitude = 450;
  std::uint32_t responseShift = kNoOverride;
  std::uint32_t keyOutShift = kNoOverride;
};

std::uint32_t MaxMagnitude(std::span<const sKeypointWord> keys);

// Derives all but the sequence number from one frame's output. `reset` returns the shifts to their initial values.
sKeypointThresholds NextThresholds(const Settings& settings, const sVisionKeypointOutput& frame,
                                   std::uint32_t maxMagnitude, bool reset);

}  // namespace keypoint
