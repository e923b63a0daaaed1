/*
 * Waits with register retention if both retention bits of AIDR_EL1 are set, else plainly,
 * reporting no loss.
 */
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_idle.h"
#include "sensfirm/kernel/MVK_system_register_arm.h"

bool _mvk_idle_wait() {
  constexpr std::uint64_t kRetention = 3 << 2;
  if ((MVK_READ_SYSTEM(aidr_el1) & kRetention) == kRetention) return MVK_cpu_retention_wait();
  MVK_cpu_wait();
  return false;
}
