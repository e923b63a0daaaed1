#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

// Buffers that are windows into the buffers of other pools. They are never free, only spare or in use.
class CBufferPoolProxy : public CBufferPool {
 public:
  CBufferPoolProxy(const char* name, CObject* parent, std::uint64_t capacity, std::uint64_t blocks,
                   const unsigned long* sizes, const unsigned long* alignments, const unsigned long* strides);
  using CObject::Info;
  int Info() const override;
  void Return(CBuffer* buffer) override;
  // A window with one reference, which holds one on `reference`; null when no proxy is spare.
  CBuffer* BufferLink(std::uint64_t tag, CBuffer* reference, std::uint64_t planes, const unsigned long* offsets,
                      const unsigned long* sizes, const unsigned long* strides, const unsigned long* payloads);
  void Configure(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                 const unsigned long* strides, const sCompressBufferConfig* compression = nullptr);
};
