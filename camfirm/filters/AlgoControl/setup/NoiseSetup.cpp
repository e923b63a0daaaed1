#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::MBNRSetup(const Frame&) {
  // UNBUILT: multi-band noise reduction
}

void CAlgoControlTq11::CTFSetup(const Frame&) {
  // UNBUILT: the temporal filter
}

void CAlgoControlTq11::NFSetup(const Frame&) {
  // UNBUILT: the spatial noise filter
}
