#pragma once

#include <cstdint>
#include <map>

#include "standins/machine/Machine.h"

namespace machine {

// Host memory that the firmware may touch, and the allocations in it. A sanitized native build has room for it only
// below 2 GiB. There, whoever touches what was freed or lies just behind a block ends the process.
class SharedMemory {
 public:
  SharedMemory(Machine& machine, std::uint32_t base, std::uint32_t size);

  // Zeroed memory, or 0 when there is no room.
  std::uint32_t allocate(std::uint64_t size, std::uint64_t alignment = 64);
  std::uint64_t sizeOf(std::uint32_t address) const;  // 0: nothing was allocated there
  void free(std::uint32_t address);

  // Null unless all of it lies in this memory.
  std::uint8_t* at(std::uint64_t address, std::uint64_t size) const {
    const std::uint64_t offset = address - base_;
    return offset < size_ && size <= size_ - offset ? memory_.at(address, size) : nullptr;
  }
  template <typename Record>
  Record* at(std::uint64_t address) const {
    return address % alignof(Record) ? nullptr : reinterpret_cast<Record*>(at(address, sizeof(Record)));
  }

 private:
  Memory& memory_;
  const std::uint64_t base_;
  const std::uint64_t size_;
  std::map<std::uint64_t, std::uint64_t> used_;  // size by address
  std::uint64_t fresh_ = base_;                  // nothing was allocated from here on: still zero
};

}  // namespace machine
