#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"
#include "sensfirm/Motion/Shared/Motion/GyroBias/QvmGyroTemperatureModels.h"

// The motion library's services have one service command. The first byte of its input says what the host wants.
inline constexpr std::uint32_t kQvmHostCommand = 32;

// A command for the motion service and its modules, of the length that its code requires.
struct QvmCommand {
  enum Code : std::uint8_t {
    kPing = 1,
    kOverrideGpio = 2,
    kSetAlarm = 3,
    kBatteryStatus = 4,
    kGpsSpeed = 5,
    kConfigure = 6,
    kBluetooth = 9,
    kGyroBiasFit = 10,
    kOnBodyDetectionParams = 12,
    kPressureBiasFit = 14,
    kActivitySessionOverride = 15,
    kActivityParameters = 16,
    kGeomagneticModel = 17,
    kBufferSampling = 18,
    kSimulateMotionState = 19,
    kResetCompassCalibration = 20,
    kGyroBiasReporting = 21,
    kGyroBiasModel = 22,
    kResetCompassProvider = 23,
    kResetGyroProvider = 24,
    kVehicleEvidenceHint = 25,
    kPressureCorrection = 30,
    kStepOverride = 34,
    kVisionCompassBias = 35,
    kAuxiliaryInput = 36,
    kCompassCalibration = 37,
  };

  static std::uint32_t lengthOf(std::uint8_t code);  // 0: never accepted

  Code code() const { return static_cast<Code>(bytes[0]); }

  template <typename Record>
  Record as(std::size_t offset = 0) const {
    Record record{};
    std::memcpy(static_cast<void*>(&record), &bytes[offset], sizeof record);
    return record;
  }

  std::array<std::uint8_t, 248> bytes;
};

struct [[gnu::packed]] QvmValueCommand {
  std::uint8_t code;
  std::uint32_t value;
};

struct QvmSwitchCommand {
  std::uint8_t code;
  std::uint8_t on;
};

struct QvmOverrideCommand {
  std::uint8_t code;
  std::uint8_t enabled;
  std::uint8_t value;
};

struct QvmSetAlarmCommand {
  std::uint8_t code;
  std::uint8_t clear;
  std::uint32_t trigger;
  std::uint64_t duration;  // microseconds
};

struct QvmBatteryStatusCommand {
  std::uint8_t code;
  std::uint8_t connected;
  std::uint8_t chargerType;
  std::uint8_t charging;
};

struct QvmGpsSpeedCommand {
  enum Source : std::uint8_t { kWithCourse = 1, kLowerBound = 2, kCurrent = 4 };

  float metresPerSecond() const { return speed * 0x1p-24f; }
  float uncertainty() const { return speedUncertainty * 0x1p-24f; }

  std::uint8_t code;
  std::uint8_t source;
  std::int32_t speed;  // 2^-24 m/s
  std::int32_t speedUncertainty;
  float course;  // degrees; negative when unknown
  float courseUncertainty;
  float age;  // seconds
};

struct [[gnu::packed]] QvmConfigureCommand {
  static constexpr std::uint16_t kNoProactiveRuns = 0xffff;

  std::uint8_t code = QvmCommand::kConfigure;
  std::uint8_t enableActivity = 0;
  std::uint8_t enableStepCounting = 0;
  std::uint8_t activityForceCodeTransition = 0;
  std::uint8_t stepCountingForceCodeTransition = 0;
  std::uint8_t enableThreshold = 0;  // is refused
  std::uint8_t enableOnBodyDetection = 0;
  std::uint8_t stickyISP = 0;
  std::uint8_t hostRequest = 0;  // for the stabilisation's records
  std::uint8_t ispMode = 0;
  std::int8_t logLevel = -1;              // -1: the log is not sent
  std::uint16_t proactiveInterval = 900;  // seconds between the gyro bias estimator's own runs
  float overrideInterval = 0;             // seconds between the stabilisation's records; 0: as the camera asks
  float predictionInterval = 0;           // seconds
  float biasOffset = 0;                   // degrees per second
  std::uint8_t disableDynamicBias = 0;
  std::uint8_t enableElevation = 0;
  std::uint8_t unused27 = 0;
  std::uint8_t sendState = 0;
  std::uint64_t lastReplyXwqTimestamp = 0;
  std::uint8_t fallStatsMode = 0;
  std::uint8_t fallStatsSensorRecordingActive = 0;
  std::uint8_t simulateEvent = 0;
  std::uint8_t userStudyPressureDataCollection = 0;
  std::uint8_t detectorEnabled = 0;
  std::uint8_t unused42[3] = {};
  std::uint8_t consumeBasebandSpeedInActivity = 0;
};
static_assert(sizeof(QvmConfigureCommand) == 46 && offsetof(QvmConfigureCommand, sendState) == 28);

struct QvmBluetoothCommand {
  std::uint8_t code;
  std::uint8_t connected;
  std::uint8_t disconnected;
};

struct QvmGyroBiasFitCommand {
  std::uint8_t code;
  std::uint8_t hours;  // the age of the fit
  QvmGyroBiasLine line;
};

struct QvmGyroBiasModelCommand {
  std::uint8_t code;
  QvmGyroPiecewiseModel model;
};
static_assert(sizeof(QvmGyroBiasModelCommand) == sizeof(QvmCommand));

// A logistic model in the energies b and e of two bands, and how its verdicts are smoothed.
struct [[gnu::packed]] QvmOnBodyParameters {
  struct Band {
    std::uint32_t firstBin;
    std::uint32_t lastBin;
  };

  float intercept;
  float perB, perE, perBE, perBB, perEE;
  float lowLimit;  // of b
  float highLimit;
  float eLimit;
  Band bandA;
  Band bandB;
  std::uint32_t unused52;
  float voteThreshold;
  float steadinessLimit;
  std::uint32_t voteWindow;
  float outputThreshold;
  std::uint8_t anyVote;
  std::uint8_t useSteadiness;
  std::uint8_t profile;  // 0 turns the detector off
  std::uint8_t unused75[2];
};
static_assert(sizeof(QvmOnBodyParameters) == 77);

struct [[gnu::packed]] QvmOnBodyCommand {
  std::uint8_t code;
  std::uint8_t padding[3];
  QvmOnBodyParameters parameters;
};

struct QvmPressureBiasFitCommand {
  std::uint8_t code;
  float temperatureCoefficient;  // Pa/°C
  float offset;                  // Pa
  float temperatureLimit;        // °C
};

struct QvmActivityParametersCommand {
  std::uint8_t code;
  std::uint8_t choices[2];
  float height;  // of the user, in metres
  std::uint8_t others[32];
  std::uint64_t time;
};

struct QvmGeomagneticModelCommand {
  std::uint8_t code;
  float magnitude;  // µT
};

// Rates are in Hz. 0 stops a stream, and 1 leaves it as it is.
struct [[gnu::packed]] QvmBufferSamplingCommand {
  std::uint8_t code;
  std::uint32_t accelRate;
  std::uint32_t gyroRate;
  std::uint32_t pressureRate;
};

struct [[gnu::packed]] QvmSimulateMotionStateCommand {
  std::uint8_t code;
  std::uint8_t enabled;
  std::uint32_t activity;
};

struct [[gnu::packed]] QvmPressureCorrectionCommand {
  std::uint8_t code;
  QvmVector3f coefficients;  // Pa/g
};

struct [[gnu::packed]] QvmVisionCompassBiasCommand {
  std::uint8_t code;
  double bias;         // degrees
  double uncertainty;  // negative when the bias is not valid
};

struct [[gnu::packed]] QvmCompassCalibrationCommand {
  std::uint8_t code;
  QvmVector3f centre;  // µT
  QvmVector3f scale;   // 1/µT
  float quality;
};

// What other services tell the motion service.

struct QvmSpeedPacket {
  static constexpr std::uint8_t kTag = 'A';

  std::uint8_t tag;
  std::uint8_t speedClass;
  std::uint8_t detail[3];
};

struct QvmStabilisationControl {
  bool hasClient = false;
  std::uint32_t interval = 5000;  // microseconds
};

struct [[gnu::packed]] QvmChargerStatus {
  std::uint64_t unused;
  std::int64_t value;
  std::uint8_t state;
};
