#pragma once

#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_power.h"

// Who is told of the changes of a power state, in the order of registration.
struct _mvk_power_handlers {
  struct Entry {
    MVK_power_handler handler;
    void* context;
    std::uint32_t told;  // the last state, for a debugger
  };
  Entry* entries;
  std::uint32_t count;
  std::uint32_t capacity;
};
extern _mvk_power_handlers _mvk_system_handlers;
extern _mvk_power_handlers _mvk_host_handlers;
extern MVK_lock _mvk_power_lock;  // held over registrations and changes

// All from `first` on.
void _mvk_power_tell(_mvk_power_handlers* handlers, std::uint32_t from, std::uint32_t to, std::uint32_t first = 0);
// In reverse order. When `abandoned` says so after one of them, those that know are told the way back: false.
bool _mvk_power_tell_down(_mvk_power_handlers* handlers, std::uint32_t from, std::uint32_t to, bool (*abandoned)());

// Called by the power thread around every transition of the host: before the handlers with (from, to), after them with
// (to, to). Null until someone needs it.
extern MVK_power_handler _mvk_host_transition_hook;
