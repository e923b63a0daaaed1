#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControl::UpdateHostMetaData(const Frame&) {
  // UNBUILT: the frame's host metadata
}

void CAlgoControl::FillSlaveMetaData(CBuffer*, const Frame&) {
  // UNBUILT: the slave's record in the master's host metadata
}
