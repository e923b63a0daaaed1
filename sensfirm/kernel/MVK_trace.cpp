#include "sensfirm/kernel/MVK_trace.h"

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_panic.h"

constinit _mvk_trace_state _mvk_trace{nullptr, MVK_TRACE_THREAD, false, {}};

MVK_trace_capsule* MVK_trace_capsule_new() {
  auto* capsule = static_cast<MVK_trace_capsule*>(MVK_calloc(1, sizeof(MVK_trace_capsule)));
  MVK_assert(capsule, "time_capsule", "tracekit", 271);
  return capsule;
}

const MVK_trace_capsule& MVK_trace_capsule_of(MVK_trace_kind kind) { return _mvk_trace.capsules[kind]; }

void _mvk_trace_nested(std::uint64_t now, bool masked) {
  MVK_trace_capsule& nested = _mvk_trace.capsules[MVK_TRACE_NESTED];
  _mvk_trace.nested_open = !_mvk_trace.nested_open;
  if (_mvk_trace.nested_open) {
    nested.running.begin(now, true);
    if (masked) nested.masked.begin(now, false);
    return;
  }
  const std::uint64_t running = nested.running.end(now);
  const std::uint64_t masked_time = nested.masked.end(now);
  if (!_mvk_trace.current) return;
  _mvk_trace.current->running.nested_total += running;
  _mvk_trace.current->masked.nested_total += masked_time;
}
