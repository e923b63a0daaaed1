#pragma once

#include "camfirm/ffw64_rtxc/ffw/CRTOSObjectPool.h"

// The queue pool's own free list is kernel queue 1, so it hands out 2 and up. The others take a queue from it.
class CQueuePool : public CRTOSObjectPool {
 public:
  CQueuePool(const char* name, CObject* parent, std::uint64_t count);
  ~CQueuePool() override;
  static CQueuePool* instance;
};

class CResourcePool : public CRTOSObjectPool {
 public:
  CResourcePool(const char* name, CObject* parent, std::uint64_t count);
  ~CResourcePool() override;
  static CResourcePool* instance;
};

class CMailboxPool : public CRTOSObjectPool {
 public:
  CMailboxPool(const char* name, CObject* parent, std::uint64_t count);
  ~CMailboxPool() override;
  static CMailboxPool* instance;
};

class CSemaphorePool : public CRTOSObjectPool {
 public:
  CSemaphorePool(const char* name, CObject* parent, std::uint64_t count);
  ~CSemaphorePool() override;
  using CObject::Info;
  int Info() const override;
  static const char* SemaStatus(long semaphore, long* waiter);
  void Status(Outputter to, const char* title, bool delimiters) const;
  static CSemaphorePool* instance;
};
