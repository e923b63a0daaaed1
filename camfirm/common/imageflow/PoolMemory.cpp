#include "camfirm/common/imageflow/PoolMemory.h"

#include "camfirm/common/imageflow/BufferShapes.h"
#include "camfirm/common/imageflow/FlowAssert.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDiscrete.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

namespace {

constexpr char kLogSource[] = "common/imageflow/CImageFlowTq11";

constexpr int kPatienceTicks = 1000;
constexpr int kWithoutLimit = -1;

bool IsFull(CBufferPool& pool) { return pool.WaitUntilFull(0, 0); }

void WaitUntilFull(CBufferPool& pool) {
  const CPooledSemaphore sema;
  FlowAssert(sema != 0, "sema != (SEMA)0");
  if (!pool.WaitUntilFull(sema, kPatienceTicks)) {
    FFW_WARNING("%s: still waiting for buffers to come back", pool.Name());
    pool.WaitUntilFull(sema, kWithoutLimit);
  }
}

void* SharedMalloc(std::uint64_t bytes, sMemorySource source, CObject* owner) {
  return CSharedMemory::Malloc(bytes, source.tag, owner, nullptr, source.mode, kLogSource, __LINE__);
}

std::uint64_t AreaBytes(std::uint64_t count, const sBufferShape& shape) {
  return CBufferPoolStatic::PoolSizeGet(count, shape.blocks, shape.sizes, shape.alignments);
}

std::uint64_t OneBufferBytes(const sBufferShape& shape) {
  return CBufferPoolDiscrete::BufferSizeGet(shape.blocks, shape.sizes, shape.alignments);
}

void Configure(CBufferPoolDiscrete& pool, const sBufferShape& shape) {
  pool.Configure(shape.blocks, shape.sizes, shape.alignments, shape.strides, shape.compression);
}

}  // namespace

bool CPoolArea::Take(CBufferPool* pool, std::uint64_t bytes, sMemorySource source) {
  Release();
  const bool onHeap = source.tag == sMemorySource::kHeap;
  void* memory = onHeap ? _ffwMalloc(bytes) : SharedMalloc(bytes, source, pool);
  if (!memory) return false;
  pool_ = static_cast<CBufferPoolStatic*>(pool);
  memory_ = memory;
  bytes_ = bytes;
  onHeap_ = onHeap;
  // Hardware writes into the buffers, and what the block's last user has left in the cache must not follow.
  if (onHeap_) WriteBackInvalidateDataCacheRange(memory_, bytes);
  return true;
}

bool CPoolArea::Allocate(CBufferPool* pool, std::uint64_t count, const sBufferShape& shape, sMemorySource source) {
  const std::uint64_t bytes = AreaBytes(count, shape);
  if (!pool || bytes == 0) {
    Release();
    return true;
  }
  if (!Take(pool, bytes, source)) return false;
  pool_->Configure(memory_, bytes_, count, shape.blocks, shape.sizes, shape.alignments, shape.strides);
  return true;
}

bool CPoolArea::AllocateCached(CBufferPool* pool, std::uint64_t bytes, std::uint64_t count, const sBufferShape& shape,
                               sMemorySource source) {
  if (!Take(pool, bytes, source)) return false;
  isCached_ = true;
  void* view = reinterpret_cast<void*>(BSP_SHARED_CACHED_VIRTUAL_VP(reinterpret_cast<std::uint64_t>(memory_)));
  pool_->Configure(view, bytes_, count, shape.blocks, shape.sizes, shape.alignments, shape.strides);
  return true;
}

bool CPoolArea::Grow(CBufferPool* pool, std::uint64_t count, const sBufferShape& shape, sMemorySource source) {
  return AreaBytes(count, shape) <= bytes_ || Allocate(pool, count, shape, source);
}

void CPoolArea::Release() {
  if (!memory_) return;
  WaitUntilFull(*pool_);
  pool_->Configure(nullptr, 0, 0, pool_->Blocks(), nullptr, nullptr, nullptr);
  if (isCached_) CachedViewClean(memory_, bytes_);
  onHeap_ ? _ffwFree(memory_) : CSharedMemory::Free(memory_);
  *this = {};
}

bool CPoolArea::ReleaseIfIdle() {
  if (memory_ && !IsFull(*pool_)) return false;
  Release();
  return true;
}

bool CPoolBuffers::Fill(CBufferPool* pool, std::uint32_t count, const sBufferShape& shape, sMemorySource source) {
  if (count_ == 0) {
    pool_ = static_cast<CBufferPoolDiscrete*>(pool);
    bytes_ = OneBufferBytes(shape);
    Configure(*pool_, shape);
  }
  while (count_ < count && bytes_ != 0) {
    void* memory = SharedMalloc(bytes_, source, pool_);
    if (!memory) return false;
    buffers_[count_++] = memory;
    pool_->Add(memory, 0);
  }
  return true;
}

void CPoolBuffers::Reshape(std::uint32_t count, const sBufferShape& shape) {
  if (count_ == 0) return;
  Configure(*pool_, shape);
  Trim(OneBufferBytes(shape) <= bytes_ ? count : 0);
  for (std::uint32_t i = 0; i < count_; ++i) pool_->Add(buffers_[i], 0);
}

void CPoolBuffers::Trim(std::uint32_t count) {
  while (count_ > count) CSharedMemory::Free(buffers_[--count_]);
}

void CPoolBuffers::Release() {
  if (count_ == 0) return;
  WaitUntilFull(*pool_);
  pool_->Configure(pool_->Blocks(), nullptr, nullptr, nullptr);
  Trim(0);
}

bool CPoolBuffers::ReleaseIfIdle() {
  if (!IsIdle()) return false;
  Release();
  return true;
}

bool CPoolBuffers::ReleaseWithin(int ticks) {
  if (!IsIdle()) pool_->WaitUntilFull(CPooledSemaphore(), ticks);
  return ReleaseIfIdle();
}

bool CPoolBuffers::IsIdle() const { return count_ == 0 || IsFull(*pool_); }

bool CPoolBuffers::IsComplete() const { return count_ != 0 && count_ == pool_->Capacity(); }
