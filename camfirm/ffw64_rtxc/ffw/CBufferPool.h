#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Kept for the users of a pool's buffers; the pool doesn't interpret it.
struct sCompressBufferConfig {
  std::uint32_t enable;
  std::uint32_t words[17];
};
static_assert(sizeof(sCompressBufferConfig) == 72);

class CBufferPool : public CObject {
 public:
  static constexpr std::uint32_t kNoId = ~0u;

  CBufferPool(const char* name, CObject* parent, std::uint64_t capacity, bool cached, std::uint32_t id = kNoId);
  ~CBufferPool() override;
  int DbgLevelSet(int level) override;
  using CObject::Info;
  int Info() const override;
  virtual void Return(CBuffer* buffer) = 0;  // the last release lands here

  CBuffer* Get(int timeout);  // the oldest free buffer, with one reference; null when none came
  void Enqueue(const CBuffer* buffer);
  void BufferAssign(CBuffer* buffer, std::uint64_t tag, const void* const* addresses);
  void Link(CBuffer* buffer, std::uint64_t tag, std::uint64_t planes, const void* const* addresses,
            const unsigned long* sizes, const unsigned long* strides, const unsigned long* payloads);
  bool WaitUntilFull(long semaphore, int timeout);  // until every buffer that the pool owns is back
  std::uint64_t BufferInPoolGet() const;
  std::uint64_t TagGet(const CBuffer* buffer) const { return buffer->tag; }
  void* IPCSyncEntry(const CBuffer* buffer) const { return buffer->ipcSyncEntry; }
  void IPCSyncEntrySet(CBuffer* buffer, void* entry) { buffer->ipcSyncEntry = entry; }
  void ReturnSemaphoreSet(long semaphore) { returnSemaphore_ = semaphore; }

  std::uint32_t Id() const { return id_; }
  std::uint64_t Blocks() const { return blocks_; }
  std::uint64_t BlockSize(std::uint64_t block) const { return size_[block]; }
  std::uint64_t BlockStride(std::uint64_t block) const { return stride_[block]; }
  const sCompressBufferConfig* Compression() const { return compression_; }  // four records, or null

  static std::uint64_t AlignmentGet(std::uint64_t alignment);
  static std::uint64_t ContainerGet(std::uint64_t size, std::uint64_t alignment);

 protected:
  void ConfigureInternal(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                         const unsigned long* strides, const sCompressBufferConfig* compression = nullptr);

  std::uint64_t alignment_[CBuffer::kPlanesMax] = {};
  std::uint64_t size_[CBuffer::kPlanesMax] = {};
  std::uint64_t stride_[CBuffer::kPlanesMax] = {};
  sCompressBufferConfig* compression_ = nullptr;
  long returnSemaphore_ = 0;
  std::uint64_t blocks_ = 0;
  std::uint32_t id_;
  bool cached_;
  std::uint64_t capacity_;
  std::uint64_t exchanged_ = 0;
  std::uint64_t lowWater_;
  long freeQueue_ = 0;
  void* freeStorage_ = nullptr;
  std::uint64_t total_ = 0;
};
