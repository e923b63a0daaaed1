#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/MVK_status.h"

// A thread that serves event sources: any context signals a source, the thread then calls its check.

struct MVK_workloop;
// Returns true to be called again. It may remove its own source, but not free it.
using MVK_workloop_source_check = bool (*)(void* context);

struct MVK_workloop_statistics {  // times in ticks of the kernel timebase
  std::uint64_t total;
  std::uint32_t calls;
  std::uint64_t last_start;
  std::uint64_t last_end;
};

inline constexpr std::uint8_t MVK_WORKLOOP_USUAL_PRIORITY = 15;

struct MVK_workloop_source {
  std::atomic<bool> enabled{true};
  std::atomic<bool> pending{false};
  std::uint8_t priority = MVK_WORKLOOP_USUAL_PRIORITY;  // the highest is served first
  void* context = nullptr;
  MVK_workloop_source_check check = nullptr;
  MVK_workloop* workloop = nullptr;  // null while detached
  MVK_workloop_statistics* statistics = nullptr;
  MVK_workloop_source* next = nullptr;
  MVK_workloop_source** link = nullptr;  // the previous one's `next`
};

struct MVK_workloop {
  MVK_thread* thread = nullptr;
  MVK_lock gate;  // held while checks run and while the list of sources changes
  std::uint32_t nesting = 0;
  _mvk_semaphore wake;
  bool ordered = false;  // some source has a priority of its own
  bool running = false;
  bool busy = false;  // in a pass over the sources
  MVK_workloop_source* current = nullptr;
  MVK_workloop_source* first = nullptr;
  MVK_workloop_source** last_link = &first;
};

// Stack size 0 makes the calling boot code the thread, which then serves the workloop with MVK_workloop_run.
MVK_status MVK_workloop_create(MVK_workloop* workloop, const char* name, void* stack, std::size_t stack_size,
                               std::uint32_t priority);
// Serves until `running` is cleared, or for one pass. From within a check, one pass doesn't wait for a signal.
void MVK_workloop_run(MVK_workloop* workloop, bool once);
MVK_workloop* MVK_workloop_current();  // the one that the calling thread was created to serve, or null
void MVK_workloop_set_current(MVK_workloop* workloop);

// For a check that must wait for another thread: blocks, with the gate open, until a source is signalled or somebody
// calls MVK_workloop_wake. Test the condition and run one pass in turns.
void MVK_workloop_wait(MVK_workloop* workloop);
void MVK_workloop_wake(MVK_workloop* workloop);

void MVK_workloop_lock(MVK_workloop* workloop);  // the gate; may be nested
void MVK_workloop_unlock(MVK_workloop* workloop);

void MVK_workloop_source_init(MVK_workloop_source* source, MVK_workloop_source_check check, void* context);
MVK_status MVK_workloop_add_source(MVK_workloop* workloop, MVK_workloop_source* source);
void MVK_workloop_remove_source(MVK_workloop* workloop, MVK_workloop_source* source);
void MVK_workloop_source_signal(MVK_workloop_source* source);  // from any context
void MVK_workloop_source_set_enabled(MVK_workloop_source* source, bool enabled);
void MVK_workloop_source_enable_stats(MVK_workloop_source* source);
