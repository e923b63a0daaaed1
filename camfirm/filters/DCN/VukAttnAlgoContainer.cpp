#include "camfirm/filters/DCN/VukAttnAlgoContainer.h"

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DCN/CVukDebugUtils.h"

using namespace AttentionModel;

int VukAttnAlgoContainer::initialize(SysPlatformId platform, const FwDetectorOcStorage& storage, bool singleFrame) {
  preProc.start(kPreProcConfig, platform);
  postProc.start(kPostProcConfig, preProc.getParams(), storage, postProcState_, platform);
  uxFeedback.start(kUxFeedbackConfig, singleFrame, platform);
  return objectPreProc.start(kObjectPreProcConfig, platform) &&
                 objectPostProc.start(kObjectPostProcConfig, singleFrame, platform)
             ? 0
             : kFailed;
}

std::size_t VukAttnAlgoContainer::memCount() {
  constexpr std::size_t kObjectTest = sizeof kTest - offsetof(TestVectors, objectInput);
  std::size_t total = 0;
  vukMemCount(total, "AD Proc", sizeof(VukAttnAlgoContainer));
  vukMemCount(total, "AD Cfg", sizeof kPreProcConfig + sizeof kPostProcConfig + sizeof kUxFeedbackConfig);
  vukMemCount(total, "AD testVector", sizeof kTest - kObjectTest);
  vukMemCount(total, "OD Config.", sizeof kObjectPreProcConfig + sizeof kObjectPostProcConfig);
  vukMemCount(total, "OD testVector", kObjectTest);
  return total;
}
