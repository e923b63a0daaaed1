#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::StatDecimationProcess(Channel&, std::uint8_t, const sMetaData&) {
  // UNBUILT: needs the statistics driver
}

void CAlgoControlTq11::DecimationAndCropUpdate(Channel&, std::uint8_t) {
  // UNBUILT: needs the statistics driver
}
