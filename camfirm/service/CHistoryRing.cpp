#include "camfirm/service/CHistoryRing.h"

#include <atomic>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

namespace {

constexpr char kLogSource[] = "service/CHistoryRing";

}  // namespace

void CHistoryRingBase::Allocate(std::uint32_t capacity, std::uint32_t guard, std::size_t recordBytes,
                                eStorage storage) {
  FFW_ASSERT(records_ == nullptr && capacity > guard + 2);
  capacity_ = capacity;
  reach_ = capacity - guard - 1;
  if (storage == eStorage::kSharedMemory) {
    sharedBytes_ = capacity * recordBytes;
    records_ = CSharedMemory::Malloc(sharedBytes_, SharedMemoryTag("HIST"), nullptr, nullptr, CACHE_MODE_LEGACY,
                                     kLogSource, __LINE__);
  } else {
    records_ = _ffwCalloc(capacity, recordBytes);
  }
  FFW_ASSERT(records_ != nullptr);
}

CHistoryRingBase::~CHistoryRingBase() {
  if (sharedBytes_ == 0) {
    _ffwFree(records_);
    return;
  }
  WriteBackInvalidateDataCacheRange(records_, sharedBytes_);
  CSharedMemory::Free(records_);
}

// The fences order the stores for readers that hold no lock and preempt the writer.
void CHistoryRingBase::Advance() {
  std::atomic_signal_fence(std::memory_order_release);
  ++written_;
  std::atomic_signal_fence(std::memory_order_release);
  if (valid_ < capacity_ - 2) ++valid_;
}

// A sample that arrives in the middle would count in only one of the two.
void CHistoryRingBase::Reset() {
  const CInterruptLock lock;
  valid_ = 0;
  written_ = 0;
}
