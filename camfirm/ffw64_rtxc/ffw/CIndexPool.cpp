#include "camfirm/ffw64_rtxc/ffw/CIndexPool.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

#define kLogSource "ffw64_rtxc/ffw/CIndexPool"

namespace {
constexpr int kDbgErrors = 10;
}

CIndexPool::CIndexPool(std::uint64_t n) : CFifo(n), n_(n) {
  DbgLevelSet(kDbgErrors);
  Reset();
}

std::int64_t CIndexPool::Get() {
  const std::uint64_t stored = CFifo::Get();
  if (!stored) return -1;
  ++inUse_;
  return static_cast<std::int64_t>(stored - 1);
}

int CIndexPool::Return(std::uint64_t index) {
  const bool logs = dbgLevel_ >= kDbgErrors;
  if (index == ~0ul) {
    if (logs) FFW_ERROR("Invalid Index");
    return ~0;
  }
  if (index >= n_) {
    if (logs) FFW_ERROR("index exceed the entries range : %zu %zu", index, n_);
    return ~0;
  }
  if (Put(index + 1) != 0) return ~0;
  --inUse_;
  return 0;
}

void CIndexPool::Reset() {
  Flush();
  for (std::uint64_t stored = 1; stored <= n_; ++stored) Put(stored);
  inUse_ = 0;
}
