#include "sensfirm/kernel/MVK_platform.h"

#include <ranges>

#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_wrapper.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"
#include "sensfirm/kernel/drivers/MVK_timesync.h"

namespace {

MVK_device* const kOpened[] = {&_mvk_icu, &_mvk_counter, &_mvk_cpu_timer, &_mvk_timesync, &_mvk_inbox, &_mvk_outbox};

// In the order of suspending; they resume the other way round.
struct Sleeper {
  MVK_device* device;
  std::uint32_t up_to;  // the lightest power state that it must know of
};
const Sleeper kSleepers[] = {{&_mvk_timesync, MVK_POWER_ON}, {&_mvk_icu, MVK_POWER_RETENTION_8}};

MVK_status open(MVK_device* self) {
  if (MVK_dev_map(self) != MVK_ST_OK) return MVK_ST_FAILED;
  MVK_interrupt_controller = &_mvk_icu;
  MVK_timebase = &_mvk_counter;
  MVK_decrementer = &_mvk_cpu_timer;
  for (MVK_device* device : kOpened) {
    const MVK_status status = MVK_dev_control(device, MVK_DEV_INIT);
    if (status != MVK_ST_OK) return status;
  }
  if (MVK_mbi_endpoint_map(0)) return MVK_ST_OK;  // opened again
  const MVK_status status = MVK_mbi_open(0, &_mvk_inbox, &_mvk_outbox, MVK_mbi_endpoints);
  return status == MVK_ST_OK ? MVK_mbi_open_kernel_endpoints() : status;
}

void tell(const Sleeper& sleeper, std::uint32_t function, std::uint32_t power_state) {
  if (power_state <= sleeper.up_to) MVK_dev_control(sleeper.device, function, power_state);
}

MVK_status control(MVK_device* self, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  switch (function) {
    case MVK_DEV_INIT:
    case MVK_DEV_RESET:
      return open(self);
    case MVK_DEV_STOP:
      return MVK_ST_OK;
    case MVK_DEV_SUSPEND:
      for (const Sleeper& sleeper : kSleepers) tell(sleeper, function, argument.as<std::uint32_t>());
      return MVK_ST_OK;
    case MVK_DEV_RESUME:
      for (const Sleeper& sleeper : std::views::reverse(kSleepers))
        tell(sleeper, function, argument.as<std::uint32_t>());
      return MVK_ST_OK;
    case MVK_DEV_METHOD:
      return MVK_dev_get_method(self, argument, out);
    default:
      return MVK_ST_BAD_FUNCTION;
  }
}

const MVK_method methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, MVK_unimplemented};

}  // namespace

MVK_device _mvk_platform{methods, MVK_WRAPPER, MVK_WRAPPER_SIZE, 0};
