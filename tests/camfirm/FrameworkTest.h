#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/GeneralHeap.h"
#include "tests/camfirm/KernelTest.h"

// A kernel with the pools and the locks of heap and object tree, made in the environment's order and sizes. A test ends
// when the tasks that it spawned from the pool have ended.
class FrameworkTest : public KernelTest {
 protected:
  // A resource that guards the heap or the object tree.
  struct Lock {
    using Install = void (*)(void (*lock)(long), void (*unlock)(long), long resource);
    explicit Lock(Install function) : install(function), resource(CResourcePool::instance->ObjectAcquire()) {
      KS_defres(resource, 1);
      install(KS_lockw, KS_unlock, resource);
    }
    ~Lock() {
      install(nullptr, nullptr, 0);
      CResourcePool::instance->Return(resource);
    }
    Install install;
    long resource;
  };

  CQueuePool queues{"QueuePool", nullptr, 1152};
  CMailboxPool mailboxes{"MailboxPool", nullptr, 128};
  CResourcePool resources{"ResourcePool", nullptr, 512};
  Lock heapLock{BSP_heap_multitasking};
  Lock treeLock{CObjectTree::Initialize};
  CSemaphorePool semaphores{"SemaphorePool", nullptr, 2048};
  CSignalPool signals{"SignalPool", nullptr, 1536};
  CTimerPool timers{"TimerPool", nullptr, 32};
  CTaskPool tasks{"TaskPool", nullptr, 128};
};
