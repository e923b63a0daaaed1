/*
 * Masks and opens the processor's interrupts, and passes work on single sources to the interrupt
 * controller's device. Both dispatchers wrap the controller's call in trace events, and differ in
 * the argument that tells it which kind came in. The controller must have been opened before
 * sources are used.
 */
#include "sensfirm/kernel/MVK_interrupt.h"

#include "hardware/HwInterrupt.h"
#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_trace.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"

MVK_device* MVK_interrupt_controller = nullptr;

bool MVK_interrupts_disable() {
  const bool enabled = HwMaskInterrupts();
  // Traced only on a real change, so nested guards leave a single pair of events.
  if (enabled) MVK_trace_irq_masked();
  return enabled;
}

void MVK_interrupts_restore(bool enabled) {
  if (!enabled) return;
  // Comes before opening, so that the event is written while interrupts are still masked.
  MVK_trace_irq_unmasked();
  HwOpenInterrupts();
}

bool MVK_are_interrupts_enabled() { return HwInterruptsOpen(); }

bool MVK_interrupt_enable(MVK_interrupt_id id) {
  // Any other result, an error included, reads as "was not enabled".
  return MVK_dev_call({MVK_interrupt_controller, "enable"}, MVK_ICU_ENABLE, id, 1) == MVK_ICU_WAS_ENABLED;
}

bool MVK_interrupt_disable(MVK_interrupt_id id) {
  return MVK_dev_call({MVK_interrupt_controller, "enable"}, MVK_ICU_ENABLE, id, 0) == MVK_ICU_WAS_ENABLED;
}

MVK_status MVK_interrupt_set_handler(MVK_interrupt_id id, MVK_interrupt_handler handler, void* context) {
  return MVK_dev_call(MVK_interrupt_controller, MVK_ICU_SET_HANDLER, id, handler, context);
}

bool MVK_interrupt_has_handler(MVK_interrupt_id id) {
  std::uint64_t entry;
  // Only the presence of an entry counts; its value is ignored.
  return MVK_hash_get(&static_cast<MVK_icu_device*>(MVK_interrupt_controller)->handlers, id, &entry) == MVK_ST_OK;
}

bool MVK_interrupt_dispatch() {
  MVK_trace_switch(MVK_TRACE_INTERRUPT, MVK_TRACE_COUNT | MVK_TRACE_MASKED);
  MVK_dev_call(MVK_interrupt_controller, MVK_ICU_DISPATCH, 0);
  MVK_trace_switch(MVK_TRACE_THREAD);
  // Tells the caller whether a handler made a thread switch due.
  return _mvk_reschedule_pending;
}

// Comes in any context, also while interrupts are masked, and never switches threads.
void MVK_fast_interrupt_dispatch() {
  MVK_trace_switch(MVK_TRACE_NESTED, MVK_TRACE_COUNT | MVK_TRACE_MASKED);
  MVK_dev_call(MVK_interrupt_controller, MVK_ICU_DISPATCH, 1);
  MVK_trace_switch(MVK_TRACE_THREAD);  // only ends the nested event
}
