/*
 * Chooses whether samples or a timer tick a client, and keeps the deadlines in its slot. start()
 * sets the first deadline, marks the slot active and lets setInterval() pick the mode, which is
 * picked again when the samples' interval changes. tick() moves the deadline on, then runs the
 * callback at once if `direct`, or else signals the run loop.
 */
#include "sensfirm/Vnx/systick/SystickClient.h"

#include <algorithm>

#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/systick/Systick.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

std::uint32_t readInterval(VnxServiceRow* source) {
  std::uint32_t interval = 0;
  std::uint32_t length = sizeof interval;
  // Without a source the interval stays 0, which setInterval() takes as no samples.
  if (source) Vnx_service_get_property(source, SensorProperty::kBatchPeriod, &interval, &length);
  return interval;
}

}  // namespace

SystickClient::SystickClient(Callback onTick, void* callbackContext, Callback onModeChange)
    : onTick_(onTick), onModeChange_(onModeChange), callbackContext_(callbackContext) {
  check = methodAction<&SystickClient::deliver>;
  context = this;
}

void SystickClient::ensureRegistered() {
  if (!slot_) slot_ = Systick::instance()->bind(this);
}

void SystickClient::setParameter(std::uint64_t period) {
  ensureRegistered();
  slot_->period = period;
}

void SystickClient::setOption(bool repeat) {
  ensureRegistered();
  slot_->repeat = repeat;
}

void SystickClient::start(bool watched) {
  ensureRegistered();
  if (!slot_->period) Vnx_panic_assert("Systick", 91);
  if (!onTick_) Vnx_panic_assert("Systick", 92);
  if (slot_->interval == SystickSlot::kUnknownInterval) slot_->interval = readInterval(slot_->source);
  // startTimer() leaves a running timer alone, so a restart must cancel it for a new period to
  // count.
  slot_->timer.cancel();
  updateDeadline(Vnx_get_current_timestamp());
  enable();
  slot_->watched = watched;
  slot_->active = true;  // from now on samples may tick, on another thread
  setInterval(slot_->interval);
  slot_->pet();
}

void SystickClient::stop() {
  ensureRegistered();
  // Cleared first, so that a tick() beginning after this returns at once; then a signal still
  // pending is dropped.
  slot_->active = false;
  disable();
  clearPending();
  slot_->timer.cancel();
  slot_->watchdog.cancel();
}

void SystickClient::setInterval(std::uint32_t interval) {
  slot_->interval = interval;
  if (!slot_->active) return;
  // With a period of 100000, an interval of 20000 selects samples, while 0 or 200000 selects the
  // fallback.
  mode_ = interval && interval <= slot_->period ? kSamples : fallback;
  if (mode_ == kTimer)
    startTimer();
  else
    slot_->timer.cancel();
  if (onModeChange_) onModeChange_(callbackContext_, this);
  setEarlyDeadline();
}

// One that runs goes on: each new start would move its ticks away from their deadlines.
void SystickClient::startTimer() {
  const bool isRunning = slot_->timer.timer.link;
  if (isRunning) return;
  slot_->timer.interval = slot_->period;
  slot_->timer.periodic = slot_->repeat;
  slot_->timer.arm();
  slot_->deadline = Vnx_get_current_timestamp() + slot_->period;
}

void SystickClient::updateDeadline(std::uint64_t from) {
  slot_->deadline = from + slot_->period;
  setEarlyDeadline();
}

// The sample nearest to the deadline is to tick.
void SystickClient::setEarlyDeadline() {
  // Half an interval early: at period 100000 and interval 20000, samples 91000 and 111000 after
  // the last tick lie around the deadline, and the first ticks, being past 90000.
  const std::uint64_t early = mode_ == kSamples ? std::min<std::uint64_t>(slot_->period, slot_->interval / 2) : 0;
  slot_->earlyDeadline = slot_->deadline - early;
}

void SystickClient::tick(std::uint64_t time) {
  if (!slot_->active) return;
  // Counted from the due time or the sample's, so a late timer doesn't push later deadlines back.
  updateDeadline(time);
  lastTick_ = time;
  if (slot_->repeat) {
    slot_->pet();
  } else {
    // Cleared before delivery, so that a direct callback may call start() again.
    slot_->active = false;
    slot_->timer.disarm();
    slot_->watchdog.cancel();
  }
  if (direct)
    deliver();
  else
    signal();
}
