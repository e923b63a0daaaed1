// Replay and reprocessing.
// UNBUILT: everything in this file.

#include "camfirm/filters/IC/CImageCaptureTq6.h"

constinit const sCFSMElem CImageCaptureTq6::replayFSMDefinition[] = {sCFSMElem::Header("replayFSMDefinition"),
                                                                     sCFSMElem::State(0), sCFSMElem::End()};

void CImageCaptureTq6::RawImageProcessIOSetup(CBuffer*, sMetaData*, const HostMetaData&) {}

void CImageCaptureTq6::RawImageProcessSizeSetup(const sCImageSensorConfig*, const HostMetaData&) {}

void CImageCaptureTq6::RawInputTrigger() {}

void CImageCaptureTq6::RawProcessingDone() {}

void CImageCaptureTq6::ReplayFrameMetaInputSetup(sReplayControl*, sMetaData*) {}

void CImageCaptureTq6::ReplayFrameRawInputSetup(sReplayControl*, sMetaData*) {}

int CImageCaptureTq6::ReplayFrameTrigger(sReplayControl*) { return kFailed; }

void CImageCaptureTq6::ReplayTriggerSIFRFrame() {}

void CImageCaptureTq6::ReplayStart(sReplayControl*) {}

void CImageCaptureTq6::ReplayStop(sReplayControl*) {}

std::uint32_t CImageCaptureTq6::ReplayGetDMAInputIndex() {
  constexpr std::uint32_t kInputs[kChannels] = {2, 3, 1, 2};
  return kInputs[channel_];
}

std::uint32_t CImageCaptureTq6::InputSourceGet(int) { return 255; }

void CImageCaptureTq6::RawImageProcess(CBuffer*, CBuffer*, CBuffer*, CBuffer*) {}

// UNBUILT: this also defers its reply (eIcReply::Replay) while the channel streams and the replay does not loop.
void CImageCaptureTq6::CmdReplay(const ICCmd::Replay&) {}
