#include "camfirm/filters/FESTAT/CFEStatTq11.h"

namespace {
constexpr std::uint64_t kInputs = 1;
constexpr std::uint64_t kOutputs = 7;
constexpr std::uint64_t kPools = 2;
}  // namespace

// UNBUILT: the statistics driver, its interrupts, and the processing of each category.
CFEStatTq11::CFEStatTq11(const char* name, CObject* parent, int priority, std::uint64_t queueDepth,
                         std::uint64_t channel)
    : CFEStatTq6(name, parent, priority, queueDepth, channel, kInputs, kOutputs, kPools) {
  Initialization();
}
