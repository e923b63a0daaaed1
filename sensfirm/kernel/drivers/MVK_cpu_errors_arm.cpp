#include "sensfirm/kernel/MVK_core.h"
#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_mgmt.h"
#include "sensfirm/kernel/MVK_system_register_arm.h"
#include "sensfirm/kernel/drivers/MVK_cpu_errors.h"

namespace {

constexpr std::uint64_t kRaised = 1 << 2;
constexpr std::uint64_t kFatal = 1 << 4;

std::uint32_t on_fault(mvk_exception_frame*, std::uint32_t kind) {
  if (kind != MVK_FAULT_SYSTEM_ERROR || !MVK_core_kind()) return MVK_FAULT_NOT_HANDLED;
  const std::uint64_t errors = MVK_READ_SYSTEM(s3_3_c15_c8_0);
  if ((errors & (kRaised | kFatal)) != kRaised || MVK_mgmt_is_up()) return MVK_FAULT_NOT_HANDLED;
  MVK_WRITE_SYSTEM(s3_3_c15_c8_0, errors & ~kRaised);
  return MVK_FAULT_HANDLED;
}

MVK_fault_hook hook{on_fault, nullptr};

}  // namespace

void _mvk_cpu_watch_errors() { MVK_fault_hook_add(&hook); }
