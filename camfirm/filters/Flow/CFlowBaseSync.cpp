// The synchronised output: the frames of a camera pair leave for depth processing two at a time, in the order in which
// they were received. Records count 0, 1, 0, 1, and the loss of a pair's first frame takes the second with it. Pairs of
// stills are slipped in between two pairs.

#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/filters/Flow/FlowChannel.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/StillLosses.h"

namespace {

constexpr char kLogSource[] = "filters/Flow/CFlowBase";

void Cancel(sFlowSyncRecord& record) {
  if (record.state == sFlowSyncRecord::kCancelled) return;  // An earlier stop has done it.
  if (record.IsStill()) StillLosses::Add(record.Meta());
  for (CBufferRef& buffer : record.buffers) buffer.Reset();
  record.state = sFlowSyncRecord::kCancelled;
  if (record.job) std::exchange(record.job, nullptr)->syncRec = nullptr;
}

void Cancel(sFlowStillSync& still) {
  for (CBufferRef& buffer : still.buffers) buffer.Reset();
  still.cancelled = true;
}

}  // namespace

void CFlowBase::GetSyncBuffer(sFlowFrameJob& job, const sFrameExtraInfo& info) {
  sFlowSyncRecord* record = syncRecPool_.Get();
  if (!record) {
    if (LogsErrors()) FLOW_ERROR("sync buffer is full already");
    return;
  }
  record->job = &job;
  record->channel = job.channel;
  record->pairIndex = syncPairIndex_;
  record->info = info;
  syncPairIndex_ ^= 1;
  syncRecQ_.Put(record);
  job.syncRec = record;
}

void CFlowBase::SyncRecordFinish(sFlowFrameJob& job, bool complete) {
  sFlowSyncRecord* record = std::exchange(job.syncRec, nullptr);
  if (!record) return;
  record->job = nullptr;
  if (!complete && record->IsStill()) StillLosses::Add(record->Meta());
  record->state = complete ? sFlowSyncRecord::kComplete : sFlowSyncRecord::kDropped;
  CheckSyncBufferQ();
}

void CFlowBase::StillSyncReceive(std::uint64_t channel, std::span<CBuffer*> buffers, const sFrameExtraInfo& info) {
  if (sFlowStillSync* still = stillSyncPool_.Get()) {
    still->channel = channel;
    still->info = info;
    BuffersAdopt(still->buffers, buffers);
    stillSyncQ_.Put(still);
  }
  CheckSyncBufferQ();
}

void CFlowBase::CheckSyncBufferQ() {
  const sFlowSyncRecord* head;
  do {
    head = syncRecQ_.Peek();
  } while (head && head->IsFinished() && (head->IsStill() ? StillSyncProceed() : PreviewSyncProceed()));
  const bool withinPair = head && head->pairIndex == 1;
  if (withinPair || stillSyncQ_.Count() < 2) return;
  StillPairDeliver();
  // Depth processing gets some time for each pair. Perhaps no frame comes that would have the flow look again.
  if (stillSyncQ_.Count() >= 2) RetryLater();
}

bool CFlowBase::PreviewSyncProceed() {
  const sFlowSyncRecord& head = *syncRecQ_.Peek();
  const bool lost = head.state != sFlowSyncRecord::kComplete || syncSkipNext_;
  syncSkipNext_ = lost && head.pairIndex == 0;
  if (!lost) SyncRecordDeliver(head);
  syncRecPool_.Return(syncRecQ_.Get());
  return true;
}

// A preview frame whose partner is lost leaves depth processing when the next pair comes. For a still that can take
// long, and the photograph would wait with it. So two stills leave together or not at all.
bool CFlowBase::StillSyncProceed() {
  const sFlowSyncRecord& still = *syncRecQ_.Peek();
  if (still.state == sFlowSyncRecord::kComplete && StillLosses::StillsLeft(still.Meta()) > 1) {
    sFlowSyncRecord* partner = CompletePartnerOf(still);
    if (!partner) return false;
    const bool taken = DepthTakes(still.channel) && DepthTakes(partner->channel);
    SyncRecordDeliver(still, taken);
    SyncRecordDeliver(*partner, taken);
    syncRecQ_.Remove(partner);
    syncRecPool_.Return(partner);
  }
  syncRecPool_.Return(syncRecQ_.Get());
  return true;
}

sFlowSyncRecord* CFlowBase::CompletePartnerOf(const sFlowSyncRecord& still) const {
  return syncRecQ_.Find([&](const sFlowSyncRecord& each) {
    return each.IsStill() && each.state == sFlowSyncRecord::kComplete && each.channel != still.channel &&
           each.Meta().SyncTag() == still.Meta().SyncTag();
  });
}

// The other camera's pictures are not to wait until the host lends a buffer for this one's.
void CFlowBase::StillSyncGiveUp(const sFlowFrameJob& waiting) {
  if (waiting.info.kind != sFrameExtraInfo::kKindStill) return;
  bool isAwaited = false;
  for (std::uint64_t i = 0; i < syncRecQ_.Count(); ++i) {
    const sFlowSyncRecord& still = *syncRecQ_.Peek(i);
    if (!still.IsStill() || still.state != sFlowSyncRecord::kComplete || still.channel == waiting.channel) continue;
    StillLosses::AddOthers(still.Meta());
    isAwaited = true;
  }
  for (std::uint64_t i = 0; isAwaited && i < syncRecQ_.Count(); ++i)
    if (sFlowSyncRecord& own = *syncRecQ_.Peek(i); own.IsStill() && own.job && own.channel == waiting.channel)
      Cancel(own);
}

// Depth can end between the two stills of a photograph. The first then waits here for one that goes alone.
void CFlowBase::LoneStillReport(const sFlowFrameJob& job) {
  const auto* still = BufferRecord<sMetaData>(job.input[FlowSlot::kMetaData]);
  if (!still || !job.isOutput || job.info.kind != sFrameExtraInfo::kKindStill) return;
  const bool isAwaited = syncRecQ_.Find([&](const sFlowSyncRecord& each) {
    return each.IsStill() && each.state != sFlowSyncRecord::kCancelled && each.channel != job.channel &&
           IsInRearPair(each.channel) == IsInRearPair(job.channel) && each.Meta().SyncTag() == still->SyncTag();
  });
  if (isAwaited) StillLosses::Add(*still);
}

// Depth processing would keep one still of two until the next pair comes.
bool CFlowBase::DepthTakes(std::uint32_t channel) const {
  const CPipe* pipe = ChannelOutput(channel, FLOWBASE_OUTPUT_SYNC_BUF);
  return !pipe || !pipe->IsFull();
}

void CFlowBase::SyncRecordDeliver(const sFlowSyncRecord& record, bool taken) {
  const auto& buffers = record.buffers;
  if (taken)
    taken = BuffersPost(OutputIndexGet(record.channel, 0, FLOWBASE_OUTPUT_SYNC_BUF),
                        {buffers[0], buffers[1], buffers[2], buffers[3]}, record.info) == 0;
  if (!taken && LogsErrors())
    FLOW_ERROR("flow=%d, PDE can't catch up; drop frame=%d,%d ch=%d", flowIndex_, record.info.frameNumber,
               record.pairIndex, record.channel);
}

void CFlowBase::StillPairDeliver() {
  const bool taken = DepthTakes(stillSyncQ_.Peek(0)->channel) && DepthTakes(stillSyncQ_.Peek(1)->channel);
  for (int i = 0; i < 2; ++i) {
    sFlowStillSync* still = stillSyncQ_.Get();
    const auto& buffers = still->buffers;
    if (!still->cancelled &&
        (!taken || BuffersPost(OutputIndexGet(still->channel, 0, FLOWBASE_OUTPUT_SYNC_BUF),
                               {buffers[0], buffers[1], buffers[2], buffers[3]}, still->info) != 0) &&
        LogsErrors())
      FLOW_ERROR("flow=%d, still PDE can't catch up; drop frame=%d, ch=%ld", flowIndex_, still->info.frameNumber,
                 long{still->channel});
    stillSyncPool_.Return(still);
  }
}

// Cancelled entries keep their places, so that the other channels' frames stay paired. With a still its partner is
// cancelled, too, which would wait in vain.
void CFlowBase::StopOutputSync(std::uint64_t channel) {
  syncOutEnabled_ = runningMask_ != 0;
  const auto cancel = [&](auto& queue, auto& pool) {
    for (std::uint64_t i = 0; i < queue.Count(); ++i)
      if (!syncOutEnabled_ || queue.Peek(i)->channel == channel || queue.Peek(i)->IsStill()) Cancel(*queue.Peek(i));
    while (!syncOutEnabled_ && !queue.IsEmpty()) pool.Return(queue.Get());
  };
  cancel(syncRecQ_, syncRecPool_);
  cancel(stillSyncQ_, stillSyncPool_);
  if (syncOutEnabled_) return;
  syncPairIndex_ = 0;
  syncSkipNext_ = false;
}
