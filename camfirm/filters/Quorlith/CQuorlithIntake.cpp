// What arrives on the frame history's inputs: frames are stored and sent on as the preview, and the results of other
// filters are relayed. Nothing here waits for room in a pipe.

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Quorlith/BestFrame.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/filters/Quorlith/QuorlithHostMetaData.h"

using quorlith::At;

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlith";
constexpr std::uint32_t kDropWindow = 256;  // frames

bool IsReprocessed(const sMetaData& meta) { return meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess; }

bool PassesThrough(const ChQuorlithDescr& channel, const sMetaData& meta, bool hasStillImage) {
  if (meta.quadraFullRes) return channel.depth == 0 && !quorlith::HasOwnHostMetaData(meta);
  return IsReprocessed(meta) || !hasStillImage || channel.depth == 0;
}

}  // namespace

void CQuorlith::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** received, std::uint64_t contextLength,
                                void* context) {
  ChQuorlithDescr& channel = *channels_[PinChannelGet(pin)];
  const Buffers buffers(received, count);
  switch (pin % CQUORLITH_INPUTS) {
    case CQUORLITH_INPUT_FRAME:
      FrameIntake(channel, buffers, sFrameExtraInfo::From(context));
      break;
    case CQUORLITH_INPUT_GENERAL_PROCESS:
      GeneralProcessing(channel, buffers);
      break;
    case CQUORLITH_INPUT_LTM:
      if (!channel.ltmLock || !channel.latest.ltm) channel.latest.ltm = CBufferRef::Share(At(buffers, 0));
      BuffersPost(OutputOf(channel, CQUORLITH_OUTPUT_LTM), {At(buffers, 0)}, context, contextLength);
      break;
    case CQUORLITH_INPUT_TONECURVE:
      channel.latest.toneCurve = CBufferRef::Share(At(buffers, 0));
      BuffersPost(OutputOf(channel, CQUORLITH_OUTPUT_TONECURVE), {At(buffers, 0)}, context, contextLength);
      break;
    case CQUORLITH_INPUT_VISION_RESIZE:
      VisionResizeRelay(channel, buffers, sFrameExtraInfo::From(context));
      break;
    case CQUORLITH_INPUT_VISION_RESIZE_IR:
      DepthRelay(channel, buffers);
      break;
  }
  BuffersRelease({received, count});
}

void CQuorlith::FrameIntake(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info) {
  const auto* meta = BufferRecord<sMetaData>(At(buffers, ICOutSlot::kMetaData));
  if (!meta) return;
  FrameNote(channel, *meta, buffers);
  FrameForward(channel, *meta, buffers, info);
}

void CQuorlith::FrameForward(ChQuorlithDescr& channel, const sMetaData& meta, Buffers buffers,
                             const sFrameExtraInfo& info) {
  sQuorlithOldFrame old;
  if (PassesThrough(channel, meta, At(buffers, ICOutSlot::kStillImage))) {
    if (channel.depth == 0) FlushQuorlith(channel);
  } else if (quorlith::IsCaptureTrigger(meta)) {
    if (LoneCapture(channel, buffers, info)) return;
  } else if (channel.enqueueFrames || meta.prevMS) {
    PutFrameInQuorlith(channel, buffers, info, old, eStore::KeepBest);
  }
  OutputPreviewFrame(channel, buffers, info, old, channel);
}

// Returns false if there is no room for the frame.
bool CQuorlith::LoneCapture(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info) {
  const sMetaData& meta = *BufferRecord<sMetaData>(At(buffers, ICOutSlot::kMetaData));
  CaptureTriggered(channel);
  if (!IsAsked(meta)) return true;
  sQuorlithOldFrame old;
  sFrameDescriptor* frame = PutFrameInQuorlith(channel, buffers, info, old, eStore::HandBack);
  if (!frame) return false;
  LoneStillOutput(channel, *frame, eCIspCaptureFrameType{meta.captureFrameType});
  ReleaseOneFrame(frame);
  return true;
}

void CQuorlith::FrameNote(ChQuorlithDescr& channel, const sMetaData& meta, Buffers buffers) {
  if (quorlith::HasOwnHostMetaData(meta)) {
    quorlith::FillHostMetaData(meta, At(buffers, ICOutSlot::kHostMetaData));
    if (meta.ae.hostTag != channel.lastSettingId) CacheSetting(channel, meta.frameNumber);
  }
  channel.lastSettingId = meta.ae.hostTag;
  HueMapRenew(channel, meta, buffers);
}

void CQuorlith::HueMapRenew(ChQuorlithDescr& channel, const sMetaData& meta, Buffers buffers) {
  channel.hueMap.Reset();
  CBufferPool* pool = PoolOf(channel, CQUORLITH_POOL_HUE_MAP);
  if (!meta.hrActive || !At(buffers, ICOutSlot::kSecondRaw) || !pool) return;
  channel.hueMap = CBufferRef::Adopt(pool->Get(0));
  if (!channel.hueMap && LogsErrors()) FFW_ERROR("HueMap buffer is not available!!!!");
}

void CQuorlith::CaptureTriggered(ChQuorlithDescr& channel) {
  if (!channel.retainQueue) FlushQuorlith(channel);
  if (!channel.keepSuspended) channel.suspended = false;
}

sFrameDescriptor* CQuorlith::PutFrameInQuorlith(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info,
                                                sQuorlithOldFrame& old, eStore store) {
  // The host can set depths that together exceed the pool. A channel then makes room with its own oldest frame.
  if (framePool_.Available() == 0 && !channel.history.IsEmpty()) FrameRetire(channel.history.Get(), old);
  sFrameDescriptor* frame = FrameMake(channel, buffers, info);
  if (!frame) return nullptr;
  if (store == eStore::HandBack) {
    old = {frame->image, frame->hostMetaData};
    return frame;
  }

  bool kept = !channel.suspended && channel.depth != 0;
  if (kept && channel.history.Count() >= channel.depth) {
    sFrameDescriptor* oldest = channel.history.Peek();
    if (store == eStore::KeepBest && channel.depth == 1) {
      const quorlith::Candidate candidates[] = {{&oldest->Meta(), ++oldest->age}, {&frame->Meta(), frame->age}};
      kept = quorlith::PickBestQuorlithFrame(candidates) == 1;
    }
    if (kept) FrameRetire(channel.history.Get(), old);
  }
  if (!kept) {
    FrameRetire(frame, old);
    return nullptr;
  }
  channel.history.Put(frame);
  BuffersLeave(channel, *frame);
  return frame;
}

// Capture takes its next buffer from the same pool. A history whose depth asks for more than the pool has gives up its
// oldest frames, and so stays shorter. Capture can do without the buffers that the host lends.
void CQuorlith::BuffersLeave(ChQuorlithDescr& channel, const sFrameDescriptor& newest) {
  const CBufferPool* pool = newest.image ? newest.image->pool : nullptr;
  if (!pool || pool->Id() != CBufferPool::kNoId) return;
  while (pool->BufferInPoolGet() == 0 && channel.history.Count() > 1) ReleaseOneFrame(channel.history.Get());
}

sFrameDescriptor* CQuorlith::FrameMake(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info) {
  sFrameDescriptor* frame = framePool_.Get();
  if (!frame) return nullptr;
  const auto share = [buffers](std::uint32_t slot) { return CBufferRef::Share(At(buffers, slot)); };
  frame->info = info;
  frame->image = share(ICOutSlot::kStillImage);
  frame->metaData = share(ICOutSlot::kMetaData);
  frame->shading = share(ICOutSlot::kShading);
  frame->secondRaw = share(ICOutSlot::kSecondRaw);
  frame->sifDmaShading = share(ICOutSlot::kSifDmaShading);
  frame->ltm = channel.latest.ltm;
  if (frame->Meta().hrActive) frame->hueMap = channel.hueMap;
  if (frame->Meta().sideData) frame->sifrImage = share(ICOutSlot::kSideData);
  StoredHostMetaDataMake(channel, buffers, *frame);
  return frame;
}

// A previewed frame's host metadata goes to the host with the preview, so the stored frame needs a copy.
void CQuorlith::StoredHostMetaDataMake(ChQuorlithDescr& channel, Buffers buffers, sFrameDescriptor& frame) {
  const sMetaData& meta = frame.Meta();
  CBuffer* own = At(buffers, ICOutSlot::kHostMetaData);
  CBuffer* spare = At(buffers, ICOutSlot::kSpareHostMetaData);
  CBufferPool* pool = PoolOf(channel, CQUORLITH_POOL_HOST_META);
  if (quorlith::HasOwnHostMetaData(meta)) {
    frame.hostMetaData = CBufferRef::Share(own);
    return;
  }
  if (!own || !pool) return;
  if (spare)
    frame.hostMetaData = CBufferRef::Share(
        meta.ae.bktStartsNext && quorlith::PreBracketIsPreview(channel.bracketingTuning) ? own : spare);
  else
    frame.hostMetaData = CBufferRef::Adopt(pool->Get(0));
  quorlith::GenerateHostMetaData(meta, frame.hostMetaData, own, channel.channelsInSync,
                                 spare ? quorlith::eCopy::Partial : quorlith::eCopy::Full);
}

void CQuorlith::FrameRetire(sFrameDescriptor* frame, sQuorlithOldFrame& old) {
  old = {frame->image, frame->hostMetaData};
  ReleaseOneFrame(frame);
}

void CQuorlith::OutputPreviewFrame(ChQuorlithDescr& channel, Buffers buffers, sFrameExtraInfo info,
                                   const sQuorlithOldFrame& old, const ChQuorlithDescr& output) {
  const auto slot = [buffers](std::uint32_t index) { return At(buffers, index); };
  sMetaData& meta = *BufferRecord<sMetaData>(slot(ICOutSlot::kMetaData));
  CBuffer* image = slot(ICOutSlot::kImage);
  CBuffer* stillImage = slot(ICOutSlot::kStillImage);
  CBuffer* secondary = meta.splitPd.enabled ? slot(ICOutSlot::kSideData) : nullptr;
  const sFrameExtraInfo received = info;
  if (secondary)
    BuffersPost(OutputOf(output, CQUORLITH_OUTPUT_SECONDARY_IMAGE), {secondary, slot(ICOutSlot::kMetaData)}, received);
  if (meta.ChannelsInSync() < 2) meta.syncSolo = true;

  const bool retained = image == stillImage && channel.depth != 0;
  info.bank = channel.BankNext();
  info.kind = retained ? sFrameExtraInfo::kKindRetained : 0;
  info.flags &= ~(sFrameExtraInfo::kRetain | sFrameExtraInfo::kReplaceLtm | sFrameExtraInfo::kHueMapPresent);
  if (retained) info.flags |= sFrameExtraInfo::kRetain;

  CBuffer* oldImage = nullptr;
  CBuffer* oldHostMetaData = nullptr;
  if (IsReprocessed(meta)) {
    oldImage = stillImage;
    oldHostMetaData = slot(ICOutSlot::kStatistics);
  } else if (image != stillImage && channel.depth == 0) {
    oldImage = stillImage;
  } else if (channel.attachOldFrame && old.image != image) {
    oldImage = old.image;
    oldHostMetaData = old.hostMetaData;
  }

  const int result = BuffersPost(OutputOf(output, CQUORLITH_OUTPUT_FRAME),
                                 {image, slot(ICOutSlot::kMetaData), slot(ICOutSlot::kHostMetaData), channel.hueMap,
                                  slot(ICOutSlot::kShading), oldImage, oldHostMetaData, slot(ICOutSlot::kSecondRaw),
                                  slot(ICOutSlot::kSideData), slot(ICOutSlot::kSifDmaShading)},
                                 info);
  PreviewDropsCount(channel, meta, result == 0);

  // This opens the frame's group in the sink, and so fixes its place in the order of delivery.
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  if (buffers.size() > ICOutSlot::kHostMetaData && !(system && system->RestoresTunables()))
    BuffersPost(OutputOf(output, CQUORLITH_OUTPUT_SINK), {slot(ICOutSlot::kHostMetaData), secondary}, received);
}

// Drops during the first second of a stream are not reported.
void CQuorlith::PreviewDropsCount(ChQuorlithDescr& channel, const sMetaData& meta, bool posted) {
  if (meta.frameNumber == 0) channel.dropGrace = meta.frameRate >> 8;
  if (!posted) {
    ++channel.failedPosts;
    channel.dropsInWindow += meta.frameNumber > channel.dropGrace;
  }
  if (meta.frameNumber % kDropWindow != 0 || channel.dropsInWindow == 0) return;
  if (LogsErrors()) FFW_ERROR("ch=%ld: %d frames dropped over last 256 frames", channel.channel, channel.dropsInWindow);
  channel.dropsInWindow = 0;
}

// Faces are looked for in the IR camera's flood frames; its frames with dots are for depth.
void CQuorlith::VisionResizeRelay(const ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info) {
  using namespace VisionResizeSlot;
  const auto* meta = BufferRecord<sMetaData>(At(buffers, kMetaData));
  if (meta && meta->IsFromIRCamera() && !meta->HasDots()) {
    const int result =
        BuffersPost(OutputOf(channel, CQUORLITH_OUTPUT_VISION_RESIZE),
                    {At(buffers, kRaw), At(buffers, kMetaData), At(buffers, kHostMetaData), At(buffers, kImage)}, info);
    if (result != 0 && LogsErrors())
      FFW_ERROR("%s: TM2FDDcn full, frame ([%d:%d]) dropped!", Name(), meta->frameNumber, meta->SyncTag());
  }
  BuffersPost(OutputOf(channel, CQUORLITH_OUTPUT_SINK), {At(buffers, kHostMetaData), At(buffers, kImage)});
}

void CQuorlith::DepthRelay(const ChQuorlithDescr& channel, Buffers buffers) {
  using namespace VisionResizeSlot;
  const auto* meta = BufferRecord<sMetaData>(At(buffers, kMetaData));
  if (meta && meta->HasDots())
    BuffersPost(OutputOf(channel, CQUORLITH_OUTPUT_PDE),
                {At(buffers, kRaw), At(buffers, kMetaData), At(buffers, kHostMetaData), nullptr});
}
