/*
 * Simulates a row of timers, each with its own 0x20 bytes of registers. Enabling a timer sets an
 * alarm on the machine's clock at once or, with the external-trigger bit, leaves it waiting for
 * trigger(). When the alarm fires, the timer restarts if it reloads, then latches its status bit
 * and raises its line if its interrupt is enabled. The line falls once software has cleared the
 * status.
 */
#include "standins/camhw/isp/IspTimers.h"

#include <algorithm>
#include <utility>

namespace camhw {
namespace {

constexpr std::uint64_t kBase = 0x2'2BAA'4000;
constexpr std::uint64_t kTimerBytes = 0x20;

constexpr std::uint64_t kConfig = 0x00;
constexpr std::uint64_t kControl = 0x04;
constexpr std::uint64_t kValue = 0x08;
constexpr std::uint64_t kTarget = 0x0C;
constexpr std::uint64_t kInterruptEnable = 0x10;
constexpr std::uint64_t kStatus = 0x14;

constexpr std::uint32_t kAutoReload = 1u << 8;
constexpr std::uint32_t kExternalTrigger = 1u << 16;
// The field counts the interfaces backwards: 3 selects interface 0, and 0 selects interface 3.
constexpr std::uint32_t interfaceOf(std::uint32_t config) { return 3 - (config >> 20 & 3); }
constexpr std::uint32_t kEnable = 1;
constexpr std::uint32_t kClear = 0x10;
constexpr std::uint32_t kTargetReached = 0x10;

}  // namespace

IspTimers::IspTimers(machine::Machine& machine, InterruptLines lines)
    : clock_(machine.clock), lines_(std::move(lines)) {
  machine.bus.attach(kBase, kCount * kTimerBytes, *this);
}

void IspTimers::trigger(unsigned sensorInterface) {
  for (unsigned index = 0; index < kCount; ++index) {
    const Timer& timer = timers_[index];
    // A trigger doesn't restart a timer that is still counting. One that has run out is still
    // enabled, so the next trigger starts it again.
    if (timer.enabled && !timer.alarm && (timer.config & kExternalTrigger) &&
        interfaceOf(timer.config) == sensorInterface)
      start(index);
  }
}

void IspTimers::raise(unsigned index) {
  timers_[index].status |= kTargetReached;
  lines_(kFirstInterrupt + index, true);
}

void IspTimers::start(unsigned index) {
  Timer& timer = timers_[index];
  timer.since = clock_.now();
  // A target of 0 counts as 1, so that time moves on between the alarms of a timer that reloads.
  timer.alarm = clock_.after(std::max(timer.target, 1u), [this, index, &timer] {
    // Dropped before start() stores a new key. Afterwards, it would lose that key, and the timer
    // would look stopped.
    timer.alarm.reset();
    if (timer.config & kAutoReload) start(index);
    if (timer.interruptEnable & kTargetReached) raise(index);
  });
}

void IspTimers::control(unsigned index, std::uint32_t value) {
  Timer& timer = timers_[index];
  const bool enabled = value & kEnable;
  // Writing the enable bit again leaves a running timer alone. With the clear bit it goes back to
  // 0, and then counts again or waits for its trigger.
  if (enabled == timer.enabled && !(value & kClear)) return;
  timer.enabled = enabled;
  if (timer.alarm) clock_.cancel(*std::exchange(timer.alarm, std::nullopt));
  if (enabled && !(timer.config & kExternalTrigger)) start(index);
}

std::uint64_t IspTimers::read(std::uint64_t offset, unsigned) {
  const Timer& timer = timers_[offset / kTimerBytes];
  switch (offset % kTimerBytes) {
    case kConfig:
      return timer.config;
    case kControl:
      return timer.enabled;
    case kValue:
      return timer.alarm ? clock_.now() - timer.since : 0;
    case kTarget:
      return timer.target;
    case kInterruptEnable:
      return timer.interruptEnable;
    case kStatus:
      return timer.status;
  }
  return 0;
}

void IspTimers::write(std::uint64_t offset, unsigned, std::uint64_t value) {
  const unsigned index = offset / kTimerBytes;
  Timer& timer = timers_[index];
  switch (offset % kTimerBytes) {
    case kConfig:
      timer.config = value;
      break;
    case kControl:
      control(index, value);
      break;
    case kTarget:
      // An alarm that is already set keeps the old target; the new one holds from the next start.
      timer.target = value;
      break;
    case kInterruptEnable:
      timer.interruptEnable = value;
      break;
    case kStatus:
      timer.status &= ~value;
      lines_(kFirstInterrupt + index, timer.status != 0);
      break;
  }
}

}  // namespace camhw
