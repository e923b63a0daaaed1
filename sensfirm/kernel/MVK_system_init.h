#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_thread.h"

// Opens every device and starts the kernel's threads. Runs once, as boot code with interrupts masked.
void MVK_system_init();

// A thread that exists from the start on: a constant [[gnu::used, gnu::section("_mvk_threads")]].
struct mvk_static_thread {
  const char* name;
  MVK_thread_entry entry;
  void* context;
  void* stack;
  std::size_t stack_size;
  std::uint8_t priority;
};
