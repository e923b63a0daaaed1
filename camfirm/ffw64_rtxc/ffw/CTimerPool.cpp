#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

constinit CTimerPool* CTimerPool::instance = nullptr;

CTimerPool::CTimerPool(const char* name, CObject* parent, std::uint64_t count)
    : CObject(name, parent),
      lock_(CResourcePool::instance->ObjectAcquire()),
      table_(static_cast<_clkblk**>(_ffwCalloc(count, sizeof(_clkblk*)))) {
  KS_defres(lock_, 1);
  if (table_) capacity_ = free_ = count;
  instance = this;
}

CTimerPool::~CTimerPool() {
  instance = nullptr;
  _ffwFree(table_);
  CResourcePool::instance->Return(lock_);
}

_clkblk* CTimerPool::Acquire() {
  CResourceLock lock(lock_);
  _clkblk* timer = free_ ? KS_alloc_timer() : nullptr;
  if (!timer) return nullptr;
  *std::find(table_, table_ + capacity_, nullptr) = timer;
  --free_;
  ++exchanged_;
  watermark_ = std::max(watermark_, static_cast<std::uint32_t>(capacity_ - free_));
  return timer;
}

void CTimerPool::Return(_clkblk* timer) {
  CResourceLock lock(lock_);
  _clkblk** slot = timer ? std::find(table_, table_ + capacity_, timer) : table_ + capacity_;
  if (slot == table_ + capacity_) return;
  KS_free_timer(timer);
  *slot = nullptr;
  ++free_;
}

int CTimerPool::Info() const {
  CObject::Info();
  outputter_("  pool = %d\n", static_cast<int>(capacity_));
  outputter_("  in-use = %ld, watermark = %ld\n", static_cast<long>(capacity_ - free_), static_cast<long>(watermark_));
  outputter_("  free = %ld\n", static_cast<long>(free_));
  outputter_("  exchanged = %ld\n", static_cast<long>(exchanged_));
  return 0;
}
