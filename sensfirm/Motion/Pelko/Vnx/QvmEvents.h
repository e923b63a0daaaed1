#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmCommands.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmEvent.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrationRecord.h"
#include "sensfirm/Motion/Shared/Motion/GyroBias/QvmGyroBiasRecord.h"
#include "sensfirm/Motion/Shared/QvmActivityRecords.h"
#include "sensfirm/Motion/Shared/QvmSamples.h"

struct QvmAltitudeSample {
  std::uint64_t time;
  float altitude;  // m
};

struct QvmTick {};

struct QvmOrientationWord {
  std::uint8_t unused[2];
  std::uint8_t headsForwards;
  std::uint8_t unused3;
};

// All channels of the motion library. Tools that read the firmware's memory number them by their position.
struct QvmEvents {
  QvmEventOf<QvmGyroBiasRecord> gyroBias;
  QvmEventOf<QvmActivityRecord> activityForHost;  // thinned while the host sleeps
  QvmEventOf<QvmActivityRecord> activity;
  QvmEventOf<std::uint32_t> gyroRate;  // Hz; 0 when the gyroscope stops
  QvmEventOf<QvmAccelSample> accel;
  QvmEventOf<QvmConfigureCommand> configuration;
  QvmEventOf<QvmPressureBiasFitCommand> pressureBiasFit;
  QvmEventOf<QvmVisionCompassBiasCommand> visionCompassBias;
  QvmEventOf<QvmOnBodyParameters> onBodyParameters;
  QvmEventOf<QvmSpeedPacket> basebandSpeed;
  QvmEventOf<QvmStabilisationControl> stabilisationControl;
  QvmEventOf<QvmChargerStatus> charger;
  QvmEventOf<QvmOnBodyState> onBody;
  QvmEventOf<QvmCompassCalibrationStatus> compassCalibration;
  QvmEventOf<QvmVector3f> accelVariance;  // g², over 2.56 s
  QvmEventOf<QvmElevationRecord> elevation;
  QvmEventOf<QvmStillnessRecord> stillness;
  QvmEventOf<QvmStepRecord> stepsForHost;  // thinned while the host sleeps
  QvmEventOf<QvmActivityState> activityState;
  QvmEventOf<QvmCompassSample> compass;
  QvmEventOf<QvmGpsSpeedCommand> course;
  QvmEventOf<QvmPressureSample> pressure;
  QvmEventOf<QvmGyroSample> gyro;  // filtered, 50 Hz
  QvmEventOf<QvmAltitudeSample> altitude;
  QvmEventOf<QvmStepRecord> steps;
  QvmEventOf<QvmGyroSample> fastGyro;  // 200 Hz
  QvmEventOf<QvmTick> spectraDone;
  // Nothing on this device publishes the last two.
  QvmEventOf<QvmTick> auxiliaryInput;
  QvmEventOf<QvmOrientationWord> orientationWord;
};
static_assert(sizeof(QvmEvents) == 29 * sizeof(QvmEvent));

struct QvmHistories {
  QvmSampleHistory<QvmAccelSample, 128> accel;
  QvmSampleHistory<QvmCompassSample, 128> compass;
  QvmSampleHistory<QvmPressureSample, 32> pressure;
  QvmSampleHistory<QvmGyroSample, 128> gyro;
  QvmSampleHistory<QvmGyroSample, 256> fastGyro;
  QvmSampleHistory<QvmAltitudeSample, 128> altitude;
};

extern constinit QvmEvents qvmEvents;
extern constinit QvmHistories qvmHistories;

// Where gravity points while the device moves. In a walk or run that is the mean of the acceleration's history, in
// which the steps cancel out; in a turn it is the newest sample, since any mean lags behind. Nothing when samples are
// missing.
std::optional<QvmVector3f> qvmGravityInMotion();

using QvmAccelSubscriber = QvmCursorSubscriber<decltype(QvmHistories::accel)>;
using QvmCompassSubscriber = QvmCursorSubscriber<decltype(QvmHistories::compass)>;
using QvmPressureSubscriber = QvmCursorSubscriber<decltype(QvmHistories::pressure)>;
using QvmGyroSubscriber = QvmCursorSubscriber<decltype(QvmHistories::gyro)>;
using QvmFastGyroSubscriber = QvmCursorSubscriber<decltype(QvmHistories::fastGyro)>;
using QvmAltitudeSubscriber = QvmCursorSubscriber<decltype(QvmHistories::altitude)>;
