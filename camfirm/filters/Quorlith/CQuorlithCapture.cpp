#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/filters/Quorlith/QuorlithCommands.h"

// UNBUILT: the selection and output of frames. The request is refused.
int CQuorlith::CmdSnapShot(ChQuorlithDescr&, const sQuorlithSnapShot&) { return QuorlithCmd::kRefused; }

// UNBUILT: the output of a still. The frame is lost.
void CQuorlith::CaptureProcess(ChQuorlithDescr&, sFrameDescriptor* frame, eCIspCaptureFrameType,
                               const ChQuorlithDescr&) {
  ReleaseOneFrame(frame);
}

void CQuorlith::CmdCaptureConfig(ChQuorlithDescr& channel, eQuorlithCaptureMode mode) {
  channel.requestedCaptureMode = mode;
  // UNBUILT: apply the mode when the multi-pass state machine is idle.
}

void CQuorlith::ResetCaptureParams(ChQuorlithDescr& channel) {
  channel.referenceLtm.Reset();
  channel.referenceMetaData.Reset();
  channel.captureTag = 0;
  channel.retainQueue = false;
  channel.outputCount = 0;
}
