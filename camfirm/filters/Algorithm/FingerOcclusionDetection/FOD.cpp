#include "camfirm/filters/Algorithm/FingerOcclusionDetection/FOD.h"

namespace {

constexpr std::uint64_t kStackBytes = 2048;

}  // namespace

FOD::FOD(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
  Spawn(kStackBytes, 0, nullptr, true);
}
