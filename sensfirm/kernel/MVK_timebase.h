#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_device.h"

// Timebases are devices with these methods. The kernel's, which all its times refer to, is set when it is opened.
extern MVK_device* MVK_timebase;

inline constexpr MVK_slot<std::uint64_t(MVK_device*)> MVK_TIMEBASE_READ{3};                        // ticks
inline constexpr MVK_slot<std::uint64_t(MVK_device*, std::uint64_t ticks)> MVK_TIMEBASE_SET{4};    // returns 1
inline constexpr MVK_slot<std::uint64_t(MVK_device*, std::uint64_t ticks)> MVK_TIMEBASE_TO_US{5};  // rounds down
inline constexpr MVK_slot<std::uint64_t(MVK_device*, std::uint64_t us)> MVK_TIMEBASE_FROM_US{6};
inline constexpr std::uint32_t MVK_TIMEBASE_FREQUENCY = 61;  // control function: Hz

std::uint64_t MVK_timebase_get_us(MVK_device* timebase);
void MVK_timebase_apply_us(MVK_device* timebase, std::int64_t microseconds);  // sets the time; not to a negative one

// Ticks of the kernel timebase; 0 before it is opened.
inline std::uint64_t MVK_now() {
  const bool open = MVK_timebase && MVK_timebase->flags & MVK_DEV_MAPPED;
  return open ? MVK_dev_call(MVK_timebase, MVK_TIMEBASE_READ) : 0;
}

// The architectural counter.
struct MVK_counter_device : MVK_device {
  std::uint32_t freq_hz;
  std::uint32_t ticks_per_us;  // 0 when the frequency isn't a multiple of 1 MHz
  std::uint64_t offset;        // what the timebase shows is the counter plus or minus this
  bool offset_negative;
  std::uint64_t saved_ticks;  // at suspend
};
extern MVK_counter_device _mvk_counter;

extern std::uint32_t _mvk_counter_hz;  // start-up replaces it when the loader gives another one
