#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

// One memory area, laid out for all buffers of the pool at once.
class CBufferPoolStatic : public CBufferPool {
 public:
  CBufferPoolStatic(const char* name, CObject* parent, std::uint64_t capacity, std::uint64_t blocks,
                    const unsigned long* sizes, const unsigned long* alignments, const unsigned long* strides);
  CBufferPoolStatic(const char* name, CObject* parent, void* memory, std::uint64_t memorySize, std::uint64_t capacity,
                    std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                    const unsigned long* strides);
  ~CBufferPoolStatic() override;
  using CObject::Info;
  int Info() const override;
  // Waits until every buffer is back, then lays the pool out anew. It stays empty when the memory is too small.
  void Configure(void* memory, std::uint64_t memorySize, std::uint64_t count, std::uint64_t blocks,
                 const unsigned long* sizes, const unsigned long* alignments, const unsigned long* strides);
  static std::uint64_t PoolSizeGet(std::uint64_t capacity, std::uint64_t blocks, const unsigned long* sizes,
                                   const unsigned long* alignments);

 private:
  void* ownMemory_ = nullptr;
};
