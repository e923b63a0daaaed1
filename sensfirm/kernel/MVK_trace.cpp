#include "sensfirm/kernel/MVK_trace.h"

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_timebase.h"

namespace {

MVK_trace_capsule capsules[MVK_TRACE_IDLE + 1];  // by kind; the first two stay unused
MVK_trace_capsule* current = nullptr;
std::uint32_t current_kind = MVK_TRACE_THREAD;
bool nested_open = false;

void begin(MVK_trace_timer& timer, std::uint64_t now, bool count) {
  timer.start = now;
  timer.entries += count;
}

std::uint64_t end(MVK_trace_timer& timer, std::uint64_t now) {
  const std::uint64_t elapsed = timer.start ? now - timer.start : 0;
  timer.start = 0;
  timer.total += elapsed;
  return elapsed;
}

void open_nested(std::uint64_t now, bool masked) {
  MVK_trace_capsule& nested = capsules[MVK_TRACE_NESTED];
  begin(nested.running, now, true);
  if (masked) begin(nested.masked, now, false);
  nested_open = true;
}

void close_nested(std::uint64_t now) {
  MVK_trace_capsule& nested = capsules[MVK_TRACE_NESTED];
  const std::uint64_t running = end(nested.running, now);
  const std::uint64_t masked = end(nested.masked, now);
  nested_open = false;
  if (!current) return;
  current->running.nested_total += running;
  current->masked.nested_total += masked;
}

void enter(std::uint32_t kind, std::uint64_t now, bool count, bool masked) {
  if (current) {
    end(current->running, now);
    end(current->masked, now);
  }
  current = kind == MVK_TRACE_THREAD ? _mvk_current_thread->capsule : &capsules[kind];
  current_kind = kind;
  begin(current->running, now, count);
  if (masked) begin(current->masked, now, false);
}

}  // namespace

MVK_trace_capsule* MVK_trace_capsule_new() {
  auto* capsule = static_cast<MVK_trace_capsule*>(MVK_calloc(1, sizeof(MVK_trace_capsule)));
  MVK_assert(capsule, "time_capsule", "tracekit", 271);
  return capsule;
}

const MVK_trace_capsule& MVK_trace_capsule_of(MVK_trace_kind kind) { return capsules[kind]; }

std::uint32_t MVK_trace_switch(std::uint32_t kind, bool count, bool masked) {
  const std::uint32_t previous = current_kind;
  if (kind < MVK_TRACE_THREAD || kind > MVK_TRACE_IDLE || _mvk_current_thread == MVK_THREAD_INIT_THREAD)
    return previous;
  const std::uint64_t now = MVK_now();
  if (nested_open)
    close_nested(now);
  else if (kind == MVK_TRACE_NESTED)
    open_nested(now, masked);
  else
    enter(kind, now, count, masked);
  return previous;
}

void MVK_trace_irq_masked() {
  if (current) begin(current->masked, MVK_now(), true);
}

void MVK_trace_irq_unmasked() {
  if (current) end(current->masked, MVK_now());
}
