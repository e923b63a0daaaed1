#include "sensfirm/kernel/MVK_vm.h"

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_mc_transient.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_vm_layout.h"
#include "sensfirm/kernel/MVK_vm_region.h"

namespace {

MVK_vm_region regions[MVK_VM_REGIONS];
MVK_lock lock;
bool is_built = false;

constexpr std::uint64_t page_of(std::uint64_t address) { return address / MVK_PAGE_BYTES; }
constexpr std::uint64_t pages_around(std::uint64_t address, std::uint64_t size) {
  return (address % MVK_PAGE_BYTES + size + MVK_PAGE_BYTES - 1) / MVK_PAGE_BYTES;
}

bool is_fixed(const MVK_vm_region* region) {
  return region == &regions[MVK_VM_FIXED_5] || region == &regions[MVK_VM_FIXED_6];
}

bool is_reached_by_tables(std::uint64_t page) {
  std::uint64_t physical;
  return MVK_mmu_query(page, &physical) != 0;
}

MVK_status map(std::uint64_t physical_page, std::uint64_t first, std::uint64_t pages, std::uint32_t attributes) {
  const MVK_interrupt_guard masked;
  return MVK_mmu_map_pages(physical_page, first, pages, attributes);
}

MVK_status unmap(std::uint64_t first, std::uint64_t pages) { return map(first, first, pages, MVK_PAGE_NONE); }

void add_range(const MVK_vm_range& range) {
  const std::uint64_t pages = pages_around(0, range.end - range.start);
  const MVK_status status = MVK_vm_region_add(range.region, page_of(range.start), pages, MVK_VM_FREE);
  if (status == MVK_ST_ALREADY_ATTACHED) MVK_panic("bd vm");
  MVK_assert(status == MVK_ST_OK, "MVK_ST_OK == status", "vm_common", 125);
}

MVK_image_part reach_of(MVK_mmu_half half) {
  const MVK_page_range range = MVK_mmu_range(half);
  return {range.first * MVK_PAGE_BYTES, (range.first + range.count) * MVK_PAGE_BYTES};
}

void add_ranges() {
  MVK_vm_range derived[MVK_VM_REGIONS + 1];
  const MVK_vm_range* range = _mvk_vm_ranges;
  if (!range) {
    _mvk_vm_derive_ranges({reach_of(MVK_MMU_LOWER), reach_of(MVK_MMU_UPPER), MVK_image_text(), MVK_image_data()},
                          derived);
    range = derived;
  }
  for (; range->start || range->end; ++range) add_range(*range);
}

// Regions grow around what they are given, which may enclose another one.
void check_regions() {
  for (const MVK_vm_region& region : regions)
    for (const MVK_vm_region& other : regions)
      if (&region != &other && region.pages() && other.pages() && region.first() - other.first() < other.pages())
        MVK_panic("bd vm");
}

void add_init_code() {
  const MVK_image_part code = MVK_image_init();
  if (code.start == code.end) return;
  add_range({MVK_VM_FIXED_6, code.start, code.end});
  const MVK_status status = MVK_vm_map_init_code(MVK_PAGE_CODE);
  MVK_assert(status == MVK_ST_OK, "MVK_ST_OK == status", "vm_vmsa", 432);
}

// A used block that shows these registers already.
MVK_vm_block* find_window(const MVK_vm_region& region, std::uint64_t physical, std::uint64_t size,
                          std::uint64_t* address) {
  for (MVK_vm_block* block = region.blocks(); block; block = block->next) {
    if (block->free) continue;
    std::uint64_t base;
    const std::uint32_t mapped = MVK_mmu_query(block->first, &base);
    if ((mapped & 0xffff & ~MVK_PAGE_SHAREABILITY) != MVK_PAGE_DEVICE) continue;
    const std::uint64_t offset = physical - base;
    const std::uint64_t length = block->pages * MVK_PAGE_BYTES;
    if (offset >= length || size > length - offset) continue;
    *address = block->first * MVK_PAGE_BYTES + offset;
    return block;
  }
  return nullptr;
}

}  // namespace

void MVK_vm_init() {
  if (is_built) return;
  is_built = true;  // the ranges are added through calls that come back here
  add_ranges();
  add_init_code();
  check_regions();
}

// It lies where the loader says.
MVK_status MVK_vm_map_init_code(std::uint32_t attributes) {
  const MVK_image_part code = MVK_image_init();
  const auto loaded = MVK_patchbay_get<std::uint64_t>("EC0p");
  const std::uint64_t physical = loaded ? loaded : code.start;
  return map(page_of(physical), page_of(code.start), pages_around(physical, code.end - code.start), attributes);
}

MVK_status MVK_vm_region_add(std::uint32_t index, std::uint64_t first, std::size_t pages, std::uint32_t flags) {
  MVK_vm_init();
  if (index >= MVK_VM_REGIONS || !pages) return MVK_ST_BAD_ARGUMENT;
  const std::uint64_t last = first + pages - 1;
  if (last < first || !is_reached_by_tables(first) || !is_reached_by_tables(last)) return MVK_ST_BAD_ARGUMENT;
  const MVK_lock_guard guard(&lock);
  const auto is_taken = [&](const MVK_vm_region& region) { return region.overlaps(first, pages); };
  if (std::any_of(std::begin(regions), std::end(regions), is_taken)) return MVK_ST_ALREADY_ATTACHED;
  if (regions[index].add(first, pages, flags & MVK_VM_FREE)) return MVK_ST_OK;
  MVK_assert(regions[index].blocks(), "NULL != region->map", "vm_common", 72);
  return MVK_ST_NO_MEMORY;
}

MVK_status MVK_vm_reserve(std::uint64_t first, std::size_t pages) {
  return MVK_vm_region_add(MVK_VM_HOST_BUFFERS, first, pages, 0);
}

MVK_vm_region* MVK_vm_find_region(std::uint64_t first, std::size_t pages) {
  for (MVK_vm_region& region : regions)
    if (region.contains(first, pages)) return &region;
  return nullptr;
}

std::uint64_t MVK_vm_alloc_pages(std::uint32_t index, std::size_t pages, std::uint64_t physical_page) {
  MVK_vm_init();
  MVK_vm_region* region = &regions[index];
  if (is_fixed(region)) return 0;
  const MVK_lock_guard guard(&lock);
  MVK_vm_block* block = region->allocate(pages);
  if (!block) return 0;
  // The tables are made at once, or two threads would count on the same ones.
  if (MVK_mmu_has_tables(physical_page, block->first, pages) &&
      map(physical_page, block->first, pages, MVK_PAGE_NONE) == MVK_ST_OK)
    return block->first;
  region->free(block, block->first, pages);
  return 0;
}

std::uint64_t MVK_vm_map_io(std::uint64_t physical, std::size_t size) {
  MVK_vm_init();
  MVK_vm_region* region = &regions[regions[MVK_VM_DEVICES].first() ? MVK_VM_DEVICES : MVK_VM_SMALL_DEVICES];
  MVK_assert(region->pages(), "region->size != 0", "vm_vmsa", 582);
  const MVK_lock_guard guard(&lock);
  std::uint64_t address;
  if (MVK_vm_block* shared = find_window(*region, physical, size, &address)) {
    ++shared->users;
    return address;
  }
  MVK_vm_block* block = region->allocate(pages_around(physical, size));
  if (!block) return 0;
  if (map(page_of(physical), block->first, block->pages, MVK_PAGE_DEVICE) != MVK_ST_OK) {
    region->free(block, block->first, block->pages);
    return 0;
  }
  return block->first * MVK_PAGE_BYTES + physical % MVK_PAGE_BYTES;
}

MVK_status MVK_vm_unmap(std::uint64_t address, std::size_t size) {
  return MVK_vm_unmap_pages(page_of(address), pages_around(address, size));
}

MVK_status MVK_vm_unmap_pages(std::uint64_t first, std::size_t pages) {
  MVK_vm_region* region = MVK_vm_find_region(first, pages);
  if (!region || !pages) return MVK_ST_BAD_ARGUMENT;
  if (is_fixed(region)) return unmap(first, pages);
  const MVK_lock_guard guard(&lock);
  MVK_vm_block* block = region->find(first, pages);
  if (!block) return MVK_ST_NOT_FOUND;
  if (block->free) return MVK_ST_NOT_READY;
  if (block->users > 1) {
    --block->users;
    return MVK_ST_STILL_USED;
  }
  if (!region->free(block, first, pages)) return MVK_ST_NO_MEMORY;
  return unmap(first, pages);
}

MVK_status MVK_vm_virt_to_phys(const void* address, std::uint64_t* physical) {
  const std::uint64_t found = MVK_arch_virt_to_phys(reinterpret_cast<std::uintptr_t>(address));
  if (found == ~std::uint64_t{0}) return MVK_ST_NOT_FOUND;
  *physical = found;
  return MVK_ST_OK;
}

bool MVK_vm_is_executable(std::uint64_t address) {
  std::uint64_t physical;
  return MVK_mmu_query(page_of(address), &physical) & MVK_PAGE_EXECUTABLE;
}

bool MVK_vm_is_normal_memory(std::uint64_t address) {
  std::uint64_t physical;
  switch (MVK_mmu_query(page_of(address), &physical) & MVK_PAGE_TYPE) {
    case MVK_PAGE_NONE:
    case (MVK_PAGE_DEVICE & MVK_PAGE_TYPE):
    case 0x800:  // device memory too
      return false;
    case (MVK_PAGE_TRANSIENT & MVK_PAGE_TYPE):
      return _mvk_mc_is_transient_open();
    default:
      return true;
  }
}

void _mvk_vm_visit(std::uint32_t region, void (*visit)(void* context, const MVK_vm_block& block), void* context) {
  if (MVK_lock_try(&lock) != MVK_ST_OK) return;
  for (const MVK_vm_block* block = regions[region].blocks(); block; block = block->next) visit(context, *block);
  MVK_lock_release(&lock);
}
