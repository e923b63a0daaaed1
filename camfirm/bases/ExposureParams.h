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
  std::uint16_t maxFrameRate = 0;  // Frames per second, 8.8.
  std::uint16_t minFrameRate = 0;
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

// How many frames a preflash phase takes to settle.
struct sAEPreflashFrames {
  std::uint8_t min = 2;
  std::uint8_t max = 6;
};

struct sAEMainFlashParams {
  sAEPreflashFrames preflash[2];
  std::uint32_t mainFlashTarget = 0;        // The brightness of the main-flash frame.
  std::uint32_t minFlashExposureLines = 0;  // Below this the flash is dimmed instead of shortening the exposure.
  std::uint32_t flashFrameLines = 0;        // The longest frame during the sequence; 0 is no limit.
  std::uint32_t minFlashRatio = 0;          // Of the main flash's exposure to the preflash's, 8.8.
  std::uint32_t maxFlashExposure = 0;       // Ticks; 0 is no limit.
  std::uint32_t maxFlashAnalogGain = 0;     // 8.8, as is the next.
  std::uint32_t maxFlashDigitalGain = 0;
};
static_assert(sizeof(sAEMainFlashParams) == 32);

struct sLuxCalcParams {
  std::uint32_t luxCalcScale = 472;
  std::uint32_t luxCalcShift = 5;
};

struct sAntiFlickerTuningParamters {
  std::int32_t consecutiveFrameThreshold = 0;
  std::int32_t toleranceValidFlickerBandCnt = 0;
  std::uint32_t checkFlickerDataValid = 0;
};

struct sCAEExpGainEntry {
  std::uint64_t nanoseconds = 0;
  std::uint32_t gain = 0;
};
