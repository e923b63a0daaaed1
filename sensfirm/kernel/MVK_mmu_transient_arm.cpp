#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_mmu.h"

void MVK_mmu_set_transient(bool ordinary) {
  constexpr std::uint64_t kAttributes = std::uint64_t{0xff} << 40;  // slot 5 of MAIR_EL1; 0 is device memory
  std::uint64_t slots;
  asm volatile("mrs %0, mair_el1" : "=r"(slots));
  slots = ordinary ? slots | kAttributes : slots & ~kAttributes;
  asm volatile("dsb sy\n\tmsr mair_el1, %0\n\tisb" : : "r"(slots) : "memory");
  MVK_arch_invalidate_tlb();
}
