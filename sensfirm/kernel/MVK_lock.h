#pragma once

#include <atomic>
#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

struct MVK_thread;

// A lock for threads. Its owner runs at least as urgently as whoever waits for it. Zero is a free lock.
struct MVK_lock {
  std::atomic<std::uint64_t> word{0};  // bits 2-63 the owner, bit 0 threads wait, bit 1 no hand-off
};

// MVK_ST_OK, or MVK_ST_ALREADY_OWNED when the caller has it: then it must not release it. Use MVK_lock_guard.
MVK_status MVK_lock_acquire(MVK_lock* lock);
MVK_status MVK_lock_try(MVK_lock* lock);  // also MVK_ST_NOT_OWNER when another thread has it
MVK_status MVK_lock_release(MVK_lock* lock);
MVK_thread* MVK_lock_owner(const MVK_lock* lock);

class MVK_lock_guard {
 public:
  explicit MVK_lock_guard(MVK_lock* lock) : lock_(lock), taken_(MVK_lock_acquire(lock) == MVK_ST_OK) {}
  ~MVK_lock_guard() {
    if (taken_) MVK_lock_release(lock_);
  }
  MVK_lock_guard(const MVK_lock_guard&) = delete;
  MVK_lock_guard& operator=(const MVK_lock_guard&) = delete;

 private:
  MVK_lock* lock_;
  bool taken_;
};
