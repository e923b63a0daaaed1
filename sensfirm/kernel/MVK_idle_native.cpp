/*
 * Waits plainly and returns false, as no registers were lost.
 */
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_idle.h"

bool _mvk_idle_wait() {
  MVK_cpu_wait();
  return false;
}
