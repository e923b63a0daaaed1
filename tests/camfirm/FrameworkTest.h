#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "tests/camfirm/KernelTest.h"

// A kernel with the pools and the object tree's lock, made in the environment's order and sizes. A test ends when the
// tasks that it spawned from the pool have ended.
class FrameworkTest : public KernelTest {
 protected:
  struct TreeLock {
    explicit TreeLock(long lock) : resource(lock) {
      KS_defres(resource, 1);
      CObjectTree::Initialize(KS_lockw, KS_unlock, resource);
    }
    ~TreeLock() {
      CObjectTree::Initialize(nullptr, nullptr, 0);
      CResourcePool::instance->Return(resource);
    }
    long resource;
  };

  CQueuePool queues{"QueuePool", nullptr, 1152};
  CMailboxPool mailboxes{"MailboxPool", nullptr, 128};
  CResourcePool resources{"ResourcePool", nullptr, 512};
  TreeLock treeLock{resources.ObjectAcquire()};
  CSemaphorePool semaphores{"SemaphorePool", nullptr, 2048};
  CSignalPool signals{"SignalPool", nullptr, 1536};
  CTimerPool timers{"TimerPool", nullptr, 32};
  CTaskPool tasks{"TaskPool", nullptr, 128};
};
