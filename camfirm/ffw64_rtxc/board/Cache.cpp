#include "camfirm/ffw64_rtxc/board/Cache.h"

namespace {
constexpr std::uint64_t kCacheBytes = 32 * 1024;  // of either cache
}

std::uint64_t ArmDataCacheLineLength() { return kCacheLineBytes; }
std::uint64_t ArmDataCacheSize() { return kCacheBytes; }
std::uint64_t ArmInstructionCacheSize() { return kCacheBytes; }
std::uint64_t ArmInstructionCacheLineLength() { return kCacheLineBytes; }
const char* BSP_cacheType() { return "WRITEBACK"; }
const char* BSP_cacheArchitectureType() { return "SEPARATE"; }

void* ffwCacheFlush(const void* address, std::uint64_t length) { return WriteBackDataCacheRange(address, length); }
void* ffwCacheInvalidate(const void* address, std::uint64_t length) {
  return InvalidateDataCacheRange(address, length);
}
