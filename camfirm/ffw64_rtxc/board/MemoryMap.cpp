#include "camfirm/ffw64_rtxc/board/MemoryMap.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/PageTables.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "hardware/GenericTimer.h"

namespace {

constexpr std::uint64_t kOtherView = 0x1'0000'0000;  // of the same memory, with the other kind of caching
constexpr std::uint64_t kIspRegisters = 0x2'2A00'0000;
constexpr std::uint64_t kIspRegisterBytes = 0x200'0000;
constexpr std::uint64_t kConsole = 0x2'3520'4000;
constexpr std::uint64_t kPerformanceMonitor = 0x2'1003'0000;

constexpr sMMURegion registers(std::uint64_t address, std::uint64_t size = kMMUPageBytes) {
  return {address, address, size, sMMURegion::Data, true, sMMURegion::Device};
}

const void* CachedViewOf(const void* memory) {
  return reinterpret_cast<const void*>(BSP_SHARED_CACHED_VIRTUAL_VP(reinterpret_cast<std::uintptr_t>(memory)));
}

}  // namespace

std::uint64_t BSP_SHARED_CACHED_VIRTUAL_VP(std::uint64_t address) {
  return CEnvironment::IsDiagsImage() ? address & ~kCachedView : address | kCachedView;
}

void CachedViewForget(const void* memory, std::uint64_t length) {
  InvalidateDataCacheRange(CachedViewOf(memory), length);
}

void CachedViewClean(const void* memory, std::uint64_t length) {
  WriteBackInvalidateDataCacheRange(CachedViewOf(memory), length);
}

void BSP_mmu_init(bool wiring) {
  using Region = sMMURegion;
  const std::uint64_t reset = buildInformation.sys_ram_base;
  const std::uint64_t image = reset + kMMUPageBytes;
  const std::uint64_t imageSize = buildInformation.sys_ram_size - kMMUPageBytes;
  const std::uint64_t shared = buildInformation.sys_shared_base;
  const std::uint64_t sharedSize = buildInformation.sys_shared_size;
  const std::uint64_t cached = CEnvironment::IsDiagsImage() ? shared : shared | kOtherView;
  const std::uint64_t highRegisters = shared | kHostRegisterPrefix;

  const Region memoryTable[] = {
      {reset, reset, kMMUPageBytes, Region::Data, true, Region::NoAccess},
      {image, image, imageSize, Region::PrivilegedCode, true, Region::Cached},
      {image, image | kOtherView, imageSize, Region::Data, true, Region::Uncached},
      {shared, cached ^ kOtherView, sharedSize, Region::Data, !wiring, wiring ? Region::NoAccess : Region::Uncached},
      {shared, cached, sharedSize, Region::Data, !wiring, wiring ? Region::NoAccess : Region::Cached},
      registers(highRegisters, kHostRegistersEnd - highRegisters),
      registers(kIspRegisters, kIspRegisterBytes),
      registers(kConsole),
      registers(kPerformanceMonitor),
      registers(GenericTimer::kFrame),
  };
  MMUInit(memoryTable, std::size(memoryTable));
}
