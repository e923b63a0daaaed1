#pragma once

#include <cstdint>

// Where the processor's time goes. All times are ticks of the kernel timebase.

struct MVK_trace_timer {
  std::uint64_t start;  // 0 while it doesn't run
  std::uint64_t total;
  std::uint64_t nested_total;
  std::uint64_t entries;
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

// Returns the previous kind. `count` counts an entry, `masked` starts the masked time. Interrupts are masked.
std::uint32_t MVK_trace_switch(std::uint32_t kind, bool count, bool masked);
void MVK_trace_irq_masked();
void MVK_trace_irq_unmasked();
