#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::LTMSetup(const Frame&) {
  // UNBUILT: local tone mapping
}
