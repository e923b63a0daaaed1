#pragma once

#include <cstdint>

// The tuning of the raw pipeline's filters.

struct sRNFSettings {
  std::uint32_t filterWidth;  // the deviation of the noise filter's kernel in pixels, 16.16
};

struct sFSCLSetting {
  std::uint8_t chromaSuppression[4][4] = {{8, 3, 3, 2}, {3, 3, 3, 2}, {3, 3, 3, 2}, {2, 2, 2, 2}};
  std::uint16_t highFrequency[129] = {};
};

struct sRVFConfig {
  std::uint8_t enable;
  std::uint16_t vertical[4];
  std::uint16_t horizontal[4];
};

struct sHRDConfig {
  std::uint8_t enable;
  std::uint8_t useTableKernels;
  std::uint16_t values[2][7];
};

// Offsets to the 5 x 5 kernel of each Bayer phase.
struct sBCFPurpleFringeCoeff {
  std::uint8_t offsets[4][25];
};
