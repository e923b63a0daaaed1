/*
 * Manages a fixed set of buffers that are either free, spare or in use. Own adds a buffer as
 * spare, Enqueue makes it available, Get hands it out with one reference, and its last Release
 * comes back through Return. Use isn't tracked by itself but follows from the two queues' counts,
 * and waiting for a full pool and Recall both build on it. ConfigureInternal sets the block sizes
 * that BufferAssign and LayOut work with, so it comes before them.
 */
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"

#include <algorithm>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CBufferPool";

constexpr int kRecallPatienceMs = 3000;

void PrintRule(CObject::Outputter to, char mark) {
  constexpr int kPairs = 39;
  // 39 pairs make 78 characters, and one more ends the string.
  char line[2 * kPairs + 1];
  for (int i = 0; i < kPairs; ++i) {
    line[2 * i] = mark;
    line[2 * i + 1] = ' ';
  }
  line[2 * kPairs] = '\0';
  to("%s\n", line);
}

}  // namespace

// One allocation serves three arrays: with capacity 4, entries 0 to 3 are the owned buffers, 4 to
// 7 the free queue and 8 to 11 the spare one. If it fails, the capacity is 0. The initialisers use
// buffers_ and then capacity_, so the class must declare them in this order and before the queues.
CBufferPool::CBufferPool(const char* name, CObject* parent, std::uint64_t capacity, bool cached, std::uint32_t id)
    : CObject(name, parent),
      buffers_(static_cast<CBuffer**>(_ffwCalloc(3 * capacity, sizeof(CBuffer*)))),
      capacity_(buffers_ ? capacity : 0),
      free_(buffers_ + capacity_, capacity_),
      spare_(buffers_ + 2 * capacity_, capacity_),
      id_(id),
      cached_(cached) {}

CBufferPool::~CBufferPool() {
  // Buffers in use would otherwise return to a pool that is gone.
  Recall();
  for (std::uint64_t i = 0; i < owned_; ++i) delete buffers_[i];
  _ffwFree(buffers_);
}

// The pool deletes the buffer in the end. No more than the capacity may be added, as the index
// isn't checked; null is ignored.
void CBufferPool::Own(CBuffer* buffer) {
  if (!buffer) return;
  buffers_[owned_++] = buffer;
  spare_.Put(buffer);
}

int CBufferPool::DbgLevelSet(int level) {
  for (std::uint64_t i = 0; i < owned_; ++i) buffers_[i]->DbgLevelSet(level);
  return CObject::DbgLevelSet(level);
}

CBuffer* CBufferPool::Get(int timeout) {
  CBuffer* buffer = free_.Get(timeout);
  if (!buffer) return nullptr;
  // This gives the buffer its single reference, empties its payload and clears the last user's
  // callback.
  buffer->Activate();
  CountUse();
  return buffer;
}

void CBufferPool::CountUse() { watermark_ = std::max(watermark_, InUse()); }

// Unlike Return, this neither counts an exchange nor signals the return semaphore.
void CBufferPool::Enqueue(const CBuffer* buffer) { Store(buffer, free_); }

void CBufferPool::Return(CBuffer* buffer) { TakeBack(buffer, free_); }

// With its last buffer back the pool may be deleted, so nothing of it is read after the signals.
void CBufferPool::TakeBack(CBuffer* buffer, CBufferQueue& queue) {
  CInterruptLock lock;
  // Store may already signal that the pool is full, so the semaphore is read before. Store's own
  // lock finds interrupts masked and leaves them so; they open again only when the outer lock
  // ends.
  const SemaphoreId semaphore = returnSemaphore_;
  ++exchanged_;
  Store(buffer, queue);
  if (semaphore) KS_signal(semaphore);
}

void CBufferPool::Store(const CBuffer* buffer, CBufferQueue& queue) {
  CInterruptLock lock;
  queue.Put(buffer);
  if (fullSemaphore_ && InUse() == 0) KS_signal(fullSemaphore_);
}

std::uint64_t CBufferPool::InUse() const {
  CInterruptLock lock;
  // With 8 owned, 5 free and 1 spare, 2 are in use. The lock keeps a buffer from moving between
  // the two counts.
  return owned_ - free_.Count() - spare_.Count();
}

bool CBufferPool::WaitUntilFull(SemaphoreId semaphore, int timeout) {
  if (timeout == 0) return InUse() == 0;
  // An old signal is cleared before the semaphore is published. InUse is checked only after that,
  // so a last buffer that returns in between is either seen by the check or ends the wait.
  KS_pend(semaphore);
  fullSemaphore_ = semaphore;
  const bool full = InUse() == 0 || KS_waitt(semaphore, timeout) == RC_GOOD;
  fullSemaphore_ = 0;
  // A signal may have come although the check had already succeeded or the wait timed out; the
  // next user of the semaphore must not find it.
  KS_pend(semaphore);
  return full;
}

// The memory of a buffer in use can't be given up, however long its user keeps it.
void CBufferPool::Recall() {
  if (InUse() > 0 && LogsWarnings()) Info(CLogger::Log);
  for (int waitedMs = 0; InUse() > 0; ++waitedMs) {
    // The equality makes the error appear once, while the waiting goes on.
    if (waitedMs == kRecallPatienceMs && LogsErrors()) FFW_ERROR("%s: %zu buffers don't come back\n", Name(), InUse());
    KS_delay(0, 1);
  }
  while (CBuffer* buffer = free_.Get(0)) spare_.Put(buffer);
}

void CBufferPool::BufferAssign(CBuffer* buffer, std::uint64_t tag, const void* const* addresses) {
  buffer->Assign(tag, blocks_, addresses, size_, stride_);
}

void CBufferPool::Link(CBuffer* buffer, std::uint64_t tag, std::uint64_t planes, const void* const* addresses,
                       const unsigned long* sizes, const unsigned long* strides, const unsigned long* payloads) {
  buffer->Link(tag, planes, addresses, sizes, strides, payloads);
}

std::uint64_t CBufferPool::AlignmentGet(std::uint64_t alignment) {
  // Whole cache lines keep maintenance of one block off its neighbours. With 64-byte lines,
  // alignment 0 or 1 becomes 64 and 100 becomes 128.
  return RoundUp(std::max(alignment, std::uint64_t{1}), ArmDataCacheLineLength());
}

std::uint64_t CBufferPool::ContainerGet(std::uint64_t size, std::uint64_t alignment) {
  return RoundUp(size, AlignmentGet(alignment));
}

void CBufferPool::ConfigureInternal(std::uint64_t blocks, const unsigned long* sizes, const unsigned long* alignments,
                                    const unsigned long* strides, const sCompressBufferConfig* compression) {
  blocks_ = std::min(blocks, CBuffer::kPlanesMax);
  // Without sizes or alignments the blocks count but are all 0; strides may be missing on their
  // own.
  const bool described = sizes && alignments;
  for (std::uint64_t i = 0; i < blocks_; ++i) {
    alignment_[i] = described ? AlignmentGet(alignments[i]) : 0;
    size_[i] = described ? sizes[i] : 0;
    stride_[i] = described && strides ? strides[i] : 0;
  }
  compressed_ = compression && compression->type != 0;
  // Only the first entry's type decides, but there must be an entry for each block.
  if (compressed_) std::copy_n(compression, blocks_, compression_);
}

std::uint64_t CBufferPool::LayOut(const void* memory, std::uint64_t count, std::uint64_t* starts) const {
  auto end = reinterpret_cast<std::uint64_t>(memory);
  for (std::uint64_t i = 0; i < blocks_; ++i) {
    // The containers of a block lie together for all buffers. From 0x1010, three buffers of 100
    // bytes with alignment 64 start at 0x1040 and end at 0x11c0. A block of size 0 gets start 0
    // and no room.
    starts[i] = size_[i] ? RoundUp(end, alignment_[i]) : 0;
    if (size_[i]) end = starts[i] + ContainerGet(size_[i], alignment_[i]) * count;
  }
  return end;
}

std::uint64_t CBufferPool::AreaSizeGet(std::uint64_t count, std::uint64_t blocks, const unsigned long* sizes,
                                       const unsigned long* alignments) {
  // An upper bound for any start address: three buffers of 100 bytes with alignment 1 and 64-byte
  // lines give 63 + 63 + 3 * 128 = 510, where the example in LayOut uses 432.
  std::uint64_t total = 0;
  for (std::uint64_t i = 0; i < blocks; ++i)
    if (sizes[i])
      total += (AlignmentGet(alignments[i]) - 1) + (ArmDataCacheLineLength() - 1) +
               ContainerGet(sizes[i], alignments[i]) * count;
  return total;
}

int CBufferPool::Info() const {
  PrintRule(outputter_, '+');
  CObject::Info();
  outputter_("  total/max buffers = %d\n", static_cast<int>(owned_));
  outputter_("  data cached = %s\n", cached_ ? "TRUE" : "FALSE");
  outputter_("  bundled blocks = %d\n", static_cast<int>(blocks_));
  if (blocks_ == 0) outputter_("  There is no block descriptor because this is a dummy buffer pool.\n");
  for (std::uint64_t i = 0; i < blocks_; ++i)
    outputter_("    block[%d] size = %zu, alignment = %zu, stride = %zu\n", static_cast<int>(i), size_[i],
               alignment_[i], stride_[i]);
  outputter_("  exchanged = %zu\n", exchanged_);

  PrintRule(outputter_, '=');
  outputter_("------------- Active Buffers -------------\n");
  // A buffer that has left the queues but has no reference yet counts as in use and is still not
  // listed.
  for (std::uint64_t i = 0; i < owned_; ++i)
    if (buffers_[i]->GetRetain() > 0) buffers_[i]->Info(outputter_);
  PrintRule(outputter_, '=');
  return 0;
}

void CBufferPool::UsageInfo() const {
  outputter_("  in-use = %zu, watermark = %zu\n", InUse(), watermark_);
  PrintRule(outputter_, '-');
}
