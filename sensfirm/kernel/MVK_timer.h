#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// The callback runs in interrupt context. A timer belongs to its user and must live while it is armed.
struct MVK_timer {
  MVK_timer* next = nullptr;
  MVK_timer** link = nullptr;  // the previous one's `next`; null while not armed
  std::uint64_t deadline = 0;  // ticks of the kernel timebase
  std::uint64_t period = 0;    // ticks; 0 once only
  void (*callback)(void* context) = nullptr;
  void* context = nullptr;
};

void MVK_timer_start(MVK_timer* timer, std::uint64_t microseconds);
void MVK_timer_start_periodic(MVK_timer* timer, std::uint64_t microseconds);
void MVK_timer_cancel(MVK_timer* timer);
MVK_status MVK_timer_next_deadline(std::uint64_t* microseconds);  // MVK_ST_EMPTY when no timer is armed

void MVK_delay_us(std::int64_t microseconds);  // busy
