// The thread that carries out each change of power, and lets the system idle when there is nothing else to do.

#include "sensfirm/kernel/MVK_mgmt.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power_handlers.h"
#include "sensfirm/kernel/MVK_power_state.h"
#include "sensfirm/kernel/MVK_power_transition.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_timer.h"

namespace {

constexpr std::size_t kStackBytes = 0x800;
constexpr std::uint32_t kThreadClass = 2;
constexpr std::uint64_t kMinimumIdleUs = 0;  // a sleep that the next timer would end earlier isn't worth it

alignas(16) std::uint8_t stack[kStackBytes];
_mvk_power_state& power = _mvk_power_states;

// Until somebody wakes the thread, which may have happened since the pass began.
void block() { MVK_thread_control(nullptr, MVK_THREAD_STATE, MVK_THRSTATE_WAITING); }

// The alarm lives on this stack, so it must be cancelled before the return, also when something
// else has ended the wait.
void block_for(std::uint64_t microseconds) {
  MVK_timer alarm;
  alarm.callback = [](void*) { MVK_thread_wake(&power); };
  MVK_timer_start(&alarm, microseconds);
  block();
  MVK_timer_cancel(&alarm);
}

void call_hook(std::uint32_t from, std::uint32_t to) {
  if (_mvk_host_transition_hook) _mvk_host_transition_hook(nullptr, from, to);
}

void change_host_state(std::uint32_t state) {
  MVK_thread_set_priority(nullptr, _MVK_POWER_URGENT);
  {
    // Registrations are kept out until the hook and the handlers are done. The new state is
    // recorded and acknowledged only after that, so the host gets its answer when the handlers
    // have already acted.
    const MVK_lock_guard guard(&_mvk_power_lock);
    call_hook(power.host, state);
    _mvk_power_tell(&_mvk_host_handlers, power.host, state);
    call_hook(state, state);
  }
  power.host = state;
  MVK_mgmt_send_power_ack(state);
  _mvk_power_calm_down();
}

void idle() {
  std::uint64_t deadline;
  const bool has_deadline = MVK_timer_next_deadline(&deadline) == MVK_ST_OK;
  const std::uint64_t now = MVK_timebase_get_us(MVK_timebase);
  // With the minimum at 0, only a deadline that is already due keeps the system from the idle
  // sleep. If the sleep is given up because of a hold, the thread blocks; after a sleep it goes
  // through the states again.
  if (has_deadline && deadline <= now + kMinimumIdleUs)
    block_for(deadline > now ? deadline - now : 0);
  else if (MVK_power_transition(MVK_POWER_IDLE, false))
    block();
}

void serve(void*) {
  for (;;) {
    // Announced before the states are read, so a change made after the checks still finds the
    // thread waiting for this object. Each pass does one thing and then looks again; the host's
    // change goes first, and the idle sleep needs both states settled and no holds.
    MVK_thread_control(nullptr, MVK_THREAD_WAIT_OBJECT, &power);
    if (power.wanted_host != power.host)
      change_host_state(power.wanted_host);
    else if (power.wanted_system != power.system)
      MVK_power_transition(power.wanted_system, true);
    else if (power.holds)
      block();
    else
      idle();
  }
}

}  // namespace

void MVK_power_start() {
  // Without the hold the new thread could run at once, before power.thread names it and its
  // priority and class are set.
  const bool previous = MVK_preempt_hold();
  power.thread = MVK_thread_create("power", serve, nullptr, stack, sizeof stack, MVK_THREAD_MAX_PRIORITY);
  MVK_assert(power.thread != MVK_THREAD_NONE, "thread != MVK_THREAD_NONE");
  MVK_thread_set_priority(power.thread, _MVK_POWER_URGENT);
  MVK_thread_control(power.thread, MVK_THREAD_CLASS, kThreadClass);
  MVK_preempt_release(previous);
}
