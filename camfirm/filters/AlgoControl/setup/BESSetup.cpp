#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::BESSetup(const Frame&) {
  // UNBUILT: the back-end scalers, with GetGDCConfig and SetSWideDistCalFromSensor
}

bool CAlgoControlTq11::AuxPyramidSizeCheck(const Channel&, const sMetaData&) {
  // UNBUILT: whether the pyramid needs a step of its own
  return false;
}
