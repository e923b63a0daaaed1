#include "camfirm/filters/DCN/CDcnAttnTq11.h"

namespace {

constexpr std::uint64_t kStackBytes = 4096;

}  // namespace

CDcnAttnTq11::CDcnAttnTq11(const char* name, CObject* parent, int priority, std::uint32_t, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 4, 2, 1) {
  Spawn(kStackBytes, 0, nullptr, true);
}

int CDcnAttnTq11::PropertyWrite(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }  // UNBUILT: the command
