#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// Device registers: the base to give to hardware/Hw.h, with the offset of `physical` in its page; 0 when it fails.
std::uint64_t MVK_vm_map_io(std::uint64_t physical, std::size_t size);
MVK_status MVK_vm_unmap(std::uint64_t address, std::size_t size);  // MVK_ST_STILL_USED when others mapped it too

MVK_status MVK_vm_virt_to_phys(const void* address, std::uint64_t* physical);
bool MVK_vm_is_executable(std::uint64_t address);
bool MVK_vm_is_normal_memory(std::uint64_t address);
