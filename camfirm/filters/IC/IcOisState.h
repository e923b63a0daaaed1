#pragma once

#include <cstdint>

// Sampling of the optical stabiliser.
struct IcOisState {
  static constexpr std::uint32_t kLoopStopped = 4;

  std::uint32_t loopState = kLoopStopped;
  bool loopRatePending = false;
  bool loopRateAdjustEnabled = false;
  bool boostPending = false;
  std::uint64_t droppedSamples = 0;
};
