#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

// A CFifo of pointers to one type. It does not own the items.
template <typename T>
class CTypedFifo {
 public:
  explicit CTypedFifo(std::uint64_t capacity) : fifo_(capacity) {}

  // Returns kFailed when the FIFO is full.
  int Put(T* item) { return fifo_.Put(reinterpret_cast<std::uint64_t>(item)); }
  // These return null when there is no such item. Index 0 is the oldest.
  T* Get() { return reinterpret_cast<T*>(fifo_.Get()); }
  T* Peek(std::uint64_t index = 0) const { return reinterpret_cast<T*>(fifo_.PeekByIndex(index)); }
  template <typename Predicate>
  T* Find(Predicate matches) const {
    for (std::uint64_t i = 0; i < Count(); ++i)
      if (T* item = Peek(i); matches(*item)) return item;
    return nullptr;
  }
  // Takes an item out from anywhere; the others keep their order.
  void Remove(const T* item) {
    for (std::uint64_t left = Count(); left > 0; --left)
      if (T* oldest = Get(); oldest != item) Put(oldest);
  }

  std::uint64_t Count() const { return fifo_.Count(); }
  bool IsEmpty() const { return Count() == 0; }

 private:
  CFifo fifo_;
};
