#include "camfirm/filters/Algorithm/3A/CLSC2.h"

namespace {

constexpr std::uint64_t kStackBytes = 1792;

}  // namespace

CLSC2::CLSC2(const char* name, CObject* parent, int priority)
    : CLSC(name, parent, priority, kInputs, kOutputs, kPools) {
  Spawn(kStackBytes, 0, nullptr, true);
}
