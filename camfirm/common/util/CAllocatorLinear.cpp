#include "camfirm/common/util/CAllocatorLinear.h"

#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/ozul/COzulClient.h"

namespace {

constexpr char kLogSource[] = "common/util/CAllocatorLinear";

}  // namespace

int CAllocatorLinear::request(std::uint64_t* destination, std::uint64_t size, std::uint64_t alignment) {
  if (count_ == kMaxRequests) return 0;
  destinations_[count_] = destination;
  offsets_[count_] = total_;
  ++count_;
  total_ += RoundUp(size, alignment);
  return 1;
}

void* CAllocatorLinear::takeBlock() {
  if (type_ == ALLOCATOR_SHARED_MEMORY) {
    return CSharedMemory::Malloc(total_, SharedMemoryTag("ALOC"), nullptr, nullptr, CACHE_MODE_LEGACY, kLogSource,
                                 __LINE__);
  }
  COzulClient* client = COzulClient::Ready();
  return client ? client->GetIpcSharedBuffer(total_, handle_) : nullptr;
}

int CAllocatorLinear::allocate() {
  block_ = reinterpret_cast<std::uint64_t>(takeBlock());
  if (!block_) return 0;
  for (std::uint32_t i = 0; i < count_; ++i) *destinations_[i] = block_ + offsets_[i];
  return 1;
}

int CAllocatorLinear::deallocate() {
  void* block = reinterpret_cast<void*>(block_);
  if (type_ == ALLOCATOR_SHARED_MEMORY) {
    CSharedMemory::Free(block);
  } else if (COzulClient* client = COzulClient::Ready(); client && block) {
    client->ReturnIpcSharedBuffer(block, handle_);
  }
  block_ = 0;
  handle_ = kNoHandle;
  count_ = 0;
  total_ = 0;
  return 1;
}
