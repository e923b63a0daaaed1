#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"

// A window into another buffer, which it keeps out of its pool.
class CBufferProxy : public CBuffer {
 public:
  using CBuffer::CBuffer;
  using CBuffer::Release;
  using CBuffer::Retain;
  void Retain(bool, bool) override;
  void Release(bool, bool) override;
  void SetRef(CBuffer* buffer);

 private:
  CBuffer* reference_ = nullptr;
};
