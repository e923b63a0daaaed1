#pragma once

#include <cstdint>
#include <string>

#include "standins/machine/Memory.h"

namespace machine {

// Copies the loadable parts of a 64-bit Arm ELF file to their physical addresses and gives its entry address. Throws
// std::runtime_error if the file can't be read or does not fit the memory.
std::uint64_t loadImage(const std::string& path, const Memory& memory);

}  // namespace machine
