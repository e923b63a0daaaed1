#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxOISPredictor.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxServiceInterface.h"
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmAttitudeFilter.h"

struct [[gnu::packed]] QvmFusionRecord {
  enum Status : std::uint8_t { kEstimating = 1, kConverged = 2, kUncertain = 4, kFixedBias = 0x40 };
  enum Flag : std::uint8_t { kHasAcceleration = 1, kEverySample = 2 };

  std::uint8_t status;
  std::uint8_t size = sizeof(QvmFusionRecord);
  std::uint64_t time;       // of the gyroscope's sample, in microseconds
  QvmQuaternionf attitude;  // the rotation since the fusion started
  QvmQuaternionf predictedAttitude;
  QvmVector3f gravity;
  std::uint8_t zero[3] = {};
  std::uint8_t flags;
  std::uint64_t accelerationTime = kQvmNever;
  QvmVector3f acceleration{};  // g
  float biasUncertainty;       // degrees per second
  QvmVector3f rate;            // rad/s
};
static_assert(sizeof(QvmFusionRecord) == 94);

// Tells the camera firmware how the device turns, for its optical image stabilisation, while that or the host wants to
// know. For the least delay a record is made and sent on the gyroscope's thread; all else happens on "qvma".
class QvmVnxSensorFusionOIS : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;

 protected:
  // These two are called with the lock held. The rate is in degrees per second.
  virtual void feedGyro(std::uint64_t receiveTime, std::uint64_t sampleTime, QvmVector3f rate);
  virtual void applyGyroBias(const QvmGyroBiasRecord& record);
  virtual void setRunning(bool on);

  QvmSubscriber<QvmGyroBiasRecord> newBias_{qvmEvents.gyroBias};

  MVK_lock lock_;  // for what the gyroscope's thread uses; never held while a sensor's property is
  QvmRingBuffer<QvmAccelSample, 4> accelQueue_;  // each record takes one along
  QvmGyroBiasRecord bias_{};                     // its gravity goes into the records

 private:
  enum OutputMode : std::uint8_t { kLinkOnly = 0, kCopyToHost = 1, kLatencyTest = 2 };

  void onReport(const QvmSensorReport& report);
  void onBias();
  void onConfiguration();
  void onLinkClient();
  void updateClients(bool host, bool wexol);
  void updateRate();
  QvmFusionRecord buildRecord(std::uint64_t sampleTime);
  void send(QvmFusionRecord record, std::uint64_t receiveTime);

  QvmVnxService* service_ = nullptr;
  QvmVnxServiceInterface gyroscope_;
  QvmVnxServiceInterface accelerometer_;
  VnxServiceRow* link_ = nullptr;  // null when there is none
  QvmSubscriber<QvmConfigureCommand> configuration_{qvmEvents.configuration};
  QvmSubscriber<QvmStabilisationControl> linkClient_{qvmEvents.stabilisationControl};
  bool hostClient_ = false;
  bool wexolClient_ = false;
  bool running_ = false;
  bool stickyISP_ = false;  // once running it runs on, and the output mode only rises
  std::uint32_t wexolInterval_ = QvmStabilisationControl{}.interval;
  float predictionInterval_ = 0;  // seconds

  // Under the lock.
  std::uint8_t outputMode_ = kLinkOnly;
  bool enabled_ = false;  // a bias has been applied since the start
  float biasOffset_ = 0;
  std::uint32_t outputDecimation_ = 1;
  std::uint32_t decimationCountdown_ = 0;
  QvmVnxOISPredictor predictor_;
};

// The fusion with an attitude filter beside it, for the records' gravity.
class QvmVnxSensorFusionOISWithGravity final : public QvmVnxSensorFusionOIS {
 private:
  void feedGyro(std::uint64_t receiveTime, std::uint64_t sampleTime, QvmVector3f rate) override;
  void applyGyroBias(const QvmGyroBiasRecord& record) override;
  void setRunning(bool on) override;

  QvmVnxDMStabilityTracker tracker_;
  QvmAttitudeFilter filter_{tracker_};
};
