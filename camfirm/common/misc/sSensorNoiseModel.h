#pragma once

#include <cstdint>

// Set by the host for each sensor configuration mode. The last three are 16.16 fixed point.
struct sSensorNoiseModel {
  std::uint32_t set = 0;  // 0: no model
  std::uint32_t conversionGain = 0;
  std::uint32_t readNoiseHighGain = 0;
  std::uint32_t readNoiseUnitGain = 0;

  bool operator==(const sSensorNoiseModel&) const = default;
};
static_assert(sizeof(sSensorNoiseModel) == 16);
