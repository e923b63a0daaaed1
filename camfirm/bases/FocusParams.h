#pragma once

#include <cstdint>

// Records that go to the focus filter.

inline constexpr std::uint32_t kFocusWindows = 16;

enum eCAF_FOCUS_MULTICAM_BEHAVIOR : std::uint32_t {
  CAF_MULTICAM_SLAVE_FOLLOWS = 0,  // the slave searches after its master, around the position that the master found
  CAF_MULTICAM_TOGETHER = 1,       // both cameras of the pair are triggered at once
};

struct sAFSearchPos {
  std::uint8_t* positions = nullptr;
  std::uint16_t count = 0;
};

// When a scan over one curve may stop before its last position.
struct sAFEarlyOutParams {
  std::uint8_t enable = 0;
  std::uint8_t allowFirstStep = 0;  // also if the best score is that of the first step
  std::uint8_t fallingSteps = 0;
  std::uint8_t fraction = 0;  // the score must have fallen below this many 64ths of the best
};

struct sFocusPeakTrackingSpeedTable {
  static constexpr std::uint32_t kSpeeds = 11;  // the last one also limits the others

  // By speed: while probing, while climbing.
  std::uint32_t step[kSpeeds][2] = {{13, 25}, {13, 25}, {13, 25}, {13, 25}, {13, 25}, {13, 25},
                                    {13, 25}, {13, 25}, {13, 25}, {13, 25}, {18, 25}};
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
