#include "camfirm/IspEngine/CSharedPools.h"

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

namespace {

constexpr char kLogSource[] = "IspEngine/CSharedPools";

constexpr unsigned long kAlignment = kCacheLineBytes;
constexpr unsigned long kNoStride = 0;

unsigned long WholeLines(std::uint32_t bytes) { return (bytes + kAlignment - 1) / kAlignment * kAlignment; }

std::uint8_t* CachedView(void* memory) {
  return reinterpret_cast<std::uint8_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(reinterpret_cast<std::uint64_t>(memory)));
}

}  // namespace

std::uint64_t CSharedPools::Bytes(std::uint32_t buffers, std::uint32_t bufferBytes) {
  const unsigned long size = WholeLines(bufferBytes);
  return CBufferPoolStatic::PoolSizeGet(buffers, 1, &size, &kAlignment);
}

CSharedPools* CSharedPools::Create(const char* name, std::uint32_t tag, std::uint64_t bytes) {
  void* memory = CSharedMemory::Malloc(bytes, tag, nullptr, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__);
  if (memory) return new CSharedPools(name, memory, bytes);
  FFW_ERROR("%s: no shared memory (%lu bytes)\n", name, bytes);
  return nullptr;
}

CSharedPools::CSharedPools(const char* name, void* memory, std::uint64_t bytes)
    : CObject(name, nullptr), memory_(memory), bytes_(bytes) {}

CSharedPools::~CSharedPools() {
  while (CObject* pool = Child(0)) delete pool;
  CachedViewClean(memory_, bytes_);
  CSharedMemory::Free(memory_);
}

CBufferPool* CSharedPools::Add(const char* name, std::uint32_t buffers, std::uint32_t bufferBytes) {
  const unsigned long size = WholeLines(bufferBytes);
  const std::uint64_t bytes = Bytes(buffers, bufferBytes);
  FFW_ASSERT(used_ + bytes <= bytes_);
  std::uint8_t* area = CachedView(memory_) + used_;
  used_ += bytes;
  return new CBufferPoolStatic(name, this, area, bytes, buffers, 1, &size, &kAlignment, &kNoStride);
}
