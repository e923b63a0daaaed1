#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControlTq11::RNFSetup(const Frame&) {
  // UNBUILT: the raw noise filter
}

void CAlgoControlTq11::RVFSetup(const Frame&) {
  // UNBUILT: the RVF filter
}

void CAlgoControlTq11::HRDSetup(const Frame&) {
  // UNBUILT: the HRD filter
}

void CAlgoControlTq11::LSCSetup(const Frame&) {
  // UNBUILT: lens shading
}

void CAlgoControlTq11::WBGSetup(const Frame&) {
  // UNBUILT: white-balance gains
}

void CAlgoControlTq11::ComputeRNFRadialGain(Channel&) {
  // UNBUILT: the radial gains of the raw noise filter
}

void CAlgoControlTq11::AdjustAWBForHR(Channel&, sMetaData&) {
  // UNBUILT: the frame's wbGains and wbGainScale
}
