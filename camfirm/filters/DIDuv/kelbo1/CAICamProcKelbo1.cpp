#include <algorithm>
#include <cstring>
#include <utility>
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1State.h"
#include "interproc/DIDuvNetworks.h"

using namespace DIDuv;

namespace {

constexpr std::uint32_t kClientTag = 0x6163616d;  // "acam"
constexpr std::uint64_t kInputs = 2, kOutputs = 1, kPools = 2;
constexpr std::uint64_t kPostProcInput = 1;
constexpr int kPipeDepth = 10;
constexpr Ticks kRetryTicks = 5;
constexpr Ticks kPostTicks = 20;
constexpr std::uint64_t kAlignment = 64;
constexpr std::uint32_t kReplaySlack = 0x10000;
constexpr int kSummaryLevel = 50;

constexpr sCIspSymbolBuffer kDetectorSymbols = [] {
  sCIspSymbolBuffer table{.base = 0, .size = 0, .count = kAcDetOutputs, .symbols = {}};
  for (std::uint32_t i = 0; i < kAcDetOutputs; ++i)
    table.symbols[i] = {DIDuvNetworks::Detector::kTensors[i].bytes, DIDuvNetworks::Detector::kTensors[i].offset};
  return table;
}();

void* SharedMalloc(std::uint64_t bytes, int line) {
  return CSharedMemory::Malloc(bytes, SharedMemoryTag("MISC"), nullptr, nullptr, CACHE_MODE_LEGACY,
                               "CAICamProcKelbo1.cpp", line);
}

}  // namespace

CAICamProcKelbo1::CAICamProcKelbo1(const char* name, CObject* parent, int priority, std::uint32_t identifier,
                                   std::uint64_t channels)
    : CAICamProc(name, parent, priority, identifier, channels, kInputs, kOutputs, kPools), resource_(new Resource) {
  FFW_ASSERT(resource_ && channels <= kChannelsMax);
  TaskSpawn();
  Setup();
  resource_->channelCount = channels;
  for (std::uint64_t i = 0; i < channels; ++i)
    BindInput(i, 0, kPostProcInput, resource_->channels[i].postProcPipe = new CPipe("PostProcPipe", this, kPipeDepth));
}

CAICamProcKelbo1::~CAICamProcKelbo1() {
  if (COzulClient* client = COzulClient::Ready()) client->UnRegIpcSapCallBacks(this);
  for (std::uint64_t i = 0; i < resource_->channelCount; ++i) {
    BindInput(i, 0, kPostProcInput, nullptr);
    delete resource_->channels[i].postProcPipe;
  }
  resource_->Release();
  delete resource_;
}

std::uint32_t CAICamProcKelbo1::MetaDataSize() const {
  return sizeof(sCIspKelboMeta) +
         (resource_->channels[0].control.metaEnableReplay ? CAICamMetaKelbo1::KelboDebugDataSize() : 0);
}

// Resources.

int CAICamProcKelbo1::Resource::Initialize(CAICamProcKelbo1& owner) {
  if (!COzulClient::Ready()) {
    if (owner.LogsErrors()) FFW_ERROR("IPC: ozulclient not found");
    return kFailed;
  }
  if (CropCreate() != 0) return kFailed;
  for (std::uint32_t network = 0; network < kNetworks; ++network) {
    const Timed timed(profile, kNetInit, "NetInit");
    models[network].programId = ModelIndexs[network];
    models[network].clientTag = kClientTag;
    if (CDcnProcTq11::NetInitialize(models[network], NetProcDone, &owner, IpcDownCb) != 0) return kFailed;
  }
  for (Channel& channel : Channels()) {
    channel.detSymbols = kDetectorSymbols;
    channel.detSymbols.size = static_cast<std::uint32_t>(models[kDetector].outputSize);
    channel.nodes = new AcV1AlgorithmContainer(channel.control.enableDaOnly);
    if (!channel.nodes) return kFailed;
    channel.nodes->StartDet();
    channel.nodes->StartTrk();
    channel.nodes->StartAttr();
    channel.nodes->SetOffset(channel.detSymbols);
    channel.control.attrBatchMask = (1 << kAcObjectsMax) - 1;
    channel.control.trkBatchMask = (1 << kTrackerBatchMax) - 1;
  }
  return BuffersAllocate();
}

int CAICamProcKelbo1::Resource::CropCreate() {
  crop = new Crop;
  if (!crop) return kFailed;
  std::uint32_t program, tail;
  const std::uint32_t bytes = CIspOperationCvPipeTq11::GetPIOMemroySize(&program, &tail);
  crop->pioMemory = SharedMalloc(bytes, 143);
  if (!crop->pioMemory) return kFailed;
  crop->operation = new CIspOperationCvPipeTq11("CVOp", nullptr, nullptr, crop->pioMemory, bytes);
  return crop->operation ? crop->runTime.Acquire() : kFailed;
}

// Every channel has exemplars, kernels and score maps of its own, so that its tracking can be switched on at any time.
// A batch of exemplars can include those of earlier frames. The other buffers are used only within a frame, and are
// shared. A network's output gets at least the size that the network gives.
int CAICamProcKelbo1::Resource::BuffersAllocate() {
  const auto request = [this](AcV1Memory& buffer, std::uint64_t least = 0) {
    buffer.size = std::max(buffer.size, least);
    allocator.request(&buffer.address, buffer.size, kAlignment);
  };
  allocator.request(&detInput, std::max<std::uint64_t>(models[kDetector].inputSize, kDetectorInput.InputBytes()),
                    kAlignment);
  allocator.request(&detOutput, models[kDetector].outputSize, kAlignment);
  allocator.request(&auxiliary, std::ranges::max_element(models, {}, &COzulModelInfo::sharedSize)->sharedSize,
                    kAlignment);
  for (const Channel& channel : Channels()) {
    request(channel.nodes->trkBuffers.exemplar);
    request(channel.nodes->trkBuffers.kernels, models[kExemplar].outputSize);
    request(channel.nodes->trkBuffers.scores, models[kCorrelation].outputSize);
  }
  AcV1AlgorithmContainer& first = *channels[0].nodes;
  request(first.trkBuffers.instance);
  request(first.attrBuffers.input);
  request(first.attrBuffers.output, models[kAttributes].outputSize);

  const Timed timed(profile, kIpcMalloc, "IpcMalloc");
  if (CDcnProcTq11::NetMemoryAllocate(allocator, memory) != 0) return kFailed;
  for (const Channel& channel : Channels()) {
    channel.nodes->trkBuffers.instance = first.trkBuffers.instance;
    channel.nodes->attrBuffers = first.attrBuffers;
  }
  return 0;
}

void CAICamProcKelbo1::Resource::Release() {
  for (Channel& channel : Channels()) {
    if (!channel.nodes) continue;
    channel.nodes->StopTrk();
    channel.nodes->StopDet();
    channel.nodes->StopAttr();
    delete std::exchange(channel.nodes, nullptr);
  }
  if (crop) crop->runTime.Release();  // first, since a run that has timed out may still write
  allocator.deallocate();
  detInput = detOutput = auxiliary = 0;
  detContent = {};
  awaited = false;
  if (crop) {
    delete crop->operation;
    CSharedMemory::Free(crop->pioMemory);
    delete std::exchange(crop, nullptr);
  }
  CSharedMemory::Free(std::exchange(replayArea, {}).data());
  profile.clear();
}

int CAICamProcKelbo1::Enable() {
  const CResourceLock lock(lock_);
  if (enabled_ && !linkDown_) return 1;
  resource_->Release();
  linkDown_ = false;
  enabled_ = resource_->Initialize(*this) == 0;
  if (!enabled_) resource_->Release();
  return enabled_ ? 0 : kFailed;
}

// It wakes the filter from any wait for a network first, since the filter holds the lock there.
void CAICamProcKelbo1::IpcDownCb(void* owner) {
  CAICamProcKelbo1& filter = *static_cast<CAICamProcKelbo1*>(owner);
  filter.linkDown_ = true;
  KS_signal(filter.resource_->done);
  const CResourceLock lock(filter.lock_);
  if (filter.resource_->crop) filter.resource_->crop->runTime.Release();
  filter.resource_->allocator.deallocate();
}

void CAICamProcKelbo1::NetProcDone(const sOzulIpcProgramCallParam* call, std::uint32_t, void* owner) {
  Resource& resource = *static_cast<CAICamProcKelbo1*>(owner)->resource_;
  const sOzulMessage& sent = resource.call.message;
  if (!resource.awaited || call->message.programId != sent.programId || call->message.frameTag != sent.frameTag) return;
  resource.doneTime = IspTimeCodeGet();
  resource.awaited = false;
  KS_signal(resource.done);
}

// Channels.

void CAICamProcKelbo1::ChannelStarted(std::uint64_t index) {
  Channel& channel = resource_->channels[index];
  if (channel.control.startCount++ == 0) {
    channel.control.counters = {.startTime = IspTimeCodeGet()};
    if (enabled_ && Enable() != kFailed) channel.nodes->RestartTrk();
  }
  CAICamProc::ChannelStarted(index);
}

// No frame is held between two calls, but a network may be overdue. Its completion frees the context.
void CAICamProcKelbo1::ChannelStopped(std::uint64_t index) {
  ControlBlock& control = resource_->channels[index].control;
  if (control.startCount != 0) --control.startCount;
  if (enabled_) {
    if (control.profileSummary) resource_->profile.summary(kSummaryLevel);
    resource_->profile.clear();
    if (resource_->awaited && LogsWarnings()) FFW_WARNING("DIDuv Outstanding Ctx %zu", std::size_t{1});
  }
  CAICamProc::ChannelStopped(index);
}

void CAICamProcKelbo1::DataProcessor(std::uint64_t, std::uint64_t, void*) {
  if (LogsWarnings()) FFW_WARNING("Unexpected DiDuv DataProcessor");
}

// Frames.

void CAICamProcKelbo1::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                       std::uint64_t contextLength, void* context) {
  CBufferRef held[DIDUV_BUFFERS];
  BuffersAdopt(held, {buffers, count});
  BuffersRelease({buffers, count});
  resource_->received += count != 0;
  FrameContext& frame = resource_->frame;
  frame.channelIndex = static_cast<std::uint32_t>(PinChannelGet(pin));
  frame.channel = &resource_->channels[frame.channelIndex];
  ControlBlock& control = frame.channel->control;
  if (!control.offlineEvalMode) held[DIDUV_BUF_HOST_META].Reset();

  control.counters.lastBufferTime = IspTimeCodeGet();
  if (control.counters.frames++ == 0) control.counters.startTime = control.counters.lastBufferTime;
  if (control.bypass || (control.frameDecimation && control.counters.frames % control.frameDecimation == 0)) return;
  if (!enabled_ || linkDown_) {
    if (LogsWarnings()) FFW_WARNING("DIDUV load models in BufferProcessor");
    const auto enable = [this] { return Enable() == kFailed ? kFailed : 0; };
    if (CDcnProcTq11::Retry(kRetryTicks, "DIDuv delay 5ms to re-try initialization\n", enable) != 0 && LogsWarnings())
      FFW_WARNING("DIDUV enable failed");
  }

  const CResourceLock lock(lock_);
  frame.meta.Initialize(held[DIDUV_BUF_META], held[DIDUV_BUF_HOST_META], DbgLevel());
  const std::uint32_t number = frame.meta.frameNumber;
  if (!enabled_ || linkDown_) {
    if (LogsErrors()) FFW_ERROR("DIDuv: model not init.");
    return;
  }
  if (count != DIDUV_BUFFERS) {
    if (LogsErrors()) FFW_ERROR("DIDuv: wrong input %zu %p", count, buffers);
  } else if (!held[DIDUV_BUF_PYRUV]) {
    if (LogsWarnings()) FFW_WARNING("DIDuv: got a null DIDUV_BUF_PYRUV");
    if (LogsWarnings()) FFW_WARNING("DIDuv frSkip BYPASS fr %d", number);
    return;
  }
  sFrameExtraInfo info{};
  std::memcpy(static_cast<void*>(&info), context, std::min<std::uint64_t>(contextLength, sizeof info));
  if (count != DIDUV_BUFFERS || !held[DIDUV_BUF_PYRY] ||
      frame.input.Initialize(*held[DIDUV_BUF_PYRY].Get(), *held[DIDUV_BUF_PYRUV].Get(), {info.width, info.height}) !=
          0) {
    if (LogsErrors()) FFW_ERROR("DIDuv: fr %d invalid inputs", number);
    return;
  }
  if (FrameBegin(frame)) {
    FrameRun(frame);
    FrameDone(frame);
  }
  frame.meta.output.Reset();
}

bool CAICamProcKelbo1::FrameBegin(FrameContext& frame) {
  constexpr std::uint8_t kDeepPyramidBits = 10;
  ControlBlock& control = frame.channel->control;
  CAICamMetaKelbo1& meta = frame.meta;
  resource_->historyIndex = std::min<std::uint16_t>(resource_->historyIndex + 1, Resource::kHistory - 1);
  if (resource_->awaited && !Reclaim(resource_->callTime)) {
    if (LogsWarnings()) FFW_WARNING("DIDuv frSkip noCtx fr %d", meta.frameNumber);
    resource_->history[resource_->historyIndex] |= Resource::kSkippedNoContext;
    return false;
  }
  resource_->awaited = false;
  if (control.saveInputCount != 0 && !control.offlineEvalMode) PyramidSave(frame, resource_->received);
  if (meta.frameMeta && meta.frameMeta->pyramidBitDepth == kDeepPyramidBits)
    frame.input.pyramid.format = AcV1InputPyramidInfo::k10Bit;
  frame.replayIndex = meta.frameMeta ? meta.frameMeta->replayIndex : 0;
  if (control.offlineEvalMode && !ReplayLoad(frame)) {
    if (LogsErrors()) FFW_ERROR("DIDuv: fr %d invalid inputs", meta.frameNumber);
    return false;
  }
  meta.AcquireKelboMeta(Pool(PoolIndexGet(frame.channelIndex, 0, CBEFDPROCESSORTq11_POOL_0)), control.metaEnableReplay);
  AcV1SetFrameInfo(frame);
  AcV1WindowInfo(frame.channelIndex, meta.frameNumber, DbgLevel());
  control.counters.lastFrameNumber = meta.frameNumber;
  ++control.counters.processed;
  return true;
}

bool CAICamProcKelbo1::ReplayLoad(FrameContext& frame) {
  constexpr std::uint32_t kBytes = sizeof(sCIspKelboMeta) + CAICamMetaKelbo1::KelboDebugDataSize() + kReplaySlack;
  std::span<std::uint8_t>& area = resource_->replayArea;
  if (area.empty()) {
    auto* memory = static_cast<std::uint8_t*>(SharedMalloc(kBytes, __LINE__));
    if (!memory) return false;
    area = {memory, kBytes};
  }
  constexpr char kPath[] = "/Replay/ac-%zu.kelbm";
  const std::size_t index = frame.replayIndex;
  CDebugUtility* files = CDebugUtility::instance;
  std::uint64_t size = 0;
  const sCIspKelboDebugTrkExtState* tracker = nullptr;
  if (!files || files->fileInfo(&size, kPath, index) != 0 || size < sizeof(sCIspKelboMeta) || size > kBytes ||
      files->fileRead(area.data(), size, kPath, index) != 0 ||
      AcV1ReplayLoadInput(area.first(size), frame.input, tracker) != 0)
    return false;
  return !tracker || frame.channel->control.skipTrkRestoreExtState ||
         frame.channel->nodes->TrkRestoreExtState(tracker) == kAcOk;
}

void CAICamProcKelbo1::PyramidSave(const FrameContext& frame, std::uint32_t number) const {
  for (std::uint32_t i = 0; i < AcV1FrameInput::kLevels; ++i) {
    const auto& [luma, chroma] = frame.input.levels[i];
    const auto& stride = frame.input.pyramid.stride[i];
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(luma.address), luma.size, "kelbo/fr%06d-Y%d-s%zu.raw", number,
                                 i, std::size_t{stride.luma});
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(chroma.address), chroma.size, "kelbo/fr%06d-C%d-s%zu.raw",
                                 number, i, std::size_t{stride.chroma});
  }
}

// A stage whose network fails adds nothing: the frame is reported with what the other stages know.
void CAICamProcKelbo1::FrameRun(FrameContext& frame) {
  const ControlBlock& control = frame.channel->control;
  const auto snapshot = [&frame](CAICamMetaKelbo1::eStage stage) { frame.meta.WriteStage(stage, frame.result); };
  const bool runTracker = control.enableTrk && !control.testBitPerfect;
  AcTrkV1DetScheduleInfo schedule;
  frame.channel->nodes->TrkGetDetScheduleInfo(schedule);
  frame.runDetector = schedule.runDetector || !runTracker || control.restart;
  std::memset(&frame.result, 0, sizeof frame.result);

  if (frame.runDetector) {
    const bool hasInput = PreProcessor(frame);
    snapshot(CAICamMetaKelbo1::kDetPre);
    if (hasInput && NetRun(kDetector, frame, {resource_->detInput, resource_->detOutput}, 0)) DetPostProcessor(frame);
    snapshot(CAICamMetaKelbo1::kDetPost);
  }
  if (runTracker) {
    const bool hasScores = TrkPreProcessor(frame);
    snapshot(CAICamMetaKelbo1::kTrkPre);
    TrkPostProcessor(frame, hasScores);
    snapshot(CAICamMetaKelbo1::kTrkPost);
  }
  if (control.enableAttr) {
    const bool hasOutput = AttrPreProcessor(frame);
    snapshot(CAICamMetaKelbo1::kAttrPre);
    if (hasOutput) AttrPostProcessor(frame);
    snapshot(CAICamMetaKelbo1::kAttrPost);
  }
}

void CAICamProcKelbo1::FrameDone(FrameContext& frame) {
  const ControlBlock& control = frame.channel->control;
  CAICamMetaKelbo1& meta = frame.meta;
  if (!control.testBitPerfect) meta.ReportROI(frame.result, frame.channelIndex);
  if (!meta.output) return;

  const Timed timed(resource_->profile, kMetaWrite, "MetaWrite");
  sCIspFDProcMsgExtraInfo info{};
  meta.WriteResult(frame.result, info, frame.channelIndex);
  meta.WriteReplayData(frame.input);
  meta.output->PayloadSet(meta.OutputBytes());
  if (control.offlineEvalMode)
    CDebugUtility::saveDebugFile(reinterpret_cast<void*>(meta.output->address[0]), meta.OutputBytes(),
                                 "replay-output-%d.kelbm", frame.replayIndex);
  if (!control.testBitPerfect && BuffersPost(OutputIndexGet(frame.channelIndex, 0, CBEFDPROCESSORTq11_OUTPUT_0),
                                             {meta.output}, info, kPostTicks) != 0)
    FFW_WARNING("KELBO: meta post failed, wait[%d]", static_cast<int>(kPostTicks));
}
