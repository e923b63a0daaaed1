/*
 * Initialises the kernel's source, then turns on its statistics if they are wanted.
 */
#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"

void RunLoopEventSource::init(Action action, void* actionContext) {
  MVK_workloop_source_init(this, action, actionContext);
  if (withStatistics) MVK_workloop_source_enable_stats(this);
}
