// All pages of the transient type name one slot of the memory attributes, so changing that slot changes them all.

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_system_register_arm.h"

void MVK_mmu_set_transient(bool ordinary) {
  constexpr std::uint64_t kAttributes = std::uint64_t{0xff} << 40;  // slot 5 of MAIR_EL1; 0 is device memory
  const std::uint64_t slots = MVK_READ_SYSTEM(mair_el1);
  asm volatile("dsb sy" : : : "memory");
  MVK_WRITE_SYSTEM(mair_el1, ordinary ? slots | kAttributes : slots & ~kAttributes);
  MVK_arch_invalidate_tlb();
}
