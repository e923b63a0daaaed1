#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

// Buffers that get their memory one block at a time.
class CBufferPoolDiscrete : public CBufferPool {
 public:
  CBufferPoolDiscrete(const char* name, CObject* parent, std::uint64_t capacity, std::uint64_t blocks,
                      const unsigned long* sizes, const unsigned long* alignments, const unsigned long* strides);
  using CObject::Info;
  int Info() const override;
  void Add(void* memory, std::uint64_t tag);  // BufferSizeGet() bytes; at most as often as the capacity says
  // Waits until every buffer is back; memory must be added again.
  void Configure(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                 const unsigned long* strides, const sCompressBufferConfig* compression = nullptr);
  static std::uint64_t BufferSizeGet(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments);
};
