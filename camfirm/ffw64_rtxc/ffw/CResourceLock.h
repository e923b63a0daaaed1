#pragma once

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

// Holds a kernel resource while it lives.
class CResourceLock {
 public:
  explicit CResourceLock(ResourceId resource) : resource_(resource) { KS_lockw(resource); }
  ~CResourceLock() { KS_unlock(resource_); }
  CResourceLock(const CResourceLock&) = delete;
  CResourceLock& operator=(const CResourceLock&) = delete;

 private:
  ResourceId resource_;
};
