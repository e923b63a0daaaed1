#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

void CAlgoControl::ComputeSlavePreviewLTMSizeGridInfo(const Channel&, Channel&, const sMetaData&) {
  // UNBUILT: the master's preview grid in the slave's image
}

void CAlgoControlTq11::AdjustSlavePreviewLTMSizeAndGrid(Channel&, const sMetaData&) {
  // UNBUILT: its extension over the slave's whole image
}

void CAlgoControlTq11::ComputeSlaveStillLTMSizeGridInfo(const Channel&, Channel&, const sMetaData&, sBTRect&,
                                                        algoctl::LtmGrid&) {
  // UNBUILT: the master's still grid in the slave's image
}

void CAlgoControlTq11::AdjustMasterStillLTMSizeAndGrid(Channel&, const sMetaData&, sBTRect&) {
  // UNBUILT: the extension of a still's grid over its whole image
}
