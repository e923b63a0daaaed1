#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControl::FDSuspend(bool suspend) {
  return Execute(eAlgoControlCmd::FDSuspend, [&] { fdSuspended_ = suspend; });
}

int CAlgoControl::Reset(std::uint64_t channel) {
  return Execute(eAlgoControlCmd::Reset, channel, [&](Channel& ch) { ParamReset(ch); });
}

// UNBUILT: the other controls of the camera as a whole
int CAlgoControl::CameraProcessingConfig(std::uint64_t, eCIspCamProcMode) { return 0; }
int CAlgoControl::SetMetaDataRequired(std::uint64_t, std::uint32_t, bool, eCIspMetaDataUseCase) { return 0; }
int CAlgoControl::WaitOutputStreamChangeReady(std::uint64_t) { return 0; }
