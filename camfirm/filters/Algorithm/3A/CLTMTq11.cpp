#include "camfirm/filters/Algorithm/3A/CLTMTq11.h"

namespace {

constexpr std::uint64_t kStackBytes = 4608;

}  // namespace

CLTMTq11::CLTMTq11(const char* name, CObject* parent, int priority)
    : CLTM(name, parent, priority, kInputs, kOutputs, kPools) {
  Spawn(kStackBytes, 0, nullptr, true);
}
