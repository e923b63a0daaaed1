#pragma once

#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

// Kernel objects that are taken from their pools for the lifetime of a member. Both convert to the kernel's identifier.

// A resource that is used as a lock, usually through CResourceLock.
class CPooledLock {
 public:
  CPooledLock() : id_(CResourcePool::instance->ObjectAcquire()) { KS_defres(id_, 1); }
  ~CPooledLock() { CResourcePool::instance->Return(id_); }
  CPooledLock(const CPooledLock&) = delete;
  CPooledLock& operator=(const CPooledLock&) = delete;
  operator ResourceId() const { return id_; }

 private:
  const ResourceId id_;
};

class CPooledSemaphore {
 public:
  CPooledSemaphore() : id_(CSemaphorePool::instance->ObjectAcquire()) {}
  ~CPooledSemaphore() { CSemaphorePool::instance->Return(id_); }
  CPooledSemaphore(const CPooledSemaphore&) = delete;
  CPooledSemaphore& operator=(const CPooledSemaphore&) = delete;
  operator SemaphoreId() const { return id_; }

 private:
  const SemaphoreId id_;
};
