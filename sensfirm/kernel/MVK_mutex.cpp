#include "sensfirm/kernel/MVK_mutex.h"

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_thread.h"

namespace {
constexpr int kSuccess = 0;
constexpr int kError = 3;
constexpr std::uint32_t kMaxRecursion = 1000000;
constexpr char kFile[] = "thread_mutex";
}  // namespace

int MVK_mutex_lock(MVK_mutex* mutex) {
  MVK_assert(mutex, "mtx != NULL", kFile);
  const MVK_status status = MVK_lock_acquire(&mutex->lock);
  if (status != MVK_ST_OK && status != MVK_ST_ALREADY_OWNED) return kError;
  MVK_assert(mutex->recursion < kMaxRecursion, "mtx->recursion < 1000000", kFile);
  ++mutex->recursion;
  return kSuccess;
}

int MVK_mutex_unlock(MVK_mutex* mutex) {
  MVK_assert(mutex, "mtx != NULL", kFile);
  if (MVK_lock_owner(&mutex->lock) != _mvk_current_thread) return kError;
  if (!--mutex->recursion) MVK_lock_release(&mutex->lock);
  return kSuccess;
}

void MVK_std_mutex::lock() {
  if (MVK_mutex_lock(&mutex_)) MVK_panic("mutex lock failed");
}

void MVK_std_mutex::unlock() { MVK_assert(!MVK_mutex_unlock(&mutex_), "ec == 0"); }
