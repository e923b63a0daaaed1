#include "sensfirm/kernel/MVK_cycles.h"
#include "sensfirm/kernel/MVK_system_register_arm.h"

namespace {
constexpr std::uint64_t kEnable = 1;         // PMCR_EL0
constexpr std::uint64_t kCycles = 1u << 31;  // PMCNTENSET_EL0 and PMCNTENCLR_EL0
}  // namespace

MVK_cycles::MVK_cycles() : control_(MVK_READ_SYSTEM(pmcr_el0)), enabled_(MVK_READ_SYSTEM(pmcntenset_el0)) {
  MVK_WRITE_SYSTEM(pmcntenset_el0, kCycles);
  MVK_WRITE_SYSTEM(pmcr_el0, control_ | kEnable);
}

MVK_cycles::~MVK_cycles() {
  MVK_WRITE_SYSTEM(pmcr_el0, control_);
  if (!(enabled_ & kCycles)) MVK_WRITE_SYSTEM(pmcntenclr_el0, kCycles);
}

std::uint64_t MVK_cycles::count() const { return MVK_READ_SYSTEM(pmccntr_el0); }
