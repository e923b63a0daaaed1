#pragma once

#include <cstdint>

// Exposure programming.
struct IcExposureState {
  std::uint32_t lastUpdateMask = 0;
  std::uint32_t lastUpdateCounter = 0;
};
