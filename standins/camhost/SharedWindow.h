#pragma once

#include "standins/machine/SharedMemory.h"

namespace camhost {

// The host memory that the firmware may touch.
class SharedWindow : public machine::SharedMemory {
 public:
  static constexpr std::uint32_t kBase = 0x0100'0000;
  static constexpr std::uint32_t kSize = 0x4000'0000;
  static constexpr std::uint32_t kPageBytes = 0x4000;  // of the firmware's translation tables

  explicit SharedWindow(machine::Machine& machine) : SharedMemory(machine, kBase, kSize) {}
};

}  // namespace camhost
