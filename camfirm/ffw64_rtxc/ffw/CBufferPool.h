#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferQueue.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The layout of a compressed plane, in bytes: a header with one line for each row of tiles, and the tiles' data. The
// pool keeps it for the users of its buffers.
struct sCompressBufferConfig {
  static constexpr std::uint32_t kCompressed = 1;

  std::uint64_t tileMode = 0;
  std::uint64_t headerMode = 0;
  std::uint64_t secondHeaderMode = 0;
  std::uint64_t headerStride = 0;
  std::uint64_t headerSize = 0;
  std::uint64_t dataOffset = 0;
  std::uint64_t dataSize = 0;
  std::uint64_t headerOffset = 0;
  std::uint32_t type = 0;
};
static_assert(sizeof(sCompressBufferConfig) == 72);

// Owns buffers, each of which is free (it has memory and waits for a user), spare (it has none) or in use.
class CBufferPool : public CObject {
 public:
  static constexpr std::uint32_t kNoId = ~0u;

  CBufferPool(const char* name, CObject* parent, std::uint64_t capacity, bool cached, std::uint32_t id = kNoId);
  ~CBufferPool() override;  // waits until every buffer is back
  int DbgLevelSet(int level) override;
  using CObject::Info;
  int Info() const override;
  virtual void Return(CBuffer* buffer);  // the last release lands here

  CBuffer* Get(int timeout);  // the oldest free buffer, with one reference; null when none came
  void Enqueue(const CBuffer* buffer);
  void BufferAssign(CBuffer* buffer, std::uint64_t tag, const void* const* addresses);
  void Link(CBuffer* buffer, std::uint64_t tag, std::uint64_t planes, const void* const* addresses,
            const unsigned long* sizes, const unsigned long* strides, const unsigned long* payloads);
  bool WaitUntilFull(SemaphoreId semaphore, int timeout);  // until no buffer is in use
  std::uint64_t BufferInPoolGet() const { return free_.Count(); }
  std::uint64_t TagGet(const CBuffer* buffer) const { return buffer->tag; }
  void* IPCSyncEntry(const CBuffer* buffer) const { return buffer->ipcSyncEntry; }
  void IPCSyncEntrySet(CBuffer* buffer, void* entry) { buffer->ipcSyncEntry = entry; }
  void ReturnSemaphoreSet(SemaphoreId semaphore) {
    returnSemaphore_ = semaphore;
  }  // signalled for every buffer that returns

  std::uint32_t Id() const { return id_; }
  std::uint64_t Capacity() const { return capacity_; }
  std::uint64_t Blocks() const { return blocks_; }
  std::uint64_t BlockSize(std::uint64_t block) const { return size_[block]; }
  std::uint64_t BlockStride(std::uint64_t block) const { return stride_[block]; }
  const sCompressBufferConfig* Compression() const { return compressed_ ? compression_ : nullptr; }  // one for a block

  static std::uint64_t AlignmentGet(std::uint64_t alignment);
  static std::uint64_t ContainerGet(std::uint64_t size, std::uint64_t alignment);

 protected:
  // Makes the pool's buffers, all spare. For the constructors of the kinds.
  template <typename Buffer>
  void Fill() {
    if (!free_.Exists() || !spare_.Exists()) return;
    for (std::uint64_t i = 0; i < capacity_; ++i) Own(new Buffer(this, cached_));
  }
  void ConfigureInternal(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                         const unsigned long* strides, const sCompressBufferConfig* compression = nullptr);
  void Recall();  // makes every buffer spare, and waits for those in use
  void TakeBack(CBuffer* buffer, CBufferQueue& queue);
  void Store(const CBuffer* buffer, CBufferQueue& queue);
  void CountUse();
  std::uint64_t InUse() const;
  void UsageInfo() const;  // the last lines of every kind's Info

  // Lays `count` containers of each block side by side, blocks in order. Gives each block's start, 0 for an empty one,
  // and returns the end.
  std::uint64_t LayOut(const void* memory, std::uint64_t count, std::uint64_t* starts) const;
  static std::uint64_t AreaSizeGet(std::uint64_t count, std::uint64_t blocks, const unsigned long* sizes,
                                   const unsigned long* alignments);

  CBuffer** buffers_;  // and the storage of the queues
  std::uint64_t capacity_;
  CBufferQueue free_;
  CBufferQueue spare_;
  unsigned long alignment_[CBuffer::kPlanesMax] = {};
  unsigned long size_[CBuffer::kPlanesMax] = {};
  unsigned long stride_[CBuffer::kPlanesMax] = {};
  std::uint64_t blocks_ = 0;
  SemaphoreId returnSemaphore_ = 0;
  std::uint32_t id_;
  bool cached_;
  std::uint64_t exchanged_ = 0;
  std::uint64_t watermark_ = 0;  // buffers in use at most

 private:
  void Own(CBuffer* buffer);

  std::uint64_t owned_ = 0;
  SemaphoreId fullSemaphore_ = 0;
  bool compressed_ = false;
  sCompressBufferConfig compression_[CBuffer::kPlanesMax];
};
