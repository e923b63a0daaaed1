// A timer signals a semaphore, once or periodically. The tick's interrupt serves timers and time-outs alike.

#include "standins/rtxc/Kernel.h"

using namespace rtxc;

namespace {

void expire(void* owner) {
  _clkblk& timer = *static_cast<_clkblk*>(owner);
  // Counts from the time that was due, not from now, so that delays don't add up: due at 100 with
  // a period of 10, the next is 110.
  if (timer.period > 0) kernel.setAlarm(timer.alarm, timer.alarm.due + timer.period);
  kernel.signal(timer.semaphore);
}

}  // namespace

void rtxc_timer_ticks_per_second_set(std::uint64_t ticks) { kernel.ticksPerSecond = ticks; }

// Rounded up: nobody waits for less than was asked.
std::uint64_t rtxc_timer_convert_ms_to_ticks(std::uint64_t milliseconds) {
  // At 100 ticks per second, 15 ms give (1500 + 999) / 1000 = 2 ticks.
  return (milliseconds * kernel.ticksPerSecond + 999) / 1000;
}

void KS_ISRtick() {
  Masked masked;
  ++kernel.ticks;
  while (Alarm* alarm = kernel.alarms.first()) {
    if (alarm->due > kernel.ticks) break;
    // Removed before it rings, since expire() may list the same alarm again with a new time. The
    // loop therefore asks for the first alarm afresh each time.
    OrderedList<Alarm>::remove(*alarm);
    alarm->ring(alarm->owner);
  }
  kernel.schedule();
}

_clkblk* KS_alloc_timer() {
  Masked masked;
  for (_clkblk& timer : kernel.timers) {
    // Going through the table includes entry 0, which stands for "none" and must not be handed
    // out.
    if (timer.taken || kernel.timers.number(timer) == 0) continue;
    timer.taken = true;
    timer.alarm.ring = expire;
    timer.alarm.owner = &timer;
    return &timer;
  }
  return nullptr;
}

void KS_free_timer(_clkblk* timer) {
  // Stopped first, so that no old alarm rings once the timer has a new user.
  KS_stop_timer(timer);
  timer->taken = false;
}

void KS_start_timer(_clkblk* timer, Ticks ticks, Ticks period, SemaphoreId semaphore) {
  Masked masked;
  // Set before the restart, which signals it at once if ticks is 0 or less.
  timer->semaphore = semaphore;
  KS_restart_timer(timer, ticks, period);
}

void KS_restart_timer(_clkblk* timer, Ticks ticks, Ticks period) {
  Masked masked;
  timer->period = period;
  // Done even when the timer expires at once, because expire() counts the next period from this
  // due time: at tick 500 with a period of 10 it is 510. The alarm is then taken out again, or it
  // would ring a second time at the next tick.
  kernel.setAlarm(timer->alarm, kernel.ticks + (ticks > 0 ? ticks : 0));
  if (ticks > 0) return;
  OrderedList<Alarm>::remove(timer->alarm);
  expire(timer);
  kernel.schedule();
}

void KS_stop_timer(_clkblk* timer) {
  Masked masked;
  // Does nothing if the alarm isn't listed, so a timer that has expired or never ran may be
  // stopped too.
  OrderedList<Alarm>::remove(timer->alarm);
}
