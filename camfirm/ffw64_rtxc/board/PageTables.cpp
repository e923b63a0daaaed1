#include "camfirm/ffw64_rtxc/board/PageTables.h"

#include <algorithm>
#include <span>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace {

constexpr unsigned kPageShift = 14;
constexpr unsigned kSlotShift = 25;       // of what one entry of the master table covers
constexpr std::uint64_t kEntries = 2048;  // of any table
constexpr std::uint64_t kAddressLimit = kEntries << kSlotShift;
constexpr std::uint64_t kTableBytes = kEntries * sizeof(std::uint64_t);
static_assert(kTableBytes == kMMUPageBytes);  // tables are aligned to their size

// Entries. Those with the lowest bit clear are invalid.
constexpr std::uint64_t kPageAddress = 0xF'FFFF'C000;
constexpr std::uint64_t kBlockAddress = 0xF'FE00'0000;
constexpr std::uint64_t kIsPage = 2;
constexpr std::uint64_t kIsTable = 0x603;
constexpr std::uint64_t kKind = 3;

constexpr std::uint64_t kMemoryAttributes = 0xf0f404ff;
constexpr std::uint64_t kTranslationControl = 0x2'0F80'8F1C;  // 36-bit virtual, 40-bit physical addresses, 16 KB pages

// How a slot of the master table is going to be mapped: the attributes of its one block, or one of these.
constexpr std::uint16_t kUnset = 0xffff;
constexpr std::uint16_t kMixed = 0xfffd;

constinit void* tableMemory = nullptr;
constinit std::uint64_t* masterTable = nullptr;
constinit std::uint64_t* tablesEnd = nullptr;  // the page tables follow the master table

std::uint64_t slotOf(std::uint64_t virtualAddress) { return virtualAddress >> kSlotShift; }

bool isPossible(const sMMURegion& region) {
  if (region.size == 0) return true;
  const std::uint64_t unaligned = (region.physicalAddress | region.virtualAddress | region.size) % kMMUPageBytes;
  return !unaligned && region.virtualAddress < kAddressLimit && region.size <= kAddressLimit - region.virtualAddress &&
         MMUEntryShortAttributes(region) != kMMUInvalid;
}

void* allocateOrStop(std::uint64_t size) {
  void* memory = _ffwCalloc(1, size);
  if (!memory) StopCore();
  return memory;
}

std::uint64_t entryAttributes(const sMMURegion& region) {
  const std::uint64_t attributes = MMUEntryShortAttributes(region);
  if (attributes == kMMUNoAccess) return 0;
  return (attributes & 0x7ff) | (attributes & 0x3800) << (52 - 11);
}

// A block needs one set of attributes; those with upper bits are not shared between regions.
void claimSlot(std::uint16_t& slot, const sMMURegion& region) {
  const std::uint16_t attributes = MMUEntryShortAttributes(region);
  const bool fits = slot == kUnset || (slot == attributes && !(attributes & 0x3800));
  slot = region.blocks && fits ? attributes : kMixed;
}

std::uint64_t* alignToTable(void* memory) {
  return reinterpret_cast<std::uint64_t*>((reinterpret_cast<std::uintptr_t>(memory) + kTableBytes - 1) & kPageAddress);
}

void MMUAllocatePageTables(std::span<const sMMURegion> regions) {
  const std::span slots(static_cast<std::uint16_t*>(allocateOrStop(kEntries * sizeof(std::uint16_t))), kEntries);
  std::fill(slots.begin(), slots.end(), kUnset);
  for (const sMMURegion& region : regions) {
    if (region.size == 0) continue;
    const std::uint64_t last = slotOf(region.virtualAddress + region.size - 1);
    for (std::uint64_t slot = slotOf(region.virtualAddress); slot <= last; ++slot) claimSlot(slots[slot], region);
  }

  const std::uint64_t tables = 1 + std::count(slots.begin(), slots.end(), kMixed);
  tableMemory = allocateOrStop((tables + 1) * kTableBytes);
  masterTable = alignToTable(tableMemory);
  tablesEnd = masterTable + tables * kEntries;
  const std::uint64_t* pageTable = masterTable;
  for (std::uint64_t slot = 0; slot < kEntries; ++slot)
    if (slots[slot] == kMixed) masterTable[slot] = reinterpret_cast<std::uintptr_t>(pageTable += kEntries) | kIsTable;
  _ffwFree(slots.data());
}

std::uint64_t* pageTableOf(std::uint64_t virtualAddress) {
  const std::uint64_t entry = masterTable[slotOf(virtualAddress) % kEntries];
  return (entry & kKind) == kKind ? reinterpret_cast<std::uint64_t*>(entry & kPageAddress) : nullptr;
}

std::uint64_t& pageEntry(std::uint64_t* pageTable, std::uint64_t virtualAddress) {
  return pageTable[(virtualAddress >> kPageShift) % kEntries];
}

void mapRegion(const sMMURegion& region) {
  const std::uint64_t attributes = entryAttributes(region);
  std::uint64_t step;
  for (std::uint64_t offset = 0; offset < region.size; offset += step) {
    const std::uint64_t virtualAddress = region.virtualAddress + offset;
    const std::uint64_t physicalAddress = region.physicalAddress + offset;
    std::uint64_t* pageTable = pageTableOf(virtualAddress);
    std::uint64_t& entry = pageTable ? pageEntry(pageTable, virtualAddress) : masterTable[slotOf(virtualAddress)];
    if (!entry) entry = attributes | (pageTable ? physicalAddress | kIsPage : physicalAddress & kBlockAddress);
    step = pageTable ? kMMUPageBytes : (1 << kSlotShift) - virtualAddress % (1 << kSlotShift);
  }
}

void MMUFillPageTables(std::span<const sMMURegion> regions) {
  for (const sMMURegion& region : regions) mapRegion(region);
}

void publish(const std::uint64_t* first, const std::uint64_t* end) {
  CInterruptLock masked;
  WriteBackDataCacheRange(first, (end - first) * sizeof *first);
  ArmInvalidateTlb();
}

}  // namespace

std::uint16_t MMUEntryShortAttributes(const sMMURegion& region) {
  const bool code = region.access == sMMURegion::PrivilegedCode;
  switch (region.type) {
    case sMMURegion::NoAccess:
      return kMMUNoAccess;
    case sMMURegion::Uncached:
      return code ? kMMUInvalid : 0x3449;
    case sMMURegion::Cached:
      return code ? 0x0601 : 0x3641;
    case sMMURegion::Device:
      return code ? kMMUInvalid : 0x3455;
  }
  return kMMUInvalid;
}

void MMUInit(const sMMURegion* regions, std::uint64_t count) {
  const std::span map(regions, count);
  if (!std::all_of(map.begin(), map.end(), isPossible)) StopCore();
  void* const previous = tableMemory;
  MMUAllocatePageTables(map);
  MMUFillPageTables(map);
  publish(masterTable, tablesEnd);
  SetEL1MAIR(kMemoryAttributes);
  ArmSetTranslationTableBaseAddress(reinterpret_cast<std::uintptr_t>(masterTable));
  ArmSetTranslationControlRegisterEL1(kTranslationControl);
  ArmEnableMmu();
  ArmEnableInstructionCache();
  ArmEnableDataCache();
  _ffwFree(previous);
}

int MMUReconfigure(const sMMURegion& region) {
  const std::uint64_t attributes = entryAttributes(region);
  const std::uint64_t* first = nullptr;
  const std::uint64_t* end = nullptr;
  for (std::uint64_t offset = 0; offset < region.size; offset += kMMUPageBytes) {
    const std::uint64_t virtualAddress = region.virtualAddress + offset;
    std::uint64_t* const pageTable = pageTableOf(virtualAddress);
    if (!pageTable) StopCore();
    std::uint64_t& entry = pageEntry(pageTable, virtualAddress);
    const std::uint64_t changed = (entry & (kPageAddress | kIsPage)) | attributes;
    if (entry == changed) continue;
    entry = changed;
    if (!first) first = &entry;
    end = &entry + 1;
  }
  if (first) publish(first, end);
  return 0;
}

std::uint64_t MMUPhysicalAddress(std::uint64_t virtualAddress) {
  std::uint64_t* const pageTable = pageTableOf(virtualAddress);
  if (pageTable) return (pageEntry(pageTable, virtualAddress) & kPageAddress) + virtualAddress % kMMUPageBytes;
  return (masterTable[slotOf(virtualAddress) % kEntries] & kBlockAddress) + virtualAddress % (1 << kSlotShift);
}
