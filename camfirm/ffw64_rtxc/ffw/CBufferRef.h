#pragma once

#include <span>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"

// Holds one reference on a buffer, or nothing. A copy takes a reference of its own.
class CBufferRef {
 public:
  constexpr CBufferRef() = default;
  CBufferRef(const CBufferRef& other) : CBufferRef(Share(other.buffer_)) {}
  CBufferRef(CBufferRef&& other) noexcept : buffer_(std::exchange(other.buffer_, nullptr)) {}
  CBufferRef& operator=(CBufferRef other) noexcept {
    std::swap(buffer_, other.buffer_);
    return *this;
  }
  ~CBufferRef() { Reset(); }

  // Takes over the caller's reference, such as one from CBufferPool::Get or from a received message.
  static CBufferRef Adopt(CBuffer* buffer) { return CBufferRef(buffer); }
  // Takes a new reference; the caller keeps its own.
  static CBufferRef Share(CBuffer* buffer) {
    if (buffer) buffer->Retain();
    return CBufferRef(buffer);
  }

  void Reset() {
    if (CBuffer* buffer = std::exchange(buffer_, nullptr)) buffer->Release();
  }
  CBuffer* Get() const { return buffer_; }
  operator CBuffer*() const& { return buffer_; }
  operator CBuffer*() const&& = delete;  // the reference would be gone before the pointer is used
  explicit operator bool() const { return buffer_ != nullptr; }
  CBuffer* operator->() const { return buffer_; }

 private:
  explicit CBufferRef(CBuffer* buffer) : buffer_(buffer) {}

  CBuffer* buffer_ = nullptr;
};

// Releases one reference on every buffer that is not null, and clears the slots.
inline void BuffersRelease(std::span<CBuffer*> buffers) {
  for (CBuffer*& buffer : buffers) CBufferRef::Adopt(std::exchange(buffer, nullptr));
}

// Moves the references of a received message into `held`, as many as it has room for, and clears their slots.
inline void BuffersAdopt(std::span<CBufferRef> held, std::span<CBuffer*> buffers) {
  for (std::size_t i = 0; i < held.size() && i < buffers.size(); ++i)
    held[i] = CBufferRef::Adopt(std::exchange(buffers[i], nullptr));
}

// Returns the record in a buffer's first plane; null without a buffer, or when the plane is too small for it.
template <typename Record>
Record* BufferRecord(const CBuffer* buffer) {
  return buffer && buffer->size[0] >= sizeof(Record) ? reinterpret_cast<Record*>(buffer->address[0]) : nullptr;
}
