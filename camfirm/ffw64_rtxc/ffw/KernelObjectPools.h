#pragma once

#include "camfirm/ffw64_rtxc/ffw/CRTOSObjectPool.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Its own free list is kernel queue 1, so it hands out 2 and up.
class CQueuePool : public CRTOSObjectPool {
 public:
  CQueuePool(const char* name, CObject* parent, std::uint64_t count);
  ~CQueuePool() override;
  static CQueuePool* instance;
};

// The other kinds take the queue for their free list from the queue pool.
class CQueuedObjectPool : public CRTOSObjectPool {
 protected:
  CQueuedObjectPool(const char* name, CObject* parent, std::uint64_t count);
  ~CQueuedObjectPool() override;
};

class CResourcePool : public CQueuedObjectPool {
 public:
  CResourcePool(const char* name, CObject* parent, std::uint64_t count);
  ~CResourcePool() override;
  static CResourcePool* instance;
};

class CMailboxPool : public CQueuedObjectPool {
 public:
  CMailboxPool(const char* name, CObject* parent, std::uint64_t count);
  ~CMailboxPool() override;
  static CMailboxPool* instance;
};

class CSemaphorePool : public CQueuedObjectPool {
 public:
  CSemaphorePool(const char* name, CObject* parent, std::uint64_t count);
  ~CSemaphorePool() override;
  using CObject::Info;
  int Info() const override;
  int Return(long id);  // signalled or not: its next owner gets it unsignalled
  static const char* SemaStatus(SemaphoreId semaphore, TaskId* waiter);
  void Status(Outputter to, const char* title, bool delimiters) const;
  static CSemaphorePool* instance;
};
