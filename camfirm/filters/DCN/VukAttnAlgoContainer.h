#pragma once

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/filters/DCN/modules/fd/AttentionModel.h"

// The algorithms of the attention filter. They work without the coprocessor.
struct VukAttnAlgoContainer : ffwAllocated {
  // Returns kFailed if object detection cannot work.
  int initialize(SysPlatformId platform, const FwDetectorOcStorage& storage, bool singleFrame);
  // Prints the memory use, and returns the sum.
  static std::size_t memCount();

  FwDetectorMtPreProc preProc;
  FwDetectorMtPostProc postProc;
  FwDetectorOdPreProc objectPreProc;
  FwDetectorOdPostProc objectPostProc;
  FwDetectorUxFeedbackProc uxFeedback;

 private:
  FwDetectorMtPostProcState postProcState_;
};
