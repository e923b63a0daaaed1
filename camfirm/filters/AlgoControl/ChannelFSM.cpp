// The state machine of a channel. One turn through Processing makes one job of the engine: a whole frame, or one pass
// or step of it.

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/service/StillLosses.h"

using namespace algoctl;

namespace {

sAlgoControlChDescr& ChannelOf(void* descriptor) { return *static_cast<sAlgoControlChDescr*>(descriptor); }

bool IsStepSequenceDone(const sAlgoControlChDescr& ch) {
  return !ch.frame.multiStepActive || IsLastStep(ch.msInfo.mode, ch.msInfo.step);
}

bool IsFrameDone(const sAlgoControlChDescr& ch) {
  return IsStepSequenceDone(ch) && (!ch.frame.multiPassActive || IsLastPass(ch.mpInfo.mode, ch.mpInfo.passId));
}

// With the tone curve coming from local tone mapping, a flash still needs no histogram pass.
void PassAdvance(sAlgoControlChDescr& ch, sMetaData& meta) {
  MultiPassInfo& passes = ch.mpInfo;
  ++passes.passId;
  if (passes.mode == MULTI_PASS_FLASH && passes.passId == kPassToneCurve && ch.ltm.ltmRgbToneCurveEnable)
    ++passes.passId;
  FieldSet(meta.passStepModes, kPassIndex, passes.passId);
}

// Returns false if the steps end here. A bracket's passes need only the hue map of their steps.
bool StepAdvance(sAlgoControlChDescr& ch, const sMetaData& meta) {
  const bool hueMapOnly =
      PassModeOf(meta) == MULTI_PASS_BRACKET && ch.msInfo.mode == MULTI_STEP_HUE_MAP && ch.msInfo.step == STEP_HUE_MAP;
  ++ch.msInfo.step;
  return !hueMapOnly;
}

// After a stream, a picture of the host's still has the outputs that the stream had, but only while it is in work. The
// next stream's first frame makes the flow forget them.
void LastOutputsLend(const Frame& frame) {
  auto& out = frame.ch.out;
  const bool lends = frame.extra.kind == sFrameExtraInfo::kKindHostSettings && !out.besOutEnable[kOutVideo] &&
                     !out.besOutEnable[kOutAux];
  if (std::exchange(out.besOutLent, lends) != lends) frame.ch.frame.flowResetRequest = true;
  if (!lends) return;
  for (eBackEndOutput output : {kOutVideo, kOutAux}) out.besOutEnable[output] = out.besOutOfLastStream[output];
}

void LastOutputsTakeBack(Topic<OutputFields>& out) {
  if (out.besOutLent) out.besOutEnable[kOutVideo] = out.besOutEnable[kOutAux] = false;
}

}  // namespace

constinit const sCFSMElem CAlgoControl::channelFSMDefinition[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(kStopped),
    sCFSMElem::Transition(algoctl::kStart, kReady, FSMChStart),

    sCFSMElem::State(kReady),
    sCFSMElem::Transition(kFrameReady, kProcessing, FSMChGetResource),
    sCFSMElem::Transition(kStartOfPass, kProcessing, FSMChStartOfPass),
    sCFSMElem::Transition(kStartOfStep, kProcessing, FSMChStartOfStep),
    sCFSMElem::Transition(algoctl::kStop, kStopped, FSMChStop),

    sCFSMElem::State(kProcessing, FSMChProcess),
    sCFSMElem::Transition(kProcessingDone, kReady, FSMChOutput),
    sCFSMElem::Transition(kNoResource, kWaitingForResource),
    sCFSMElem::Transition(kHoldForGo, kWaitingForGo),

    sCFSMElem::State(kWaitingForResource),
    sCFSMElem::Transition(kResourceFree, kProcessing, FSMChGetResource),
    sCFSMElem::Transition(algoctl::kStop, kStopped, FSMChStop),

    sCFSMElem::State(kWaitingForGo),
    sCFSMElem::Transition(kGoReceived, kReady, FSMChOutput),
    sCFSMElem::Transition(algoctl::kStop, kStopped, FSMChStop),

    sCFSMElem::End(),
};

int CAlgoControl::FSMChStart(void* descriptor) {
  Channel& ch = ChannelOf(descriptor);
  ch.owner->PairingUpdate();
  if (ch.IsConnected()) ch.owner->ChannelInit(ch);
  return 0;
}

int CAlgoControl::FSMChGetResource(void* descriptor) {
  Channel& ch = ChannelOf(descriptor);
  ch.owner->GetResource(ch);
  return 0;
}

// Video frames may have run since the last pass, so the still's flags are set again.
int CAlgoControl::FSMChStartOfPass(void* descriptor) {
  Channel& ch = ChannelOf(descriptor);
  sMetaData& meta = MetaDataOf(*ch.passStillEntry);
  ch.frame.stillInProgress = true;
  ch.frame.dualRsclSplit = false;
  ch.frame.sbsActive = true;
  ch.frame.multiPassActive = PassModeOf(meta) != MULTI_PASS_NONE;
  ch.owner->TopicLevelsSet(true, ch.mpInfo.going || ch.msInfo.going);
  ch.owner->GetResource(ch);
  ch.owner->TuningParamsUpdate(ch, meta);
  return 0;
}

int CAlgoControl::FSMChStartOfStep(void* descriptor) {
  Channel& ch = ChannelOf(descriptor);
  const sMetaData& meta = MetaDataOf(*ch.PassEntry(ch.frame.stillInProgress));
  ch.frame.multiStepActive = true;
  ch.frame.multiPassActive = PassModeOf(meta) != MULTI_PASS_NONE;
  if (StepModeOf(meta) == kStepsPyramidLevels) ch.frame.stillInProgress = true;
  ch.owner->TopicLevelsSet(ch.frame.stillInProgress || ch.mpInfo.going, ch.mpInfo.going || ch.msInfo.going);
  ch.owner->GetResource(ch);
  return 0;
}

int CAlgoControl::FSMChProcess(void* descriptor, int) {
  Channel& ch = ChannelOf(descriptor);
  CAlgoControl& self = *ch.owner;
  if (!ch.mpInfo.engineRequest) {
    ch.Post(kNoResource);
    return 0;
  }

  const bool inSequence = ch.frame.multiPassActive || ch.frame.multiStepActive;
  sEntry*& held = ch.PassEntry(ch.frame.stillInProgress);
  ch.currentEntry = inSequence && held ? held : ch.Queue(ch.frame.stillInProgress).GetBuffRef();
  if (inSequence) held = ch.currentEntry;

  self.OwnHeldOutputSend(ch);
  const Frame frame(ch, *ch.currentEntry);
  ch.frame.cropReportHold = frame.meta.rawPixelInfo.FromHost();
  ch.frame.processingScope = frame.meta.processingScope;
  LastOutputsLend(frame);
  if (inSequence) {
    self.ChannelMultiPassProcessInit(frame);
    self.ChannelMultiPassProcess(frame);
  } else {
    self.ChannelProcessInit(frame);
    self.ChannelProcess(frame);
  }

  const bool waitsForGo = ch.frame.cropReportHold && IsFrameDone(ch) && !std::exchange(ch.goPending, false);
  ch.Post(waitsForGo ? kHoldForGo : kProcessingDone);
  return 0;
}

int CAlgoControl::FSMChOutput(void* descriptor) {
  Channel& ch = ChannelOf(descriptor);
  CAlgoControl& self = *ch.owner;
  const Frame frame(ch, *ch.currentEntry);
  const bool stepDone = IsStepSequenceDone(ch);
  const bool frameDone = IsFrameDone(ch);

  if (ch.FlowTypeFor(frame.IsStill()) == kStill)
    self.SendReqToStillFlow(frame);
  else
    self.SendReqToFlow(frame);
  sEntry* record = self.RecordBuild(frame, frameDone);

  if (frameDone) {
    self.OutputInOrder(frame, record);
  } else {
    self.OutputBufferToFlow(ch, record);
    if (stepDone) PassAdvance(ch, frame.meta);
  }
  if (ch.frame.multiStepActive && (stepDone || !StepAdvance(ch, frame.meta))) {
    ch.frame.multiStepActive = false;
    FieldSet(frame.meta.stepWord, kStepMode, MULTI_STEP_NONE);
    MultiStepInfoInit(ch, MULTI_STEP_NONE, kNoFrame, false);
  }
  if (frameDone) self.FrameFinish(frame);

  LastOutputsTakeBack(ch.out);
  ch.currentEntry = nullptr;
  ch.frame.lastWasStill = ch.frame.stillInProgress;
  self.NextJobStart(ch, frameDone);
  return 0;
}

// Ends the frame in work. Its buffers must not be used afterwards.
void CAlgoControl::FrameFinish(const Frame& frame) {
  constexpr std::uint16_t kCamerasInLargeGroup = 3;
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  const bool still = ch.frame.stillInProgress;
  if (still && WaitsBetweenPasses(meta)) group_.lastChannel[kStill] = IsInSync(meta) ? ch.channel : Group::kNoChannel;
  if (still && ch.pair.msControl && meta.slaveModes.present && meta.slaveModes.count >= kCamerasInLargeGroup &&
      IsInSync(meta)) {
    group_.stillDoneMask |= 1u << ch.channel;
    if (group_.stillDoneMask == group_.stillPairMask) {
      group_.stillDoneMask = 0;
      group_.lastChannel[kStill] = Group::kNoChannel;
    }
  }
  if (meta.ae.bktIndex + 1 == ch.bracketingTuning.count) ch.bracketingTuning.count = 0;

  if (ch.frame.multiPassActive)
    MultiPassInfoInit(ch, MULTI_PASS_NONE, kNoFrame, /*startAtPassZero=*/false, /*awbReflowRequest=*/false, kNoFrame);
  if (ch.PassEntry(still) == ch.currentEntry) ch.PassEntry(still) = nullptr;
  BuffRefFree(ch.currentEntry);
}

void CAlgoControl::NextJobStart(Channel& ch, bool frameDone) {
  if (ch.frame.multiStepActive) {
    if (!ch.manualStep || ch.stepGoCount > 0) {
      if (ch.manualStep) --ch.stepGoCount;
      ch.Post(kStartOfStep);
    }
  } else if (!frameDone) {
    const MultiPassInfo& passes = ch.mpInfo;
    if (passes.dataDependency[passes.passId] == 0 || HasPassData(ch)) ch.Post(kStartOfPass);
  }
  if (ch.inputQueue->Count()) Wake();
}

int CAlgoControl::FSMChStop(void* descriptor) {
  Channel& ch = ChannelOf(descriptor);
  CAlgoControl& self = *ch.owner;
  ReferenceBuffersStop(ch);
  for (FlowLink& link : ch.link) {
    if (!std::exchange(link.running, false)) continue;
    link.flow->StopFlow(ch.channel);
    link.flow->ExitFlow(ch.channel);
  }

  self.FramesDiscard(ch);
  // The other camera's records have nothing to wait for any more.
  for (CMsgQueue* held : self.heldOutput_) {
    while (sEntry* record = held->GetBuffRef()) {
      if (record->first == ch.channel)
        self.JobAbandon(record);
      else
        self.OutputBufferToFlow(self.channels_[record->first], record);
    }
  }
  while (sEntry* record = ch.sentQueue->GetBuffRef()) self.JobAbandon(record);
  self.ReturnIspClientReq(ch, ch.mpInfo.requestIndex);
  self.handOver_.msHeldBuffer.Reset();
  self.StatisticsDrain(ch, CALGOCONTROL_INPUT_FLOW_STAT);
  self.StatisticsDrain(ch, CALGOCONTROL_INPUT_FLOW_STILL_STAT);
  self.StreamStopParamReset(ch);  // also releases the buffers that the record holds

  // Nothing of what these commands wait for can come any more.
  ch.goPending = false;
  for (eAlgoControlCmd code : {eAlgoControlCmd::ReProcessingGo, eAlgoControlCmd::WaitOutputStreamChangeReady,
                               eAlgoControlCmd::StatColorHistCapture})
    self.ReplyRelease(code, ch);
  self.Wake();  // other channels may wait for the requests, or for their turn
  return 0;
}

void CAlgoControl::FramesDiscard(Channel& ch) {
  const auto discard = [&](sEntry* entry) {
    if (entry && ExtraInfoOf(*entry).kind == sFrameExtraInfo::kKindStill) {
      StillLosses::Add(MetaDataOf(*entry));
      StillCountOut();
    }
    BuffRefFree(entry);
  };
  for (CMsgQueue* queue : {ch.inputQueue, ch.stillQueue})
    while (sEntry* entry = queue->GetBuffRef()) discard(entry);
  if (ch.currentEntry != ch.passStillEntry && ch.currentEntry != ch.passVideoEntry) discard(ch.currentEntry);
  ch.currentEntry = nullptr;
  discard(std::exchange(ch.passStillEntry, nullptr));
  discard(std::exchange(ch.passVideoEntry, nullptr));
}
