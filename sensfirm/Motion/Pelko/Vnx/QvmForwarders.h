#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"

// Passes activity records on to the host. While that sleeps, only those that say something new.
class QvmActivityForwarder final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;

 private:
  void onActivity();

  QvmVnxService* service_ = nullptr;
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmActivityClassRecord lastSent_;
};

// Passes step records on to the host. While that sleeps, only those with new steps or a new elevation, each after the
// last one that was held back, which tells when the pause ended.
class QvmStepForwarder final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;

 private:
  void onSteps();
  void onElevation() { countdown_ = 2; }

  QvmVnxService* service_ = nullptr;
  QvmSubscriber<QvmStepRecord> steps_{qvmEvents.steps};
  QvmSubscriber<QvmElevationRecord> elevation_{qvmEvents.elevation};
  QvmStepRecord lastSeen_{};
  std::uint64_t lastSentTime_ = 0;
  std::uint32_t countdown_ = 0;  // records that go out whatever they say
};

// Passes the host's fixes of speed and course on to device motion.
class QvmCourseForwarder final : public QvmServiceModule {
 public:
  void start(RunLoop*, QvmVnxService*) override {}
  void onCommand(const QvmCommand& command) override;
};
