#include "sensfirm/kernel/MVK_mc_transient.h"

#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mc.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power.h"

namespace {
std::uint32_t uses = 1;  // the host's own, which ends while it sleeps
bool host_sleeps = false;
}  // namespace

void MVK_mc_transient_begin() {
  const MVK_interrupt_guard masked;
  if (!uses++) MVK_mmu_set_transient(true);
}

void MVK_mc_transient_end() {
  const MVK_interrupt_guard masked;
  if (!uses) MVK_panic("Unbalanced transients");
  if (!--uses) MVK_mmu_set_transient(false);
}

bool _mvk_mc_is_transient_open() { return uses; }

void MVK_mc_power_hook(void*, std::uint32_t from, std::uint32_t to) {
  const bool arrived = from == to;
  if (!arrived && to == MVK_POWER_ON && host_sleeps) {
    host_sleeps = false;
    MVK_mc_transient_begin();
  } else if (arrived && to <= MVK_POWER_RETENTION_8 && !host_sleeps) {
    host_sleeps = true;
    MVK_mc_transient_end();
  }
}
