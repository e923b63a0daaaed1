/*
 * Checks requests to map or unmap shared memory and turns each accepted one into a change of the
 * page tables. Wiring and unwiring share one test and one way to the tables. A refused request
 * leaves the tables as they were, and its result differs from that of a change that failed.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwMMU.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/MemoryMap.h"
#include "camfirm/ffw64_rtxc/board/PageTables.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/rtxc/ffwMMU";

// Affects only the logging of refusals; it doesn't hold back requests made before _ffwMMUInit.
constinit bool initialised = false;

// Zero is refused too, although it divides evenly.
bool IsWholePages(std::uint64_t value) { return value && value % kMMUPageBytes == 0; }

bool IsPossible(const char* operation, std::uint64_t address, std::uint64_t length, const _sMemInfo* info) {
  if (!info || info->mapping > _sMemInfo::CachedView || !IsWholePages(address) || !IsWholePages(length)) return false;
  if (info->type == _sMemInfo::Shared) return true;
  // Types 0 and 2 are refused with a message, higher ones silently.
  if (initialised && info->type <= 2) FFW_ERROR("%s is currently disabled for mem type %u\n", operation, info->type);
  return false;
}

std::uint32_t Reconfigure(std::uint64_t virtualAddress, std::uint64_t physicalAddress, std::uint64_t length,
                          sMMURegion::eType type) {
  return MMUReconfigure({physicalAddress, virtualAddress, length, sMMURegion::Data, false, type}) ? kMMUFailed : 0;
}

}  // namespace

void _ffwMMUInit(bool wiring) {
  BSP_mmu_init(wiring);
  initialised = true;
}

std::uint32_t _ffwMMUWire(std::uint64_t virtualAddress, std::uint64_t physicalAddress, std::uint64_t length,
                          const _sMemInfo* info) {
  if (!IsWholePages(physicalAddress) || !IsPossible("Wiring", virtualAddress, length, info)) return kMMUInvalidRequest;
  // The mapping chooses only the caching; both addresses are used as passed.
  const bool identity = info->mapping == _sMemInfo::Identity;
  return Reconfigure(virtualAddress, physicalAddress, length, identity ? sMMURegion::Uncached : sMMURegion::Cached);
}

std::uint32_t _ffwMMUUnwire(std::uint64_t virtualAddress, std::uint64_t length, const _sMemInfo* info) {
  if (!IsPossible("Unwiring", virtualAddress, length, info)) return kMMUInvalidRequest;
  // The physical address is looked up while the mapping still stands, then kept in a region
  // without access.
  return Reconfigure(virtualAddress, MMUPhysicalAddress(virtualAddress), length, sMMURegion::NoAccess);
}

std::uint64_t _ffwMMUGetPageSize() { return kMMUPageBytes; }

// At least 1, so a caller can divide or step by it.
std::uint64_t _ffwMMUGetCacheLineSize() { return std::max<std::uint64_t>(ArmDataCacheLineLength(), 1); }
