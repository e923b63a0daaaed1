// The output records of jobs: how they are built, put in order, sent to a flow and given up.

#include <algorithm>

#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/OrderTag.h"
#include "camfirm/service/StillLosses.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

using FlowBuffers = std::array<CBuffer*, FlowSlot::kStillCount>;

FlowBuffers FlowBuffersOf(const sEntry& record) {
  const sMetaData& meta = MetaDataOf(record);
  FlowBuffers buffers = {};
  buffers[FlowSlot::kImage] = record.buffers[QuorlithOutSlot::kImage];
  buffers[FlowSlot::kMetaData] = record.buffers[QuorlithOutSlot::kMetaData];
  buffers[FlowSlot::kHostMetaData] = record.buffers[QuorlithOutSlot::kHostMetaData];
  if (meta.rawPixelInfo.FromHost()) buffers[FlowSlot::kReprocessOutput] = record.buffers[QuorlithOutSlot::kOldImage];
  if (meta.hrActive) {
    buffers[FlowSlot::kSecondRaw] = record.buffers[QuorlithOutSlot::kSecondRaw];
    buffers[FlowSlot::kHueMap] = record.buffers[QuorlithOutSlot::kHueMap];
  }
  buffers[FlowSlot::kOldHostMetaData] = record.buffers[QuorlithOutSlot::kOldHostMetaData];
  return buffers;
}

// The part of a message's context that is the same for both flows.
sFrameExtraInfo FlowContextOf(sEntry& record) {
  const sAlgoControlProcessedFrame& job = ProcessedFrameOf(record);
  sFrameExtraInfo context;
  context.frameNumber = MetaDataOf(record).frameNumber;
  context.width = job.size.width;
  context.height = job.size.height;
  context.step = job.step;
  context.kind = job.kind;
  if (job.retain) context.flags |= sFrameExtraInfo::kRetain;
  if (job.subBandActive) context.flags |= kFlagNoiseReduction;
  return context;
}

// These steps read what the job before them writes.
bool WaitsForEmptyQueue(const sAlgoControlProcessedFrame& job) {
  return (job.stepMode == MULTI_STEP_HUE_MAP && job.step == STEP_IMAGE) ||
         (job.stepMode == MULTI_STEP_HUE_MAP_PYRAMID && job.step == STEP_PYRAMID) ||
         (job.stepMode == kStepsTwoPassWarp && job.step == 0);
}

sAlgoControlProcessedFrame JobOf(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  sAlgoControlProcessedFrame job;
  job.requestIndex = ch.mpInfo.requestIndex;
  job.frameNumber = frame.extra.frameNumber;
  job.size = {frame.extra.width, frame.extra.height};
  job.kind = frame.extra.kind;
  job.retain = frame.extra.flags & sFrameExtraInfo::kRetain;
  job.noHueMap = !(frame.extra.flags & sFrameExtraInfo::kHueMapPresent);
  job.subBandActive = ch.frame.subBandActive;
  job.statsRun = ch.frame.statsRun;
  job.keyPointSequence = ch.vision.keyPointThresholds.sequence;
  if (ch.frame.multiPassActive) {
    job.passMode = ch.mpInfo.mode;
    job.pass = ch.mpInfo.passId;
  }
  if (ch.frame.multiStepActive) {
    job.stepMode = ch.msInfo.mode;
    job.step = ch.msInfo.step;
  }
  return job;
}

// They stay in step when the host forms or dissolves a group of the front cameras, which ends theirs.
bool AreRearCamerasInStep() {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  return system && (system->MasterSlaveMaskGet() & kRearPairMask) == kRearPairMask;
}

CBuffer* HeaderCopy(CBufferPool& pool, const StatInstance& stat) {
  CBuffer* buffer = stat.statEnableActive ? pool.Get(0) : nullptr;
  if (buffer) *BufferRecord<_FE_3A_Stats_Tq11>(buffer) = stat.statHeader;
  return buffer;
}

}  // namespace

// The engine request passes from the channel to the record. Without a free entry the job is dropped.
sEntry* CAlgoControl::RecordBuild(const Frame& frame, bool frameDone) {
  Channel& ch = frame.ch;
  sAlgoControlProcessedFrame job = JobOf(frame);
  job.stillInFlight = frameDone && frame.IsStill();
  FillHITHInfo(ch, job);
  ch.mpInfo.engineRequest = nullptr;
  ch.mpInfo.requestIndex = kNoRequest;
  const auto* ltm = BufferRecord<sLTMMetaDataBuffer>(ch.ltm.ltmBufCurrent);
  frame.meta.luxRatio = ltm ? ltm->meta.hdrFactor : 1.0f;

  auto* record = static_cast<sEntry*>(msgPool_->Get());
  if (!record) {
    ++ch.counters.frameDroppedCount;
    StillCountOut(job);
    ReturnIspClientReq(ch, job.requestIndex);
    return nullptr;
  }
  record->type = eCListMsgCmdType::BufferRef;
  record->first = ch.channel;
  record->second = CMsgQueue::kBuffersMax;
  for (std::uint32_t slot = 0; slot < kFrameSlots; ++slot) {
    record->buffers[slot] = frame.buffers[slot];
    if (frame.buffers[slot]) frame.buffers[slot]->Retain();
  }
  for (std::size_t instance = 0; instance < kStatInstances; ++instance)
    record->buffers[kStatHeaderSlot + instance] = HeaderCopy(*statHeaderPool_, ch.stat[instance]);
  record->contextLength = sizeof job;
  ProcessedFrameOf(*record) = job;
  return record;
}

// Depth from two cameras needs their frames side by side. One that measures alone has no partner to wait for, whatever
// the other pair does.
bool CAlgoControl::MeasuresWithPartner(const Channel& ch, eAlgoControlFlowType path) const {
  return WantsDepth(ch, path) && std::ranges::any_of(Channels(), [&](const Channel& other) {
           return &other != &ch && IsInRearPair(other.channel) == IsInRearPair(ch.channel) && WantsDepth(other, path);
         });
}

bool CAlgoControl::ArePreviewsPaired(const Channel& ch, bool isRearPair) const {
  const bool isApart = IsInRearPair(ch.channel) && !isRearPair;
  return IsFrontPairInSync(ch) || (!isApart && MeasuresWithPartner(ch, kVideo));
}

// A group's frames leave in order while the flow pairs its previews. Its stills then do, too, although the flow would
// find their partners by their tags. When that changes, the order begins anew, and nobody waits for a turn in the old
// one. In any case the leader is processed first again. Its frame waits for the other one, and both leave together.
// Otherwise depth could end between the two, and depth processing would keep the first.
void CAlgoControl::PairingUpdate() {
  group_.lastChannel = Group{}.lastChannel;
  for (eAlgoControlFlowType path : {kVideo, kStill})
    syncOutputRequest_[path] =
        std::ranges::any_of(Channels(), [&](const Channel& each) { return MeasuresWithPartner(each, path); });
  const auto isOrdered = [this](const Channel& each) { return ArePreviewsPaired(each, each.pair.msControl); };
  if (std::ranges::all_of(Channels(), [&](const Channel& each) { return each.orderSync == isOrdered(each); })) return;
  for (eAlgoControlFlowType path : {kVideo, kStill}) {
    while (heldOutput_[path]->Count() > 0) HeldOutputSend(path);
    orderFifo_[path]->Flush();
  }
  for (Channel& each : Channels()) each.orderSync = isOrdered(each);
}

// The frames of a pair leave in the order of their tags. A frame whose turn has not come waits for its partner.
void CAlgoControl::OutputInOrder(const Frame& frame, sEntry* record) {
  Channel& ch = frame.ch;
  const eAlgoControlFlowType path = PathOf(ch.frame.stillInProgress);
  CFifo& order = *orderFifo_[path];
  if (!record && path == kStill) StillLosses::Add(frame.meta);
  if (!ch.orderSync || !LeavesInOrder(frame.meta) || order.Count() == 0) return OutputBufferToFlow(ch, record);

  if (!record || OrderTagChannel(order.PeekByIndex(0)) == ch.channel) {
    order.Get();
    OutputBufferToFlow(ch, record);
    HeldOutputSend(path);
    return;
  }
  if (heldOutput_[path]->Count() == channelCount_) HeldOutputSend(path);
  heldOutput_[path]->Put(record);
  if (path == kStill) HeldStillsRelease();
}

// A still doesn't wait for one that has been lost, nor for one behind that.
void CAlgoControl::HeldStillsRelease() {
  const auto isStuck = [](const Channel& each) {
    return each.passStillEntry && StillLosses::IsLost(MetaDataOf(*each.passStillEntry));
  };
  while (const sEntry* held = heldOutput_[kStill]->PeekByIndex(0)) {
    if (StillLosses::StillsLeft(MetaDataOf(*held)) > 1 && std::ranges::none_of(Channels(), isStuck)) return;
    HeldOutputSend(kStill);
  }
}

// Sends the oldest held record, if there is one. It uses up a tag, as every ordered frame does.
void CAlgoControl::HeldOutputSend(eAlgoControlFlowType path) {
  sEntry* record = heldOutput_[path]->GetBuffRef();
  if (!record) return;
  orderFifo_[path]->Get();
  OutputBufferToFlow(channels_[record->first], record);
}

// A flow runs a job with the request that it was told last. So the channel's held record cannot wait any longer for
// its partner once the next job for the same flow begins.
void CAlgoControl::OwnHeldOutputSend(const Channel& ch) {
  for (eAlgoControlFlowType path : {kVideo, kStill}) {
    if (ch.FlowTypeFor(path == kStill) != ch.FlowTypeFor(ch.frame.stillInProgress)) continue;
    std::uint64_t due = heldOutput_[path]->Count();
    while (due > 0 && heldOutput_[path]->PeekByIndex(due - 1)->first != ch.channel) --due;
    while (due-- > 0) HeldOutputSend(path);
  }
}

void CAlgoControl::OutputBufferToFlow(Channel& ch, sEntry* record) {
  if (!record) return;
  const eAlgoControlFlowType type = ch.FlowTypeFor(ProcessedFrameOf(*record).IsStill());
  if (type == kStill)
    SendFrameBufferToStillFlow(ch, *record);
  else
    SendFrameBufferToFlow(ch, *record);

  if (ch.sentQueue->Count() < queueDepth_) {
    ch.sentQueue->Put(record);
    return;
  }
  ALGO_ERROR("queue is full, size %zu", ch.sentQueue->Count());
  RecordFree(record);  // the job runs all the same, and its statistics return the request
}

void CAlgoControl::SendFrameBufferToFlow(Channel& ch, sEntry& record) {
  const sMetaData& meta = MetaDataOf(record);
  const sAlgoControlProcessedFrame& job = ProcessedFrameOf(record);
  FlowBuffers buffers = FlowBuffersOf(record);
  if (job.stepMode == kStepsSideData && job.step == 1)
    buffers[FlowSlot::kImage] = record.buffers[QuorlithOutSlot::kSideData];

  sFrameExtraInfo context = FlowContextOf(record);
  const bool isPaired = !meta.syncSolo && ArePreviewsPaired(ch, AreRearCamerasInStep());
  context.channelsInSync = isPaired ? meta.ChannelsInSync() : 1;
  if (WaitsForEmptyQueue(job)) context.flags |= sFrameExtraInfo::kWaitForEmptyQueue;
  FramePost(ch, kVideo, record, Buffers(buffers).first(FlowSlot::kVideoCount), context);
}

void CAlgoControl::SendFrameBufferToStillFlow(Channel& ch, sEntry& record) {
  const sMetaData& meta = MetaDataOf(record);
  FlowBuffers buffers = FlowBuffersOf(record);
  sFrameExtraInfo context = FlowContextOf(record);
  context.pass = ProcessedFrameOf(record).pass;
  // The rear cameras measure depth together while the telephoto camera leads. The frame history marks every still as
  // one that goes alone, but its sync word says how many were taken together.
  const bool measuresWithPartner = IsInRearPair(ch.channel) && meta.masterChannel == kTeleChannel &&
                                   !meta.rawPixelInfo.FromHost() && MeasuresWithPartner(ch, kStill);
  const bool isPaired = measuresWithPartner || (IsFrontPairInSync(ch) && !meta.syncSolo);
  context.channelsInSync = isPaired ? StillLosses::StillsLeft(meta) : 1;
  if (meta.hrActive) context.flags |= sFrameExtraInfo::kWaitForEmptyQueue;
  FramePost(ch, kStill, record, buffers, context);

  // The raw image of a still is scarce, and its statistics do not need it.
  BuffersRelease({&record.buffers[QuorlithOutSlot::kImage], 1});
}

void CAlgoControl::FramePost(Channel& ch, eAlgoControlFlowType type, sEntry& record, Buffers buffers,
                             const sFrameExtraInfo& extra) {
  ffwMsg message{};
  message.WordSet(MsgWord(ffwMsg::kBufferListLength, messagesDelivered_++, eMsgClass::BufferList));
  message.list.count = buffers.size();
  std::ranges::copy(buffers, message.list.buffers);
  extra.AttachTo(message);

  sAlgoControlProcessedFrame& job = ProcessedFrameOf(record);
  CPipe* pipe = OutputOf(ch, type == kStill ? CALGOCONTROL_OUTPUT_FLOW_STILL : CALGOCONTROL_OUTPUT_FLOW);
  if (!pipe || pipe->Post(&message, 0) != 0) {
    ALGO_ERROR("%s CAlgoControl to CFLow pipe full\n", Name());
    if (job.IsStill()) StillLosses::Add(MetaDataOf(record));
    StillCountOut(job);
  } else if (flowAckSemaphore_) {
    KS_wait(flowAckSemaphore_);
  }

  const sMetaData& meta = MetaDataOf(record);
  if (job.IsLastJob() && IsInSync(meta)) ch.link[type].lastSentTag = meta.SyncTag();
}

void CAlgoControl::StillCountOut() {
  --stillFramesInFlight_;
  ISPPowerControl();
}

void CAlgoControl::StillCountOut(sAlgoControlProcessedFrame& processed) {
  if (!processed.stillInFlight) return;
  processed.stillInFlight = false;
  StillCountOut();
}

void CAlgoControl::BuffRefFree(sEntry* entry) {
  if (!entry || entry->type != eCListMsgCmdType::BufferRef) return;
  BuffersRelease({entry->buffers, entry->second});
  msgPool_->Return(entry);
}

void CAlgoControl::RecordFree(sEntry* record) {
  StillCountOut(ProcessedFrameOf(*record));
  BuffRefFree(record);
}

// For a job whose statistics will not come.
void CAlgoControl::JobAbandon(sEntry* record) {
  if (ProcessedFrameOf(*record).IsStill()) StillLosses::Add(MetaDataOf(*record));
  ReturnIspClientReq(channels_[record->first], ProcessedFrameOf(*record).requestIndex);
  RecordFree(record);
}

void CAlgoControl::FlushSentQueue(Channel& ch) {
  for (std::uint64_t left = ch.sentQueue->Count(); left > 0; --left) {
    sEntry* record = ch.sentQueue->GetBuffRef();
    if (ch.FlowTypeFor(ProcessedFrameOf(*record).IsStill()) == kStill)
      ch.sentQueue->Put(record);  // the still flow goes on
    else
      JobAbandon(record);
  }
  StatisticsDrain(ch, CALGOCONTROL_INPUT_FLOW_STAT);
  Wake();  // other channels may wait for the requests
}
