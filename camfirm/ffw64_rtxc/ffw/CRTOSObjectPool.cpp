#include "camfirm/ffw64_rtxc/ffw/CRTOSObjectPool.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

CRTOSObjectPool::CRTOSObjectPool(const char* name, CObject* parent, QueueId freeList)
    : CObject(name, parent), freeList_(freeList) {}

CRTOSObjectPool::~CRTOSObjectPool() { Stop(); }

void CRTOSObjectPool::Start(long first, std::uint64_t count) {
  storage_ = static_cast<long*>(_ffwMalloc(count * sizeof(long)));
  if (!storage_) return;
  capacity_ = count;
  KS_defqueue(freeList_, sizeof(long), count, storage_);
  for (long id = first; id < first + static_cast<long>(count); ++id) KS_enqueue(freeList_, &id);
}

void CRTOSObjectPool::Stop() {
  _ffwFree(storage_);
  storage_ = nullptr;
  capacity_ = 0;
}

long CRTOSObjectPool::ObjectAcquire() {
  long id;
  if (capacity_ == 0 || KS_dequeue(freeList_, &id) != RC_GOOD) return 0;
  watermark_ = std::max(watermark_, static_cast<std::uint32_t>(capacity_ - Available()));
  return id;
}

int CRTOSObjectPool::ObjectReturn(long id) {
  if (id) KS_enqueuew(freeList_, &id);
  return 0;
}

std::uint64_t CRTOSObjectPool::Available() const { return KS_inqqueue(freeList_); }

int CRTOSObjectPool::Info() const {
  CObject::Info();
  const std::size_t available = Available();
  outputter_("  pool = %d\n", static_cast<int>(capacity_));
  outputter_("  in-use = %zu, watermark = %zu\n", capacity_ - available, static_cast<std::size_t>(watermark_));
  outputter_("  free = %zu\n", available);
  return 0;
}
