#pragma once

#include <cstdint>
#include <map>
#include <vector>

// Stands for the host that grants shared memory: blocks by address, filled with 0xA5.
struct SharedMemory {
  struct Block {
    std::uint32_t tag;
    std::vector<std::uint8_t> bytes;
  };
  static inline std::map<void*, Block> blocks;
  static inline bool refuses = false;
};
