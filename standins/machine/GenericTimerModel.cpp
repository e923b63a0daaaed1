/*
 * Models a counter and two countdown timers as registers on the machine's bus. A timer keeps the
 * absolute time at which it is due, and reads work out the remaining time and the expired flag
 * from the clock. Each write to a timer goes through arm(), which replaces its clock alarm.
 */
#include "standins/machine/GenericTimerModel.h"

#include "hardware/GenericTimer.h"

namespace machine {
namespace {

constexpr std::uint64_t kTimers = GenericTimer::Value(0) - GenericTimer::kFrame;
constexpr std::uint64_t kTimerBytes = GenericTimer::Value(1) - GenericTimer::Value(0);
constexpr std::uint64_t kControl = GenericTimer::Control(0) - GenericTimer::Value(0);

}  // namespace

GenericTimerModel::GenericTimerModel(Machine& machine, std::function<void(unsigned)> expired)
    : machine_(machine), expired_(std::move(expired)) {
  machine.bus.attach(GenericTimer::kFrame, GenericTimer::kFrameBytes, *this);
}

std::uint64_t GenericTimerModel::read(std::uint64_t offset, unsigned) {
  const std::uint64_t now = machine_.clock.now();
  if (offset < kTimers) return now;
  const Timer& timer = timers_[(offset - kTimers) / kTimerBytes % 2];
  // The difference is cut to 32 bits, so a timer that is past due reads as negative: due at 100
  // and read at 130, it gives 0xffffffe2, or -30.
  if ((offset - kTimers) % kTimerBytes < kControl) return static_cast<std::uint32_t>(timer.due - now);
  // The expired flag is never stored, and it shows even while the timer is disabled or masked.
  return timer.control | (now >= timer.due ? GenericTimer::kExpired : 0);
}

void GenericTimerModel::write(std::uint64_t offset, unsigned, std::uint64_t value) {
  if (offset < kTimers) return;
  const unsigned index = (offset - kTimers) / kTimerBytes % 2;
  Timer& timer = timers_[index];
  if ((offset - kTimers) % kTimerBytes < kControl)
    timer.due = machine_.clock.now() + static_cast<std::uint32_t>(value);
  else
    timer.control = value & (GenericTimer::kEnable | GenericTimer::kMask);
  arm(index);
}

void GenericTimerModel::arm(unsigned index) {
  Timer& timer = timers_[index];
  if (timer.alarm) machine_.clock.cancel(*timer.alarm);
  timer.alarm.reset();
  // Masked or disabled timers get no alarm; a later write that enables one arms it with the `due`
  // it still has.
  if (timer.control != GenericTimer::kEnable) return;
  timer.alarm = machine_.clock.at(timer.due, [this, index] {
    // The key is spent once the alarm rings, and must be forgotten before the callback, which may
    // lead to another arm().
    timers_[index].alarm.reset();
    expired_(index);
  });
}

}  // namespace machine
