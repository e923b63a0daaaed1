#pragma once

#include <cstdint>

// Records that go to the white-balance filter. A tag comes back in the metadata of the first frame with the setting.

struct sBTRGB16 {
  std::uint16_t red = 0;
  std::uint16_t green = 0;
  std::uint16_t blue = 0;
};

struct sCAWBManualCCT {
  std::uint32_t cct = 0;  // kelvin
  std::uint32_t tag = 0;
};

struct sCAWBManualWBGain {
  std::uint32_t red = 0;
  std::uint32_t green = 0;
  std::uint32_t blue = 0;
  std::uint32_t tag = 0;
};

struct sCAWBManualColorCalGain {
  std::uint32_t redToGreen = 0;
  std::uint32_t blueToGreen = 0;
};

struct sCAWBManual2ndGain {
  std::uint32_t enable = 0;
  std::uint32_t red = 0;
  std::uint32_t green = 0;
  std::uint32_t blue = 0;
};
