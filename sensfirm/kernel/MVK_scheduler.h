#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_thread.h"

// The kernel's own view of threads. Everything here is called with interrupts masked unless it says otherwise.

struct MVK_trace_capsule;

struct MVK_thread {
  MVK_thread* next;  // in a run queue, the wait list or the lock-wait list
  MVK_thread* previous;
  std::uint64_t index;
  const void* wait_object;
  const char* name;
  std::uint8_t effective_priority;
  std::uint8_t base_priority;
  std::uint8_t state;
  std::uint8_t thread_class;
  bool abort;  // the wait for a lock ends with MVK_ST_ABORTED
  std::uint32_t options;
  void* stack;
  std::uint64_t stack_size;
  MVK_context* context;
  void* slots[4];         // thread-local values of the first keys
  void** slot_blocks[3];  // of the others, made when first needed
  std::uint64_t user_value[2];
  MVK_trace_capsule* capsule;
};
inline constexpr std::uint32_t _MVK_OPTION_SETTABLE = 1;
inline constexpr std::uint32_t _MVK_OPTION_OWNS_STACK = 2;

struct _mvk_thread_queue {
  MVK_thread* first = nullptr;
  MVK_thread* last = nullptr;

  void append(MVK_thread* thread);
  void remove(MVK_thread* thread);
};
extern _mvk_thread_queue _mvk_lock_waiters;

void _mvk_make_runnable(MVK_thread* thread);
void _mvk_leave_run_queue(MVK_thread* thread, MVK_thread_state state);

// Takes the higher of the base priority and what the waiters for the thread's locks give it.
void _mvk_update_priority(MVK_thread* thread);

void _mvk_end_section(bool interrupts);

// A critical section. At its end the thread runs that should: another one when the calling thread has blocked or is no
// longer the most urgent.
class _mvk_critical_section {
 public:
  _mvk_critical_section() : interrupts_(MVK_interrupts_disable()) {}
  ~_mvk_critical_section() { _mvk_end_section(interrupts_); }
  _mvk_critical_section(const _mvk_critical_section&) = delete;
  _mvk_critical_section& operator=(const _mvk_critical_section&) = delete;

 private:
  bool interrupts_;
};

// Makes every runnable thread forget the object that it is about to wait for; tells whether there was any.
bool _mvk_disarm(const void* wait_object);

extern bool _mvk_reschedule_pending;
