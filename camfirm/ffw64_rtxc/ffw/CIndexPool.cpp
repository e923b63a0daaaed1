#include "camfirm/ffw64_rtxc/ffw/CIndexPool.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {
constexpr char kLogSource[] = "ffw64_rtxc/ffw/CIndexPool";
}

CIndexPool::CIndexPool(std::uint64_t n) : CFifo(n), n_(n) {
  DbgLevelSet(CObject::kDbgErrors);
  Reset();
}

std::int64_t CIndexPool::Get() {
  return static_cast<std::int64_t>(CFifo::Get()) - 1;  // they are stored plus 1, as a FIFO holds no 0
}

int CIndexPool::Return(std::uint64_t index) {
  const bool logs = dbgLevel_ >= CObject::kDbgErrors;
  if (index == ~0ul) {
    if (logs) FFW_ERROR("Invalid Index");
    return kFailed;
  }
  if (index >= n_) {
    if (logs) FFW_ERROR("index exceed the entries range : %zu %zu", index, n_);
    return kFailed;
  }
  return Put(index + 1);
}

void CIndexPool::Reset() {
  Flush();
  for (std::uint64_t stored = 1; stored <= n_; ++stored) Put(stored);
}
