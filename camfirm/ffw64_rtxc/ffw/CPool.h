#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

// Memory blocks of one size. A returned block is not verified.
class CPool : public CFifo {
 public:
  CPool(int count, std::uint64_t size, std::uint64_t alignment);
  ~CPool() override;
  void* Get();  // null when none is free
  int Return(void* block);

 private:
  void* area_;
};
