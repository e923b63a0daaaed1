#pragma once

#include <utility>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"

// For a record that carries references on other buffers, of which its receiver clears those that it takes over. As the
// release callback of the record's buffer, this releases what is left when that buffer is back in its pool, as after a
// failed post or when a pipe was emptied unread.
template <typename Record>
void CarriedBuffersRelease(void*, CBuffer* buffer) {
  Record left = {};
  {
    const CInterruptLock lock;
    if (buffer->GetRetain() == CBuffer::kIdle) std::swap(left, *BufferRecord<Record>(buffer));
  }
  left.Release();
}
