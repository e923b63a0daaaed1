#include "camfirm/filters/VIO/Tq11/CVioProcTq11.h"

namespace {

constexpr std::uint64_t kStackBytes = 16384;

}  // namespace

CVioProcTq11::CVioProcTq11(const char* name, CObject* parent, int priority, std::uint32_t, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
  Spawn(kStackBytes, 0, nullptr, true);
}

std::uint32_t CVioProcTq11::EnableGet(std::uint64_t) { return 0; }  // UNBUILT: no channel can be enabled
