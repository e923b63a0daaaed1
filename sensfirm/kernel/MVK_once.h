#pragma once

#include "sensfirm/kernel/MVK_mutex.h"

struct MVK_once {
  bool called = false;
  MVK_mutex mutex;
};

void MVK_thread_once(MVK_once* once, void (*function)());
