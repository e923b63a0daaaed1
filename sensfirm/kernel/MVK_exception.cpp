/*
 * Sorts processor faults, then either lets a hook settle them or records the crash and halts. The
 * syndrome in the saved frame gives the kind, and a data abort or system error goes through the
 * list of hooks. A nesting count keeps a fault inside fault handling away from the hooks.
 */
#include "sensfirm/kernel/MVK_exception.h"

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

MVK_fault_kind kind_of(std::uint32_t syndrome) {
  // The top six bits hold the exception class: 0x96000045 gives 0x25, a data abort.
  switch (syndrome >> 26) {
    case 0x00:
    case 0x2c:
      return MVK_FAULT_UNDEFINED;
    case 0x15:
      return MVK_FAULT_SUPERVISOR_CALL;
    case 0x20:
    case 0x21:
    case 0x22:
      return MVK_FAULT_INSTRUCTION_ABORT;
    case 0x24:
    case 0x25:
    case 0x26:
      return MVK_FAULT_DATA_ABORT;
    case 0x2f:
      return MVK_FAULT_SYSTEM_ERROR;
    default:
      return MVK_FAULT_OTHER;
  }
}

constexpr std::uint32_t kVerdict = 0x9fff0000;  // of a hook's result; the rest tells more
constexpr std::uint32_t kAlsoSkips = 0x10004;
constexpr std::uint64_t kInstructionBytes = 4;

MVK_fault_hook* hooks = nullptr;
std::uint32_t nesting = 0;  // faults that are being handled

bool handle(mvk_exception_frame* frame, MVK_fault_kind kind) {
  for (const MVK_fault_hook* entry = hooks; entry; entry = entry->next) {
    const std::uint32_t result = entry->hook(frame, kind);
    // Masked, 0x10001, 0x10003 and 0x10004 all become 0x10000, while 0x80010001 keeps its top bit,
    // so the next hook is asked.
    if ((result & kVerdict) != (MVK_FAULT_HANDLED & kVerdict)) continue;
    if (result == MVK_FAULT_SKIPPED || result == kAlsoSkips) frame->elr += kInstructionBytes;
    return true;
  }
  return false;
}

}  // namespace

void MVK_fault_hook_add(MVK_fault_hook* hook) {
  const MVK_interrupt_guard masked;
  MVK_fault_hook** link = &hooks;
  while (*link) link = &(*link)->next;
  // Add a hook only once: a second time would cut the list short or close it into a loop.
  hook->next = nullptr;
  *link = hook;
}

void MVK_fault(mvk_exception_frame* frame) {
  const bool nested = nesting++;
  const MVK_fault_kind kind = kind_of(frame->esr);
  frame->far_physical = MVK_arch_virt_to_phys(frame->far);
  if (!nested && (kind == MVK_FAULT_DATA_ABORT || kind == MVK_FAULT_SYSTEM_ERROR) && handle(frame, kind)) {
    --nesting;
    return;
  }
  // The count stays raised from here, so a fault while the record is written counts as nested.
  if (!nested) MVK_arch_open_system_errors();
  MVK_crashlog_write_context(frame, kind, nullptr);
  MVK_halt(MVK_HALT_EXCEPTION);
}
