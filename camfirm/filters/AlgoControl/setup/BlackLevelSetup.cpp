#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::FPNRSetup(const Frame&) {
  // UNBUILT: fixed-pattern noise reduction
}

void CAlgoControlTq11::RsclCropMergeSetup(const Frame&) {
  // UNBUILT: the windows of the raw rescalers
}

void CAlgoControlTq11::BLCSetup(const Frame&) {
  // UNBUILT: black level and linearisation
}

void CAlgoControlTq11::FHSSetup(const Frame&) {
  // UNBUILT: the horizontal raw scaler
}
