// Fits the buffers of a channel to its outputs, and applies its configuration to the pipeline.

#include <algorithm>
#include <iterator>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/OutputPlanes.h"
#include "camfirm/common/controller/target/PropertyRoutes.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

constexpr std::uint32_t kAlignment = 64;
constexpr std::uint32_t kUnroundedChip = 5;

// Offsets in the output configuration record. Older hosts leave out the last field.
constexpr std::uint32_t kWidth = 12;
constexpr std::uint32_t kHeight = 16;
constexpr std::uint32_t kPixelFormat = 20;
constexpr std::uint32_t kColorRange = 24;
constexpr std::uint32_t kStride = 28;
constexpr std::uint32_t kPaddingRows = 40;
constexpr std::uint32_t kBufferHeight = 44;
constexpr std::uint32_t kCompression = 48;
constexpr std::uint32_t kBufferWidth = 52;

// Offsets in the output-buffer information record.
constexpr std::uint32_t kInfoFormat = 12;
constexpr std::uint32_t kInfoHorizontalDivisor = 16;
constexpr std::uint32_t kInfoVerticalDivisor = 18;
constexpr std::uint32_t kInfoBytes = 20;
constexpr std::uint32_t kInfoWidth = 22;
constexpr std::uint32_t kInfoHeight = 24;
constexpr std::uint32_t kInfoAlignment = 28;

constexpr std::uint32_t kNoSource = ~0u;
constexpr std::uint32_t kSources = 9;

unsigned long SixteenBitStride(std::uint32_t width) { return RoundUp(width * 2ul, kAlignment); }

void PoolConfigure(CBufferPoolDynamic* pool, unsigned long stride, unsigned long height) {
  if (!pool) return;
  const unsigned long size = stride * height;
  const unsigned long alignment = kAlignment;
  pool->Configure(1, &size, &alignment, &stride);
}

// By pixel format: pixels that share a sample, in each direction, and a sample's bytes. 0 bytes: not a format.
struct FormatLayout {
  std::uint8_t bytes;
  std::uint8_t divisor;
};
constexpr FormatLayout kFormats[] = {
    {2, 1}, {2, 1}, {8, 1}, {2, 1}, {4, 4}, {4, 4}, {4, 4}, {4, 4}, {4, 4}, {1, 2},
    {1, 2}, {1, 4}, {1, 4}, {2, 1}, {2, 2}, {2, 2}, {0, 0}, {8, 1}, {2, 1}, {0, 0},
    {2, 1}, {2, 1}, {8, 1}, {2, 1}, {2, 1}, {2, 1}, {0, 0}, {0, 0}, {1, 1},
};

bool HasSizeOfItsOwn(std::uint32_t format) { return format == 0 || format == 1 || format == 18 || format == 25; }

}  // namespace

void CDSControllerBase::BufferInputConfigure(sDSCChannelInfo& info) {
  const CBufferPoolDynamic* raw = info.pool[POOL_SENSOR_RAW];
  if (!raw) return;
  const unsigned long stride = raw->BlockStride(0);
  const std::uint32_t rawHeight = info.RawBufferSize().height;
  PoolConfigure(info.pool[POOL_SENSOR_RAW], stride, rawHeight);

  const bool unrounded = ChipIDGet() == kUnroundedChip;
  const unsigned long alignment = kAlignment;
  const unsigned long scaledStride = SixteenBitStride(info.fes.width);
  // The depth engine reads the infrared camera's scaled images, also if the host has not sized the raw pool. For the
  // other cameras, size 0 keeps a side output off.
  const unsigned long scaledLine = info.channel == kInfraredChannel ? std::max(stride, scaledStride) : stride;
  const unsigned long scaledSize = scaledLine * info.fes.height;
  const unsigned long procStride = unrounded ? stride : scaledStride;
  const unsigned long procSize = unrounded ? stride * rawHeight : scaledSize;
  if (info.pool[POOL_RAW_PROC]) info.pool[POOL_RAW_PROC]->Configure(1, &procSize, &alignment, &procStride);
  if (info.pool[POOL_RAW_PROC_FSCL]) info.pool[POOL_RAW_PROC_FSCL]->Configure(1, &scaledSize, &alignment, &procStride);
}

void CDSControllerBase::BufferOutputConfigure(sDSCChannelInfo& info, const CHostCommand& command,
                                              std::uint32_t output) {
  FFW_ASSERT(output < kBackEndOutputs);
  constexpr ePoolKind kPool[kBackEndOutputs] = {POOL_PREVIEW, POOL_PREVIEW_SCL1, POOL_CAPTURE_OUTPUT};

  sDSCOutput& stored = info.output[output];
  stored.width = command.Get<std::uint32_t>(kWidth);
  stored.height = command.Get<std::uint32_t>(kHeight);
  stored.pixelFormat = command.Get<std::uint32_t>(kPixelFormat);
  stored.paddingRows = output == OUTPUT_SCL1 ? 0 : command.Get<std::uint32_t>(kPaddingRows);
  stored.bufferHeight = command.Get<std::uint32_t>(kBufferHeight);
  stored.bufferWidth = command.Holds(kBufferWidth + 4) ? command.Get<std::uint32_t>(kBufferWidth) : stored.width;
  stored.compressed = command.Get<std::uint8_t>(kCompression) != 0;
  for (std::uint32_t i = 0; i < 3; ++i) stored.stride[i] = command.Get<std::uint32_t>(kStride + 4 * i);

  const auto colorRange = command.Get<std::uint32_t>(kColorRange);
  if (output == OUTPUT_CAPTURE) {
    stored.colorRange = colorRange;
    for (const ePoolKind kind : {POOL_RENDERED_RAW, POOL_CAPTURE_PDC_RAW})
      PoolConfigure(info.pool[kind], SixteenBitStride(stored.width), stored.height);
  } else {
    info.output[OUTPUT_MAIN].colorRange = info.output[OUTPUT_SCL1].colorRange = colorRange;
  }

  CBufferPoolDynamic* pool = info.pool[kPool[output]];
  if (!pool) return;
  const sOutputPlanes planes = OutputPlanesGet(stored);
  const unsigned long alignments[sOutputPlanes::kPlanesMax] = {kAlignment, kAlignment, kAlignment};
  pool->Configure(planes.count, planes.size, alignments, planes.stride);
}

std::uint32_t CDSControllerBase::StatPixelOutputSrcConvert(std::uint32_t source) {
  return source >= 1 && source <= kSources ? source - 1 : kNoSource;
}

void CDSControllerBase::StatPixelOutputWidthRatioGet(const sDSCChannelInfo& info, std::uint32_t source,
                                                     sDSCPixelOutput* output) {
  if (source >= 1 && source <= kSources) {
    const bool isHalf = source == 6 || source == 7;
    output->horizontalDivisor = output->verticalDivisor = isHalf ? 2 : 4;
    output->bytesPerSample = source <= 5 ? 4 : 1;
  }
  output->width = static_cast<std::uint16_t>(Quotient(info.configuration.sensor.width, output->horizontalDivisor));
  output->height = static_cast<std::uint16_t>(Quotient(info.configuration.sensor.height, output->verticalDivisor));
}

void CDSControllerBase::StatPixelOutputBufferConfigure(sDSCChannelInfo& pool, const sDSCChannelInfo& sensor,
                                                       std::uint32_t source) {
  sDSCPixelOutput output;
  StatPixelOutputWidthRatioGet(sensor, source, &output);
  const unsigned long bytes = output.bytesPerSample * static_cast<unsigned long>(output.width);
  PoolConfigure(pool.pool[POOL_STAT_PIXEL], RoundUp(bytes, kAlignment), output.height);
}

void CDSControllerBase::OutputBufferInfoGet(sDSCChannelInfo& info, CHostCommand& command) {
  const auto format = command.Get<std::uint32_t>(kInfoFormat);
  std::uint32_t horizontal = command.Get<std::uint16_t>(kInfoHorizontalDivisor);
  std::uint32_t vertical = command.Get<std::uint16_t>(kInfoVerticalDivisor);
  if (format < std::size(kFormats) && kFormats[format].bytes) {
    horizontal = vertical = kFormats[format].divisor;
    command.Set<std::uint16_t>(kInfoBytes, kFormats[format].bytes);
  }
  const sBTRect& sensor = info.configuration.sensor;
  const std::uint32_t width = HasSizeOfItsOwn(format) ? 0 : Quotient(sensor.width, horizontal);
  const std::uint32_t height = HasSizeOfItsOwn(format) ? 0 : Quotient(sensor.height, vertical);
  command.Set<std::uint16_t>(kInfoHorizontalDivisor, static_cast<std::uint16_t>(horizontal));
  command.Set<std::uint16_t>(kInfoVerticalDivisor, static_cast<std::uint16_t>(vertical));
  command.Set<std::uint16_t>(kInfoWidth, static_cast<std::uint16_t>(width));
  command.Set<std::uint16_t>(kInfoHeight, static_cast<std::uint16_t>(height));
  command.Set<std::uint32_t>(kInfoAlignment, kAlignment);
}

void CDSControllerBase::DeterminePreviewScaler(sDSCChannelInfo& info, std::uint64_t channel) {
  const eOutputCrop crop = info.ycc.configured                    ? CROP_YCC
                           : !info.output[OUTPUT_MAIN].configured ? CROP_SCL1
                                                                  : CROP_MAIN;
  info.cropInUse = crop;
  info.preview.scaler = crop;
  info.capture->PreviewScalerSet(channel, info.preview.scaler);
}

int CDSControllerBase::ChannelConfigurationApply(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  WindowSwitchesSet(info);
  TracePoint(KTRACE_EVENT_DSC_OUTPUTCONFIG_SET);
  OutputConfigSet(info);
  TracePoint(KTRACE_EVENT_DSC_CROP_SET);
  CropRegionSet(info);
  int result = StaticDPCSetup(info);
  if (pdaf_ && flow_->PDAFAvailableGet(channel)) {
    result = pdaf_->configure(channel, info.configuration.pdaf);
    // It has missed the windows that the host chose while the camera stood still.
    pdaf_->setUserDefinedROI(channel, info.statistics.focusWindow, info.statistics.focusEnable, /*wait=*/true);
  }

  if (info.tone.distortionCorrected) {
    const sBTRect& sensor = info.configuration.sensor;
    PropertyWrite(channel, kPropertyPyramid, 1);
    flow_->RequestClrBeTileBuffers(channel, sensor.width / 4, sensor.height / 4, 0, eCIspOutputFormats{});
  }
  if (CSystemConfigurator::instance) {
    const std::uint64_t master = UseWideAsStats3AMaster(info) ? 0 : channel;
    CSystemConfigurator::instance->Master3AChannelSet(channel, static_cast<std::uint32_t>(master));
  }
  TracePoint(KTRACE_EVENT_DSC_CONFIG_APPLIED);
  return result;
}

int CDSControllerBase::DistortionBuffersRequest(const sDSCChannelInfo& info) {
  const std::uint8_t mode = info.reprocess.cropMode;
  const std::uint32_t height = mode <= CROP_SCL1 ? info.output[mode].height : info.maxRawHeight;
  const std::uint32_t offset = height < info.maxRawHeight ? (info.maxRawHeight - height) / 2 : 0;
  sSharedFrames frames{info.channel, info.maxRawWidth, info.maxRawHeight, info.ycc.pixelFormat};
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (const sDSCChannelInfo& camera = Channel(channel); camera.tone.distortionCorrected)
      frames.Add(camera, camera.ycc.pixelFormat);
  const auto request = [&](std::uint32_t source) {
    return flow_->RequestClrBeTileBuffers(info.channel, frames.width, frames.height, offset,
                                          eCIspOutputFormats{source});
  };
  const std::uint32_t widest = SharedFormat(frames.format, frames.withOthers && !flow_->SharesTiles(info.channel));
  const int result = request(widest);
  return result != 0 && widest != frames.format ? request(frames.format) : result;
}

int CDSControllerBase::DistortionEnable(sDSCChannelInfo& info, bool on, bool video, bool still, bool stillTwoPass,
                                        bool videoTwoPass) {
  if (on && info.flow.HasStarted() && DistortionBuffersRequest(info) != 0) return kFailed;
  info.tone.distortionCorrected = on;
  algoControl_->TileGDCEnable(info.channel, video, still, stillTwoPass, videoTwoPass);
  return 0;
}

int CDSControllerBase::RawReprocessConfigurationApply(sDSCChannelInfo& info) {
  TracePoint(KTRACE_EVENT_DSC_OUTPUTCONFIG_SET);
  OutputConfigSet(info);
  CropRegionSet(info);
  const int result = StaticDPCSetup(info);
  TracePoint(KTRACE_EVENT_DSC_3A_ENABLE);
  TracePoint(KTRACE_EVENT_DSC_CONFIG_APPLIED);
  return result;
}
