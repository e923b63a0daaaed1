#pragma once

#include "standins/machine/SharedMemory.h"

namespace senshost {

// The host memory that the firmware may map. Buffers for it begin with a page.
class HostMemory : public machine::SharedMemory {
 public:
  static constexpr std::uint32_t kBase = 0x4000'0000;
  static constexpr std::uint32_t kSize = 0x1000'0000;
  static constexpr std::uint32_t kPageBytes = 0x4000;  // of the firmware's translation tables

  explicit HostMemory(machine::Machine& machine) : SharedMemory(machine, kBase, kSize) {}
};

}  // namespace senshost
