#pragma once

#include <cstdint>

// What the lens-control drivers know about the motion input, and how often it has failed them. The counters are for a
// debugger.
struct sMotionInputState {
  bool exists = false;   // kept by the motion-capture filter, like `started`
  bool started = false;  // for at least one camera
  std::uint32_t gaps = 0;
  std::uint32_t gapsWithoutFilter = 0;
  std::uint32_t gapsBeforeStart = 0;
};

inline constinit sMotionInputState motionInputState;
