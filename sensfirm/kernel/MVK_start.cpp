#include "sensfirm/kernel/MVK_start.h"

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_timebase.h"

void MVK_start() {
  if (const auto hz = MVK_patchbay_get<std::uint32_t>("v8Fq")) _mvk_counter_hz = hz;
  Vnx_main();
  MVK_halt(MVK_HALT_MAIN_RETURNED);
}
