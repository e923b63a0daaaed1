// Sets a channel up and tears it down. It learns what its camera module is, forgets the last session, and gets the
// pools and pipes between the controller and the image flow.

#include <algorithm>
#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr std::uint64_t kPoolBuffers = 16;
constexpr unsigned long kAlignment = 64;
constexpr unsigned long kMetadataStride = 1;
constexpr unsigned long kFullResMetadataStride = 256;
constexpr std::uint64_t kControllerMetadataBuffers = 2;

constexpr std::uint16_t kGain1x = 16384;
constexpr std::uint16_t kMinGain = 13107;  // 0.8
constexpr std::uint16_t kMaxGain = 19661;  // 1.2

// Pools whose buffers get their size later, when the host configures the channel.
struct PoolName {
  ePoolKind kind;
  const char* name;
};
constexpr PoolName kUnsizedPools[] = {
    {POOL_SENSOR_RAW, "SensorRaw"},
    {POOL_RAW_PROC, "RawProc"},
    {POOL_RAW_PROC_FSCL, "RawProc"},
    {POOL_PREVIEW, "Preview"},
    {POOL_PREVIEW_SCL1, "PreviewScl1"},
    {POOL_YCC_PROC_DMA, "YCCProcDMA"},
    {POOL_CAPTURE_OUTPUT, "CaptureOutput"},
    {POOL_CAPTURE_OUTPUT_YCC, "CaptureOutputYCC"},
    {POOL_RENDERED_RAW, "RenderedRaw"},
    {POOL_VISION_RESIZE_RAW, "VisionResizeRaw"},
    {POOL_SPLIT_PD, "splitPD"},
};

struct PipeInput {
  CPipe* sDSCPipes::*pipe;
  const char* name;
  int depth;
  eCImageFlowInput input;
};
constexpr PipeInput kPipes[] = {
    {&sDSCPipes::reprocess, "PipeReprocess", 16, FLOW_INPUT_REPROCESS},
    {&sDSCPipes::generalProcess, "GeneralProcessPipe", 8, FLOW_INPUT_GENERAL_PROCESS},
    {&sDSCPipes::userAgent, "UserAgentGPGP", 8, FLOW_INPUT_USER_AGENT},
    {&sDSCPipes::offlineFaceDetection, "PipeOfflineFD", 5, FLOW_INPUT_OFFLINE_FD},
    {&sDSCPipes::offlineFaceDetectionDcn, "PipeOfflineFDDcn", 5, FLOW_INPUT_OFFLINE_FD_DCN},
};

bool IsPlausible(std::uint16_t gain) { return gain >= kMinGain && gain <= kMaxGain; }

void DescribeModule(sDSCChannelInfo& info, const sCICHwInfo& hardware) {
  info.module.sensorId = hardware.sensorId;
  info.module.hardwareId = hardware.hardwareId;
  info.module.firstPixel = hardware.firstPixel;
  info.module.hasFocus = hardware.hasFocus;
  info.module.oisType = hardware.hasOis;
  info.module.apsFull = hardware.hasPositionSensor;
  info.module.apsReduced = hardware.hasOpenLoopModel;
  info.module.nativeFocusLower = hardware.nativeFocusLower;
  info.module.nativeFocusUpper = hardware.nativeFocusUpper;
  info.module.colorCalibration = hardware.colorCal.kind != 0;
  info.module.sideBySideStill = hardware.sideBySideStill;
  info.module.splitPDBytes = hardware.splitPDBytes;
  info.fes.sideBySide = hardware.sideBySide;

  const bool usable = IsPlausible(hardware.sensorGain[0]) && IsPlausible(hardware.sensorGain[1]);
  for (int i = 0; i < 2; ++i) info.whiteBalance.sensorGain[i] = usable ? hardware.sensorGain[i] : kGain1x;
  if (hardware.idealColor.kind == 0) return;
  info.whiteBalance.hasIdeal = true;
  for (int i = 0; i < 4; ++i) info.whiteBalance.ideal[i] = hardware.idealColor.ratio[i];
}

// The filters and the pools are new, and know nothing of the last session's configuration and outputs.
void SetupDefaults(sDSCChannelInfo& info) {
  constexpr std::uint32_t kWholeFrame[] = {0, 0, 1024, 1024};
  info.configuration.selected = kNoConfiguration;
  info.configuration.chosen = false;
  info.configuration.dmaCompressed = false;  // The capture object has forgotten it, too.
  info.configuration.hostFormat.reset();
  info.flow.streaming = info.flow.inStandby = info.flow.standbyRequested = false;
  info.reprocess.mode = 0;
  info.fes.cropActive = info.fes.isCropped = false;
  info.zoom = {};
  for (sDSCOutput& output : info.output) output = {};
  info.ycc = {};
  info.lensShading.configured = false;
  info.tone.localWidth = info.tone.localHeight = 0;

  sDSCStatistics& statistics = info.statistics = {};
  for (std::size_t i = 0; i < std::size(statistics.coordinates); ++i) statistics.coordinates[i] = kWholeFrame[i % 4];
  std::ranges::fill(statistics.weights, kGain1x);
}

std::uint16_t RawLineLimit(std::uint64_t channel) {
  return IsInRearPair(channel) ? ThisBoard().rearPairRawLimit : ThisBoard().otherRawLimit;
}

}  // namespace

void CDSControllerBase::ChannelCommonInit(std::uint64_t channel) {
  Channel(channel).channel = channel;
  Channel(channel).Reset();
}

void CDSControllerBase::SizeLimitsRead(sDSCChannelInfo& info) {
  const CSystemConfigurator* board = CSystemConfigurator::instance;
  if (!board) return;
  info.maxRawWidth = info.fes.maxWidth = board->MaxRawWidthGet(info.channel);
  info.maxRawHeight = info.fes.maxHeight = board->MaxRawHeightGet(info.channel);
}

int CDSControllerBase::ChannelSetupBase(sDSCChannelInfo& info) {
  SetupDefaults(info);

  sCICHwInfo hardware;
  int result = info.capture->HwInfoGet(info.channel, &hardware, false);
  DescribeModule(info, hardware);
  if (hardware.hasSensor && hardware.hasFocus)
    result = info.capture->NativeFocusLimitsSet(info.channel, hardware.nativeFocusLower, hardware.nativeFocusUpper,
                                                kApplyNow);

  PoolsCreate(info);
  PipesCreate(info);
  const unsigned long size = sizeof(sMetaData);
  info.controllerMeta = new CBufferPoolStatic("ControllerMetaBP", this, kControllerMetadataBuffers, 1, &size,
                                              &kAlignment, &kMetadataStride);
  CConfigDrv::Instance()->BEIFConfig(info.channel, 2, 0, 1, 0);
  info.module.rawLineLimit[0] = RawLineLimit(info.channel);
  info.module.rawLineLimit[1] = 2048;
  // The last pool is the largest: where memory was short for another, there is none for this one.
  const bool hadMemory = info.controllerMeta && info.controllerMeta->BufferInPoolGet() == kControllerMetadataBuffers;
  return hadMemory ? result : kFailed;
}

void CDSControllerBase::PoolsCreate(sDSCChannelInfo& info) {
  const int number = static_cast<int>(info.channel);
  const unsigned long metadata = info.MetaDataBytes();
  const auto depth = RoundUp<unsigned long>(flow_->GetDepthMetaDataBufferSize(info.channel), kAlignment);
  PoolCreate(info, POOL_META, "BPMeta", number, metadata, kMetadataStride);
  PoolCreate(info, POOL_FULL_RES_META, "FullResMeta", number, metadata, kFullResMetadataStride);
  PoolCreate(info, POOL_FACE_DETECTION, "BPFaceDet", number, flow_->FDBufferOutputSize(), kMetadataStride);
  PoolCreate(info, POOL_DEPTH_META, "DepthMeta", number, depth, kMetadataStride);
  for (const PoolName& pool : kUnsizedPools) PoolCreate(info, pool.kind, pool.name, number);

  for (std::uint32_t kind = 0; kind < kChannelPools; ++kind)
    flow_->BindDynamicBufferPool(info.channel, kind, info.pool[kind]);
}

void CDSControllerBase::PoolCreate(sDSCChannelInfo& info, ePoolKind kind, const char* name, int number,
                                   unsigned long size, unsigned long stride) {
  char full[kNameBytes];
  info.pool[kind] = new CBufferPoolDynamic(NameAppend(full, name, number), this, poolManager_, sharedCached_,
                                           PoolNumber(info.channel, kind), kPoolBuffers, 1, &size, &kAlignment, &stride,
                                           /*skipWiring=*/false, /*synced=*/true, /*unwireWithBufferSizes=*/false,
                                           /*callbackMode=*/false);
}

void CDSControllerBase::PipesCreate(sDSCChannelInfo& info) {
  char name[kNameBytes];
  for (const PipeInput& pipe : kPipes)
    info.pipes.*pipe.pipe = new CPipe(NameAppend(name, pipe.name, static_cast<int>(info.channel)), this, pipe.depth);
  flow_->Bind(info.channel);
  for (const PipeInput& pipe : kPipes) flow_->BindInput(info.channel, pipe.input, info.pipes.*pipe.pipe);
}

int CDSControllerBase::ChannelTearDownBase(sDSCChannelInfo& info) {
  for (const PipeInput& pipe : kPipes) flow_->BindInput(info.channel, pipe.input, nullptr);
  int result = flow_->Unbind(info.channel);
  for (const PipeInput& pipe : kPipes) CObjectTree::Delete(info.pipes.*pipe.pipe);

  FDStop(info);
  // In this mode each frame counts as a still, so the next session would get no preview.
  info.reprocess.quadraMode = QUADRA_OFF;
  info.capture->QudraFullResCaptureEnable(info.channel, QUADRA_OFF);
  BufferReturn(info);
  for (std::uint32_t kind = 0; kind < kChannelPools; ++kind) {
    result = flow_->BindDynamicBufferPool(info.channel, kind, nullptr);
    CObjectTree::Delete(info.pool[kind]);
  }
  CObjectTree::Delete(info.controllerMeta);
  return result;
}
