#pragma once

#include <cstdint>

#include "standins/machine/SharedMemory.h"

namespace senshost {

// Memory that the kernel's endpoints name in their messages: 44 bits of address, 8 bits of size, 2 bits for its unit.
struct SharedBuffer {
  std::uint64_t address = 0;
  std::uint64_t size = 0;

  static SharedBuffer named(std::uint64_t message) {
    const std::uint64_t count = message >> 44 & 0xff;
    const std::uint64_t unit = message >> 52 & 3;
    return {message & kAddress, unit == 1 ? count << 12 : unit == 2 ? count << 20 : 0};
  }
  std::uint64_t message() const {  // sizes up to 1020 KB
    return std::uint64_t{1} << 52 | (size + 0xfff) >> 12 << 44 | (address & kAddress);
  }

 private:
  static constexpr std::uint64_t kAddress = (std::uint64_t{1} << 44) - 1;
};

}  // namespace senshost
