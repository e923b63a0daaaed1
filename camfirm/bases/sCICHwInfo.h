#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureParams.h"

// Colour ratios of a camera module, low and high colour temperature, each R/G and B/G.
struct sModuleColorCal {
  std::uint16_t kind = 0;  // 0: not calibrated
  std::uint16_t ratio[4] = {};
};

// What a capture filter tells about its camera module. "Reply" names the byte at which the answer to
// CISP_CMD_CH_INFO_GET reports a field.
struct sCICHwInfo {
  static constexpr std::uint32_t kSerialBytes = 18;  // with the terminating zero

  bool IsIRCamera() const { return hasSensor && sensorType == kSensorTypeIR; }

  // The module, from its memory.
  bool hasModuleInfo = false;            // reply 12
  std::uint16_t moduleVendor = 0;        // reply 14
  std::uint32_t moduleId = 0;            // reply 16
  std::uint16_t moduleRevision = 0;      // reply 20
  std::uint16_t moduleBuild = 0;         // reply 192
  std::uint32_t nvmRevision = 0;         // reply 24
  std::uint32_t nvmBytes = 0;            // reply 36
  std::uint32_t storageBytes = 0;        // of a separate memory chip; reply 40
  std::uint16_t moduleSerialValid = 0;   // reply 156
  char moduleSerial[kSerialBytes] = {};  // reply 158
  std::uint16_t projectId = 0;           // reply 184
  std::uint32_t projectVersion = 0;      // reply 196
  std::uint16_t moduleInfoWord = 0;      // reply 200
  std::uint8_t lensBits = 0;             // reply 48; bit 0: the lens controller recovers the lens after a stop

  // The sensor.
  bool hasSensor = false;             // reply 28
  std::uint8_t sensorRevision = 0;    // reply 140
  std::uint32_t sensorId = 0;         // reply 32
  std::uint32_t sensorType = 0;       // reply 186 tells whether it is kSensorTypeIR
  std::uint32_t testPatterns = 0;     // reply 44
  std::uint32_t sensorVariant = 0;    // reply 152
  std::uint16_t hardwareId = 0;       // reply 96
  std::uint8_t sensorSerial[8] = {};  // reply 132
  std::uint8_t firstPixel = 0;
  std::uint64_t dataRate = 0;    // of one lane
  bool sideBySide = false;       // reply 222
  bool sideBySideStill = false;  // reply 228
  std::uint32_t splitPDBytes = 0;
  std::uint32_t splitPDUnit = 0;

  // Calibration.
  std::uint16_t sensorGain[2] = {};  // for white balance, 16384 is 1.0; 0: not calibrated
  sModuleColorCal colorBias;         // against the typical sensor, 16384 is 1.0
  sModuleColorCal colorCal;
  sModuleColorCal colorCal2;  // a second measurement: of the high temperature, with kind 2 of both
  sModuleColorCal idealColor;
  std::uint16_t dualColorKind = 0;  // how the module was calibrated again as one of a pair; 0: it wasn't
  bool hasExposureRatio = false;
  float exposureRatio = 0;  // against the other camera of the pair

  // The focus actuator and the stabiliser.
  bool hasFocus = false;               // reply 144
  bool hasPositionSensor = false;      // reply 176
  bool hasOpenLoopModel = false;       // the lens can be sent to a height without a sensor
  std::uint32_t focusId = 0;           // reply 52
  std::uint32_t focusType = 0;         // reply 56
  std::uint16_t nativeFocusLower = 0;  // reply 78
  std::uint16_t nativeFocusUpper = 0;  // reply 80
  bool hasOis = false;                 // reply 84

  // The flash or the projector.
  bool hasStrobe = false;                 // reply 60
  bool hasProjector = false;              // reply 148
  std::uint32_t strobeId = 0;             // reply 64
  std::uint32_t strobeType = 0;           // reply 68
  std::uint8_t ledType = 0;               // reply 72
  std::uint16_t preFlashPulse = 0;        // reply 76
  std::uint16_t mainFlashPulse = 0;       // the longest, in ms; reply 82
  char strobeSerial[kSerialBytes] = {};   // only on request; reply 202
  std::uint32_t projectorStatus[2] = {};  // reply 220 and 221
};
