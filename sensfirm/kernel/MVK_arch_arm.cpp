/*
 * Carries the kernel's threads on a 64-bit ARM processor. Threads run at exception level 1 on the
 * stack pointer of level 0, handlers on that of level 1, and this choice of stack is also how the
 * code tells the two apart. A yield is a supervisor call, so it takes the same way through the
 * saved frame and MVK_schedule as an interrupt that asks for another thread. Any other synchronous
 * exception ends in MVK_fault.
 */
#include "sensfirm/kernel/MVK_arch.h"

#include "hardware/Hw.h"
#include "hardware/HwInterrupt.h"
#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_system_register_arm.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_vm.h"

struct MVK_context {
  mvk_exception_frame frame;
};

// From Exceptions.S, which calls the functions below with the frame of what was interrupted.
extern "C" {
extern char _mvk_vectors[], _mvk_irq_stack_top[];
void _mvk_synchronous(mvk_exception_frame* frame);
void _mvk_interrupt(mvk_exception_frame* frame);
void _mvk_fast_interrupt(mvk_exception_frame* frame);
void _mvk_fault(mvk_exception_frame* frame);
}

namespace {

constexpr std::uint64_t kThreadState = 4;  // SPSR: exception level 1 on the thread's stack, nothing masked
constexpr std::uint64_t kFloatAccess = 3 << 20;
constexpr std::uint64_t kStackAlignment = 16;

constexpr unsigned kSupervisorCall = 0x15;
constexpr std::uint64_t kPageOffset = 0xfff;

bool read_record(std::uint64_t address, std::uint64_t words[2]) {
  const std::uint64_t last = address + 2 * sizeof *words - 1;
  // Both ends are tested because a record may cross into another page: one at 0x1ff8 ends at
  // 0x2007. A broken frame pointer thus ends the walk instead of causing a fault within it.
  if (address % sizeof *words || !MVK_vm_is_normal_memory(address) || !MVK_vm_is_normal_memory(last)) return false;
  const auto* record = reinterpret_cast<const std::uint64_t*>(address);
  words[0] = record[0];
  words[1] = record[1];
  return true;
}

constexpr _mvk_stack_view kStacks{read_record, MVK_vm_is_executable};

}  // namespace

void MVK_arch_start() {
  // One statement sets the handlers' stack and returns to the thread's, so the compiler can't use
  // the stack in between. This precedes the vectors, and system errors come last, since one that
  // is pending may be taken at once.
  asm volatile("msr spsel, #1\n\tmov sp, %0\n\tmsr spsel, #0" : : "r"(_mvk_irq_stack_top) : "memory");
  MVK_arch_set_current_context(nullptr);
  MVK_WRITE_SYSTEM(vbar_el1, reinterpret_cast<std::uintptr_t>(_mvk_vectors));
  MVK_arch_open_system_errors();
}

void MVK_arch_open_system_errors() { asm volatile("msr daifclr, #4" : : : "memory"); }

void MVK_arch_mask_fast_interrupts(bool masked) {
  if (masked)
    asm volatile("msr daifset, #1" : : : "memory");
  else
    asm volatile("msr daifclr, #1" : : : "memory");
}

bool MVK_arch_in_thread_context() { return !MVK_READ_SYSTEM(spsel); }

MVK_context* MVK_arch_context_new(void* stack_top, MVK_thread_entry entry, void* argument) {
  MVK_context* context = MVK_arch_context_adopt();
  if (!context) return nullptr;
  mvk_exception_frame& frame = context->frame;
  // The first switch to this context loads these registers as if the thread had been interrupted:
  // x0 and x1 are the two arguments of MVK_thread_start, and the marker in x29 is where a
  // backtrace stops.
  frame.x[0] = reinterpret_cast<std::uintptr_t>(entry);
  frame.x[1] = reinterpret_cast<std::uintptr_t>(argument);
  frame.x[29] = _MVK_END_OF_FRAMES;
  // The processor wants 16-byte alignment for accesses through the stack pointer. Rounding goes
  // down, to stay within the stack: 0x1238 becomes 0x1230.
  frame.sp = reinterpret_cast<std::uintptr_t>(stack_top) & ~(kStackAlignment - 1);
  frame.elr = reinterpret_cast<std::uintptr_t>(&MVK_thread_start);
  frame.spsr = kThreadState;
  frame.cpacr = kFloatAccess;
  return context;
}

// The first exception fills it.
MVK_context* MVK_arch_context_adopt() { return static_cast<MVK_context*>(MVK_calloc(1, sizeof(MVK_context))); }

void MVK_arch_context_free(MVK_context* context) { MVK_free(context); }

const mvk_exception_frame* MVK_arch_frame(const MVK_context* context) { return &context->frame; }

void MVK_arch_set_current_context(MVK_context* context) {
  MVK_WRITE_SYSTEM(tpidrro_el0, reinterpret_cast<std::uintptr_t>(context));
}

void MVK_arch_yield() { asm volatile("svc #0" : : : "memory"); }

void _mvk_synchronous(mvk_exception_frame* frame) {
  if (MVK_READ_SYSTEM(esr_el1) >> 26 == kSupervisorCall)
    MVK_schedule();
  else
    _mvk_fault(frame);
}

void _mvk_interrupt(mvk_exception_frame*) {
  if (MVK_interrupt_dispatch()) MVK_schedule();
}

void _mvk_fast_interrupt(mvk_exception_frame*) { MVK_fast_interrupt_dispatch(); }

void _mvk_fault(mvk_exception_frame* frame) {
  // Both registers are overwritten by the next exception that reports through them, so they are
  // saved before MVK_fault runs.
  frame->esr = MVK_READ_SYSTEM(esr_el1);
  frame->far = MVK_READ_SYSTEM(far_el1);
  MVK_fault(frame);
}

std::uint32_t MVK_backtrace(const mvk_exception_frame* frame, std::uint64_t* words, std::uint32_t capacity) {
  const auto* own = static_cast<const std::uintptr_t*>(__builtin_frame_address(0));
  return _mvk_walk_stack(kStacks, frame, *own, words, capacity);  // the caller's: this frame may be gone by then
}

void MVK_cpu_stop() {
  HwMaskInterrupts();
  _mvk_halt_handshake();
  asm volatile("isb\n\tdsb sy" : : : "memory");
  for (;;) {
    HwWaitForInterrupt();
    MVK_now();  // time must pass although an interrupt may be pending for ever
  }
}

std::uint64_t MVK_arch_virt_to_phys(std::uint64_t address) {
  constexpr std::uint64_t kFailed = 1;
  constexpr std::uint64_t kAddress = 0xffff'ffff'f000;
  // The result comes back in a register that an interrupt handler doing its own translation would
  // overwrite. If 0x1234 lies in the page at 0x80004000, the answer is 0x80004234.
  const bool open = HwMaskInterrupts();
  asm volatile("at s1e1r, %0\n\tisb" : : "r"(address) : "memory");
  const std::uint64_t result = MVK_READ_SYSTEM(par_el1);
  if (open) HwOpenInterrupts();
  return result & kFailed ? ~std::uint64_t{0} : (result & kAddress) | (address & kPageOffset);
}

void MVK_arch_invalidate_tlb() { asm volatile("dsb ishst\n\ttlbi vmalle1\n\tdsb ish\n\tisb" : : : "memory"); }

void MVK_arch_invalidate_tlb_entry(std::uint64_t address) {
  // The instruction takes a page number, so 0x12345678 goes in as 0x12345. It drops last-level
  // entries only; after a change to a table above them, use MVK_arch_invalidate_tlb.
  constexpr std::uint64_t kPage = 0xfff'ffff'ffff;  // bits 12-55
  asm volatile("dsb ishst\n\ttlbi vaale1, %0\n\tdsb ish\n\tisb" : : "r"(address >> 12 & kPage) : "memory");
}
