#pragma once

#include <cstdint>

// The records that the capture filter's commands fill for their senders.

// The sensor's link. An index selects one of the frequencies that the sensor's configuration offers.
struct sCICCurrentMipi {
  std::uint32_t index = 0;
};
struct sCICCurrentChargePump {
  std::uint32_t index = 0;
};
struct sCICCurrentPix {
  std::uint32_t index = 0;
};
struct sCICCurrentAgileFreqArray {
  std::uint32_t index = 0;
};
struct sCICCurrCfgMIPITotal {
  std::uint32_t count = 0;
};
struct sCICCurrCfgChargePumpTotal {
  std::uint32_t count = 0;
};
struct sCICAgileFreqArrayTotal {
  std::uint32_t count = 0;
};
struct sCICMipiFreq {
  std::uint32_t hz = 0;
};
struct sCICChargePumpFreq {
  std::uint32_t hz = 0;
};
struct sCICPixFreq {
  std::uint32_t hz = 0;
};
struct sCICLpdpFreq {
  std::uint64_t hz = 0;
};

struct sCICSensorTemp {
  std::int16_t celsius = 0;  // -1 without a sensor.
};

// The module's memory and its sections. An absent one has an entry of zeros.
struct sCICNVStorageInfo {
  struct Entry {
    std::uint8_t bankCount = 0;
    std::uint8_t currentBank = 0;
    std::uint8_t valid = 0;
    std::uint8_t reserved = 0;
    std::uint32_t size = 0;  // Bytes.
  };
  Entry memory;
  Entry serialNumber;
  Entry colorCal;
  Entry lscCal;
  Entry dpc;
  Entry dispAlsCal;
};
static_assert(sizeof(sCICNVStorageInfo) == 48);

struct sCICPowerSupplyInfo {
  std::uint32_t request = 0;  // Given by the sender; 0 asks for every measurement.
  float temperatures[4] = {};
  float levels[4] = {};
  std::uint32_t state = 0;
};

struct sCICFocusConfig {
  std::uint16_t minLimit = 0;  // DAC codes, like the next.
  std::uint16_t maxLimit = 0;
  std::uint16_t stepSize = 0;
  std::uint16_t position = 0;
  std::uint16_t dacPosition = 0;
};

// The calibration of the position sensor against the end stops, as it is measured in the field.
struct sCICApsFieldCalibration {
  std::uint32_t version = 0;
  std::uint32_t status = 0;
  std::uint16_t flags = 0;
  std::uint32_t measurements[7] = {};
  std::uint8_t moduleSerial[18] = {};
  std::uint32_t temperature = 0;
  std::uint32_t result = 0;
};
static_assert(sizeof(sCICApsFieldCalibration) == 68);

// The camera's orientation in the device, as the host hands it over.
struct sCameraAlignmentCalInfo {
  std::uint8_t version;
  std::uint8_t angles[3][2];
  std::uint8_t moduleId[24];  // The start of the memory of the module that was measured.
};
static_assert(sizeof(sCameraAlignmentCalInfo) == 31);

// Degrees Celsius at standby, idle and during the pulse.
struct sCICProjectorTemp {
  float ntc[3] = {};
  float die[3] = {};
  float pukko = 0;
};

struct sProjectorUsage {
  // Microseconds of pulses on each output. Outputs A and B are counted apart from and below 1250 mA.
  struct Counters {
    std::uint32_t highB = 0;
    std::uint32_t lowB = 0;
    std::uint32_t highA = 0;
    std::uint32_t lowA = 0;
    std::uint32_t c = 0;
    std::uint32_t d = 0;
    std::uint32_t e = 0;
    std::uint32_t idle = 0;
  } counters;
  std::uint32_t pauses[4] = {};  // Of the stream: up to 100, 250 and 400 ms, and longer ones.
};
static_assert(sizeof(sProjectorUsage) == 48);
