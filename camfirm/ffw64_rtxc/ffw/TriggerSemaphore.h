#pragma once

#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

// A semaphore that an interrupt handler may signal. Each counts as one of the signals, which are limited.
inline SemaphoreId TriggerAcquire() {
  CSignalPool::instance->Acquire();
  return CSemaphorePool::instance->ObjectAcquire();
}

inline void TriggerReturn(SemaphoreId trigger) {
  CSemaphorePool::instance->Return(trigger);
  CSignalPool::instance->Return();
}
