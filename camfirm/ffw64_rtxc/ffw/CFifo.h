#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// A FIFO of non-zero values that allocates only at construction. It has no lock.
class CFifo : public ffwAllocated {
 public:
  explicit CFifo(std::uint64_t capacity);
  virtual ~CFifo();
  CFifo(const CFifo&) = delete;
  CFifo& operator=(const CFifo&) = delete;
  virtual int DbgLevelSet(int level);
  virtual std::uint64_t SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t);

  int Put(std::uint64_t value);  // 0, or all ones when full
  std::uint64_t Get();           // the oldest; 0 when empty
  std::uint64_t PeekByIndex(std::uint64_t index) const;
  void Flush();
  std::uint64_t Count() const { return count_; }

 protected:
  std::uint64_t Remove(std::uint64_t index);  // counted from the oldest; 0 when there is none

  std::int32_t dbgLevel_ = 0;

 private:
  struct Node : ffwAllocated {
    Node* next;
    std::uint64_t value;
  };

  Node* nodes_;
  Node* free_ = nullptr;
  Node* head_ = nullptr;  // oldest
  Node* tail_ = nullptr;
  std::uint64_t count_ = 0;
};
