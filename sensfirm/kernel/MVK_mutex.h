#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_lock.h"

// A recursive mutex.
struct MVK_mutex {
  MVK_lock lock;
  std::uint32_t recursion = 0;
};

// 0, or 3 when it fails.
int MVK_mutex_lock(MVK_mutex* mutex);
int MVK_mutex_unlock(MVK_mutex* mutex);

// The same for std::lock_guard and its kin; std::mutex would block the whole process in a native build.
class MVK_std_mutex {
 public:
  void lock();
  void unlock();

 private:
  MVK_mutex mutex_;
};
