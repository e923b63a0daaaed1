#pragma once

#include <cstdint>

// Colour ratios of a camera module, low and high colour temperature, each R/G and B/G.
struct sModuleColorCal {
  std::uint16_t kind = 0;  // 0: not calibrated
  std::uint16_t ratio[4] = {};
};

// What a capture filter tells about its camera module.
struct sCICHwInfo {
  bool hasSensor = false;
  std::uint32_t sensorId = 0;
  std::uint16_t hardwareId = 0;
  std::uint8_t firstPixel = 0;
  std::uint64_t dataRate = 0;        // of one lane
  std::uint16_t sensorGain[2] = {};  // for white balance, 16384 is 1.0; 0: not calibrated
  sModuleColorCal colorCal;
  sModuleColorCal colorCal2;  // a second measurement: of the high temperature, with kind 2 of both
  sModuleColorCal idealColor;
  std::uint16_t dualColorKind = 0;  // how the module was calibrated again as one of a pair; 0: it wasn't

  bool hasFocus = false;
  std::uint16_t nativeFocusLower = 0;
  std::uint16_t nativeFocusUpper = 0;
  bool hasStrobe = false;
  bool sideBySide = false;
  bool sideBySideStill = false;
  std::uint32_t visionRaw = 0;  // 1: the sensor also gives small raw frames
  std::uint32_t splitPDBytes = 0;
  std::uint32_t splitPDUnit = 0;
  std::uint32_t fixedPatternBytes = 0;
};

struct sCICInfo {
  std::uint32_t sensorClock = 0;  // Hz
};
