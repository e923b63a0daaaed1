#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::PDPSetup(const Frame&) {
  // UNBUILT: phase-pixel processing
}

void CAlgoControlTq11::PDCSetup(const Frame&) {
  // UNBUILT: the correction of defect and focus pixels
}
