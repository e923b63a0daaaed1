#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

// The source of version identifiers. Two parts of register images with the same identifier have the same content.
class CIspUUId : public CObject {
 public:
  using CObject::CObject;

  std::uint32_t Take() {
    const CResourceLock locked(lock_);
    return next_++;
  }

 private:
  CPooledLock lock_;
  std::uint32_t next_ = 0;
};
