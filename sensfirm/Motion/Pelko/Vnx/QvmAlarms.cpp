#include "sensfirm/Motion/Pelko/Vnx/QvmAlarms.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"

QvmAlarms::QvmAlarms() {
  since_.fill(kQvmNever);
  durations_.fill(kQvmNever);
}

void QvmAlarms::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  activityState_.attach<&QvmAlarms::onActivityState>(runLoop, this);
  activityState_.setDemanding();
}

void QvmAlarms::set(const QvmSetAlarmCommand& command) {
  QVM_LOG("SetAlarm clear=%d, trigger=%d, duration=%llu", command.clear, command.trigger, command.duration);
  if (command.trigger >= kTriggers) {
    QVM_LOG("Invalid trigger: %d", command.trigger);
    return;
  }
  durations_[command.trigger] = command.clear ? kQvmNever : command.duration;
  if (command.trigger >= kFloorAscended) floorsArmed_[command.trigger - kFloorAscended] = !command.clear;
}

void QvmAlarms::fireIfArmed(Trigger floorTrigger) {
  if (!std::exchange(floorsArmed_[floorTrigger - kFloorAscended], false)) return;
  service_->postMessage(
      QvmMessage::Alarm{.hostWasAwake = service_->isHostAwake(), .trigger = floorTrigger, .elapsed = 0});
}

void QvmAlarms::Interval::update(bool holds, std::uint64_t time) {
  if (holds && !active) start = time;
  if (holds || active) end = time;
  active = holds;
}

bool QvmAlarms::Interval::follows(const Interval& earlier, std::uint64_t length) const {
  constexpr std::uint64_t kLongestPause = 60 * kQvmSecond;
  if (!active || earlier.end - earlier.start <= length) return false;
  return start >= earlier.end ? start - earlier.end < kLongestPause : end > earlier.end;
}

void QvmAlarms::onActivityState() {
  const auto [now, activity] = activityState_.read();
  updateConditions(activity, now);
  for (std::uint32_t trigger = 0; trigger < kTriggers; ++trigger)
    if (since_[trigger] < now && now - since_[trigger] >= durations_[trigger]) fire(trigger, now - since_[trigger]);
}

void QvmAlarms::updateConditions(const QvmActivityClassRecord& activity, std::uint64_t now) {
  namespace A = QvmActivity;
  const std::uint32_t code = activity.code;
  const auto follow = [&](Trigger trigger, bool holds) {
    since_[trigger] = holds ? std::min(since_[trigger], now) : kQvmNever;
  };

  inVehicle_.update(A::isInVehicle(code), activity.time);
  onFoot_.update(A::isOnFoot(code), activity.time);
  atRest_.update(code == A::kStatic || code == A::kSemiStatic || code == A::kMoving || code == A::kTypeSemiStationary,
                 activity.time);
  follow(kOnFootAfterVehicle, onFoot_.follows(inVehicle_, 10 * kQvmSecond));
  follow(kOnFootAfterRest, onFoot_.follows(atRest_, 15 * kQvmSecond));

  // These two look at the conditions of the state before.
  if (!(code & A::kRunning))
    since_[kRunningAfterWalking] = kQvmNever;
  else if (since_[kWalking] != kQvmNever)
    since_[kRunningAfterWalking] = now;
  since_[kActiveAfterStatic] = activity.active ? since_[kStatic] : kQvmNever;

  follow(kActive, activity.active);
  follow(kStatic, code & (A::kStatic | A::kSemiStatic));
  follow(kWalking, code & A::kWalking);
  follow(kRunning, code & A::kRunning);
  follow(kInVehicle, A::isInVehicle(code));
  follow(kNotInVehicle, !A::isInVehicle(code));
  follow(kLikelyInVehicle, activity.vehicleGrade >= 2);
  follow(kAlways, true);
  follow(kOnFoot, A::isOnFoot(code));
  follow(kExitedVehicle, activity.exitedVehicle);
}

void QvmAlarms::fire(std::uint32_t trigger, std::uint64_t elapsed) {
  QVM_LOG("Alarm Triggered,trigger,%d", trigger);
  durations_[trigger] = kQvmNever;
  const QvmMessage::Alarm message{.hostWasAwake = service_->isHostAwake(), .trigger = trigger, .elapsed = elapsed};
  if (!message.hostWasAwake) service_->wakeHost(QvmVnxService::kWakeForAlarm);
  service_->postMessage(message);
}
