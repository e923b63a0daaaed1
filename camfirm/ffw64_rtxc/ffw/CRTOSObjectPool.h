#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Hands out the identifiers of one kind of kernel object, so that no two owners hold the same. 0 names none.
class CRTOSObjectPool : public CObject {
 public:
  using CObject::Info;
  int Info() const override;
  long ObjectAcquire();       // 0 when the pool is empty
  int ObjectReturn(long id);  // only what was acquired, once; 0 is ignored
  int Return(long id) { return ObjectReturn(id); }
  std::uint64_t Available() const;
  std::uint64_t Total() const { return capacity_; }

 protected:
  // `freeList` is the kernel queue that holds the free identifiers.
  CRTOSObjectPool(const char* name, CObject* parent, QueueId freeList);
  ~CRTOSObjectPool() override;
  void Start(long first, std::uint64_t count);
  void Stop();

  std::uint64_t capacity_ = 0;
  long* storage_ = nullptr;
  std::uint32_t watermark_ = 0;
  QueueId freeList_;
};
