#pragma once

#include "sensfirm/kernel/MVK_device.h"

// Carries the time and the next timer over a suspend, in which the timer loses its programming.
struct MVK_timesync_device : MVK_device {
  MVK_device* source;  // a timebase that goes on in sleep; null when there is none
  MVK_device* gate;    // a counter that runs during the suspend only; null when there is none
  std::uint32_t mode;
  MVK_device* target;  // the timebase that is corrected; the kernel's by default
  MVK_device* timer;   // the kernel's decrementer by default

  // Times in microseconds.
  std::uint64_t saved_target_us;
  std::uint64_t next_deadline_us;  // 0 when no timer was armed
  std::uint64_t target_ref_us;     // the same moment as source_ref_us
  std::uint64_t source_ref_us;
};
// Mode: the target keeps its own zero; in others it shows the source.
inline constexpr std::uint32_t MVK_TIMESYNC_RELATIVE = 1;

extern const MVK_method MVK_timesync_methods[];
extern MVK_timesync_device _mvk_timesync;
