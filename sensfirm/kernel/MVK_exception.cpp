#include "sensfirm/kernel/MVK_exception.h"

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

enum Kind : std::uint32_t {
  kUndefined = 1,
  kSupervisorCall = 2,
  kInstructionAbort = 3,
  kDataAbort = 4,
  kOther = 9,
  kSystemError = 10,
};

Kind kind_of(std::uint32_t syndrome) {
  switch (syndrome >> 26) {
    case 0x00:
    case 0x2c:
      return kUndefined;
    case 0x15:
      return kSupervisorCall;
    case 0x20:
    case 0x21:
    case 0x22:
      return kInstructionAbort;
    case 0x24:
    case 0x25:
    case 0x26:
      return kDataAbort;
    case 0x2f:
      return kSystemError;
    default:
      return kOther;
  }
}

// Results of hooks.
constexpr std::uint32_t kVerdict = 0x9fff0000;
constexpr std::uint32_t kHandled = 0x10000;
constexpr std::uint32_t kSkip[] = {0x10003, 0x10004};
constexpr std::uint64_t kInstructionBytes = 4;

MVK_fault_hook* hooks = nullptr;
std::uint32_t nesting = 0;  // faults that are being handled

bool handle(mvk_exception_frame* frame, Kind kind) {
  for (const MVK_fault_hook* entry = hooks; entry; entry = entry->next) {
    const std::uint32_t result = entry->hook(frame, kind);
    if ((result & kVerdict) != kHandled) continue;
    if (result == kSkip[0] || result == kSkip[1]) frame->elr += kInstructionBytes;
    return true;
  }
  return false;
}

}  // namespace

void MVK_fault_hook_add(MVK_fault_hook* hook) {
  const MVK_interrupt_guard masked;
  MVK_fault_hook** link = &hooks;
  while (*link) link = &(*link)->next;
  hook->next = nullptr;
  *link = hook;
}

void MVK_fault(mvk_exception_frame* frame) {
  const bool nested = nesting++;
  const Kind kind = kind_of(frame->esr);
  frame->far_physical = MVK_arch_virt_to_phys(frame->far);
  if (!nested && (kind == kDataAbort || kind == kSystemError) && handle(frame, kind)) {
    --nesting;
    return;
  }
  if (!nested) MVK_arch_open_system_errors();
  MVK_crashlog_write_context(frame, kind, nullptr);
  MVK_halt(MVK_HALT_EXCEPTION);
}
