#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

class CList : public CFifo {
 public:
  using CFifo::CFifo;
  std::uint64_t RemoveByIndex(std::uint64_t index) { return Remove(index); }
};
