/*
 * Implements the firmware's shared-memory calls with a map of ordinary vectors, which tests can
 * inspect or make refuse.
 */
#include "tests/camfirm/common/util/SharedMemory.h"

#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

std::uint64_t CMMU::cacheLineSize = 64;

void* CSharedMemory::Malloc(std::uint64_t size, std::uint32_t tag, CObject*, std::uint32_t*, eCacheMode, const char*,
                            int) {
  if (SharedMemory::refuses) return nullptr;
  std::vector<std::uint8_t> bytes(size, 0xA5);
  // Taken before the move, which hands the buffer over to the map without changing its address.
  void* address = bytes.data();
  SharedMemory::blocks[address] = {tag, std::move(bytes)};
  return address;
}

void CSharedMemory::Free(void* address) { SharedMemory::blocks.erase(address); }
