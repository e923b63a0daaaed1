#pragma once

#include <cstdint>

// Records that go to the focus filter.

inline constexpr std::uint32_t kFocusWindows = 16;

struct sAFSearchPos {
  std::uint8_t* positions = nullptr;
  std::uint16_t count = 0;
};

struct sAFEarlyOutParams {
  std::uint8_t value[4] = {};
};

struct sAFFocusNowHintFWParams {
  std::uint8_t enable = 0;
};

struct sAFNewCBAFStatsParams {
  std::uint8_t enable = 0;
};

struct sAFNewCBAFSearchParams {
  std::uint8_t option[5] = {};
};

struct sAFBrovixParams {
  std::uint8_t enable = 0;
};

struct sAFFocusRangeRestrictionModeParams {
  std::uint8_t mode = 0;
};

struct sAFFocusNowHintPreFlashFWParams {
  std::uint8_t focus = 0;  // reply: the pre-flash is to be used for focusing
  std::uint8_t combine = 0;
};
