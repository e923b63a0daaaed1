/*
 * Runs a function once by testing a flag, then again under a mutex, so later callers return
 * without locking.
 */
#include "sensfirm/kernel/MVK_once.h"

#include "sensfirm/kernel/MVK_panic.h"

void MVK_thread_once(MVK_once* once, void (*function)()) {
  MVK_assert(once, "flag != NULL");
  if (once->called) return;
  if (!MVK_mutex_lock(&once->mutex)) {
    if (!once->called) function();
    once->called = true;
    MVK_mutex_unlock(&once->mutex);
  }
  MVK_assert(once->called, "flag->called == true");
}
