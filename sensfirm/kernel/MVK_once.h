#pragma once

#include "sensfirm/kernel/MVK_mutex.h"

struct MVK_once {
  bool called = false;
  MVK_mutex mutex;
};

// The first call runs the function; others that come meanwhile wait for its end.
void MVK_thread_once(MVK_once* once, void (*function)());
