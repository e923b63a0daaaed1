#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/Processor.h"

constinit CSignalPool* CSignalPool::instance = nullptr;

CSignalPool::CSignalPool(const char* name, CObject* parent, std::uint64_t count)
    : CObject(name, parent), capacity_(count), available_(count) {
  instance = this;
}

CSignalPool::~CSignalPool() { instance = nullptr; }

bool CSignalPool::Acquire() {
  CInterruptLock lock;
  if (available_ == 0) return false;
  --available_;
  ++exchanged_;
  watermark_ = std::max(watermark_, capacity_ - available_);
  return true;
}

void CSignalPool::Return() {
  CInterruptLock lock;
  if (available_ < capacity_) ++available_;
}

int CSignalPool::Info() const {
  CObject::Info();
  outputter_("  pool = %d\n", static_cast<int>(capacity_));
  outputter_("  in-use = %zu, watermark = %zu\n", capacity_ - available_, watermark_);
  outputter_("  free = %zu\n", available_);
  outputter_("  exchanged = %zu\n", exchanged_);
  return 0;
}
