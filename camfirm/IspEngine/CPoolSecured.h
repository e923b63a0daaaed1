#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

// Zero-filled items of one size that can be named by their index. It has no lock.
class CPoolSecured : public CFifo {
 public:
  CPoolSecured(std::uint32_t count, std::uint64_t itemSize, std::uint64_t alignment);
  ~CPoolSecured() override;

  void* Get();  // null when none is free
  int Return(const void* item);

  std::uint32_t IndexOf(const void* item) const;
  void* ItemAt(std::uint32_t index) const { return first_ + index * itemSize_; }
  std::int64_t Balance() const { return balance_; }  // minus the number of items that are out

 private:
  const std::uint64_t itemSize_;
  void* const memory_;
  std::uint8_t* first_;
  std::int64_t balance_ = 0;
};
