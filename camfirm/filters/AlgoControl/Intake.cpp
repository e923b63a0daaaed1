// What arrives on the input pins, except for frames, and the search for the next frame to start.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/ToneCurveRecords.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/filters/Flow/FlowOutputs.h"
#include "camfirm/service/StillLosses.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

constexpr std::uint32_t kLtmFramesUntilMissed = 20;
constexpr Ticks kReprocessSettleTicks = 30;  // the frame's outputs reach the host before the go returns

// Takes the record of that engine request out of the queue. The others keep their order.
sEntry* RecordTake(CMsgQueue& queue, std::uint32_t requestIndex) {
  sEntry* found = nullptr;
  for (std::uint64_t left = queue.Count(); left > 0; --left) {
    sEntry* record = queue.GetBuffRef();
    if (!found && ProcessedFrameOf(*record).requestIndex == requestIndex)
      found = record;
    else
      queue.Put(record);
  }
  return found;
}

// The tone curve now comes from local tone mapping, and replaces that of the tone-curve filter.
void LtmToneCurveTake(sAlgoControlChDescr& ch, const sLTMMetaData& ltm) {
  if (!ltm.rgbToneCurveValid || !ch.ltm.ltmRgbToneCurveEnable) return;
  ch.colour.toneCurveUpdated = true;
  ch.colour.toneCurveBuffer.Reset();
}

}  // namespace

// A handler takes references of its own to what it keeps.
void CAlgoControl::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** list, std::uint64_t contextLength,
                                   void* context) {
  Channel& ch = channels_[PinChannelGet(pin)];
  const Buffers buffers(list, count);
  const std::span side(static_cast<const std::uint8_t*>(context),
                       std::min<std::uint64_t>(contextLength, ffwMsg::kContextMax));
  const std::uint64_t input = pin % CALGOCONTROL_INPUT_TOT;
  if (PinPortGet(pin) == CALGOCONTROL_GROUP_FRAME)
    FrameGroupReceive(ch, input, buffers, side);
  else if (input == CALGOCONTROL_INPUT_FLOW_STAT || input == CALGOCONTROL_INPUT_FLOW_STILL_STAT)
    ProcInputStat(ch, PathOf(input == CALGOCONTROL_INPUT_FLOW_STILL_STAT), buffers, side);
  BuffersRelease(buffers);
}

void CAlgoControl::FrameGroupReceive(Channel& ch, std::uint64_t input, Buffers buffers, Bytes side) {
  CBuffer* first = buffers.empty() ? nullptr : buffers[0];
  switch (input) {
    case CALGOCONTROL_INPUT_FRAME:
      if (ProcInputFrame(buffers, side) != 0 && RecordFrom<sFrameExtraInfo>(side).kind == sFrameExtraInfo::kKindStill)
        if (const auto* still = BufferRecord<sMetaData>(buffers[QuorlithOutSlot::kMetaData])) StillLosses::Add(*still);
      break;
    case CALGOCONTROL_INPUT_LTM:
      LtmDataReceive(ch, first);
      break;
    case CALGOCONTROL_INPUT_AWB:
      AwbRecordReceive(ch, first);
      break;
    case CALGOCONTROL_INPUT_DPC:
      if (ch.State() != kStopped) ch.defects.heldPin2Buffer = CBufferRef::Share(first);
      break;
    case CALGOCONTROL_INPUT_TONE_CURVE:
      ToneCurveReceive(ch, first, side);
      break;
    case CALGOCONTROL_INPUT_FD:
      if (first) FDResultProcess(ch, first, side);
      break;
    case CALGOCONTROL_INPUT_RECORD:
      if (const auto* record = BufferRecord<FacePreInit>(first)) {
        ch.faces.fdPreInit = *record;
        ch.faces.fdPreInitPending = true;
      }
      break;
    case CALGOCONTROL_INPUT_HELD:
      if (first) ch.vision.heldPin9Buffer = CBufferRef::Share(first);
      break;
    case CALGOCONTROL_INPUT_KEY:
      if (const auto* thresholds = BufferRecord<sKeypointThresholds>(first)) ch.vision.keyPointThresholds = *thresholds;
      break;
    case CALGOCONTROL_INPUT_SYNC:
      if (auto* meta = BufferRecord<sMetaData>(first)) meta->syncWaitDone = 1;
      if (ch.inputQueue->Count()) Wake();
      break;
  }
}

void CAlgoControl::DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) {
  FODDataProcess(channels_[PinChannelGet(pin)], {static_cast<const std::uint8_t*>(data), length});
}

void CAlgoControl::LtmDataReceive(Channel& ch, CBuffer* data) {
  const auto* record = BufferRecord<sLTMMetaDataBuffer>(data);
  if (!record) return;
  const sLTMMetaData& ltm = record->meta;

  // A still goes on without curves if its result has none.
  const bool awaited = ch.mpInfo.dataExp & kDataLtm;
  const bool missed = awaited && ch.mpInfo.frame + kLtmFramesUntilMissed < ltm.sequence;
  if (missed && LogsErrors())
    FFW_ERROR("expected LTM data for frame=%d (%d) is missed!!", ch.mpInfo.frame, ltm.sequence);
  if (missed || (awaited && ch.mpInfo.frame == ltm.sequence)) {
    ch.mpInfo.dataAct |= kDataLtm;
    LtmToneCurveTake(ch, ltm);
    MultiPassUpdateData(ch, CALGOCONTROL_INPUT_LTM, data);
    PassResume(ch);
    return;
  }

  if (ltm.reprocessed != ch.sensorTones.has_value()) return;  // It is late, and of another scene.
  // A lock from before the stream has nothing to hold, and takes the stream's first curves.
  if (ch.noise.tfFlags.locked && ch.ltm.ltmBufCurrent) return;
  ch.ltm.ltmBufPrevious = std::exchange(ch.ltm.ltmBufCurrent, CBufferRef::Share(data));
  ch.ltm.ltmBufStill.Reset();
  ch.ltm.ltmBufferNew = true;
  LtmToneCurveTake(ch, ltm);
}

// The master of a pair only takes the record of its own frame. A slave also takes it under the pair's tag.
void CAlgoControl::AwbRecordReceive(Channel& ch, CBuffer* data) {
  const auto* record = BufferRecord<sAWBMetaData>(data);
  if (!record) return;
  const auto offer = [&](Channel& to, std::uint32_t frame) {
    to.awbReflowRecord = *record;
    const bool matches = to.mpInfo.TakesBalanceOf(frame) || (!to.pair.msSyncMaster && frame == to.mpInfo.altFrame);
    if (!(to.mpInfo.dataExp & kDataAwb) || !matches) return;
    to.mpInfo.dataAct |= kDataAwb;
    MultiPassUpdateData(to, CALGOCONTROL_INPUT_AWB, data);
    PassResume(to);
  };
  offer(ch, record->frameNumber);
  if (record->tagFlag) offer(channels_[group_.syncMasterChannel], record->frameTag);
}

void CAlgoControl::ToneCurveReceive(Channel& ch, CBuffer* curve, Bytes side) {
  const auto context = RecordFrom<sToneCurveContext>(side);
  const bool awaited = ch.mpInfo.dataExp & kDataToneCurve && ch.mpInfo.frame == context.frameNumber;
  if (curve) {
    ch.colour.toneCurveId = context.id;
    // The filter begins anew after a flash, so the preview can keep its curve until then.
    if (awaited && StillInPasses(ch).flashActive) {
      ch.mpInfo.toneCurveOfFlash = CBufferRef::Share(curve);
    } else if (!ch.colour.toneCurveIgnore && context.reprocessed == ch.sensorTones.has_value()) {
      ch.colour.toneCurveBuffer = CBufferRef::Share(curve);
      ch.colour.toneCurveUpdated = true;
      ch.colour.toneCurveWords = context.words;
    }
  }

  if (!awaited) return;
  ch.mpInfo.dataAct |= kDataToneCurve;
  if (!curve) ALGO_ERROR("ch=%ld,No ToneCurve updated for frame=%d", ch.channel, context.frameNumber);
  PassResume(ch);
}

void CAlgoControl::ProcInputStat(Channel& ch, eAlgoControlFlowType from, Buffers buffers, Bytes side) {
  if (side.size() < sizeof(sFlowAlgDataInfo)) return StatsBuffFree(buffers);
  const auto job = RecordFrom<sFlowAlgDataInfo>(side);
  ch.counters.frameDroppedCount += job.dropped;
  if (sEntry* record = RecordTake(*ch.sentQueue, job.engineCtx)) JobFinish(ch, from, buffers, *record, job);
  ReturnIspClientReq(ch, job.engineCtx);
  StatsBuffFree(buffers);

  CFlowBase* stillFlow = NextFrameStart(ch).link[kStill].flow;
  if (stillFramesInFlight_ && stillFlow) stillFlow->Trigger();
}

void CAlgoControl::JobFinish(Channel& ch, eAlgoControlFlowType from, Buffers buffers, sEntry& record,
                             const sFlowAlgDataInfo& job) {
  const sMetaData& meta = MetaDataOf(record);
  const bool lastJob = ProcessedFrameOf(record).IsLastJob();
  StillCountOut(ProcessedFrameOf(record));
  if (!job.dropped) {
    if (from == kVideo)
      ChannelStatProcess(ch, buffers, record, job);
    else
      ChannelStatStillProcess(ch, buffers, record, job);
    if (lastJob && record.buffers[QuorlithOutSlot::kHostMetaData]) CompressedSizeProcess(ch, record);
  }

  if (ch.frame.flushPending && ch.frame.flushFrame <= meta.frameNumber) {
    ch.frame.flushPending = false;
    ReplyRelease(eAlgoControlCmd::WaitOutputStreamChangeReady, ch);
  }
  if (!ch.frame.flushPending) ch.frame.flushFrame = kNoFrame;
  if (lastJob && meta.rawPixelInfo.FromHost()) {
    KS_delay(0, kReprocessSettleTicks);
    ReplyRelease(eAlgoControlCmd::ReProcessingGo, ch);
  }
  if (lastJob && !ch.frame.stillInProgress && !ch.mpInfo.going && !ch.msInfo.going) topicLogLevel_.fill(DbgLevel());
  RecordFree(&record);
}

// Throws away the statistics that wait on a pin, and returns the requests of their jobs.
void CAlgoControl::StatisticsDrain(Channel& ch, eCAlgoControlInputPin pin) {
  CPipe* pipe = Input(PinIndexGet(ch.channel, CALGOCONTROL_GROUP_STAT, pin));
  ffwMsg message;
  while (pipe && pipe->Pend(&message, 0) == 0) {
    const Buffers buffers(message.list.buffers, message.Buffers().size());
    if (message.length >= ffwMsg::kBufferListLength + sizeof(sFlowAlgDataInfo))
      ReturnIspClientReq(ch, RecordFrom<sFlowAlgDataInfo>(message.list.context).engineCtx);
    StatsBuffFree(buffers);
    BuffersRelease(buffers);
  }
}

// Hands a request that has come back from `ch` to whoever can use it. All channels share the requests, so one that
// waits for them goes first. Returns the last channel that it tried.
sAlgoControlChDescr& CAlgoControl::NextFrameStart(Channel& ch) {
  const auto waits = [](const Channel& each) { return each.State() == kWaitingForResource; };
  Channel* waiting = waits(ch) ? &ch : std::to_address(std::ranges::find_if(Channels(), waits));
  if (waiting != channels_ + channelCount_) {
    waiting->Post(kResourceFree);
    return *waiting;
  }
  for (Channel& other : Channels())
    if (&other != &ch && WorkStart(other)) return other;
  WorkStart(ch);
  return ch;
}

// Stills go before video frames, but video runs on while a still waits between its passes.
bool CAlgoControl::WorkStart(Channel& ch) {
  return PassResume(ch) || FrameStart(ch, !ch.mpInfo.going && ch.stillQueue->Count() > 0);
}

bool CAlgoControl::FrameStart(Channel& ch, bool still) {
  const sEntry* oldest = ch.Queue(still).PeekByIndex(0);
  if (!oldest || ch.State() != kReady || ch.msInfo.going || (still && ch.mpInfo.going)) return false;
  if (!StartOfFrameInit(ch, MetaDataOf(*oldest), still)) return false;
  ch.Post(kFrameReady);
  return true;
}

// Starts the pass that a still has been waiting for, if its data is complete.
bool CAlgoControl::PassResume(Channel& ch) {
  if (ch.State() != kReady || !ch.mpInfo.going || ch.msInfo.going || !HasPassData(ch)) return false;
  if (ch.passStillEntry) {
    ch.Post(kStartOfPass);
    return true;
  }
  if (!ch.frame.stillInProgress) {  // a video frame has run meanwhile, and left its flags
    sMetaData& meta = MetaDataOf(*ch.stillQueue->PeekByIndex(0));
    FrameFlagsSet(ch, meta, true);
    TuningParamsUpdate(ch, meta);
  }
  ch.Post(kFrameReady);
  return true;
}

int CAlgoControl::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore != triggerSem_) return 0;
  HeldStillsRelease();
  for (Channel& ch : Channels()) {
    if (ch.State() == kWaitingForResource)
      ch.Post(kResourceFree);
    else
      FrameStart(ch, false);
  }
  return 0;
}
