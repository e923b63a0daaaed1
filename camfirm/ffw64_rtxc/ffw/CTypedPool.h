#pragma once

#include <cstdint>
#include <new>

#include "camfirm/ffw64_rtxc/ffw/CPool.h"

// A CPool of objects of one type, which are constructed when taken and destroyed when returned. Every object must be
// back before the pool is destroyed.
template <typename T>
class CTypedPool {
 public:
  explicit CTypedPool(std::uint64_t count) : blocks_(static_cast<int>(count), sizeof(T), alignof(T)) {}

  // Returns a value-initialised object, or null when all are in use.
  T* Get() {
    void* block = blocks_.Get();
    return block ? ::new (block) T() : nullptr;
  }
  // Null is ignored.
  void Return(T* object) {
    if (!object) return;
    object->~T();
    blocks_.Return(object);
  }
  std::uint64_t Available() const { return blocks_.Count(); }

 private:
  CPool blocks_;
};
