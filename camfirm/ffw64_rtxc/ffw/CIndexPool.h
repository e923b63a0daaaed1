#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

// The indices 0 to n - 1, reused in the order of their return.
class CIndexPool : public CFifo {
 public:
  explicit CIndexPool(std::uint64_t n);
  std::int64_t Get();  // -1 when none is free
  int Return(std::uint64_t index);
  void Reset();

 private:
  std::uint64_t n_;
};
