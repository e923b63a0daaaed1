#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmCourseCorrection.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMStream.h"
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmMagneticDisturbance.h"

// Turns the sensors' samples into device motion for every active stream. The accelerometer runs while there is a
// stream. The gyroscope runs while a stream reports to the host, and otherwise only while the device moves.
class QvmVnxDMProvider {
 public:
  void start(RunLoop* runLoop);

  // The services hold this while they change their streams and call the operations below; the provider holds it for
  // each sample.
  MVK_lock* lock() { return &lock_; }
  void startStream(QvmVnxDMStream& stream);  // with a new filter
  void updateState();                        // after a stream has started or ended, or its host reporting has changed

 private:
  enum State : std::uint8_t { kNoStream, kLocalStreams, kReporting };

  template <typename Subscriber, typename Sample>
  void takeSamples(Subscriber& subscriber, void (QvmVnxDMProvider::*take)(const Sample&));
  void onAccel();
  void onGyro();
  void onCompass();
  void onGyroBias();
  void onCalibration();
  void onVisionCompassBias();
  void onActivity();
  void onCourse();
  void onOrientation();

  void takeAccel(const QvmAccelSample& sample);
  void takeGyro(const QvmGyroSample& sample);
  void takeField(const QvmCompassSample& sample);
  void testMotion();
  void startGyro();
  void stopGyro();
  void startCompass();
  void propagateAtRest(std::uint64_t time);
  void beginAnew();
  std::optional<QvmVector3f> knownGravity() const;
  void reportPlain(QvmVnxDMStream& stream, std::uint64_t time);
  void reportMagnetic(QvmVnxDMStream& stream, std::uint64_t time);
  void showCalibration(QvmVnxDMStream& stream) const;

  MVK_lock lock_;
  State state_ = kNoStream;
  bool hasActiveMagnetometerClient_ = false;
  QvmAccelSubscriber accel_{qvmHistories.accel};
  QvmFastGyroSubscriber gyro_{qvmHistories.fastGyro};
  QvmCompassSubscriber compass_{qvmHistories.compass};
  QvmSubscriber<QvmGyroBiasRecord> gyroBias_{qvmEvents.gyroBias};
  QvmSubscriber<QvmCompassCalibrationStatus> calibration_{qvmEvents.compassCalibration};
  QvmSubscriber<QvmVisionCompassBiasCommand> visionCompassBias_{qvmEvents.visionCompassBias};
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmSubscriber<QvmGpsSpeedCommand> course_{qvmEvents.course};
  QvmSubscriber<QvmOrientationWord> orientation_{qvmEvents.orientationWord};

  QvmMagneticContext context_;
  QvmCourseCorrection tracker_{context_};
  bool magnitudeReceived_ = false;
  QvmMagneticDisturbance disturbance_;
  std::uint64_t lastAccelTime_ = 0;
  bool fellBehind_ = false;            // the gyroscope has run without a bias, and the attitudes haven't followed it
  std::uint32_t motionCountdown_ = 0;  // accelerometer samples until the gyroscope may stop
  QvmLowPassFilter3 rawField_{0.007957747f, 0.01f};
  float compassRange_ = 0;  // µT
};

class QvmVnxDMContainer final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService*) override { provider_.start(runLoop); }

 private:
  QvmVnxDMProvider provider_;
};
