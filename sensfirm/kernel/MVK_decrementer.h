#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"

// Down-counters are devices with these methods. The kernel's, which serves its timers, is set when it is opened.
extern MVK_device* MVK_decrementer;

inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_interrupt_handler, void* context)> MVK_DECREMENTER_SET_HANDLER{3};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint64_t ticks)> MVK_DECREMENTER_SET{4};  // from now
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint64_t* ticks)> MVK_DECREMENTER_REMAINING{6};
inline constexpr MVK_slot<std::uint64_t(MVK_device*, std::uint64_t ticks)> MVK_DECREMENTER_TO_US{7};  // rounds up
inline constexpr MVK_slot<std::uint64_t(MVK_device*, std::uint64_t us)> MVK_DECREMENTER_FROM_US{8};   // rounds up
inline constexpr std::uint32_t MVK_DECREMENTER_FREQUENCY = 61;  // control functions: Hz
inline constexpr std::uint32_t MVK_DECREMENTER_ENABLE = 62;     // 1, or 0 to stop

void MVK_decrementer_set_us(MVK_device* decrementer, std::int64_t microseconds);   // from now
void MVK_decrementer_set_at(MVK_device* decrementer, std::uint64_t microseconds);  // a time of the kernel timebase

// The physical timer of the processor.
struct MVK_cpu_timer_device : MVK_device {
  MVK_interrupt_id line;
  MVK_interrupt_id expiry_line;  // raised by software to run the handler; 0 runs it on the timer's own line
  std::uint32_t frequency;       // Hz
  std::uint32_t ticks_per_us;    // 0 when the frequency isn't a multiple of 1 MHz
  std::uint64_t remaining;       // of a deadline beyond what the hardware can hold
  MVK_interrupt_handler handler;
  void* handler_context;
};
extern MVK_cpu_timer_device _mvk_cpu_timer;
