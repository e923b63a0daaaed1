/*
 * Carries out one change of the system's power state on the calling thread, with _mvk_power_lock
 * held. The handlers are told first. States from MVK_POWER_REDUCED up are then just recorded,
 * while for lower ones the processor sleeps and the system afterwards returns to the state it had.
 * The thread runs at urgent priority meanwhile and drops to the lowest at the end, unless another
 * change of the host is pending.
 */
#include "sensfirm/kernel/MVK_power_transition.h"

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_cache.h"
#include "sensfirm/kernel/MVK_idle.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mgmt.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_platform.h"
#include "sensfirm/kernel/MVK_power_handlers.h"
#include "sensfirm/kernel/MVK_power_record.h"
#include "sensfirm/kernel/MVK_power_state.h"
#include "sensfirm/kernel/drivers/MVK_wrapper_configuration.h"

namespace {

constexpr std::uint32_t kCalm = 0;  // below every other thread, so that the processor sleeps only when all are idle

_mvk_power_state& power = _mvk_power_states;

bool is_held() { return power.holds; }
bool host_changes() { return power.wanted_host != power.host; }
bool is_needed() {
  return is_held() || host_changes() || power.wanted_system != power.system || MVK_thread_runnable_count() > 1;
}

// The numbers have gaps: 1 to 4, 7 to 10 and 16 pass, while 0, 5 or 12 lead to a panic.
bool is_valid(std::uint32_t state) {
  return (state >= MVK_POWER_OFF && state <= MVK_POWER_SLEEP_4) ||
         (state >= MVK_POWER_RETENTION_7 && state <= MVK_POWER_REDUCED) || state == MVK_POWER_ON;
}

void wait_for_interrupt() {
  MVK_cache_clean_all();
  MVK_dev_control(&_mvk_wrapper_configuration, MVK_WRAPPER_SET_A, 1);
  if (_mvk_idle_wait()) ++_mvk_power.resume_count;
}

void idle() {
  MVK_platform_suspend(MVK_POWER_IDLE);
  if (power.retains_context) {
    ++_mvk_power.suspend_count;
    // Registers survive this wait, so the code simply goes on. In the other branch
    // MVK_power_suspend may return twice: not 0 after saving, and 0 when the context was restored
    // after a loss of power, in which case the wait is skipped.
    wait_for_interrupt();
  } else if (MVK_power_suspend()) {
    wait_for_interrupt();
    _mvk_power.marker = 0;  // the saved context is out of date from here on
  }
}

void stop(std::uint32_t state, bool report) {
  MVK_platform_suspend(state);
  if (state != MVK_POWER_OFF && !MVK_power_suspend()) return;  // power is back
  // Comes after the save, so that the saved context is in memory too. The report must also go out
  // now, as MVK_cpu_stop doesn't return; a wake-up continues from MVK_power_suspend above.
  MVK_cache_clean_all();
  if (report) MVK_mgmt_send_power_report(state);
  MVK_cpu_stop();
}

// Interrupts are masked, so whatever comes after the last check ends the sleep.
void sleep(std::uint32_t state, bool report) {
  const bool is_idle = state == MVK_POWER_IDLE;
  // Work may have turned up while the handlers ran. The sleep is then skipped, but
  // sleep_and_return still tells the handlers the way back.
  if (is_idle && is_needed()) return;
  power.system = state;
  is_idle ? idle() : stop(state, report);
  MVK_dev_control(&_mvk_wrapper_configuration, MVK_WRAPPER_SET_A, 0);
  MVK_platform_resume(state);
}

void sleep_and_return(std::uint32_t state, bool report) {
  const std::uint32_t before = power.system;
  {
    const MVK_interrupt_guard masked;
    MVK_arch_mask_fast_interrupts(true);  // one could come before the registers are restored
    sleep(state, report);
    MVK_arch_mask_fast_interrupts(false);
    // If 3 was wanted and the system was at 16, 16 is wanted again; otherwise the next pass would
    // go back to sleep. A different wish that came in meanwhile is kept.
    if (power.wanted_system == state) power.wanted_system = before;  // a sleep is asked for once
  }
  // Interrupts are enabled again here, since handlers may block.
  _mvk_power_tell(&_mvk_system_handlers, state, before);
  power.system = before;
}

// False when the idle sleep was given up.
bool tell_handlers(std::uint32_t state) {
  if (state < power.system) {
    // Only the idle sleep can be given up, and only for a hold; a state that was asked for is
    // carried through.
    const auto abandoned = state == MVK_POWER_IDLE ? is_held : [] { return false; };
    return _mvk_power_tell_down(&_mvk_system_handlers, power.system, state, abandoned);
  }
  _mvk_power_tell(&_mvk_system_handlers, power.system, state);
  return true;
}

}  // namespace

bool MVK_power_transition(std::uint32_t state, bool report) {
  if (state == power.system) return false;
  if (!is_valid(state)) MVK_panic("Invalid power state: %u", state);
  MVK_thread_set_priority(nullptr, _MVK_POWER_URGENT);
  bool abandoned;
  {
    const MVK_lock_guard guard(&_mvk_power_lock);
    abandoned = !tell_handlers(state);
    // From 16 to 10 the system stays at 10. From 16 to 3 it sleeps and is at 16 again when this
    // returns, which is what the report below then tells the host.
    if (!abandoned && state >= MVK_POWER_REDUCED)
      power.system = state;
    else if (!abandoned)
      sleep_and_return(state, report);
  }
  if (report && !abandoned) MVK_mgmt_send_power_report(power.system);
  _mvk_power_calm_down();
  return abandoned;
}

void _mvk_power_calm_down() {
  // Lowering its own priority can make another thread due; the hold puts off that switch until
  // interrupts are enabled again.
  const bool previous = MVK_preempt_hold();
  {
    const MVK_interrupt_guard masked;  // in which the host may raise the priority again
    if (!host_changes()) MVK_thread_set_priority(nullptr, kCalm);
  }
  MVK_preempt_release(previous);
}

std::uint32_t MVK_power_suspend_count() { return _mvk_power.suspend_count; }
std::uint32_t MVK_power_resume_count() { return _mvk_power.resume_count; }
