#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

class MVK_vm_region;
struct MVK_vm_block;

// Device registers: the base to give to hardware/Hw.h, with the offset of `physical` in its page; 0 when it fails.
// Windows that others have mapped are shared.
std::uint64_t MVK_vm_map_io(std::uint64_t physical, std::size_t size);
MVK_status MVK_vm_unmap(std::uint64_t address, std::size_t size);  // MVK_ST_STILL_USED when others mapped it too
MVK_status MVK_vm_unmap_pages(std::uint64_t first, std::size_t pages);

MVK_status MVK_vm_map_init_code(std::uint32_t attributes);  // start-up's code in the host's memory; see MVK_mmu.h

MVK_status MVK_vm_virt_to_phys(const void* address, std::uint64_t* physical);
bool MVK_vm_is_executable(std::uint64_t address);
bool MVK_vm_is_normal_memory(std::uint64_t address);

// The map of the kernel's virtual memory. Pages are numbered as in MVK_mmu.h. Regions 2 and 4 are free for others.
enum MVK_vm_region_index : std::uint32_t {
  MVK_VM_SMALL_DEVICES = 0,  // register windows where there are no MVK_VM_DEVICES
  MVK_VM_DEVICES = 1,
  MVK_VM_HOST_BUFFERS = 3,
  MVK_VM_FIXED_5 = 5,  // mapped and unmapped as a whole, never allocated from
  MVK_VM_FIXED_6 = 6,
  MVK_VM_IMAGE_TEXT = 7,
  MVK_VM_IMAGE_DATA = 8,
};
inline constexpr std::uint32_t MVK_VM_FREE = 0x80000000;  // flag of a range that can be allocated from

void MVK_vm_init();  // comes by itself with the first call that needs it
MVK_status MVK_vm_region_add(std::uint32_t index, std::uint64_t first, std::size_t pages, std::uint32_t flags);
MVK_status MVK_vm_reserve(std::uint64_t first, std::size_t pages);
MVK_vm_region* MVK_vm_find_region(std::uint64_t first, std::size_t pages);

// Room for what lies from a physical page on: its first page, or 0 when pages or translation tables are short.
std::uint64_t MVK_vm_alloc_pages(std::uint32_t index, std::size_t pages, std::uint64_t physical_page);

// For a crash record: never waits, and visits nothing while a thread is changing the regions.
void _mvk_vm_visit(std::uint32_t region, void (*visit)(void* context, const MVK_vm_block& block), void* context);
