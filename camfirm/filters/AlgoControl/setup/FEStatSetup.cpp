#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::FEStatSetup(const Frame&) {
  // UNBUILT: the per-frame set-up of the statistics, which also sets statEnableActive
}
