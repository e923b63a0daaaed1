/*
 * Stands between the library's own channels and those meant for the host, and holds back records
 * that would tell a sleeping host nothing new. Activity is compared with what was last passed on,
 * steps with the record before. A speed fix from the host goes the other way, straight onto the
 * course channel.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmForwarders.h"

#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"

void QvmActivityForwarder::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  activity_.attach<&QvmActivityForwarder::onActivity>(runLoop, this);
  activity_.setDemanding();
}

void QvmActivityForwarder::onActivity() {
  const QvmActivityRecord record = activity_.read();
  if (!service_->isHostAwake() && !record.activity.differsFrom(lastSent_)) return;
  qvmEvents.activityForHost.publish(record);
  // Kept up while the host is awake too, so the first comparison after it falls asleep is with the
  // newest record passed on.
  lastSent_ = record.activity;
}

void QvmStepForwarder::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  steps_.attach<&QvmStepForwarder::onSteps>(runLoop, this);
  steps_.setDemanding();
  elevation_.attach<&QvmStepForwarder::onElevation>(runLoop, this);
  elevation_.setDemanding();
}

// The reporter's run loop is more urgent than this one, so it has sent a held record before the new one replaces it.
void QvmStepForwarder::onSteps() {
  const QvmStepRecord record = steps_.read();
  const QvmStepRecord previous = std::exchange(lastSeen_, record);
  if (!service_->isHostAwake()) {
    if (record.totalSteps == previous.totalSteps && !countdown_) return;
    // If record 1 was sent and 2 and 3 were held back, new steps in 4 send 3 and then 4.
    if (previous.time != lastSentTime_) qvmEvents.stepsForHost.publish(previous);
  }
  qvmEvents.stepsForHost.publish(record);
  lastSentTime_ = record.time;
  // Counts down whether the host is awake or not.
  if (countdown_) --countdown_;
}

void QvmCourseForwarder::onCommand(const QvmCommand& command) {
  if (command.code() == QvmCommand::kGpsSpeed) qvmEvents.course.publish(command.as<QvmGpsSpeedCommand>());
}
