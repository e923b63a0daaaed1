/*
 * Opens the devices of the wrapper, tells them of suspend and resume, and keeps account of the
 * time awake and asleep. MVK_platform_suspend and MVK_platform_resume are called in pairs around a
 * sleep; both go through the control method of _mvk_platform, which passes the function on to the
 * sleepers concerned by the given state. Opening has to come first, since it sets the timebase
 * from which the times are read.
 */
#include "sensfirm/kernel/MVK_platform.h"

#include <ranges>

#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_statistics.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_trace.h"
#include "sensfirm/kernel/MVK_wrapper.h"
#include "sensfirm/kernel/drivers/MVK_cpu_control.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"
#include "sensfirm/kernel/drivers/MVK_timesync.h"
#include "sensfirm/kernel/drivers/MVK_wrapper_configuration.h"

namespace {

MVK_device* const kOpened[] = {
    &_mvk_wrapper_configuration, &_mvk_icu, &_mvk_counter, &_mvk_cpu_timer, &_mvk_timesync, &_mvk_inbox, &_mvk_outbox,
    &_mvk_cpu_control,
};

// In the order of suspending; they resume the other way round.
struct Sleeper {
  MVK_device* device;
  std::uint32_t up_to;  // the lightest power state that it must know of
};
const Sleeper kSleepers[] = {
    {&_mvk_timesync, MVK_POWER_ON},
    {&_mvk_inbox, MVK_POWER_RETENTION_8},
    {&_mvk_outbox, MVK_POWER_RETENTION_8},
    {&_mvk_icu, MVK_POWER_RETENTION_8},
    {&_mvk_wrapper_configuration, MVK_POWER_RETENTION_8},
    {&_mvk_cpu_control, MVK_POWER_ON},
};

// Microseconds.
struct {
  std::uint64_t last_suspend;
  std::uint64_t last_resume;
  std::uint64_t awake;
  std::uint64_t asleep;
} times;

MVK_status open(MVK_device* self) {
  if (MVK_dev_map(self) != MVK_ST_OK) return MVK_ST_FAILED;
  // Set before the first device is initialised, so the globals already name the devices while the
  // drivers start.
  MVK_interrupt_controller = &_mvk_icu;
  MVK_timebase = &_mvk_counter;
  MVK_decrementer = &_mvk_cpu_timer;
  for (MVK_device* device : kOpened) {
    const MVK_status status = MVK_dev_control(device, MVK_DEV_INIT);
    if (status != MVK_ST_OK) return status;
  }
  if (MVK_mbi_endpoint_map(0)) return MVK_ST_OK;  // opened again
  MVK_status status = MVK_mbi_open(0, &_mvk_inbox, &_mvk_outbox, MVK_mbi_endpoints);
  if (status == MVK_ST_OK) status = MVK_mbi_open_kernel_endpoints();
  return status == MVK_ST_OK ? MVK_statistics_init() : status;
}

// Deeper sleeps have lower numbers. For MVK_POWER_IDLE, 9, just the two devices with the limit
// MVK_POWER_ON are told; for 8 or less all six are. The device's answer is dropped, so a suspend
// goes on even when one of them fails.
void tell(const Sleeper& sleeper, std::uint32_t function, std::uint32_t power_state) {
  if (power_state <= sleeper.up_to) MVK_dev_control(sleeper.device, function, power_state);
}

MVK_status control(MVK_device* self, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
    case MVK_DEV_RESET:
      return open(self);
    case MVK_DEV_SUSPEND:
      for (const Sleeper& sleeper : kSleepers) tell(sleeper, function, argument.as<std::uint32_t>());
      return MVK_ST_OK;
    case MVK_DEV_RESUME:
      for (const Sleeper& sleeper : std::views::reverse(kSleepers))
        tell(sleeper, function, argument.as<std::uint32_t>());
      return MVK_ST_OK;
    default:
      return MVK_dev_default_control(self, function, argument, out);
  }
}

MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, MVK_unimplemented};

}  // namespace

MVK_device _mvk_platform{methods, MVK_WRAPPER, MVK_WRAPPER_SIZE, 0};

std::uint32_t MVK_platform_suspend(std::uint32_t power_state) {
  MVK_dev_control(&_mvk_platform, MVK_DEV_SUSPEND, power_state);
  // Read after the devices are suspended, so their suspending counts as time awake; in the same
  // way their resuming counts as time asleep. As last_resume starts at 0, the first stretch is
  // counted from the zero of the timebase.
  times.last_suspend = MVK_timebase_get_us(MVK_timebase);
  times.awake += times.last_suspend - times.last_resume;
  MVK_trace_switch(MVK_TRACE_IDLE, MVK_TRACE_COUNT | MVK_TRACE_MASKED);
  return 0;
}

std::uint32_t MVK_platform_resume(std::uint32_t power_state) {
  MVK_dev_control(&_mvk_platform, MVK_DEV_RESUME, power_state);
  MVK_trace_switch(MVK_TRACE_THREAD);
  times.last_resume = MVK_timebase_get_us(MVK_timebase);
  times.asleep += times.last_resume - times.last_suspend;
  return 0;
}

// Counts finished stretches; the current one is added at the next suspend. With 300 us awake and
// 700 asleep, 300 * 100 / 1000 gives 30, rounded down. Before the first suspend the total is 0.
std::uint32_t MVK_platform_awake_percent() {
  const std::uint64_t total = times.awake + times.asleep;
  return total ? times.awake * 100 / total : 100;
}

std::uint64_t MVK_platform_awake_us() { return times.awake; }
std::uint64_t MVK_platform_asleep_us() { return times.asleep; }
