#pragma once

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "standins/machine/SharedMemory.h"

namespace camhost {

// The host memory that the firmware may touch.
class SharedWindow : public machine::SharedMemory {
 public:
  static constexpr std::uint32_t kBase = kSharedBase;
  static constexpr std::uint32_t kSize = kSharedSize;
  static constexpr std::uint32_t kPageBytes = 0x4000;  // of the firmware's translation tables

  explicit SharedWindow(machine::Machine& machine) : SharedMemory(machine, kBase, kSize) {}
};

}  // namespace camhost
