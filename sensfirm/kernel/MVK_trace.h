#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_timebase.h"

// Where the processor's time goes. All times are ticks of the kernel timebase.

struct MVK_trace_timer {
  std::uint64_t start;  // 0 while it doesn't run
  std::uint64_t total;
  std::uint64_t nested_total;
  std::uint64_t entries;

  void begin(std::uint64_t now, bool count) {
    start = now;
    entries += count;
  }

  std::uint64_t end(std::uint64_t now) {
    if (!start) return 0;
    const std::uint64_t elapsed = now - start;
    start = 0;
    total += elapsed;
    return elapsed;
  }
};

struct MVK_trace_capsule {
  MVK_trace_timer running;  // time in the context
  MVK_trace_timer masked;   // thereof with interrupts masked
};

enum MVK_trace_kind : std::uint32_t {
  MVK_TRACE_THREAD = 1,
  MVK_TRACE_SCHEDULER = 2,
  MVK_TRACE_INTERRUPT = 3,
  MVK_TRACE_NESTED = 4,  // accounted inside the context that it interrupts
  MVK_TRACE_IDLE = 5,
};

MVK_trace_capsule* MVK_trace_capsule_new();
const MVK_trace_capsule& MVK_trace_capsule_of(MVK_trace_kind kind);  // not of threads, which have their own

struct _mvk_trace_state {
  MVK_trace_capsule* current;
  std::uint32_t kind;
  bool nested_open;
  MVK_trace_capsule capsules[MVK_TRACE_IDLE + 1];  // by kind; the first two stay unused

  void enter(std::uint32_t next, std::uint64_t now, bool count, bool masked) {
    if (MVK_trace_capsule* left = current) {
      left->running.end(now);
      left->masked.end(now);
    }
    MVK_trace_capsule* entered = next == MVK_TRACE_THREAD ? _mvk_current_thread->capsule : &capsules[next];
    entered->running.begin(now, count);
    if (masked) entered->masked.begin(now, false);
    current = entered;
    kind = next;
  }
};
extern _mvk_trace_state _mvk_trace;
void _mvk_trace_nested(std::uint64_t now, bool masked);  // opens a nested event, or closes the open one

// These run at every switch of threads, so they are inline.

// What MVK_trace_switch does beside the switch.
enum MVK_trace_switch_option : std::uint32_t {
  MVK_TRACE_COUNT = 1 << 0,   // counts an entry
  MVK_TRACE_MASKED = 1 << 1,  // starts the masked time
};

// Returns the previous kind. Interrupts are masked.
inline std::uint32_t MVK_trace_switch(std::uint32_t kind, std::uint32_t options = 0) {
  const bool count = options & MVK_TRACE_COUNT, masked = options & MVK_TRACE_MASKED;
  const std::uint32_t previous = _mvk_trace.kind;
  if (kind < MVK_TRACE_THREAD || kind > MVK_TRACE_IDLE || _mvk_current_thread == MVK_THREAD_INIT_THREAD)
    return previous;
  if (_mvk_trace.nested_open || kind == MVK_TRACE_NESTED)
    _mvk_trace_nested(MVK_now(), masked);
  else
    _mvk_trace.enter(kind, MVK_now(), count, masked);
  return previous;
}

inline void MVK_trace_irq_masked() {
  if (_mvk_trace.current) _mvk_trace.current->masked.begin(MVK_now(), true);
}

// A switch in between has ended the masked time.
inline void MVK_trace_irq_unmasked() {
  if (_mvk_trace.current && _mvk_trace.current->masked.start) _mvk_trace.current->masked.end(MVK_now());
}
