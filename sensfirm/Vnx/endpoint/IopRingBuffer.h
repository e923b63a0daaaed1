#pragma once

#include <cstdint>

#include "interproc/IopRingFormat.h"
#include "sensfirm/Vnx/service/VnxBuffer.h"
#include "sensfirm/kernel/MVK_lock.h"

struct IopRingLayout {
  std::uint32_t alignment = kIopItemAlignment;  // or 4
  bool older = false;
};

// This processor's end of a ring shared with another one: any thread may write, or one thread at a time may read. The
// peer can write anything into the memory at any time. Offsets that make no sense stop the system.
class IopRingBuffer {
 public:
  static constexpr std::size_t kMaxBuffers = 16;  // of a record

  struct Record {
    const void* payload;  // in the ring
    std::uint32_t length;
    std::uint32_t tag;
    std::uint32_t argument;
    std::uint32_t next;  // the read offset behind it
  };

  // Without `format` the peer prepares the memory. False when that is too small.
  bool init(void* memory, std::uint32_t size, bool format, IopRingLayout layout = {});
  bool isAttached() const { return memory_; }
  std::uint32_t capacity() const { return size_ - areaOffset(); }

  bool write(std::uint32_t tag, std::uint32_t argument, VnxBuffers buffers);  // false when there is no room

  bool peek(Record* record);  // the oldest one
  void pop(const Record& record);

  void reset();  // empties it, while the peer doesn't use it

 protected:
  struct Progress {
    std::uint32_t write;  // offsets before and after the record
    std::uint32_t newWrite;
    std::uint32_t read;
    std::uint32_t argument;
  };
  virtual void written(const Progress&) {}  // under the writers' lock

  // Around every access, since the processors don't see each other's caches.
  virtual void invalidate(const void* address, std::size_t length) const;
  virtual void clean(const void* address, std::size_t length) const;

  MVK_lock lock_;

 private:
  struct Header {
    std::uint32_t capacity;
    std::uint32_t format;
    std::uint32_t read;
    std::uint32_t write;
  };

  std::uint32_t readOffset() const { return layout_.alignment < 8 ? 8 : layout_.alignment; }
  std::uint32_t writeOffset() const { return readOffset() + layout_.alignment; }
  std::uint32_t areaOffset() const { return writeOffset() + layout_.alignment; }
  std::uint8_t* area() const { return memory_ + areaOffset(); }

  std::uint32_t load(std::uint32_t offset) const;
  void store(std::uint32_t offset, std::uint32_t value);
  Header loadHeader() const;
  void check(const Header& header, int firstLine) const;
  IopRingItem itemAt(std::uint32_t offset) const;
  void writeItem(std::uint32_t at, const IopRingItem& item, VnxBuffers buffers, std::uint64_t size);

  std::uint8_t* memory_ = nullptr;
  std::uint32_t size_ = 0;
  IopRingLayout layout_;
  std::uint32_t read_ = 0;  // the reader's own: what stands in memory is for the peer
};
