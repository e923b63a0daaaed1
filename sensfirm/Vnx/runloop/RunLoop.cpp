/*
 * Puts a C++ class over the kernel's workloop, which does the queueing and waiting. Failures to
 * create a loop or add a source end in a panic, so callers get no status to check.
 */
#include "sensfirm/Vnx/runloop/RunLoop.h"

#include <new>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_cxx.h"

RunLoop::RunLoop(const char* name, void* stack, std::size_t stackSize, std::uint32_t priority) {
  const MVK_status status = MVK_workloop_create(this, name, stack, stackSize, priority);
  if (status != MVK_ST_OK) Vnx_panic_assert("RunLoop", 29, status);
}

RunLoop* RunLoop::create(const char* name, void* stack, std::size_t stackSize, std::uint32_t priority) {
  return new (MVK_cxx_new(sizeof(RunLoop))) RunLoop(name, stack, stackSize, priority);
}

RunLoop* RunLoop::current() { return static_cast<RunLoop*>(MVK_workloop_current()); }

void RunLoop::setCurrent() { MVK_workloop_set_current(this); }

void RunLoop::addEventSource(RunLoopEventSource* source) {
  const MVK_status status = MVK_workloop_add_source(this, source);
  if (status != MVK_ST_OK) Vnx_panic_assert("RunLoop", 78, status);
}

void RunLoop::removeEventSource(RunLoopEventSource* source) { MVK_workloop_remove_source(this, source); }

void RunLoop::runUntil(const std::atomic<bool>& flag) {
  setCurrent();
  // A flag that is already set ends this before any event is served.
  while (!flag) {
    // Read before the pass, to tell whether this call comes from within an action.
    const bool nested = busy;
    MVK_workloop_run(this, true);
    // The flag is tested again because the pass itself may have set it, and then there may be no
    // further wake to end the wait.
    if (nested && !flag) MVK_workloop_wait(this);  // a nested pass doesn't wait, and would starve whoever sets the flag
  }
}
