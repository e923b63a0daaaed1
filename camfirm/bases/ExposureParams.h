#pragma once

#include <cstdint>

// Records that go to the exposure filter. Frames are measured in lines, lines in ticks of the sensor's clock.

struct sEITParams {
  std::uint32_t lineLength = 0;
  std::uint32_t minFrameSize = 0;
  std::uint32_t maxFrameSize = 0;
  std::uint32_t minExposure = 0;
  std::uint32_t frameOffset[2] = {};
  std::uint32_t maxGain = 0;
  std::uint32_t maxHighGain = 0;
  std::uint32_t clock = 0;  // Hz
  std::uint32_t binning = 0;
  std::uint32_t sensorTiming[9] = {};
};
static_assert(sizeof(sEITParams) == 76);

struct sAEControlParam {
  std::uint32_t convergenceSpeed = 0;
  std::uint32_t stableRange = 0;
  std::uint32_t outlierClipCount = 0;
  std::uint32_t maxExposureMilliseconds = 0;
  std::uint32_t lineLength = 0;
  std::uint32_t minFrameSize = 0;
  std::uint32_t maxFrameSize = 0;
  std::uint32_t maxGain = 0;
  std::uint32_t maxHighGain = 0;
  std::uint32_t flickerFrequency = 0;
  std::uint32_t meteringMode = 0;
  std::uint32_t luxScale = 0;
  std::uint32_t luxShift = 0;
};
static_assert(sizeof(sAEControlParam) == 52);

struct sAEMainFlashParams {
  std::uint32_t words[8] = {};
};
static_assert(sizeof(sAEMainFlashParams) == 32);

struct sLuxCalcParams {
  std::uint32_t words[2] = {};
};

struct sAntiFlickerTuningParamters {
  std::uint32_t words[3] = {};
};

struct sCAEExpGainEntry {
  std::uint64_t nanoseconds = 0;
  std::uint32_t gain = 0;
};
