#pragma once

#include <cstddef>
#include <cstdint>

// The crash record's section about the memory map.
inline constexpr std::uint32_t _MVK_VM_DUMP_VERSION = 0x200;
std::size_t _mvk_vm_dump(void* context, void* destination, std::size_t room);
