#pragma once

#include <cstdint>
#include <map>

#include "standins/machine/Machine.h"

namespace camhost {

// The host memory that the firmware may touch, and the allocations in it.
class SharedWindow {
 public:
  static constexpr std::uint64_t kBase = 0x0100'0000;
  static constexpr std::uint64_t kSize = 0x4000'0000;
  static constexpr std::uint64_t kPageBytes = 0x4000;  // of the firmware's translation tables

  explicit SharedWindow(machine::Machine& machine) : memory_(machine.memory) { memory_.map(kBase, kSize); }

  // Zeroed memory, or 0 when there is no room.
  std::uint32_t allocate(std::uint64_t size, std::uint64_t alignment = 64);
  void free(std::uint32_t address) { used_.erase(address); }

  // Null unless all of it lies in memory.
  std::uint8_t* at(std::uint64_t address, std::uint64_t size) const { return memory_.at(address, size); }
  template <typename Record>
  Record* at(std::uint64_t address) const {
    return address % alignof(Record) ? nullptr : reinterpret_cast<Record*>(at(address, sizeof(Record)));
  }

 private:
  machine::Memory& memory_;
  std::map<std::uint64_t, std::uint64_t> used_;  // size by address
  std::uint64_t fresh_ = kBase;                  // nothing was allocated from here on: still zero
};

}  // namespace camhost
