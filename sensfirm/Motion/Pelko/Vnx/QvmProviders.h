#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxServiceInterface.h"
#include "sensfirm/Motion/Shared/Math/QvmLowPassFilter.h"

// The providers turn a sensor's reports into the samples of a history. Reports come on the sensor's thread, all else on
// "qvma". Without its sensor a provider stays silent.

// Keeps the compass at 100 Hz, and tells the host every half hour between which strengths the field has been.
class QvmCompassProvider final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

 private:
  struct Range {
    float minimum = kQvmLargest;  // µT
    float maximum = -1;
    std::uint32_t samples = 0;
  };

  void onReport(const QvmSensorReport& report);

  QvmVnxService* service_ = nullptr;
  QvmVnxServiceInterface compass_;
  MVK_lock lock_;
  Range range_;
};

// Runs the barometer on demand: at 25 Hz, and at 1 Hz while the device lies still.
class QvmPressureProvider final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;

 private:
  enum Mode : std::uint32_t { kOff, kSlow, kFast };

  void onReport(const QvmSensorReport& report);
  void onDemand();
  void onActivity();
  void onCompensation();
  void setMode(Mode mode, std::uint64_t time);

  QvmVnxServiceInterface barometer_;
  QvmEventDemandWatcher demand_{qvmEvents.pressure};
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmSubscriber<QvmPressureBiasFitCommand> newCompensation_{qvmEvents.pressureBiasFit};
  Mode mode_ = kOff;
  std::uint64_t referenceTime_ = 0;  // when the activity last suited the mode
  bool maySwitchRate_ = true;
  MVK_lock lock_;
  QvmPressureBiasFitCommand compensation_{
      .code = 0, .temperatureCoefficient = 0, .offset = 0, .temperatureLimit = kQvmLargest};
};

// Runs the gyroscope on demand, and filters whatever rate arrives down to 50 Hz.
class QvmGyroProvider final : public QvmServiceModule {
 public:
  // The nominal interval that is closest to a measured one, and the intervals for which it stays so. In microseconds.
  struct Nominal {
    static Nominal of(std::uint32_t interval);

    std::uint32_t interval = 0;
    std::uint16_t lowerBound = 0;
    std::uint16_t upperBound = 0;
  };

  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

 private:
  void onReport(const QvmSensorReport& report);
  void onRate();
  void onDemand();
  void reconfigure(std::uint32_t interval);

  QvmVnxService* service_ = nullptr;
  QvmVnxServiceInterface gyroscope_;
  QvmSubscriber<std::uint32_t> rate_{qvmEvents.gyroRate};
  QvmEventDemandWatcher demand_{qvmEvents.gyro};

  MVK_lock lock_;  // guards all that follows
  Nominal nominal_;
  std::uint64_t lastReportTime_ = 0;
  float largestRate_ = -1;  // degrees per second
  std::uint64_t runningTime_ = 0;
  QvmDecimatedLowPassFilter3 filter_;
};

// Runs the gyroscope at 200 Hz on demand, and passes its samples on as they are.
class QvmFastGyroProvider final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;

 private:
  void onReport(const QvmSensorReport& report);
  void onDemand();

  QvmVnxServiceInterface gyroscope_;
  QvmEventDemandWatcher demand_{qvmEvents.fastGyro};
};
