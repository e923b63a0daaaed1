/*
 * Keeps a single slot for a function and its context, which the source's action empties on the
 * main run loop. Vnx_deferred_init must come before the first call.
 */
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"

#include "sensfirm/Vnx/runloop/DRAMRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/kernel/MVK_interrupt.h"

namespace {

DRAMRunLoopEventSource source;
void (*pendingFunction)(void* context) = nullptr;
void* pendingContext = nullptr;

VnxStatus runPending(void*) {
  pendingFunction(pendingContext);
  // Cleared only after the function has returned, so a call that it makes itself is dropped.
  pendingFunction = nullptr;
  return VNX_ST_OK;
}

}  // namespace

void Vnx_deferred_init(RunLoop* main) {
  source.init(runPending, nullptr);
  main->addEventSource(&source);
}

void Vnx_deferred_call(void (*function)(void* context), void* context, bool releaseAfter) {
  {
    // Makes the test and the filling of the slot one step for interrupts too.
    const MVK_interrupt_guard masked;
    if (pendingFunction) return;
    pendingFunction = function;
    pendingContext = context;
    source.releaseAfterRun = releaseAfter;
  }
  source.request();
}

void Vnx_deferred_cancel() {
  if (source.release()) pendingFunction = nullptr;
}
