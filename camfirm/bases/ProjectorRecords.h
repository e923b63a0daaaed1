#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/ProjectorMode.h"

// Records of the flash, projector and laser drivers.

enum eFlashLEDType : std::uint32_t {
  LED_TYPE_NONE = 0,
  LED_TYPE_FLASH = 1,
  LED_TYPE_PROJECTOR = 4,
  LED_TYPE_PROJECTOR_SPARSE = 5,
  LED_TYPE_GPIO = 6,
  LED_TYPE_TWO_COLOR = 10,
  LED_TYPE_DISPLAY = 11,
  LED_TYPE_TOF_LASER = 12,
};

enum eStrobeType : std::uint32_t {
  STROBE_FLOOD = 3,
  STROBE_DENSE = 4,
  STROBE_SPARSE = 5,
  STROBE_SPARSE_LOW = 6,
  STROBE_DENSE_LOW = 7,
  STROBE_NONE = 8
};

// What the depth engine sees.
enum eProjectorPattern : std::uint16_t {
  PATTERN_NONE = 0,
  PATTERN_SPARSE = 1,
  PATTERN_DENSE = 2,
  PATTERN_SPARSE_LOW = 3,
  PATTERN_DENSE_LOW = 4,
  PATTERN_FLOOD = 0x1000,
};

// What LEDTorchControl means to the projector and to the laser. The laser knows only the first, the third and the last.
enum eEmissionCommand : std::uint32_t {
  EMISSION_ARM = 0,
  EMISSION_LOAD = 1,  // writes the mode and selects its outputs
  EMISSION_REARM = 2,
  EMISSION_LATCH = 3,
  EMISSION_OUTPUTS_OFF = 4,
  EMISSION_OUTPUTS_ON = 5,
  EMISSION_OFF = 6,
};

enum eProjectorState : std::uint32_t {
  PROJECTOR_STATE_OFF = 0,
  PROJECTOR_STATE_STARTING = 1,
  PROJECTOR_STATE_ACTIVE = 2,
  PROJECTOR_STATE_ON = 3,
  PROJECTOR_STATE_FAULT = 4,
  PROJECTOR_STATE_UNKNOWN = 0xFFFE,
};

enum eProjectorComponent : std::uint32_t { COMPONENT_PROJECTOR = 0, COMPONENT_FLOOD = 1, COMPONENT_LASER = 3 };
enum eProjectorOutputParam : std::uint32_t { PROJECTOR_SUPPLY_MILLIVOLTS = 0 };

// The white points of a module's two LEDs.
struct sPerModuleLEDCalibData {
  struct Ratios {
    float rg = 0;
    float bg = 0;
  };
  std::uint8_t version = 0;
  std::uint8_t valid = 0;
  Ratios led[2];
};
static_assert(sizeof(sPerModuleLEDCalibData) == 20);

// What a projector module may emit. Arrays are in the order IOUT0 to IOUT4.
struct ProjectorSpec {
  struct Limits {
    std::uint32_t pulses;       // in a row
    std::uint32_t window;       // µs
    std::uint32_t minInterval;  // µs
  };

  std::uint16_t configuration = 0;
  std::uint16_t hardwareVersion = 0;
  std::uint32_t maxCurrent[5] = {};         // mA
  std::uint32_t calibratedCurrent[5] = {};  // mA
  std::uint32_t minExposure = 0;            // µs
  std::uint32_t calibratedFloodWidth = 0;   // µs
  Limits flood = {};
  Limits dots = {};
  std::uint16_t build = 0;
};

// Temperatures in °C at the three sampling points of a pulse.
struct sProjectorTemperature {
  static constexpr std::uint8_t kDieFault = 1;
  static constexpr std::uint8_t kNtcFault = 2;
  static constexpr std::uint8_t kPukkoFault = 4;

  struct Samples {
    float standby = 0;
    float idle = 0;
    float active = 0;
  };
  std::uint8_t useLastReading = 0;  // in
  Samples ntc;
  Samples die;
  float pukko = 0;
  std::uint16_t overTemperature = 0;  // while shut down
  std::uint8_t faults = 0;
  std::uint8_t readPukko = 0;  // in
};
static_assert(sizeof(sProjectorTemperature) == 36);

struct ProjectorError {
  // The causes that the projector's five status bytes show. The laser fills the first four with its own faults.
  struct Interrupt {
    std::size_t index;
    std::uint8_t bits;
  };
  static constexpr Interrupt kThrottleB = {1, 0x04};
  static constexpr Interrupt kPulseCount = {1, 0x20};
  static constexpr Interrupt kGulVash = {1, 0x40};
  static constexpr Interrupt kPukko = {1, 0x80};
  static constexpr Interrupt kDutyCycleA = {2, 0x50};
  static constexpr Interrupt kDutyCycleB = {3, 0x05};
  static constexpr Interrupt kThrottleA = {3, 0x10};

  bool Has(Interrupt cause) const { return interrupts[cause.index] & cause.bits; }

  // The summary that the host gets.
  std::uint32_t FirstWord() const { return Word(interrupts[0], interrupts[1], interrupts[2], interrupts[3]); }
  std::uint32_t SecondWord() const { return Word(interrupts[4], ccState, ccStatus, deviceState); }
  static constexpr std::uint32_t Word(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
    return a << 24 | b << 16 | c << 8 | d;
  }

  std::uint8_t interrupts[5] = {};
  std::uint8_t reserved0[3] = {};
  std::uint8_t ccState = 0;
  std::uint8_t ccStatus = 0;
  std::uint8_t deviceState = 0;
  std::uint8_t reserved1[5] = {};
  std::uint16_t gulVashStatus = 0;
  std::uint16_t reserved2 = 0;
  std::uint32_t gulVashCapacitance = 0;
  std::uint8_t pukkoStatus = 0;
  std::uint8_t reserved3[7] = {};
  std::uint16_t throttle[2] = {};
};
static_assert(sizeof(ProjectorError) == 36 && offsetof(ProjectorError, throttle) == 32);

// Measurements that show the time-of-flight laser to be safe. Voltages in V, temperatures in °C.
struct sCIspTofProjectorCompliance {
  static constexpr std::uint8_t kNoHeadroomSampler = 4;

  std::uint8_t headroomSampler = 0;  // in
  std::uint8_t intensity = 0;
  float modulationOutput = 0;  // the sensor's, as the next
  float bankOutput = 0;
  float traceVoltage = 0;
  float traceResistance = 0;  // Ω
  float headroomVoltage = 0;
  float supplySense = 0;
  float supplyVoltage = 0;
  float currentSense = 0;
  float current = 0;
  float ntcVoltage = 0;
  float ntcTemperature = 0;
  float dieVoltage = 0;
  float dieTemperature = 0;
  float sensorTemperature = 0;
  std::uint8_t armingStatus = 0;
  std::uint8_t faults[3] = {};
  std::uint8_t safetyState = 0;
  std::uint8_t safetyType = 0;
  std::uint8_t supplyOutput0[3] = {};  // output parameters of the power supply
  std::uint8_t supplyOutput2 = 0;
  std::uint8_t supplyOutput1 = 0;
  float laserSupplyVoltage = 0;
};
static_assert(sizeof(sCIspTofProjectorCompliance) == 76 && offsetof(sCIspTofProjectorCompliance, armingStatus) == 60);
