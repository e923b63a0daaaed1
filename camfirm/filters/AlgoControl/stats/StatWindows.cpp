#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControl::ConfigAWBWindow(Channel&, std::uint8_t, std::uint16_t, const sBTRect&) {
  // UNBUILT: an AE/AWB window
}

void CAlgoControl::ConfigAFWindow(Channel&, std::uint8_t, std::uint16_t, const sBTRect&) {
  // UNBUILT: an AF window
}
