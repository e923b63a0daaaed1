#pragma once

#include <cstdint>

// The estimate of the black level.
struct IcBlackLevelState {
  std::uint16_t modeLevel = 0;  // The sensor mode's pedestal, scaled to 16 bits.
  bool softwareMode = false;    // The firmware estimates the level, and the sensor does not clamp it.
  bool statsUseSlin = false;
};
