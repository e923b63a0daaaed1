#include "camfirm/filters/AlgoControl/CAlgoControlFEStat.h"

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

namespace {
constexpr std::uint64_t kInputs = 1, kOutputs = 7, kPools = 2;  // as the statistics filter has them
}

CAlgoControlFEStat::CAlgoControlFEStat(const char* name, CObject* parent, int priority, std::uint64_t channelCount,
                                       std::uint64_t channel)
    : CFEStatTq6(name, parent, priority, channelCount, channel, kInputs, kOutputs, kPools) {}

void CAlgoControlFEStat::InitHandle(CAlgoControl* primary, CAlgoControl* secondary, CFEStat* statFilter,
                                    std::uint32_t channel, std::uint32_t statsIndex) {
  primaryAlgoControl_ = primary;
  secondaryAlgoControl_ = secondary;
  statFilter_ = statFilter;
  boundChannel_ = channel;
  statsIndex_ = statsIndex;
}

int CAlgoControlFEStat::ConfigGet(sCFEStatConfig* config) {
  if (statFilter_) return statFilter_->ConfigGet(config);
  return primaryAlgoControl_ ? primaryAlgoControl_->StatConfigGet(boundChannel_, statsIndex_, config) : kFailed;
}
