#pragma once

#include <cstddef>
#include <cstdint>

// Configurations of the front-end statistics block.

struct sFEStatCSCConfig {
  std::int16_t coefficients[3][9] = {};
  std::uint16_t range[2] = {};
  std::uint8_t enable = 0;
};
static_assert(sizeof(sFEStatCSCConfig) == 60 && offsetof(sFEStatCSCConfig, enable) == 58);

struct sFEStatCSC2Config {
  std::int16_t coefficients[9] = {};
  std::int16_t offsets[9] = {};
  std::uint16_t range[2] = {};
  std::uint8_t enable = 0;
};
static_assert(sizeof(sFEStatCSC2Config) == 42 && offsetof(sFEStatCSC2Config, enable) == 40);

struct sFEStatColorHistConfig {
  std::uint16_t lumaThreshold[15] = {};
  std::uint8_t binSelect[16] = {};
  std::uint16_t horizontalZoom = 0;
  std::uint32_t horizontalPan = 0;
  std::uint16_t verticalZoom = 0;
  std::uint32_t verticalPan = 0;
};
static_assert(sizeof(sFEStatColorHistConfig) == 60 && offsetof(sFEStatColorHistConfig, horizontalZoom) == 46 &&
              offsetof(sFEStatColorHistConfig, verticalPan) == 56);

inline constexpr std::uint32_t kFEStatGammaEntries = 257;
