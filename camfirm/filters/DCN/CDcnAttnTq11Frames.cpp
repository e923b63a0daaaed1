// A frame's way through the filter: its buffers arrive, the networks answer in time or not, and the results go into the
// host's metadata.

#include <algorithm>
#include <cstring>
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DCN/CDcnAttnTq11State.h"
#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include "camfirm/filters/PDE/PDERecords.h"

using namespace AttentionFilter;
using namespace AttentionNetworks;
using AttentionModel::kTest;
using Section = sCIspMetaDataSharedAttention;

namespace {

constexpr Ticks kRetryTicks = 3;
constexpr std::uint8_t kNoBracket = 0xff;
constexpr std::uint32_t kFlowAttention = 2, kFlowTypes = 4;
constexpr std::uint32_t kUxNoDepth = 256;

}  // namespace

void CDcnAttnTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  Frame frame;
  BuffersAdopt(frame.buffers, {buffers, count});
  BuffersRelease({buffers, count});
  if (control_->bypassesNetworks) return;
  frame.channel = PinChannelGet(pin);
  const auto& [raw, meta, hostMeta, image] = frame.buffers;
  if (count != VisionResizeSlot::kCount || !raw || !meta || !hostMeta || !image) {
    FFW_ERROR("AD frSkip: invalid input buffers");
    FFW_ERROR("Raw %p sMeta %p hMeta %p Bufs %p", raw.Get(), meta.Get(), hostMeta.Get(), image.Get());
    return;
  }

  if (!initialized_) {
    const int result =
        Retry(kRetryTicks, "OzulIpc not initialized, delay 3ms to re-try\n", [this] { return InitializeOnce(); });
    if (LogsWarnings()) FFW_WARNING("ADDCN: initialize at first frame %d", result);
  }
  const bool isDepth = pin % kInputs == CDCNPROC_INPUT_1;
  const CResourceLock lock(lock_);
  if (!initialized_) {
    if (!isDepth) HostMetaSend(frame);
    return;
  }
  resource_->MetaInitialize(frame);
  SectionReset();
  if (isDepth) return DepthKeep(frame);

  CDcnVUKMetaManager& manager = resource_->meta;
  Section* section = manager.attn();
  const bool skips = SkipsAttention();
  if (section) {
    section->depthFrameNumber = resource_->depth.frameNumber;
    section->attentionSkipped = skips;
  }

  const std::int64_t free = PostProcContextAcquire();
  if (free < 0)
    FFW_ERROR("AD frSkip: proc. context not avail. %zu", static_cast<std::size_t>(PostProcContextOutstanding()));
  AttnFrameContext& context = resource_->contexts[free < 0 ? kContexts : free];
  context.frame = std::move(frame);
  context.frameTag = manager.frameId();
  context.networkCount = 0;
  std::ranges::fill(context.done, false);
  context.isBracket = manager.bracketMode() != kNoBracket;
  context.skipsAttention = skips;
  context.callTime = context.doneTime = IspTimeCodeGet();
  std::memset(&context.results, 0, sizeof context.results);
  context.objects = {};
  context.face = {};
  context.faceIndex = kNoFace;
  if (free < 0) return FrameDone(context, kNoContext);

  context.flags = kHasContext;
  context.inUse = true;
  const bool hasFace = manager.getOneFace(context.face, context.faceIndex);
  if (control_->forcesObjects || (!hasFace && ThisBoard().hasObjectDetection)) {
    OdFrameProcessor(context);
  } else {
    AdFrameProcessor(context);
  }
}

// A replayed frame keeps its recorded section until the new results are written.
void CDcnAttnTq11::SectionReset() {
  const sDcnMetaView& view = resource_->meta.view();
  if (Section* section = view.attention) {
    if (!view.IsReplayed()) std::memset(section, 0, sizeof *section);
    section->written = 0;
    section->arrivalTimeCode = IspTimeCodeGet();
  }
  if (view.FrameNumber() == 0) resource_->depth.Clear();
}

void CDcnAttnTq11::DepthKeep(const Frame& frame) {
  const CDcnVUKMetaManager& manager = resource_->meta;
  const auto* report = manager.view().host.Get<sCIspMetaDataSharedPDE>();
  if (!control_->takesDepth || !IsIdentification(manager.flowType()) || !report || !report->complete) return;
  Resource::Depth& depth = resource_->depth;
  depth.Clear();
  CBuffer& map = *frame.buffers[VisionResizeSlot::kImage].Get();
  if (map.size[0] > AttentionModel::kDepthBytes) return;

  map.Invalidate();
  std::uint8_t* kept = Cached(depth.address);
  std::memcpy(kept, reinterpret_cast<const void*>(map.address[0]), map.size[0]);
  std::memset(kept + map.size[0], 0, AttentionModel::kDepthBytes - map.size[0]);
  depth.timeCode = IspTimeCodeGet();
  depth.frameNumber = manager.frameId();
  depth.fpdStatus = report->projectorSafe == 1 ? kFpdPassed : kFpdFailed;
  Section* section = manager.attn();
  if (!section) return;
  section->depthFrameNumber = depth.frameNumber;
  if (report->projectorSafe == 0) {
    section->written = section->depthFailed = 1;
    section->uxStatus = kUxNoDepth;
  }
}

// Once a user has engaged, the following frames needn't show it again.
bool CDcnAttnTq11::SkipsAttention() const {
  const CDcnVUKMetaManager& manager = resource_->meta;
  const bool skips = control_->performanceTest ? manager.frameId() % 2 != 0
                                               : control_->skipsWhenEngaged && !control_->bitExactTest &&
                                                     IsIdentification(manager.flowType()) &&
                                                     manager.bracketMode() == kNoBracket && control_->wasEngaged;
  return skips || control_->skipsAttention;
}

bool CDcnAttnTq11::OverdueComplete() {
  const CResourceLock lock(lock_);
  bool expectsOthers = false;
  for (AttnFrameContext& context : std::span(resource_->contexts, kContexts)) {
    if (!context.inUse || !context.IsAwaited()) continue;
    if (!IsOverdue(context.callTime)) {
      expectsOthers = true;
      continue;
    }
    resource_->MetaInitialize(context.frame);
    FrameDone(context, context.flags | kPostProcFailed);
  }
  return expectsOthers;
}

// Networks.

bool CDcnAttnTq11::NetworksCall(AttnFrameContext& context, std::initializer_list<std::uint32_t> models) {
  context.shared = resource_->scratch;
  for (const std::uint32_t model : models)
    context.programIds[context.networkCount++] = resource_->models[model].programId;
  AnswerExpect();
  std::uint32_t slot = 0;
  for (const std::uint32_t model : models) {
    ++counters_.calls;
    if (NetProcessor(context, context.index, resource_->models[model], resource_->memory, slot++) != 0) return false;
  }
  return true;
}

void CDcnAttnTq11::AdFrameProcessor(AttnFrameContext& context) {
  if (!PreProcessor(context)) return FrameDone(context, context.flags | kPreProcFailed);
  context.input[0] = context.attentionInput;
  context.output[0] = context.attentionOutput;
  context.input[1] = context.networkImage;
  context.output[1] = context.landmarkOutput;
  if (!NetworksCall(context, {Resource::kAttention, Resource::kLandmarks}) || IsSilent())
    FrameDone(context, context.flags | kPostProcFailed);
}

void CDcnAttnTq11::OdFrameProcessor(AttnFrameContext& context) {
  if (!OdPreProcessor(context)) {
    FFW_ERROR("OD: Pre-processing failed, Skip OD");
    return FrameDone(context, context.flags | kObjectPreProcFailed);
  }
  context.input[0] = context.objectInput;
  context.output[0] = context.objectOutput;
  if (!NetworksCall(context, {Resource::kObjects}) || IsSilent())
    FrameDone(context, context.flags | kObjectPostProcFailed);
}

int CDcnAttnTq11::PostProcessor(std::uint32_t index) {
  const CResourceLock lock(lock_);
  AttnFrameContext& context = resource_->contexts[index];
  if (!context.inUse) {
    FFW_ERROR("AD: fr %d all context should be released on ChannelStop", context.frameTag);
    return kFailed;
  }
  resource_->MetaInitialize(context.frame);
  if (context.done[OZUL_PROGRAM_OBJECTS]) {
    OdPostProcessor(context);
  } else {
    AdPostProcessor(context);
  }
  return 0;
}

void CDcnAttnTq11::AdPostProcessor(AttnFrameContext& context) {
  CDcnVUKMetaManager& manager = resource_->meta;
  std::uint8_t* attention = Cached(context.attentionOutput);
  std::uint8_t* landmarks = Cached(context.landmarkOutput);
  InvalidateDataCacheRange(attention, kAttentionBytes);
  InvalidateDataCacheRange(landmarks, kLandmarkBytes);
  if (context.skipsAttention) attention = nullptr;
  NetworksRecord(context, attention, landmarks);

  std::uint32_t scoreFlags = 0;
  if (!control_->bitExactTest) {
    if (context.isBracket && IsIdentification(manager.flowType())) scoreFlags |= kScoreLenient;
    if (control_->retryType == control_->kRetryStrict) scoreFlags |= kScoreRetry;
  }
  if (control_->forcesUsability) scoreFlags |= kScoreLenient;
  sCIspFwDetectorADResults& results = context.results;
  if (!resource_->algorithms->postProc.process({reinterpret_cast<std::uint64_t>(attention), kAttentionBytes, {}, 1},
                                               {reinterpret_cast<std::uint64_t>(landmarks), kLandmarkBytes, {}, 1},
                                               scoreFlags, context.faceIndex, context.face, results)) {
    FFW_ERROR("Attention: post-processing failed!\n");
    return FrameDone(context, context.flags | kPostProcFailed);
  }

  CLogger::Print("scores flag %d attn %.3f gaze %.3f eye %.3f bio %d\n", scoreFlags, double{results.attentionScore},
                 double{results.eyes.gaze}, double{results.eyes.closed}, context.isBracket);
  manager.updateFDWithLandmarkRegressor(context.face, context.faceIndex);
  if (Section* section = manager.attn()) {
    section->scoreFlags = scoreFlags;
    section->gazeScore = results.eyes.gaze;
    section->eyesClosedScore = results.eyes.closed;
  }
  LogFDResult(context.face, kVukLog);
  LogADResult(results, kVukLog);
  ResultsReplace(results);
  if (results.engaged) control_->wasEngaged = true;
  if (control_->bitExactTest && compareADResult(results, kTest.results, kVukLog) != 0)
    FFW_WARNING("AD: fr %d differs from the stored test", context.frameTag);
  if (context.skipsAttention) context.flags |= kSkippedAttention;
  FrameDone(context, context.flags | kPostProcessed);
}

// Saves the networks' inputs and outputs, or compares them with the stored ones.
void CDcnAttnTq11::NetworksRecord(const AttnFrameContext& context, const std::uint8_t* attention,
                                  const std::uint8_t* landmarks) const {
  const CDcnVUKMetaManager& manager = resource_->meta;
  const auto save = [&](const void* data, std::uint64_t size, const char* format) {
    if (data)
      CDebugUtility::saveDebugFile(data, size, format, static_cast<unsigned long long>(manager.outputPathUUID()),
                                   manager.frameId());
  };
  if (control_->saveIntermediate) {
    save(landmarks, kLandmarkBytes, "FD-%llu/lo-netout-%03d.raw");
    save(Cached(context.attentionInput), kImageBytes, "FD-%llu/ad-netin-%03d.raw");
    save(attention, kAttentionBytes, "FD-%llu/ad-netout-%03d.raw");
  }
  if (control_->bitExactTest && ((attention && std::memcmp(attention, kTest.attentionOutput, kAttentionBytes) != 0) ||
                                 std::memcmp(landmarks, kTest.landmarkOutput, kLandmarkBytes) != 0))
    FFW_WARNING("AD: the networks' output differs from the stored test");
}

// Applies the settings that replace a frame's results.
void CDcnAttnTq11::ResultsReplace(sCIspFwDetectorADResults& results) const {
  constexpr float kFakeScore = 0.99f;
  const bool fakes = control_->fakesAttention && !control_->bitExactTest;
  if (fakes || control_->hasDummyResults) {
    results.faceCount = results.engaged = 1;
    results.attentionStatus = 0;
    results.faceIndex = 0;
  }
  if (fakes) {
    results.attended = 1;
    results.attentionScore = kFakeScore;
    results.occluded = 0;
  }
  if (!control_->hasDummyResults) return;
  const sCIspFwDetectorADResults& dummy = control_->dummyResults;
  results.attended = dummy.attended;
  results.attentionScore = dummy.attentionScore;
  results.glasses = dummy.glasses;
  results.glassesScore = dummy.glassesScore;
  std::ranges::copy(dummy.angles, results.angles);
  std::ranges::copy(dummy.landmarks, results.landmarks);
  results.occluded = dummy.occluded;
  std::ranges::copy(dummy.occlusionMap, results.occlusionMap);
  results.occlusionBits = dummy.occlusionBits;
  std::ranges::copy(dummy.regionScores, results.regionScores);
}

void CDcnAttnTq11::OdPostProcessor(AttnFrameContext& context) {
  const CDcnVUKMetaManager& manager = resource_->meta;
  const ProfiledScope timed(resource_->profile, kObjectPost, "OD POST");
  void* output = InvalidateDataCacheRange(Cached(context.objectOutput), kObjectBytes);
  resource_->algorithms->objectPostProc.process({output, kObjectGrid, kObjectGrid, kOutputStride, kFwDetectorFormatS8},
                                                IspTimeCodeGet(), context.objects);
  LogODResult(context.objects, kVukLog);
  if (control_->bitExactTest && compareODResult(context.objects, kTest.objectResults, kVukLog) != 0)
    FFW_WARNING("OD: fr %d differs from the stored test", context.frameTag);
  if (control_->saveIntermediate)
    CDebugUtility::saveDebugFile(output, kObjectBytes, "FD-%llu/od-netout-%03d.raw",
                                 static_cast<unsigned long long>(manager.outputPathUUID()), manager.frameId());
  FrameDone(context, context.flags | kObjectsDone);
}

// Completion.

// Without the networks the user counts as attentive, and the face's distance and pose decide.
std::uint64_t CDcnAttnTq11::JudgeWithoutNetworks(AttnFrameContext& context) {
  constexpr FwDetectorMetaBuffer kNoAttention = {0, kAttentionBytes, {}, 1};
  constexpr FwDetectorMetaBuffer kNoLandmarks = {0, kLandmarkBytes, {}, 1};
  sCIspFwDetectorADResults& results = context.results;
  std::memset(&results, 0, sizeof results);
  context.face = {};
  if (!resource_->meta.getOneFace(context.face, context.faceIndex)) {
    results.attentionStatus = kVukNoFace;
    return kSawNoFace;
  }
  context.face.newTrack = 1;
  results.faceCount = 1;
  results.engaged = results.attended = 1;
  if (resource_->algorithms->postProc.process(kNoAttention, kNoLandmarks, 0, context.faceIndex, context.face, results))
    return 0;
  std::memset(&results, 0, sizeof results);
  results.attentionStatus = kVukNotAttentive;
  FFW_ERROR("AD Error: post-processing failed!");
  return kPostProcFailed;
}

// Ends the work on a frame. The metadata manager must have been set to it.
void CDcnAttnTq11::FrameDone(AttnFrameContext& context, std::uint64_t flags) {
  CDcnVUKMetaManager& manager = resource_->meta;
  Section* section = manager.attn();
  if (!(flags & kObjectsDone)) context.objects = {};
  if (!(flags & kPostProcessed)) {
    flags |= JudgeWithoutNetworks(context);
  } else if (section) {
    section->networkTicks = context.doneTime - context.callTime;
  }

  const bool isTest = control_->bitExactTest;
  const Resource::Depth& depth = resource_->depth;
  const void* map = isTest ? static_cast<const void*>(kTest.depth) : depth.timeCode ? Cached(depth.address) : nullptr;
  resource_->algorithms->uxFeedback.process(
      {const_cast<void*>(map), AttentionModel::kDepthRows, AttentionModel::kDepthColumns, AttentionModel::kDepthStride,
       kFwDetectorFormatU16},
      isTest ? 0 : depth.timeCode, isTest ? 0 : IspTimeCodeGet(), depth.fpdStatus, context.face, context.objects,
      context.results);

  manager.odWriteResult(&context.objects);
  manager.attnWriteResult(context.results, flags);
  if (section) section->doneTimeCode = IspTimeCodeGet();
  if (flags & kPostProcessed) FrameLinePrint(context);
  manager.roiAdd(static_cast<std::uint32_t>(context.frame.channel));
  HostMetaSend(context.frame);
  context.frame = {};
  if (flags & kHasContext) PostProcContextRelease(context.index);
}

void CDcnAttnTq11::FrameLinePrint(const AttnFrameContext& context) const {
  const CDcnVUKMetaManager& manager = resource_->meta;
  const sCIspFwDetectorADResults& results = context.results;
  const Section* section = manager.attn();
  const std::uint32_t flow = manager.flowType();
  const auto ms = [](std::uint64_t ticks) { return static_cast<int>(ticks * 1000 / IspTimestampFrequency()); };
  const bool hasFace = results.faceCount == 1;
  const auto out = (flow & 0xf) == kFlowAttention || flow >= kFlowTypes ? CLogger::Print : CLogger::Log;
  out("fr %d I Engage %d (%s %d) ux %d Q %zu score %.1f attn %d R %d D %d\n", manager.frameId(), results.engaged,
      vukEngagementStatusStrRepFirstMatch(results.attentionStatus), results.attentionStatus, results.uxStatus,
      static_cast<std::size_t>(PostProcContextOutstanding()), hasFace ? double{results.attentionScore} : -1.0,
      hasFace ? results.attended : -1, section ? ms(section->arrivalTimeCode) : 0,
      section ? ms(section->doneTimeCode) : 0);
}

void CDcnAttnTq11::HostMetaSend(const Frame& frame) {
  CBuffer* hostMeta = frame.buffers[VisionResizeSlot::kHostMetaData].Get();
  const std::uint64_t output = OutputIndexGet(frame.channel, 0, CDCNPROC_OUTPUT_1);
  if (!Output(output)) {
    if (LogsErrors()) FFW_ERROR("FD2AE: pipe/buffer not available %p %p", Output(output), hostMeta);
  } else if (BuffersPost(output, {hostMeta}) != 0) {
    FFW_ERROR("%s: AD2AE full!", Name());
  }
}
