#include "camfirm/filters/Algorithm/BlurM/CBlurM.h"

namespace {

constexpr std::uint64_t kStackBytes = 4096;

}  // namespace

CBlurM::CBlurM(const char* name, CObject* parent, int priority, std::uint64_t)
    : CFilter(name, parent, priority, 1, 1, 0) {
  Spawn(kStackBytes, 0, nullptr, true);
}
