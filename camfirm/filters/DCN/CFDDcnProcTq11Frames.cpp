// A frame's way through the filter: it is admitted, waits for the network, and goes on with its faces, or without any
// if the coprocessor stays silent.

#include <algorithm>
#include <cstring>
#include <utility>
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11State.h"
#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include "camfirm/filters/DCN/modules/fd/FaceModel.h"
#include "camfirm/filters/PDE/PDERecords.h"

using namespace FaceFilter;
using namespace FaceNetwork;
using Section = sCIspMetaDataSharedFDDCN;

namespace {

constexpr Ticks kRetryTicks = 3;
constexpr std::uint32_t kResizedBytesMax = 114'688;
constexpr std::uint32_t kProjectorFloodOnly = 0x1000;
constexpr std::uint32_t kIlluminationNone = 0, kIlluminationIR = 3;
constexpr std::uint32_t kFlowAttention = 2, kFlowTypes = 4;
constexpr std::uint64_t kTicksPerMs = 6000;

constexpr auto Cached = CDcnProcTq11::Cached;

bool FitsNetwork(const CBuffer& image) {
  const std::uint64_t needed =
      std::uint64_t{image.stride[0]} * (kInputHeight - 1) + kInputWidth * sizeof(std::uint16_t);
  return image.size[0] <= kResizedBytesMax && needed <= image.size[0];
}

// Reduces the samples from 13 bits to 8.
void ConvertInput(CBuffer& image, std::uint8_t* input) {
  constexpr int kShift = 5;
  image.Invalidate();
  for (std::uint32_t row = 0; row < kInputHeight; ++row) {
    const auto* samples = reinterpret_cast<const std::uint16_t*>(image.address[0] + row * image.stride[0]);
    for (std::uint32_t i = 0; i < kInputWidth; ++i)
      input[row * kInputStride + i] = static_cast<std::uint8_t>(std::min(samples[i] >> kShift, 255));
  }
}

// A replayed frame keeps its recorded faces until the new ones are written.
void SectionsReset(const sDcnMetaView& view) {
  if (Section* section = view.faces) {
    if (!view.IsReplayed()) std::memset(section, 0, offsetof(Section, metaData));
    section->state &= ~Section::kHasResults;
    section->version = Section::kVersion;
  }
  if (sCIspMetaDataSharedFDDebug* debug = view.faceDebug) {
    const bool overrides = view.IsReplayed() && debug->overridesTimeCode;
    const sHostU64 timeCode = debug->timeCode;
    std::memset(debug, 0, sizeof *debug);
    debug->version = debug->kVersion;
    debug->overridesTimeCode = overrides;
    if (overrides) debug->timeCode = timeCode;
  }
}

// Without results the section says that there are no faces.
void SectionWrite(const sDcnMetaView& view, const sCIspFwDetectorFDResults* results, std::uint32_t flags) {
  if (!view.faces) return;
  Section& section = *view.faces;
  section.frameFlags = flags;
  section.version = Section::kVersion;
  section.state = (section.state & ~Section::kIsDepthFrame) | Section::kHasResults |
                  (flags & Section::kDepthFrame ? Section::kIsDepthFrame : 0);
  section.reserved9268 = 0;
  section.faceCount = results ? results->faceCount : 0;
  section.acceptedCount = static_cast<std::uint16_t>(results ? results->acceptedCount : 0);
  section.metaData = results ? results->metaData : sCIspFwDetectorFDDMetaData{};
  std::strncpy(section.detectorVersion, fwDetectorVersion(), sizeof section.detectorVersion - 1);
  if (results) std::ranges::copy(results->version, section.postProcVersion);
  for (std::uint32_t i = 0; results && i < results->faceCount; ++i) {
    const sCIspFwDetectorFace& face = results->faces[i];
    section.faces[i] = {face.selected != 0,
                        face.orientation & 15,
                        face.newTrack != 0,
                        {face.pose[0], face.pose[1]},
                        face.angle,
                        face.distance,
                        face.box,
                        face.score,
                        section.faces[i].filteredOrientation};
    section.details[i].box = face.box;
    section.details[i].regressed = 0;
  }
  for (const auto index : {kHostMetaProjector, kHostMetaInput, kHostMetaFaces}) view.CrcUpdate(index);
}

}  // namespace

void CFDDcnProcTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                     std::uint64_t contextLength, void* sideData) {
  Frame frame;
  BuffersAdopt(frame.buffers, {buffers, count});
  BuffersRelease({buffers, count});
  if (control_->bypassOzul) return;
  frame.channel = PinChannelGet(pin);
  frame.pin = pin % kInputs;
  frame.sideLength = std::min<std::uint64_t>(contextLength, sizeof frame.sideData);
  std::memcpy(frame.sideData, sideData, frame.sideLength);
  frame.view = {frame.buffers[VisionResizeSlot::kMetaData], frame.buffers[VisionResizeSlot::kHostMetaData]};
  frame.number = frame.view.FrameNumber();

  if (control_->bitPerfectTest) {
    control_->inputType = ControlBlock::kTypeIR;
    SingleFrameModeSet(true);
  }
  if (!initialized_) {
    const int result = CDcnProcTq11::Retry(kRetryTicks, "OzulIpc not initialized, delay 3ms to re-try\n",
                                           [this] { return InitializeOnce(); });
    if (LogsWarnings()) FFW_WARNING("FDDCN: initialize at first frame %d", result);
  }
  const CResourceLock lock(lock_);
  if (!initialized_ || !Admit(frame, count)) return;
  Stamp(frame);
  if (frame.pin == CFDDCNPROC_INPUT_DEPTH) return DepthFramePass(frame);

  ControlBlock::Run& run = control_->run;
  for (FrameContext& held : resource_->contexts)
    if (held.awaited && !held.inUse && Reclaim(held.callTime)) held.awaited = false;
  FrameContext* context = resource_->ContextAcquire();
  if (!context) {
    FFW_WARNING("FD frSkip no ctx: ave %.3f (ms) for %d frs",
                static_cast<double>(IspTimeCodeGet() - run.firstFrameTime) / (run.frames * kTicksPerMs), run.frames);
    frame.log->noContext = 1;
    return;
  }
  context->frame = std::move(frame);
  context->inUse = true;
  ++run.queued;
  run.lastContextTime = IspTimeCodeGet();
  NetProcess(*context);
}

// Tells whether the frame is to be processed, and enters it in the log.
bool CFDDcnProcTq11::Admit(Frame& frame, std::uint64_t count) {
  const sDcnMetaView& view = frame.view;
  if (control_->bitPerfectTest && frame.number % (control_->testDecimation + std::uint64_t{1}) != 0) {
    FFW_WARNING("FD decimation during bit-perfect test %d", frame.number);
    return false;
  }
  if (count != VisionResizeSlot::kCount) {
    FFW_ERROR("FD frSkip: null input buffers %zu", count);
    return false;
  }
  if (!view.meta || !view.host) {
    FFW_WARNING("FD frSkip: null meta buffer s %p h %p", view.meta, view.host.Header());
    return false;
  }
  SectionsReset(view);

  FaceFrameLog::Entry& log = *(frame.log = &resource_->log.Next());
  log.Describe(*view.meta);
  log.frameNumber = static_cast<std::uint16_t>(frame.number);
  log.previousFrameNumber = static_cast<std::uint16_t>(std::exchange(control_->run.lastFrameNumber, frame.number));
  log.pin = frame.pin;
  log.arrivalTime = IspTimeCodeGet();
  log.outstanding = static_cast<std::uint16_t>(resource_->Outstanding());

  const CBuffer* raw = frame.buffers[VisionResizeSlot::kRaw];
  const CBuffer* image = frame.buffers[VisionResizeSlot::kImage];
  if (!raw || !image) {
    FFW_ERROR("FD frSkip: invalid inputs Raw %p Ref %p", raw, image);
    log.invalidInput = 1;
    return false;
  }
  if (!IsOfItsPin(frame)) {
    FFW_WARNING("FD frSkip: invalid input buffers (IR/Depth mismatch)");
    return false;
  }
  const auto* exposure = view.host.Get<sCIspMetaDataSharedAE>();
  const bool matches = exposure && exposure->matchFace;
  if (!matches && !control_->allFramesMatch) {
    CLogger::Log("fr %d N bracket %d strobe %d \n", frame.number, log.bracketMode, log.illumination);
    return false;
  }
  if (matches && view.FlowType() >= kFlowTypes) FFW_ERROR("Invalid vukFlowType, vUKFlowType = %d", view.FlowType());
  log.depth = frame.pin == CFDDCNPROC_INPUT_DEPTH || control_->inputType == ControlBlock::kTypeDepth;
  log.ir = !log.depth && (frame.pin == CFDDCNPROC_INPUT_FRAME || control_->inputType == ControlBlock::kTypeIR);
  return true;
}

// An IR frame has neither dots nor depth, and a depth frame has both. A frame out of order is only reported.
bool CFDDcnProcTq11::IsOfItsPin(const Frame& frame) {
  if (frame.pin > CFDDCNPROC_INPUT_DEPTH) return true;
  const sMetaData& meta = *frame.view.meta;
  const bool isDepth = frame.pin == CFDDCNPROC_INPUT_DEPTH;
  const bool hasDots = meta.projectorMode != 0 && meta.projectorMode != kProjectorFloodOnly;
  const bool valid = hasDots == isDepth && (meta.projectorActive != 0) == isDepth;
  if (!valid)
    FFW_ERROR("FD: invalid %s input prj mode %d validPDE %d", isDepth ? "depth" : "IR", meta.projectorMode,
              meta.projectorActive);
  auto& order = isDepth ? control_->run.depth : control_->run.ir;
  if (order.seen && frame.number <= order.last)
    FFW_ERROR("FD: invalid %s input last fr %d curr. %d", isDepth ? "PCE" : "IR", order.last, frame.number);
  order = {true, frame.number};
  return valid;
}

void CFDDcnProcTq11::Stamp(const Frame& frame) {
  ControlBlock::Run& run = control_->run;
  Section* section = frame.view.faces;
  if (section) {
    const sCIspFwDetectorFdFov &set = control_->fov, &recorded = section->fov;
    const auto differ = [](float a, float b) { return std::max(a - b, b - a) >= 0.001f; };
    const bool mismatch = differ(set.centerX, recorded.centerX) || differ(set.centerY, recorded.centerY) ||
                          differ(set.radius, recorded.radius);
    if (frame.view.IsReplayed() && mismatch && !std::exchange(run.fovMismatchReported, true)) {
      FFW_WARNING("FD: Fov does not match with recorded value, %.2f %.2f %.2f %.2f %.2f %.2f", double{set.centerX},
                  double{set.centerY}, double{set.radius}, double{recorded.centerX}, double{recorded.centerY},
                  double{recorded.radius});
    }
    section->frameTime = IspMicrosecondsGet();
    section->channelStartTime = run.channelStartTime;
    section->fov = set;
  }
  if (control_->saveIntermediate) {
    const CBuffer* image = frame.buffers[VisionResizeSlot::kImage];
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(image->address[0]), image->size[0],
                                 "FD-%llu/fd-resout-%03d.raw", static_cast<unsigned long long>(run.channelStartTime),
                                 frame.number);
  }
  TracePoint(KTRACE_EVENT_CBESBUFFERIN);
  const std::uint64_t now = IspTimeCodeGet();
  if (section) section->startTimeCode = now;
  if (run.frames++ == 0) run.firstFrameTime = now;
}

void CFDDcnProcTq11::DepthFramePass(const Frame& frame) {
  const auto* depth = frame.view.host.Get<sCIspMetaDataSharedPDE>();
  CLogger::Log("fr %d D Valid %d fpdPass %d\n", frame.number, depth ? depth->complete : 0,
               depth ? depth->projectorSafe : 0);
  if (frame.view.faces) frame.view.faces->endTimeCode = IspTimeCodeGet();
  SectionWrite(frame.view, nullptr, Section::kDepthFrame);
  FrameSend(frame, CFDDCNPROC_OUTPUT_FRAME_D);
}

void CFDDcnProcTq11::FrameSend(const Frame& frame, eFDDcnOutput output) {
  const auto& [raw, meta, hostMeta, image] = frame.buffers;
  BuffersPost(OutputIndexGet(frame.channel, 0, output), {raw, meta, hostMeta, image}, frame.sideData, frame.sideLength);
}

// A frame that the network cannot take is completed with an empty result.
void CFDDcnProcTq11::NetProcess(FrameContext& context) {
  Frame& frame = context.frame;
  CBuffer& image = *frame.buffers[VisionResizeSlot::kImage].Get();
  frame.log->sent = 1;
  context.message.frameTag = frame.number;
  context.hasOutput = FitsNetwork(image);
  if (context.hasOutput) {
    std::uint8_t* input = Cached(context.netInput);
    if (control_->performanceTest || control_->bitPerfectTest ||
        control_->inputSource == ControlBlock::kSourceTestInput) {
      std::ranges::copy(FaceModel::kTestInput, input);
    } else {
      ConvertInput(image, input);
    }
    WriteBackDataCacheRange(input, kTensorBytes);
  }

  context.callTime = context.doneTime = IspTimeCodeGet();
  if (context.hasOutput) {
    const COzulModelInfo& model = resource_->model;
    CDcnProcTq11::NetCallPrepare(context.call, model, model.memory.handle,
                                 {context.netInput, context.netOutput, resource_->sharedBuffer}, context.message);
    ++control_->run.requests;
    context.awaited = true;
    AnswerExpect();
    if (CDcnProcTq11::NetCall(context.call) == 0) {
      if (!IsSilent()) return;
      context.hasOutput = false;
      return FrameComplete(context);
    }
    context.awaited = context.hasOutput = false;
  }
  ++control_->run.completions;
  if (context.message.PostTo(*postProcPipe_, 0) != 0) FFW_WARNING("FD: post processing pipe full");
}

void CFDDcnProcTq11::DataProcessor(std::uint64_t, std::uint64_t length, void* data) {
  const auto& message = *static_cast<const sDcnPostProcMsg*>(data);
  if (length != sizeof message || message.contextIndex >= kContexts) return;
  const CResourceLock lock(lock_);
  FrameContext& context = resource_->contexts[message.contextIndex];
  if (context.inUse && !context.awaited) return FrameComplete(context);
  const ControlBlock::Run& run = control_->run;
  if (LogsWarnings())
    FFW_WARNING("FD context already released ctx queued %d ctx released %d", run.queued, run.released);
}

// A frame for which the coprocessor stays silent goes on without faces.
bool CFDDcnProcTq11::OverdueComplete() {
  const CResourceLock lock(lock_);
  bool expectsOthers = false;
  for (FrameContext& context : resource_->contexts) {
    if (!context.inUse || !context.awaited) continue;
    if (IsOverdue(context.callTime)) {
      context.hasOutput = false;
      FrameComplete(context);
    } else {
      expectsOthers = true;
    }
  }
  return expectsOthers;
}

void CFDDcnProcTq11::FrameComplete(FrameContext& context) {
  const Frame& frame = context.frame;
  FaceFrameLog::Entry& log = *frame.log;
  log.postProcStarted = 1;
  log.pickUpTime = IspTimeCodeGet();
  const std::uint64_t networkTicks = context.doneTime - context.callTime;

  PostProcess(context);
  ResultsTest(context);
  log.callTime = context.callTime;
  log.doneTime = context.doneTime;
  log.faces = context.results.faceCount;
  log.postProcDone = 1;
  SectionWrite(frame.view, &context.results, Section::kDetected);
  InvalidateDataCacheRange(Cached(context.netOutput), kTensorBytes);
  if (Section* section = frame.view.faces) {
    section->endTimeCode = IspTimeCodeGet();
    section->networkTicks = networkTicks;
  }
  FrameLinePrint(context);
  if (!control_->outputDisconnected) FrameSend(frame, CFDDCNPROC_OUTPUT_FRAME);
  ContextRelease(context);

  log.outputTime = IspTimeCodeGet();
}

void CFDDcnProcTq11::PostProcess(FrameContext& context) {
  const sDcnMetaView& view = context.frame.view;
  std::memset(&context.results, 0, sizeof context.results);
  std::uint64_t timeCode = IspTimeCodeGet();
  if (view.faces && view.IsReplayed()) {
    timeCode = view.faces->postProcTimeCode;
    resource_->postProc.resumeFromCheckpoint(view.faces->metaData.checkpoint);
  }
  if (view.faceDebug && view.faceDebug->overridesTimeCode) {
    FFW_WARNING("FD: override post processing input timestamp");
    timeCode = view.faceDebug->timeCode;
  }
  if (view.faces) view.faces->postProcTimeCode = control_->bitPerfectTest ? 0 : timeCode;

  FaceFrameLog::Entry& log = *context.frame.log;
  log.postProcStart = IspTimeCodeGet();
  if (context.hasOutput) {
    void* output = InvalidateDataCacheRange(Cached(context.netOutput), kTensorBytes);
    resource_->postProc.process(FaceModel::OutputView(output), timeCode, kFdSensitivityNormal, context.results);
  }
  log.postProcEnd = IspTimeCodeGet();
}

// Applies the settings that replace, save or check a frame's results.
void CFDDcnProcTq11::ResultsTest(FrameContext& context) {
  constexpr float kFakeScore = 0.995f, kFakeDistance = 300;
  constexpr int kRepetitions = 3;
  sCIspFwDetectorFDResults& results = context.results;
  sCIspFwDetectorFace& face = results.faces[0];
  sFwDetectorFaceHead& head = face;
  if (control_->fakeBox) {
    head = {1, FakeBox(control_->fakeBox), kFakeScore, kFaceUpright};
    face.distance = kFakeDistance;
    face.newTrack = 1;
  }
  if (control_->dummyFaceValid) head = control_->dummyFace;
  if (control_->fakeBox || control_->dummyFaceValid) results.faceCount = results.acceptedCount = 1;

  if (control_->saveIntermediate) {
    const unsigned long long start = control_->run.channelStartTime;
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(context.netOutput), kTensorBytes, "FD-%llu/fd-netout-%03d.raw",
                                 start, context.frame.number);
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(context.netInput), kTensorBytes, "FD-%llu/fd-netin-%03d.raw",
                                 start, context.frame.number);
  }
  if (control_->repeatedPostProcTest) PostProcTest(kRepetitions);
  if (control_->bitPerfectTest &&
      (std::memcmp(Cached(context.netOutput), FaceModel::kTestOutput.data(), kTensorBytes) != 0 ||
       compareFDResult(results, FaceModel::kTestResults) != 0))
    FFW_WARNING("FD: fr %d differs from the stored test", context.frame.number);
}

void CFDDcnProcTq11::FrameLinePrint(const FrameContext& context) const {
  const Frame& frame = context.frame;
  const FaceFrameLog::Entry& log = *frame.log;
  const Section* section = frame.view.faces;
  const std::uint32_t flow = frame.view.FlowType();
  const auto ms = [](std::uint64_t ticks) { return static_cast<int>(ticks / kTicksPerMs); };
  const char* kind = log.illumination == kIlluminationIR ? "I" : log.illumination == kIlluminationNone ? "N" : "D";
  const double mean =
      section ? static_cast<double>(section->resizeCount) * section->resizeSum / (kInputWidth * kInputHeight) : 0;
  const auto out = flow == kFlowAttention || flow >= kFlowTypes ? CLogger::Print : CLogger::Log;
  out("fr %d %s Face %d/%d, Q %zu, (%4d/%d), [%s %3d, %d:%d] Fl %d Rsv %d Done %d MMS %.1f\n", frame.number, kind,
      context.results.faceCount, context.results.acceptedCount, resource_->Outstanding(),
      frame.view.meta->projectorMode, log.illumination, log.bracket ? "\033[32mBK\033[39m" : "BK", log.bracketMode,
      log.sequenceIndex, log.bracketIndex, flow, section ? ms(section->startTimeCode) : 0,
      section ? ms(section->endTimeCode) : 0, mean);
}
