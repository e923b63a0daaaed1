/*
 * Couples a kernel timer to an event source: the expiry only signals, and the action follows on
 * the loop's thread.
 */
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

void TimerRunLoopEventSource::arm() { start(interval, periodic ? interval : 0); }

void TimerRunLoopEventSource::start(std::uint64_t delay, std::uint64_t period) {
  // Precedes the timer's start, because a signal to a disabled source is lost.
  enable();
  if (period)
    MVK_timer_start_periodic(&timer, period);
  else
    MVK_timer_start(&timer, delay);
}

void TimerRunLoopEventSource::disarm() {
  disable();
  MVK_timer_cancel(&timer);
}

void TimerRunLoopEventSource::cancel() {
  disarm();
  clearPending();
}

void TimerRunLoopEventSource::signalSource(void* source) { static_cast<TimerRunLoopEventSource*>(source)->signal(); }

void DelayedRunLoopEventSource::arm() {
  if (interval) return TimerRunLoopEventSource::arm();
  // Otherwise an earlier start could still expire and signal once more.
  MVK_timer_cancel(&timer);
  enable();
  signal();
}
