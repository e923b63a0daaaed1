// Watches the run loops. Each gets an event every 100 ms, and the system stops if one hasn't served it by the next.

#include <algorithm>
#include <new>
#include <utility>

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/Chain.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_once.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_timer.h"

namespace {

constexpr std::uint64_t kPeriodUs = 100'000;

struct Heartbeat : RunLoopEventSource {
  std::atomic<bool> pulse = false;
  Heartbeat* next = nullptr;
};

void check(void*);

Chain<Heartbeat> heartbeats;
MVK_timer timer{.callback = check};
MVK_lock lock;  // the timer's callback doesn't take it, so the list only changes while the monitor is stopped
bool stopped = false;
MVK_once followsPower;

void arm() {
  for (Heartbeat* heartbeat = heartbeats.first(); heartbeat; heartbeat = heartbeat->next) {
    heartbeat->pulse = false;
    heartbeat->signal();
  }
  MVK_timer_start(&timer, kPeriodUs);
}

void check(void*) {
  Heartbeat* heartbeat = heartbeats.first();
  while (heartbeat && heartbeat->pulse) heartbeat = heartbeat->next;
  const bool excused = !heartbeat || (RunLoop::pulseExcuse && RunLoop::pulseExcuse());
  if (!excused) MVK_panic("No pulse on %p", static_cast<void*>(heartbeat->workloop));
  arm();
}

// Tells whether it was stopped already.
bool stop() {
  if (!stopped) MVK_timer_cancel(&timer);
  return std::exchange(stopped, true);
}

void resume() {
  stopped = false;
  arm();
}

// Without power the processor serves no run loop, and the timer would be due as soon as it is back.
void followPower(void*, std::uint32_t from, std::uint32_t to) {
  if (std::min(from, to) >= MVK_POWER_IDLE) return;
  const MVK_lock_guard guard(&lock);
  if (stopped) return;
  if (to < from)
    MVK_timer_cancel(&timer);
  else
    arm();
}

bool beat(void* context) {
  static_cast<Heartbeat*>(context)->pulse = true;
  return false;
}

}  // namespace

void RunLoop::addPulseMonitor() {
  void* memory = MVK_malloc(sizeof(Heartbeat));
  if (!memory) return;
  auto* heartbeat = new (memory) Heartbeat;
  heartbeat->init(beat, heartbeat);
  addEventSource(heartbeat);

  MVK_thread_once(&followsPower, [] { MVK_power_register_handler(followPower, nullptr); });
  const MVK_lock_guard guard(&lock);
  const bool paused = stop();
  heartbeats.append(heartbeat);
  if (!paused) resume();
}

void RunLoop::pausePulseMonitor() {
  const MVK_lock_guard guard(&lock);
  stop();
}

void RunLoop::resumePulseMonitor() {
  const MVK_lock_guard guard(&lock);
  if (stopped) resume();
}
