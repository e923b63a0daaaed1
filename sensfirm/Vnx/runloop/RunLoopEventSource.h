#pragma once

#include "sensfirm/kernel/MVK_workloop.h"

// Something that a run loop waits for. Signalled, its action runs on the loop's thread.
struct RunLoopEventSource : MVK_workloop_source {
  using Action = MVK_workloop_source_check;  // true: call it again

  static inline bool withStatistics = true;  // of sources that are initialised from now on

  void init(Action action, void* actionContext);
  void enable() { MVK_workloop_source_set_enabled(this, true); }
  void disable() { MVK_workloop_source_set_enabled(this, false); }
  void signal() { MVK_workloop_source_signal(this); }  // from any context; lost while disabled
  void clearPending() { pending = false; }
};
