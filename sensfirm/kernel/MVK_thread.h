#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_argument.h"
#include "sensfirm/kernel/MVK_status.h"

// Threads of one processor. The highest priority runs until it blocks; among equals the one that became runnable first.

struct MVK_thread;
using MVK_thread_entry = void (*)(void* context);  // must never return

inline MVK_thread* const MVK_THREAD_NONE = nullptr;
inline MVK_thread* const MVK_THREAD_INIT_THREAD = reinterpret_cast<MVK_thread*>(4);  // boot code before its adoption

inline constexpr std::uint32_t MVK_THREAD_MIN_PRIORITY = 1;
inline constexpr std::uint32_t MVK_THREAD_MAX_PRIORITY = 62;

enum MVK_thread_state : std::uint32_t {
  MVK_THRSTATE_RUNNABLE = 0,
  MVK_THRSTATE_SUSPENDED = 1,
  MVK_THRSTATE_WAITING = 2,  // for its wait object
  MVK_THRSTATE_SEMAPHORE_BLOCKED = 3,
  MVK_THRSTATE_LOCK_BLOCKED = 4,
};

// Items of MVK_thread_control (c) and MVK_thread_get_info (i). The latter writes 64 bits unless told otherwise.
enum MVK_thread_item : std::uint32_t {
  MVK_THREAD_HANDLE = 0,              // i
  MVK_THREAD_STACK_SIZE = 2,          // i
  MVK_THREAD_STACK_USED = 3,          // i, the most that was ever used
  MVK_THREAD_BASE_PRIORITY = 4,       // c i
  MVK_THREAD_EFFECTIVE_PRIORITY = 5,  // i, the base raised by threads that wait for its locks
  MVK_THREAD_STATE = 6,               // c i; only the first three states can be set
  MVK_THREAD_WAIT_OBJECT = 7,         // c i
  MVK_THREAD_NAME = 8,                // i
  MVK_THREAD_CLASS = 9,               // c i, 1 or 2
  MVK_THREAD_USER_VALUE = 10,         // c i, 128 bits behind a pointer
  MVK_THREAD_OPTION = 11,             // c i, of the calling thread only
  MVK_THREAD_ON_SEMAPHORE = 12,       // i
};

// The name isn't copied. Stack base and size are multiples of 16; base 0 takes the stack from the heap, size 0 makes a
// thread of the calling boot code.
MVK_thread* MVK_thread_create(const char* name, MVK_thread_entry entry, void* context, void* stack,
                              std::size_t stack_size, std::uint32_t priority);

// Null is the calling thread.
MVK_status MVK_thread_control(MVK_thread* thread, std::uint32_t item, MVK_argument value);
MVK_status MVK_thread_get_info(MVK_thread* thread, std::uint32_t item, void* out);
void MVK_thread_set_priority(MVK_thread* thread, std::uint32_t priority);  // up to 63, unchecked

// A wait object is any address. Whoever changes what a thread waits for wakes the object afterwards, from any context.
MVK_status MVK_thread_wake(const void* wait_object);

template <typename Condition>
void MVK_thread_wait(const void* wait_object, Condition done) {
  if (done()) return;
  do {
    MVK_thread_control(nullptr, MVK_THREAD_WAIT_OBJECT, wait_object);
    if (!done()) MVK_thread_control(nullptr, MVK_THREAD_STATE, MVK_THRSTATE_WAITING);
  } while (!done());
  MVK_thread_control(nullptr, MVK_THREAD_WAIT_OBJECT, nullptr);
}

void MVK_thread_sleep(std::int64_t microseconds);

// The thread table. Indices are looked up under its lock or with interrupts masked.
struct MVK_lock;
extern MVK_lock _mvk_thread_list_lock;
MVK_thread* MVK_thread_lookup(std::uint32_t index);

// While preemption is held no other thread runs; the calling thread must not block. Release takes what hold returned.
bool MVK_preempt_hold();
void MVK_preempt_release(bool previous);

void MVK_thread_reschedule();  // lets a more urgent thread run; every blocking operation ends with it

std::uint32_t MVK_thread_runnable_count();

extern MVK_thread* _mvk_current_thread;
