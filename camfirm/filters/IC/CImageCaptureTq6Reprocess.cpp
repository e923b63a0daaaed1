// Frames from memory. A replay feeds stored frames through the sensor interface as if the sensor had sent them.
// Reprocessing hands one frame of the host's straight to the pipeline.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <utility>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/StoredFrame.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Reprocess";
constexpr char kVersionMismatch[] = "Metadata version not matching, input(%d), current(%d).";

constexpr std::uint64_t kBootArgReplay = 16;
constexpr std::uint32_t kBootReadsFormatEarly = 1u << 2;
constexpr std::uint32_t kOptionBits = 0xc000'0001;
constexpr std::uint32_t kOptionsWithoutSecondExposure = 0x8000'0000;
constexpr std::uint32_t kFirstRawInputSelector = 4;
constexpr std::uint8_t kProcessingBitDepth = 14;
constexpr std::uint8_t kFormatOfInputKind[] = {7, 11, 8, 12, 15, 3, 2, 1};

using InputSection = sCIspMetaDataSharedInput;
using FileName = char[sReplayRequest::kNameBytes + 32];

void NameCopy(char (&to)[sReplayRequest::kNameBytes], const char* from) {
  const std::size_t length = from ? strnlen(from, sizeof to - 1) : 0;
  *std::copy_n(from, length, to) = '\0';
}

sBTRect Widened(const sRect16& rect) { return {rect.x, rect.y, rect.width, rect.height}; }

// Read once, because the host can change the record after a check.
struct RawLayout {
  std::uint16_t lines;
  std::uint16_t stride;
};
RawLayout RawLayoutOf(const InputSection& input) {
  const volatile InputSection& shared = input;
  return {shared.rawHeight, shared.rawStride};
}

// A copy of a frame's description, which the host can change at any time. It names no line beyond the buffer.
InputSection InputWithin(const CBuffer& raw, const InputSection& shared) {
  InputSection input = shared;
  if (const std::uint32_t stride = raw.stride[0]) {
    const std::uint32_t lines = raw.size[0] / stride;
    input.rawHeight = std::min<std::uint32_t>(input.rawHeight, lines);
    input.crop.y = std::min<std::uint32_t>(input.crop.y, lines);
    input.crop.height = std::min<std::uint32_t>(input.crop.height, lines - input.crop.y);
  }
  return input;
}

eRegisterBank InputBank(std::uint32_t source, std::uint64_t channel) {
  const bool isRawInput = source == Number(RawInputSource(0)) || source == Number(RawInputSource(1));
  return !isRawInput && channel != 0 ? eRegisterBank::Bank1 : eRegisterBank::Bank0;
}

}  // namespace

bool CReplayFile::Resize(std::uint64_t bytes) {
  if (bytes > capacity_) {
    Free();
    data_ = CSharedMemory::Malloc(bytes, tag_, nullptr, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__);
    if (!data_) return false;
    capacity_ = bytes;
  }
  size_ = bytes;
  return true;
}

void CReplayFile::Free() {
  if (data_) CSharedMemory::Free(std::exchange(data_, nullptr));
  size_ = capacity_ = 0;
}

constinit const sCFSMElem CImageCaptureTq6::replayFSMDefinition[] = {
    sCFSMElem::Header("replayFSMDefinition"),
    sCFSMElem::State(kReplayIdle),
    On(eReplayEvent::Request, kReplayRunning, Action<&CImageCaptureTq6::FSMProcessReplayCmd>),
    sCFSMElem::State(kReplayRunning),
    On(eReplayEvent::Done, kReplayIdle),
    On(eReplayEvent::Request, kReplayRequestPending),
    On(eReplayEvent::Stop, kReplayIdle),
    sCFSMElem::State(kReplayRequestPending),
    On(eReplayEvent::Done, kReplayRunning, Action<&CImageCaptureTq6::FSMProcessReplayCmd>),
    On(eReplayEvent::Stop, kReplayIdle),
    sCFSMElem::End()};

// Requests

// The names are copied at once, because the sender may go on before its request runs.
void CImageCaptureTq6::CmdReplay(const ICCmd::Replay& command) {
  *command.failed = true;
  if (replayFsm_.Get() == kReplayRunning && replay_.control.loop) {
    CLogger::Log("Replay loopback in progress, discard new replay request");
    return;
  }
  if (replayFsm_.Get() == kReplayRequestPending) {
    CLogger::Log("One replay in progress and one replay in pending, discard new replay request");
    return;
  }
  if (stream_.streaming && stream_.stalled && command.frameCount != 0) {
    if (LogsErrors()) FFW_ERROR("%s: no frame ends after which a replay could begin\n", Name());
    return;
  }
  const bool fromBuffers = command.source == REPLAY_HOST_BUFFERS && command.frameCount != 0;
  if (fromBuffers && (!command.rawBuffer || !command.metadataBuffer)) {
    if (LogsErrors()) FFW_ERROR("%s: replay request without its buffers\n", Name());
    return;
  }
  *command.failed = false;

  sReplayRequest& request = replay_.request;
  request.loop = command.loop;
  request.frameCount = command.frameCount;
  request.source = command.source;
  request.raw = CBufferRef::Share(fromBuffers ? command.rawBuffer : nullptr);
  request.hostMetadata = CBufferRef::Share(fromBuffers ? command.metadataBuffer : nullptr);
  NameCopy(request.baseName, command.baseName);
  NameCopy(request.metadataName, command.metadataName);
  if (stream_.streaming && !request.loop && request.frameCount != 0) ReplayReplyDefer(request, command.failed);
  replayFsm_.Post(eReplayEvent::Request);
}

void CImageCaptureTq6::FSMProcessReplayCmd() {
  sReplayControl& replay = replay_.control;
  static_cast<sReplayRequest&>(replay) = std::move(replay_.request);
  replay_.request.failedReply = nullptr;
  replay.frameIndex = 0;
  replay.failed = false;
  if (!IsReplaying()) {
    replayFsm_.Post(eReplayEvent::Done);
    return;
  }

  stream_.flags = 0;
  if ((BootArgOrZero(kBootArgReplay) & kBootReadsFormatEarly) && ReplayReadMetaDataFile())
    replay.format = ic::StoredFormatOf(ReplayStoredRecord());
  // The previous replay has left the stream waiting at the end of its last frame.
  if (fsm_.Get() == IC_STATE_FRAME_DONE || replayFsm_.Get() == kReplayRequestPending) {
    ++frame_.number;
    ReplayFrameBegin(IC_EVENT_NEXT_FRAME);
  }
}

void CImageCaptureTq6::ReplayReplyDefer(sReplayRequest& request, bool* failed) {
  request.failedReply = failed;
  ReplyDefer(eIcReply::Replay);
}

void CImageCaptureTq6::ReplayReplyRelease(sReplayRequest& request) {
  bool* failed = std::exchange(request.failedReply, nullptr);
  if (!failed) return;
  *failed = replay_.control.failed;
  ReplyRelease(eIcReply::Replay);
}

// A replay has no frame clock, so it waits for the host's buffers instead of dropping frames. Meanwhile commands are
// served. One that waits for the end of the replay keeps the host from sending another, so it is not held up for ever.
void CImageCaptureTq6::ReplayFrameBegin(eIcEvent event) {
  constexpr std::uint32_t kPollMs = 5, kPatienceMs = 500;
  const CBufferPool* pool = Pool(CIC_POOL_HOST_META);
  const bool hasBuffer = !pool || pool->BufferInPoolGet() != 0;
  const bool isAwaited = replay_.control.failedReply || replay_.request.failedReply;
  if (!hasBuffer && !(isAwaited && replay_.heldMs >= kPatienceMs)) {
    replay_.heldEvent = event;
    replay_.heldMs += kPollMs;
    return FrameTimerStart(eFrameTimer::ReplayBuffer, kPollMs);
  }
  replay_.heldMs = 0;
  fsm_.Post(event);
  if (event != IC_EVENT_STREAMING_ON) return;
  for (const eIcEvent follower : {IC_EVENT_FRAME_START, IC_EVENT_FRAME_END}) fsm_.Post(follower);
}

void CImageCaptureTq6::ReplayFrameForget() {
  if (timers_.framePurpose == eFrameTimer::ReplayBuffer) FrameTimerStop();
  replay_.heldMs = 0;
}

// Makes the current frame the last, and has it dropped.
void CImageCaptureTq6::ReplayAbort() {
  sReplayControl& replay = replay_.control;
  replay.failed = true;
  replay.loop = false;
  replay.frameIndex = replay.frameCount;
}

// The frame after which the replay was to begin doesn't end: the sensor has fallen silent, or starts again.
void CImageCaptureTq6::ReplayGiveUp() {
  if (!replay_.control.failedReply) return;
  ReplayAbort();
  ReplayReplyRelease(replay_.control);
}

void CImageCaptureTq6::ReplayStart(sReplayControl* replay) {
  times_.frameStart = 0;
  replay->frameIndex = 0;
  ReplayFrameBegin(IC_EVENT_STREAMING_ON);
}

void CImageCaptureTq6::ReplayStop(sReplayControl* replay) {
  for (eIcEvent event : {IC_EVENT_FRAME_START, IC_EVENT_FRAME_END, IC_EVENT_OTF_STOPPED}) fsm_.Post(event);
  if (replay_.input.IsHeld()) {  // A go without destinations takes back the one before it.
    const eDataSource source = RawInputSource(ReplayGetDMAInputIndex());
    CConfigDrv::Instance()->DataDestinationConfig(source, eDataDestination::None, eRegisterBank::Bank0);
    CConfigDrv::Instance()->SourceGo(source, ChannelBank(channel_));
  }
  ReplayInputLeave();
  replay->metadataFile.Free();
  replay->rawFile.Free();
  for (sReplayRequest* request : std::initializer_list<sReplayRequest*>{replay, &replay_.request}) {
    request->raw.Reset();
    request->hostMetadata.Reset();
    ReplayReplyRelease(*request);
  }
  replayFsm_.Post(eReplayEvent::Stop);
}

// Files

bool CImageCaptureTq6::ReplayFileRead(const char* name, CReplayFile& file, std::uint64_t bytes) {
  CRPCClient* host = CRPCClient::instance;
  if (host && bytes != 0 && file.Resize(bytes) && host->FileRead(name, std::strlen(name), file.Data(), bytes, 0) == 0)
    return true;
  if (LogsErrors()) FFW_ERROR("%s: Read %s (%p size %zu) failed!", Name(), name, file.Data(), bytes);
  return false;
}

// Returns false if the current frame's record cannot be had.
bool CImageCaptureTq6::ReplayReadMetaDataFile() {
  sReplayControl& replay = replay_.control;
  if (replay.source == REPLAY_HOST_BUFFERS) return static_cast<bool>(replay.hostMetadata);
  FileName name;
  if (replay.source == REPLAY_NAMED_FILES)
    std::snprintf(name, sizeof name, "%s", replay.metadataName);
  else if (replay.frameCount == 1)
    std::snprintf(name, sizeof name, "%s.meta", replay.baseName);
  else
    std::snprintf(name, sizeof name, "%s-%zu.meta", replay.baseName, replay.frameIndex);

  sCIspCmdBackChannelDbgRPCFileInfo info = {};
  info.nameLength = std::strlen(name);
  bool exists = CRPCClient::instance && info.nameLength < sizeof info.name;
  if (exists) {
    std::memcpy(info.name, name, info.nameLength);
    exists = CRPCClient::instance->FileInfo(&info) == 0;
  }
  return ReplayFileRead(name, replay.metadataFile, exists ? info.fileSize : 0);
}

HostMetaData CImageCaptureTq6::ReplayStoredRecord() const {
  const sReplayControl& replay = replay_.control;
  return replay.source == REPLAY_HOST_BUFFERS ? HostMetaDataOf(replay.hostMetadata)
                                              : HostMetaData(replay.metadataFile.Data(), replay.metadataFile.Size());
}

// The steps of a replayed frame

std::uint32_t CImageCaptureTq6::ReplayGetDMAInputIndex() {
  // The engine reads the infrared camera's frames through input 3, and forgets that a statistics unit measures what
  // another camera replays there. The first camera streams beside that one only while the back end measures the frames.
  constexpr std::uint32_t kInputs[kChannels] = {3, 2, 1, 2};
  return kInputs[channel_];
}

void CImageCaptureTq6::ReplayFrameMetaInputSetup(sReplayControl* replay, sMetaData* frame) {
  buffers_.replayExtra = buffers_.hostMetadata;
  replay->failed = false;
  if (!buffers_.hostMetadata && Pool(CIC_POOL_HOST_META)) {
    if (LogsErrors()) FFW_ERROR("%s: no buffer was lent for the replayed frame\n", Name());
    return ReplayAbort();
  }
  const bool exists = ReplayReadMetaDataFile();
  const HostMetaData stored = ReplayStoredRecord();
  const auto* input = stored.Get<InputSection>();
  if (!exists || !input) return ReplayAbort();
  ReplayHostMetaDataConvert(stored, *input, frame);
}

void CImageCaptureTq6::ReplayFrameRawInputSetup(sReplayControl* replay, sMetaData* frame) {
  const auto* input = ReplayStoredRecord().Get<InputSection>();
  if (replay->failed || !input || !devices_.dmaIn) return ReplayAbort();
  const auto [rawLines, stride] = RawLayoutOf(*input);
  const std::uint64_t bytes = std::uint64_t{rawLines} * stride;
  const std::uint8_t* data = nullptr;
  if (replay->source == REPLAY_HOST_BUFFERS) {
    if (replay->raw && replay->raw->size[0] >= bytes)
      data = reinterpret_cast<std::uint8_t*>(replay->raw->address[0]);
    else if (LogsErrors())
      FFW_ERROR("%s: the replayed frame has %zu bytes, and its buffer fewer\n", Name(), bytes);
  } else {
    FileName name;
    if (replay->source == REPLAY_NAMED_FILES)
      std::snprintf(name, sizeof name, "%s", replay->baseName);
    else if (replay->frameCount == 1 || replay->singleRawFile)
      std::snprintf(name, sizeof name, "%s.raw", replay->baseName);
    else
      std::snprintf(name, sizeof name, "%s-%zu.raw", replay->baseName, replay->frameIndex);
    if (ReplayFileRead(name, replay->rawFile, bytes)) data = static_cast<std::uint8_t*>(replay->rawFile.Data());
  }
  if (!data || bytes == 0) return ReplayAbort();
  if (rawLines < frame_.descriptor.height) {
    if (LogsErrors())
      FFW_ERROR("%s: the replayed frame has %u lines, and the stream reads %u\n", Name(), rawLines,
                frame_.descriptor.height);
    return ReplayAbort();
  }

  times_.frameStart += Saturate<std::uint64_t>(Quotient(IspTimestampFrequency() * 256, stream_.frameRate));
  if (frame->ae.sifrOn == 0) frame->sideData = sifr_.stacked = false;
  frame->hrActive = sifr_.stacked;

  replay->frame = data;
  replay->stride = stride;
  frame->engineSourceMode = Number(RawInputSource(ReplayGetDMAInputIndex()));
  frame->replayIndex = replay->frameIndex;
  if (++replay->frameIndex >= replay->frameCount && replay->loop) replay->frameIndex = 0;
}

// A second exposure lies under the first, and is read from the other register bank.
void CImageCaptureTq6::ReplayInputProgram(const sReplayControl& replay) {
  CDMADrv& dma = *devices_.dmaIn;
  const std::uint16_t lines = frame_.descriptor.height >> sifr_.stacked;
  const auto program = [&](const std::uint8_t* firstLine) {
    dma.Config(frame_.descriptor.width, lines, DmaFormatOf(replay.format.pixelFormat),
               eFEPixelPackType{replay.format.packing}, eDMACompandExpandType{replay.format.compandType});
    dma.DMAConfig(firstLine, replay.stride, 0, 0);
    dma.PixelScaleOffsetConfig(0, 0, false);
  };
  program(replay.frame);
  if (sifr_.stacked) {
    dma.RegisterBankSelect(REGISTER_BANK_1);
    program(replay.frame + std::size_t{lines} * replay.stride);
    dma.RegisterBankSelect(REGISTER_BANK_0);
  }
  dma.Enable(true);
}

// The input's next user finds no destinations.
void CImageCaptureTq6::ReplayInputLeave() {
  if (!replay_.input.IsHeld()) return;
  CConfigDrv::Instance()->DataDestinationConfig(RawInputSource(ReplayGetDMAInputIndex()), eDataDestination::None,
                                                eRegisterBank::Bank0);
  replay_.input.Release();
}

int CImageCaptureTq6::ReplayFrameTrigger(sReplayControl* replay) {
  const std::uint32_t input = ReplayGetDMAInputIndex();
  if (!replay->failed) {
    const float frameMs = replay->frameRate ? 1000.0f / replay->frameRate
                                            : devices_.sensor->LineTimeGet() * record_->ae.vFrameSize / 1000;
    if (frameMs >= 1) KS_delay(0, Saturate<Ticks>(frameMs));
    if (!replay_.input.Take(input)) {
      if (LogsErrors()) FFW_ERROR("%s: the engine needs the input for the replayed frame\n", Name());
      ReplayAbort();
    }
  }
  if (replay->failed) {
    buffers_.raw.Reset();
    buffers_.rawReference.Reset();
    FrameTimerStop();
    fsm_.Post(IC_EVENT_FRAME_END);
    fsm_.Post(IC_EVENT_DMA_DONE);
    return 0;
  }
  ReplayInputProgram(*replay);

  CConfigDrv& config = *CConfigDrv::Instance();
  const eDataDestination output = SensorOutputDestination(channel_);
  config.InSel(eInSel{kFirstRawInputSelector + input}, output);
  // A statistics unit has added itself by now. Otherwise, what the engine has fed last is still there.
  if (!Output(CIC_OUTPUT_STAT0))
    config.DataDestinationConfig(RawInputSource(input), eDataDestination::None, eRegisterBank::Bank0);
  config.DataDestinationConfig(RawInputSource(input), output, eRegisterBank::Bank0);
  const std::uint32_t result = config.SourceGo(RawInputSource(input), ChannelBank(channel_));
  times_.go = IspTimeCodeGet();
  if (CTimeProfiler::instance) CTimeProfiler::instance->Profiling("\tSIFGO", static_cast<std::uint32_t>(times_.go));
  FrameTimerStop();
  fsm_.Post(IC_EVENT_FRAME_START);
  ic::ReplayHostMetaDataConvert(ReplayStoredRecord(), HostMetaDataOf(buffers_.hostMetadata));
  return static_cast<int>(result);
}

void CImageCaptureTq6::ReplayTriggerSIFRFrame() {
  devices_.dmaIn->RegisterBankSelect(REGISTER_BANK_1);
  devices_.dmaIn->Enable(true);
  devices_.dmaIn->RegisterBankSelect(REGISTER_BANK_0);
}

// Stored records

// Takes the sensor's mode and the settings that depend on it.
void CImageCaptureTq6::StoredModeTake(const HostMetaData& stored, const sCIspMetaDataSharedInput& input,
                                      sMetaData& frame) {
  if (const std::uint32_t config = input.configIndex; SensorModeGet(config)) stream_.config = config;
  const sCImageSensorConfig& mode = SensorMode();
  frame.chIndex = channel_;
  frame.configIndex = stream_.config;
  frame.frameWidth = mode.outputWidth;
  frame.frameHeight = mode.outputHeight;
  frame.binningH = mode.binH;
  frame.binningV = mode.binV;
  frame.binningMode = devices_.sensor->ConfigBinningModeGet(stream_.config);
  frame.rawPixelInfo.packing = input.packing;
  stream_.processingBitDepth = kProcessingBitDepth;

  ic::StoredSettingsTake(stored, frame, RangeGain(), frame.hrActive);
  frame.ae.exposure = Saturate<std::uint32_t>(std::uint64_t{frame.ae.exposureTime} * mode.pixelClock / 1'000'000);
}

void CImageCaptureTq6::ReplayHostMetaDataConvert(const HostMetaData& stored, const sCIspMetaDataSharedInput& input,
                                                 sMetaData* frame) {
  if (const int version = stored.Header()->version; version != sCIspMetaDataShared::kVersion && LogsWarnings())
    FFW_WARNING(kVersionMismatch, version, sCIspMetaDataShared::kVersion);
  sReplayControl& replay = replay_.control;
  StoredModeTake(stored, input, *frame);
  ic::StoredReplaySettingsTake(stored, *frame, RangeGain());
  FramePropertiesTake(*frame);
  frame->replayStatus = replay.status;
  replay.format = ic::StoredFormatOf(stored);
  frame->rawPixelInfo.compressed = replay.format.compressed;
  frame->rawPixelInfo.compandType = replay.format.compandType;

  const sCImageSensorConfig& mode = SensorMode();
  if (input.frameRate != 0) stream_.frameRate = input.frameRate;
  const float lines = Quotient<float>(Quotient(256'000'000u, stream_.frameRate), devices_.sensor->LineTimeGet());
  frame->ae.vFrameSize = std::max(mode.frameLength, Saturate<std::uint32_t>(std::ceil(lines)));
  frame->ae.sifrExposure =
      Saturate<std::uint32_t>(std::uint64_t{frame->ae.sifrExposureTime} * mode.pixelClock / 1'000'000);
  if ((replay.options & kOptionBits) == kOptionsWithoutSecondExposure) frame->ae.sifrOn = 0;

  if (frame->flashActive) {
    frame->flash.aePhase = frame->flash.awbPhase = PHASE_MAIN_FLASH;
    std::ranges::copy(flash_.aeParams.result, frame->flash.aeResult);
  }
  geometry_.replayWindow = Widened(input.rawCrop);
  frame->syncTag = pair_.syncTag = input.syncTag;
}

// The host says for each frame of a unified bracket which exposures the still shows, and how it is white-balanced.
void CImageCaptureTq6::FramePropertiesTake(sMetaData& frame) {
  frame.captureFrameType = frame.awbReflowRequest = frame.awbReflowMerge = 0;
  IcExposureState::FrameProperties& properties = exposure_.frameProperties;
  const std::uint8_t index = frame.ae.bktIndex, mode = frame.ae.bktMode;
  const bool isUnified = frame.ae.bktValid && mode >= kBracketUnified && mode <= kBracketUnifiedMultiChannel;
  if (!isUnified || index > properties.count) return;
  if (index < kAEBracketsMax) {
    frame.captureFrameType = properties.frameTypes[index];
    frame.awbReflowRequest = properties.reflow[index].reflow;
    frame.awbReflowMerge = properties.reflow[index].stillAWB;
  }
  if (index == properties.count) properties.count = 0;
}

void CImageCaptureTq6::HostMetaDataConvert(const HostMetaData& stored, const sCIspMetaDataSharedInput& input,
                                           sMetaData* frame) {
  const std::uint16_t kind = input.inputKind;
  StoredModeTake(stored, input, *frame);
  frame->rawPixelInfo.pixelFormat = kind < std::size(kFormatOfInputKind) ? kFormatOfInputKind[kind] : 0;
  frame->rawPixelInfo.startMemoryInput = 1;
  frame->timestamp = stored.Header()->timestamp;
  RawImageProcessSizeSetup(&SensorMode(), input);
  stream_.outputSize = {input.rawWidth, input.rawHeight};

  const auto* colour = stored.Get<sCIspMetaDataSharedColorProc>();
  frame->ltmReset = frame_.count == -1 || !colour || !colour->ltcEnabled;
  frame->frameNumber = frame_.number = ++frame_.count;
  frame->reprocessed = 1;
  frame->statMS = frame->prevMS = frame->noOrdering = 1;  // It belongs to no pair, whatever its camera does.
  frame->syncTag = 0;
  if (const auto* output = stored.Get<sCIspMetaDataSharedOutput>()) {
    const sRect16 crop = output->crop;
    const bool fits = crop.x + crop.width <= output->width && crop.y + crop.height <= output->height;
    frame->captureCrop = fits ? Widened(crop) : sBTRect{0, 0, output->width, output->height};
  }
  if (std::uint8_t* histograms = stored.Bytes(kHostMetaLocalHistogram))
    std::memset(histograms, 0, kHostMetaSectionSizes[kHostMetaLocalHistogram]);
}

// Reprocessing

void CImageCaptureTq6::RawImageProcess(CBuffer* raw, CBuffer* frameRecord, CBuffer* hostRecord, CBuffer* output) {
  const HostMetaData stored = HostMetaDataOf(hostRecord);
  auto* frame = BufferRecord<sMetaData>(frameRecord);
  if (!stored || !frame || !devices_.sensor) return;
  buffers_.replayExtra = CBufferRef::Share(hostRecord);
  if (!std::exchange(replay_.devicesDetached, true)) {
    for (CDeviceDriverPeripheral* device :
         std::initializer_list<CDeviceDriverPeripheral*>{devices_.sensor, devices_.focus, devices_.strobe})
      if (device) device->BusControllerSet(CSystemConfigurator::instance->DummyInstanceGet());
  }
  if (!stream_.streaming) {  // A paused stream's updates are for its own frames.
    AEUpdateTrigger(false);
    UpdateAFDelayedList();
  }

  if (const int version = stored.Header()->version; version != sCIspMetaDataShared::kVersion) {
    if (LogsErrors()) FFW_ERROR(kVersionMismatch, version, sCIspMetaDataShared::kVersion);
    HostMetadataOffsetAdjust(stored, stored.Capacity(), hostMeta_);
  }
  HostMetadataSectionsAdd(stored, hostMeta_);
  HostMetadataUpdate(stored);
  const auto* section = stored.Get<InputSection>();
  if (!section) return buffers_.replayExtra.Reset();
  const InputSection input = InputWithin(*raw, *section);
  HostMetaDataConvert(stored, input, frame);

  std::uint32_t& source = replay_.inputSource;
  if (source == IcReplayState::kNoSource) source = InputSourceGet(input.inputKind);
  constexpr std::uint32_t kScaledSources[] = {9, Number(RawInputSource(0)), Number(RawInputSource(1))};
  const bool scaled = std::ranges::count(kScaledSources, source) != 0;
  frame_.descriptor = {.frameNumber = frame->frameNumber,
                       .width = scaled ? input.sensorOutputWidth : input.rawWidth,
                       .height = scaled ? input.sensorOutputHeight : input.rawHeight,
                       .programmed = Trigger(IC_TRIGGER_ACK_READY),
                       .notProgrammed = Trigger(IC_TRIGGER_ACK_READY2)};
  frame->rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginReprocess;
  RawImageProcessIOSetup(raw, frame, stored);
  devices_.sensor->ConfigUpdate(stream_.config);
  devices_.sensor->UpdateHdrRatio(frame->hdrRatio);
  devices_.sensor->ImageDataRegionGet(stream_.config, &frame->imageDataRegion);
  ProcessAtSOF();
  // A linearisation curve has changed the black level, and with it the part of the stored gain that is not the ISP's.
  if (frame->slinEnable) ic::StoredIspGainTake(stored, *frame, RangeGain());

  if (Output(CIC_OUTPUT_LTM) && buffers_.ltm) {
    CBuffer* list[] = {buffers_.ltm};
    FramePost(CIC_OUTPUT_LTM, list);
    buffers_.ltm.Reset();
  }
  UpdateZoomParam();
  // The record is complete before it leaves: its receivers may be more urgent than this task.
  UpdateHostMetaData(hostRecord);
  CBuffer* list[ICOutSlot::kStillImage + 1] = {};
  list[ICOutSlot::kImage] = raw;
  list[ICOutSlot::kMetaData] = frameRecord;
  list[ICOutSlot::kHostMetaData] = hostRecord;
  list[ICOutSlot::kShading] = buffers_.lsc;
  list[ICOutSlot::kStillImage] = output;  // The pipeline writes its result there.
  if (Output(CIC_OUTPUT_FRAME)) FramePost(CIC_OUTPUT_FRAME, list);
}

// The sensor's frames go on in a pause, though nobody sees them. So the host's frame only borrows the stream's state,
// and its record begins anew: what the stream's frames have measured is of another scene.
void CImageCaptureTq6::RawImageProcessInPause(CBuffer* raw, CBuffer* hostRecord, CBuffer* output) {
  if (!record_ || record_ == &detachedRecord_) return;  // There is no buffer for the frame's record.
  CImageSensor& sensor = *devices_.sensor;
  detachedRecord_ = *record_;
  const IcStreamState stream = stream_;
  const IcSifrState sifr = sifr_;
  const IcGeometryState geometry = geometry_;
  const sFrameExtraInfo descriptor = frame_.descriptor;
  const std::int32_t number = frame_.number;
  const std::uint32_t periodTicks = frame_.periodTicks, totalV = sensor.TotalVGet();

  stream_.format.frameOrigin = STREAMING_HOST_RAW;
  RecordDefaultsFill(*record_);
  RecordFrameFieldsFill(*record_);
  const std::int32_t count = frame_.count;
  RawImageProcess(raw, buffers_.outputMetadata, hostRecord, output);
  frame_.count -= frame_.count != count;

  stream_ = stream;
  sifr_ = sifr;
  geometry_ = geometry;
  frame_.descriptor = descriptor;
  frame_.number = number;
  frame_.periodTicks = periodTicks;
  record_ = &detachedRecord_;
  buffers_.replayExtra.Reset();
  // The driver has followed the host's frame, but the sensor has not.
  sensor.ConfigUpdate(stream_.config);
  sensor.TotalVSizeSet(totalV);
  sensor.UpdateHdrRatio(record_->hdrRatio);
  DevicesAttach();
}

std::uint32_t CImageCaptureTq6::InputSourceGet(int kind) {
  constexpr std::uint32_t kProcessedInput = 6;
  if (kind >= 4 && kind <= 8) return Number(RawInputSource(channel_ != 0));
  return kind == 1 || kind == 3 ? kProcessedInput : IcReplayState::kNoSource;
}

void CImageCaptureTq6::RawImageProcessIOSetup(CBuffer* raw, sMetaData* frame, const HostMetaData&) {
  const std::uint32_t source = frame->engineSourceMode = replay_.inputSource;
  if (source != Number(RawInputSource(0)) && source != Number(RawInputSource(1))) return;
  CDMADrv& dma = *devices_.dmaIn;
  dma.Config(frame_.descriptor.width, frame_.descriptor.height, DmaFormatOf(frame->rawPixelInfo.pixelFormat),
             eFEPixelPackType{frame->rawPixelInfo.packing}, DMA_COMPAND_OFF);
  dma.DMAConfig(reinterpret_cast<const void*>(raw->address[0]), raw->stride[0], 0, 0);
  dma.Enable(true);
}

void CImageCaptureTq6::RawImageProcessSizeSetup(const sCImageSensorConfig* mode, const InputSection&) {
  stream_.sensorSize = {mode->outputWidth, mode->outputHeight};
  SetOutputSize(mode, mode->outputWidth, mode->outputHeight);
  geometry_.sifrWindow = {0, 0, mode->outputWidth, mode->outputHeight};
  geometry_.explicitWindow = stream_.crop;
  geometry_.explicitSize = {stream_.crop.width, stream_.crop.height};
}

void CImageCaptureTq6::RawInputTrigger() {
  CConfigDrv::Instance()->SourceGo(eDataSource{replay_.inputSource}, InputBank(replay_.inputSource, channel_));
}

void CImageCaptureTq6::RawProcessingDone() {
  CConfigDrv::Instance()->DataDestinationConfig(eDataSource{replay_.inputSource}, eDataDestination::None,
                                                InputBank(replay_.inputSource, channel_));
  RawInputTrigger();
}
