#pragma once

#include <cstdint>

#include "camfirm/bases/LensCtrlTypes.h"
#include "camfirm/filters/IC/NoGelDetector.h"

// What the host has set for the optical stabiliser.
struct IcOisWishes {
  std::uint32_t loopRate = 1000;  // Hz
  bool loopRateAdjustEnabled = false;
  std::uint32_t requestedBoostMode = 0;
  std::uint32_t hostWord = 0;  // Kept for the host.
  sLCOisMounting mounting;
};

// Its sampling.
struct IcOisState : IcOisWishes {
  static constexpr std::uint32_t kLoopRunning = 0;
  static constexpr std::uint32_t kLoopStopped = 4;

  std::uint32_t loopState = kLoopStopped;
  std::uint32_t boostMode = 0;
  bool boostPending = false;

  // The check for a stabiliser that has lost its damping gel.
  struct NoGel {
    bool done = false;
    std::int32_t frames = 0;
    std::int32_t frameLimit = 0;
    std::uint32_t threshold = 0;  // Micrometres.
    ic::OisSampleRing x;
    ic::OisSampleRing y;
  } noGel;
};
