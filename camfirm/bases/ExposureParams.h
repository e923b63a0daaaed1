#pragma once

#include <cstdint>

// Records that go to the exposure filter. Frames are measured in lines, lines in ticks of the sensor's clock.

// The limits of exposure in one context of the sensor. Gains are 8.8 fixed point.
struct sEITParams {
  std::uint32_t lineLength = 0;
  std::uint32_t minFrameSize = 0;
  std::uint32_t maxFrameSize = 0;
  std::uint32_t minExposure = 0;
  std::uint32_t frameOffset[2] = {};
  std::uint32_t maxGain = 0;      // At the nominal frame rate.
  std::uint32_t maxHighGain = 0;  // At any frame rate.
  std::uint32_t clock = 0;        // Hz
  std::uint32_t binning = 0;      // 256, 128 or 64.

  // The sensor's timing, from which the cameras of a pair are matched.
  std::uint32_t gainLimit = 0;
  std::uint8_t binningH = 0;
  std::uint8_t binningV = 0;
  std::uint32_t frameSizeAlignment = 0;  // Lines.
  std::uint32_t fineIntegration = 0;
  std::uint32_t sifrOffset[2] = {};
  bool sifrEnabled = false;
  bool hasSecondLineLength = false;
  std::uint32_t secondLineLength = 0;
  std::uint32_t reserved = 0;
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
  std::uint32_t luxCalcScale = 0;
  std::uint32_t luxCalcShift = 0;
};

struct sAntiFlickerTuningParamters {
  std::uint32_t words[3] = {};
};

struct sCAEExpGainEntry {
  std::uint64_t nanoseconds = 0;
  std::uint32_t gain = 0;
};
