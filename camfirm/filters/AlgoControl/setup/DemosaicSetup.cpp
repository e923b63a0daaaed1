#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::HRSetup(const Frame&) {
  // UNBUILT: highlight recovery
}

void CAlgoControlTq11::HueMapSetup(const Frame&) {
  // UNBUILT: the hue map
}

void CAlgoControlTq11::DemosaicSetup(const Frame&) {
  // UNBUILT: demosaic
}

void CAlgoControlTq11::CCFSetup(const Frame&) {
  // UNBUILT: the CCF block
}

void CAlgoControlTq11::FSCLSetup(const Frame&) {
  // UNBUILT: the front scaler
}
