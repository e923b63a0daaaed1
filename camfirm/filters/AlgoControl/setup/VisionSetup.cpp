#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::VisionSetup(const Frame&) {
  // UNBUILT: the vision pipe, with PDESetup, DPMSetup and VisionRawResize
}

void CAlgoControlTq11::FDSetup(const Frame&) {
  // UNBUILT: the input of face detection
}
