/*
 * Stands in for the processor on a host, with a fibre for each thread. No real exception occurs: a
 * flag marks the time spent in the dispatcher or scheduler, and MVK_arch_in_thread_context reads
 * it. The scheduler names the next context through MVK_arch_set_current_context, and
 * MVK_arch_yield then enters its fibre, so a context must have been named before that.
 */
#include "sensfirm/kernel/MVK_arch.h"

#include <new>

#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"
#include "hardware/HwInterrupt.h"
#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_stack.h"
#include "standins/machine/Fibre.h"

using machine::Fibre;

// Threads run on fibres, whose stacks are much larger than the firmware's.
struct MVK_context {
  Fibre* fibre;
  MVK_thread_entry entry;
  void* argument;
};

alignas(16) std::uint8_t _mvk_init_stack[MVK_INIT_STACK_BYTES];
alignas(16) std::uint8_t _mvk_irq_stack[MVK_IRQ_STACK_BYTES];

namespace {

bool in_exception = false;
MVK_context* current = nullptr;

void start(void* context) {
  const auto* self = static_cast<const MVK_context*>(context);
  // A switch happens with interrupts masked. A resumed thread returns to the caller of its yield,
  // but a new one has no such caller and opens them itself.
  HwOpenInterrupts();
  MVK_thread_start(self->entry, self->argument);
}

void take_interrupt() {
  in_exception = true;
  const bool reschedule = MVK_interrupt_dispatch();
  in_exception = false;
  if (reschedule) MVK_arch_yield();
}

}  // namespace

void MVK_arch_start() {
  _mvk_stack_paint(_mvk_init_stack, sizeof _mvk_init_stack);
  _mvk_stack_paint(_mvk_irq_stack, sizeof _mvk_irq_stack);
  HwInterruptEntry = take_interrupt;
}

bool MVK_arch_in_thread_context() { return !in_exception; }

MVK_context* MVK_arch_context_new(void*, MVK_thread_entry entry, void* argument) {
  auto* context = new MVK_context{nullptr, entry, argument};
  context->fibre = new Fibre(start, context);
  return context;
}

MVK_context* MVK_arch_context_adopt() { return new MVK_context{&Fibre::current(), nullptr, nullptr}; }

void MVK_arch_context_free(MVK_context* context) {
  // An adopted context has no entry, and its fibre was there before it, so only the context is
  // deleted.
  if (context && context->entry) delete context->fibre;
  delete context;
}

const mvk_exception_frame* MVK_arch_frame(const MVK_context*) { return nullptr; }

std::uint32_t MVK_backtrace(const mvk_exception_frame*, std::uint64_t*, std::uint32_t) { return 0; }

void MVK_arch_open_system_errors() {}

void MVK_arch_mask_fast_interrupts(bool) {}

void MVK_arch_set_current_context(MVK_context* context) { current = context; }

void MVK_arch_yield() {
  in_exception = true;
  MVK_schedule();
  // Cleared before the switch, because enter continues another thread, which must find itself in
  // thread context.
  in_exception = false;
  current->fibre->enter();
}

void MVK_cpu_wait() { HwWaitForInterrupt(); }

void MVK_cpu_stop() {
  HwMaskInterrupts();
  _mvk_halt_handshake();
  for (;;) {
    HwWaitForInterrupt();
    HwRead64(GenericTimer::kCounter);  // time must pass although an interrupt may be pending for ever
  }
}
