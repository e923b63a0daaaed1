#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControl::FDResultProcess(Channel&, CBuffer*, Bytes) {
  // UNBUILT: the forwarding of face results, with GenerateSlaveFDResult
}
