#include "camfirm/ffw64_rtxc/ffw/CPool.h"

#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

CPool::CPool(int count, std::uint64_t size, std::uint64_t alignment)
    : CFifo(count), area_(_ffwCalloc(count, RoundUp(size, alignment) + alignment - 1)) {
  if (!area_) return;
  std::uint64_t block = RoundUp(reinterpret_cast<std::uint64_t>(area_), alignment);
  for (int i = 0; i < count; ++i, block += RoundUp(size, alignment)) Put(block);
}

CPool::~CPool() { _ffwFree(area_); }

void* CPool::Get() { return reinterpret_cast<void*>(CFifo::Get()); }

int CPool::Return(void* block) { return Put(reinterpret_cast<std::uint64_t>(block)); }
