/*
 * Keeps the reference count, plane descriptions and cache state of a buffer. Activate or Link
 * turns an idle one into a used one with a single reference; Retain and Release then count, and
 * the last Release writes back pending data and returns the buffer to its pool. Interrupts are
 * masked only while the count and callback are handled, not during cache work or the callback.
 */
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

CBuffer::CBuffer(CBufferPool* owner, bool isCached) : pool(owner), cached(isCached) {}

CBuffer::~CBuffer() = default;

int CBuffer::DbgLevelSet(int level) { return std::exchange(dbgLevel_, level); }

std::uint64_t CBuffer::SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) { return 0; }

// An idle buffer stays idle: its count is negative, and only Take brings it into use.
void CBuffer::Retain(bool, bool) {
  CInterruptLock lock;
  if (retain_ > 0) ++retain_;
}

void CBuffer::Release(bool, bool) {
  bool last;
  ReleaseCallback callback;  // once the buffer is back in its pool, its own may be the next user's
  void* context;
  {
    CInterruptLock lock;
    last = retain_ == 1;
    // The count goes from 2 to 1, but from 1 to kIdle and never to 0. A Release of an idle buffer
    // leaves it idle.
    if (retain_ > 0) retain_ = last ? kIdle : retain_ - 1;
    callback = releaseCallback;
    context = releaseContext;
  }
  // Writing back must precede the return, after which another user may already fill the buffer.
  if (last && writeBackPending) WriteBack();
  if (last && pool) pool->Return(this);
  // After the last Release the pointer only tells which buffer it was; its content may belong to
  // someone else.
  if (callback) callback(context, this);
}

// Takes no lock, so nobody else may hold the buffer yet. An old callback must not fire for the new
// user.
void CBuffer::Take() {
  retain_ = 1;
  releaseCallback = nullptr;
  releaseContext = nullptr;
}

void CBuffer::Assign(std::uint64_t newTag, std::uint64_t count, const void* const* addresses,
                     const unsigned long* sizes, const unsigned long* strides) {
  tag = newTag;
  // Planes beyond the fourth are dropped; the arrays need an entry for each one that is kept.
  planes = std::min(count, kPlanesMax);
  for (std::uint64_t i = 0; i < planes; ++i) {
    address[i] = reinterpret_cast<std::uint64_t>(addresses[i]);
    size[i] = static_cast<std::uint32_t>(sizes[i]);
    stride[i] = static_cast<std::uint32_t>(strides[i]);
  }
  writeBackPending = false;
}

void CBuffer::Link(std::uint64_t newTag, std::uint64_t count, const void* const* addresses, const unsigned long* sizes,
                   const unsigned long* strides, const unsigned long* payloads) {
  Assign(newTag, count, addresses, sizes, strides);
  std::copy_n(payloads, planes, payload);
  // A buffer in use keeps its count and callback and only gets new planes.
  if (retain_ == kIdle) Take();
}

void CBuffer::Activate() {
  if (retain_ != kIdle) return;
  PayloadSet(0);
  Take();
}

void CBuffer::PayloadSet(std::uint32_t bytes) { std::fill_n(payload, kPlanesMax, bytes); }

void CBuffer::LinesUpdate(std::uint64_t plane, std::uint32_t lineBytes, std::uint64_t lines) {
  if (plane >= std::min(planes, pool->Blocks())) return;
  const std::uint64_t present = pool->BlockStride(plane);
  // For an image of 1080 lines with 1920 bytes each, a pool stride of 2048 is taken if the plane
  // has at least 2048 * 1080 = 2211840 bytes. Otherwise the old stride stays.
  if (present >= lineBytes && present * lines <= size[plane]) stride[plane] = static_cast<std::uint32_t>(present);
}

void CBuffer::WriteBack() {
  // Uncached buffers need no maintenance, and their pending flag is left as it is.
  if (!cached) return;
  for (std::uint64_t i = 0; i < planes; ++i)
    if (address[i]) WriteBackDataCacheRange(reinterpret_cast<void*>(address[i]), payload[i]);
  writeBackPending = false;
}

void CBuffer::Invalidate() {
  if (!cached) return;
  // Only the payload is covered, so it must be set before; with payload 0 the range is empty.
  for (std::uint64_t i = 0; i < planes; ++i)
    if (address[i]) InvalidateDataCacheRange(reinterpret_cast<void*>(address[i]), payload[i]);
  invalidatePending = false;
}

int CBuffer::Info() const { return Info(CLogger::Log); }

int CBuffer::Info(int (*to)(const char* format, ...)) const {
  const auto text = [](bool flag) { return flag ? "TRUE" : "FALSE"; };
  if (pool)
    to("BUFFER: child of %s\n", pool->Name());
  else
    to("BUFFER: no parent\n");
  to("  this = %p, debug level = %d\n", static_cast<const void*>(this), dbgLevel_);
  to("  retain = %d\n", retain_);
  to("  cached = %s\n", text(cached));
  to("  writeback = %s\n", text(writeBackPending));
  to("  invalidate = %s\n", text(invalidatePending));
  to("  data blocks = %zu\n", planes);
  for (std::uint64_t i = 0; i < planes; ++i)
    to("    block[%zu] = %p, size =%u, stride = %u, payload = %u\n", i, reinterpret_cast<void*>(address[i]), size[i],
       stride[i], payload[i]);
  return 0;
}
