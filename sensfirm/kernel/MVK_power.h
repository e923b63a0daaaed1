#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

enum MVK_power_state : std::uint32_t {
  MVK_POWER_OFF = 1,
  MVK_POWER_SLEEP_2 = 2,  // memory is lost up to here
  MVK_POWER_SLEEP_3 = 3,
  MVK_POWER_SLEEP_4 = 4,
  MVK_POWER_RETENTION_7 = 7,
  MVK_POWER_RETENTION_8 = 8,
  MVK_POWER_IDLE = 9,
  MVK_POWER_REDUCED = 10,
  MVK_POWER_ON = 16,
};

// Whether the buffers that the host has given outlast a state.
constexpr bool MVK_power_keeps_buffers(std::uint32_t state) {
  return state >= MVK_POWER_RETENTION_7 && state != MVK_POWER_REDUCED;
}

// Whether a change of the system's state brings it up after one in which the host's buffers were given up.
constexpr bool MVK_power_starts_anew(std::uint32_t from, std::uint32_t to) {
  return to == MVK_POWER_ON && !MVK_power_keeps_buffers(from);
}

// While holds remain, the processor doesn't sleep by itself. From any context.
void MVK_power_keep_awake(bool hold);

// Handlers run on the power thread, which they may block; they must not wait for a service thread. The first are told
// of every change of the system's state, the second of the host's own.
using MVK_power_handler = void (*)(void* context, std::uint32_t from, std::uint32_t to);
MVK_status MVK_power_register_handler(MVK_power_handler handler, void* context);
MVK_status MVK_power_register_host_handler(MVK_power_handler handler, void* context);

std::uint32_t MVK_power_system_state();
std::uint32_t MVK_power_host_target();  // the state the host says it is in

// The thread "power", which makes the changes. Handlers can be registered before it starts.
void MVK_power_start();

// What the host asks for and reports. From any context.
void MVK_power_request_system_state(std::uint32_t state);
void MVK_power_set_host_target(std::uint32_t state);

// Of sleeps, and of those from which the processor had to be restored.
std::uint32_t MVK_power_suspend_count();
std::uint32_t MVK_power_resume_count();
