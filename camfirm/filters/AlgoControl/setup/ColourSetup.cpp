#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::CCMSetup(const Frame&) {
  // UNBUILT: the colour matrix
}

void CAlgoControlTq11::GOCSetup(const Frame&) {
  // UNBUILT: the gain after tone mapping
}

void CAlgoControlTq11::LCESetup(const Frame&) {
  // UNBUILT: local contrast
}

void CAlgoControlTq11::ToneCurveSetup(const Frame&) {
  // UNBUILT: the tone curve
}

void CAlgoControlTq11::YSHSetup(const Frame&) {
  // UNBUILT: sharpening
}

void CAlgoControlTq11::ColorRangeSetup(const Frame&) {
  // UNBUILT: the conversion to YCbCr
}

void CAlgoControlTq11::SBMSetup(const Frame&) {
  // UNBUILT: the sub-band merge and its gain grid
}
