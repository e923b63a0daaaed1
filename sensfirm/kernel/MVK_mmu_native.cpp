#include "sensfirm/kernel/MVK_mmu.h"

#include <sys/mman.h>

#include <cstdio>
#include <cstdlib>

#include "hardware/HwTranslate_native.h"
#include "sensfirm/kernel/MVK_arch.h"
#include "standins/machine/Machine.h"

// What a processor would look up in the translation tables is done when they change: memory that the firmware maps is
// shown and protected in this process, below 2 GiB. Everything else in the lower half is the process's own and is not
// translated. In the upper half there are only register windows, which Hw.h translates.

namespace {

constexpr std::uint64_t kMemoryStart = 0x4000'0000;
constexpr std::uint64_t kMemoryEnd = 0x8000'0000;
constexpr std::uint32_t kAttributes = 0xffff;

[[noreturn]] void fail(const char* what, std::uint64_t address) {
  std::fprintf(stderr, "%s %#llx\n", what, static_cast<unsigned long long>(address));
  std::abort();
}

std::uint64_t translate_register(std::uint64_t address) {
  if (address < MVK_mmu_range(MVK_MMU_UPPER).first * MVK_PAGE_BYTES) return address;  // physical
  const std::uint64_t physical = MVK_arch_virt_to_phys(address);
  if (physical == ~std::uint64_t{0}) fail("access to an unmapped register at", address);
  return physical;
}

int protection(std::uint32_t attributes) {
  const std::uint32_t access = attributes & 0x3f;
  if (!access) return PROT_NONE;
  const bool is_writable = access == 3 || access == 27;
  return PROT_READ | (is_writable ? PROT_WRITE : 0) | (attributes & MVK_PAGE_EXECUTABLE ? PROT_EXEC : 0);
}

// Where the machine has no memory, every access faults.
void show(void* address, std::uint64_t physical, std::size_t size) {
  void* memory = machine::Machine::current().memory.at(physical, size);
  if (memory == address) return;
  const void* shown = memory ? mremap(memory, 0, size, MREMAP_MAYMOVE | MREMAP_FIXED, address)
                             : mmap(address, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0);
  if (shown != address) fail("cannot map memory at", reinterpret_cast<std::uintptr_t>(address));
}

// Before any code of the firmware runs, as the code at reset does it in the image.
[[maybe_unused]] const bool is_open = [] {
  constexpr std::size_t kTables = 128;
  alignas(MVK_PAGE_BYTES) static MVK_mmu_table tables[kTables];
  MVK_mmu_set_pool(tables, kTables, 0);
  MVK_mmu_open(MVK_MMU_LOWER, 31);
  MVK_mmu_open(MVK_MMU_UPPER, 30);
  HwTranslate = translate_register;
  return true;
}();

}  // namespace

void MVK_arch_invalidate_tlb() {}

void MVK_arch_invalidate_tlb_entry(std::uint64_t address) {
  if (address < kMemoryStart || address >= kMemoryEnd) return;
  std::uint64_t physical;
  const std::uint32_t entry = MVK_mmu_query(address / MVK_PAGE_BYTES, &physical);
  const std::size_t size = std::size_t{1} << (entry >> 16 & 0xff);
  auto* shown = reinterpret_cast<void*>(address);
  show(shown, physical, size);
  mprotect(shown, size, protection(entry));
}

std::uint64_t MVK_arch_virt_to_phys(std::uint64_t address) {
  std::uint64_t physical;
  const std::uint32_t entry = MVK_mmu_query(address / MVK_PAGE_BYTES, &physical);
  if (!entry) return address;
  return entry & kAttributes ? physical + address % MVK_PAGE_BYTES : ~std::uint64_t{0};
}

void MVK_mmu_set_transient(bool) {}
