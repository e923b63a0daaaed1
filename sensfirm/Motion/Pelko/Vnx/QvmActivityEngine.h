#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Pedometer/QvmPedometer.h"
#include "sensfirm/Motion/Pelko/QvmActivityFsm.h"
#include "sensfirm/Motion/Pelko/QvmMotionStateFsm.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"

// Says what the user is doing, and counts steps, while anybody demands either. It takes the accelerometer's samples in
// blocks of 320 ms. Each block moves the motion state on, and every eighth one brings spectra, a classification and a
// step record. Of the two activity machines one sees only the motion; the other, which decides, also takes hints.
class QvmActivityEngine final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

  // The accelerometer's sample that is closest to this time, if the engine has one.
  std::optional<QvmVector3f> accelerationAt(std::uint64_t time) const;

 private:
  void onDemand();
  void onBasebandSpeed();
  void onAuxiliaryInput() {}
  void takeGpsSpeed(const QvmGpsSpeedCommand& fix);
  void takeParameters(const QvmActivityParametersCommand& parameters);
  void simulate(const QvmSimulateMotionStateCommand& command);

  void step();
  void takeBlock(const QvmMotionFrontEnd::Block& block);
  void measureInterval(std::uint64_t time);
  void stepPedometer();
  void classify();
  QvmActivityEvidence gatherEvidence();
  void takeActivity(std::uint32_t code, float speed);
  void addStillEvidence();
  void addVehicleEvidence(const QvmVehicleEvidence& entering);
  QvmActivityClassRecord combine(bool classified) const;
  QvmActivityClassRecord finalState(QvmActivityClassRecord combined) const;
  void publishActivity(bool classified);

  QvmVnxService* service_ = nullptr;
  QvmAccelSubscriber accel_{qvmHistories.accel};
  QvmSubscriber<QvmTick> auxiliaryInput_{qvmEvents.auxiliaryInput};
  QvmSubscriber<QvmSpeedPacket> basebandSpeed_{qvmEvents.basebandSpeed};
  QvmEventDemandWatcher activityDemand_{qvmEvents.activity};
  QvmEventDemandWatcher stepDemand_{qvmEvents.steps};

  QvmMotionFrontEnd frontEnd_;
  QvmMotionStateFsm motionState_{frontEnd_};
  QvmMotionFeatureExtractor features_;
  QvmMotionClassifierPelko2 classifier_{kQvmMotionModel};
  QvmRingBuffer<QvmVehicleEvidence, kQvmEvidenceWindows> vehicleEvidence_;
  QvmActivityFsm byMotion_;
  QvmActivityFsm withHints_;
  QvmPedometer pedometer_{frontEnd_};
  std::uint32_t previousCode_ = QvmActivity::kUnknown;
  std::uint8_t motionFlags_ = 0;
  std::uint64_t lastStepTime_ = 0;
  std::uint32_t lastStepCount_ = 0;
  QvmActivityClassRecord lastActivity_;

  // The accelerometer's true interval, in microseconds.
  std::uint64_t lastSampleTime_ = 0;
  std::uint64_t intervalSum_ = 0;
  std::uint32_t intervalCount_ = 0;
  std::uint32_t sampleInterval_ = 0;

  // What the host and the baseband have told.
  QvmGpsSpeed gps_;
  float lowerSpeed_ = 0;      // m/s
  float lowerSpeedTime_ = 0;  // microseconds
  QvmSpeedPacket speedPacket_{};
  std::uint64_t speedPacketTime_ = 0;
  bool consumeBasebandSpeed_ = false;
  bool bluetoothConnected_ = false;
  QvmActivityParametersCommand parameters_{};
  std::optional<QvmActivityClassRecord> simulation_;
  std::optional<std::uint32_t> stepOverride_;
  bool wantsAuxiliaryInput_ = false;
  // The host says that the motion is no evidence of a vehicle. That holds for every window that it has touched.
  struct {
    bool current = false;
    bool sticky = false;
    bool delayed = false;
  } hint_;
};
