#include "camfirm/filters/LensController/CLensControllerTq11.h"

namespace {

constexpr std::uint64_t kStackBytes = 4608;

}  // namespace

CLensControllerTq11::CLensControllerTq11(const char* name, CObject* parent, int priority, std::uint32_t reserved,
                                         std::uint64_t channels)
    : CLensController(name, parent, priority, reserved, channels, kInputs, 0, 0) {
  Spawn(kStackBytes, 0, nullptr, true);
}
