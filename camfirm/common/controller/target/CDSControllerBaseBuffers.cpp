// Describes a channel's pools to the host, which fills them, gives their buffers back, and asks for the memory of the
// channel's own raw images.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

constexpr std::uint32_t kAlignment = 64;
constexpr std::uint32_t kCompressedAlignment = 128;
constexpr std::uint32_t kReturnWaits = 5;
constexpr Ticks kReturnTicks = 3;

// Offsets in the pool-information record, and in each of its entries.
constexpr std::uint32_t kInfoEntries = 12;
constexpr std::uint32_t kInfoFirst = 16;
struct sPoolInformation {
  std::uint16_t type;
  std::uint16_t pool;
  std::uint16_t alignment;
  std::uint16_t unit;  // of the size
  std::uint32_t size;  // 0: the host decides
  std::uint32_t flags;
};
static_assert(sizeof(sPoolInformation) == 16);
constexpr std::uint32_t kInfoFlags = 0x10'0000;

// The host's own numbers for pools, by kind.
constexpr std::uint8_t kUnreported = 0xff;
constexpr std::uint8_t kHostType[kChannelPools] = {
    0,  1,  2,  3,  kUnreported, 5,  6,  7,  8,  9,  kUnreported, kUnreported, 14,          15, 16,
    17, 21, 18, 12, 13,          19, 20, 22, 23, 24, 25,          26,          kUnreported, 28};

// Offsets in the pool-configuration record, and in each of its plane entries.
constexpr std::uint32_t kConfigKind = 12;
constexpr std::uint32_t kConfigPlanes = 16;
constexpr std::uint32_t kConfigAlignment = 144;
constexpr std::uint32_t kConfigPlaneCount = 148;
constexpr std::uint32_t kConfigCompression = 152;
struct sPlaneConfiguration {
  std::uint32_t size;
  std::uint32_t stride;
  std::uint32_t header;  // the sizes of a compressed plane's parts
  std::uint32_t payload;
  std::uint32_t padding;
  std::uint32_t compression[3];
};
static_assert(sizeof(sPlaneConfiguration) == 32);
enum eCompressType : std::uint32_t { CISP_COMPRESS_TYPE_NONCOMP = 0, CISP_COMPRESS_TYPE_COMP = 1 };

bool HasOnePlane(std::uint32_t kind) {
  return kind == POOL_META || kind == POOL_SENSOR_RAW || kind == POOL_FULL_RES_META || kind == POOL_SPLIT_PD;
}

// Images come in whole lines of cache, and records in bytes.
std::uint16_t SizeUnit(std::uint32_t kind, const sCICHwInfo& hardware) {
  switch (kind) {
    case POOL_META:
    case POOL_FACE_DETECTION:
    case POOL_FULL_RES_META:
    case POOL_CAPTURE_FPC_DATA:
    case POOL_DIDUV_SEG:
    case POOL_DEPTH_META:
      return 1;
    case POOL_SPLIT_PD:
      return static_cast<std::uint16_t>(hardware.splitPDUnit);
  }
  return kAlignment;
}

std::uint32_t ImageBytes(std::uint32_t width, std::uint32_t height, std::uint32_t bytesPerPixel) {
  return RoundUp(width * bytesPerPixel, kAlignment) * height;
}

std::uint32_t LocalRawStride(const sDSCConfiguration& configuration, std::uint32_t width) {
  if (configuration.dmaCompressed) {
    const std::uint32_t bits = RawPixelCountGet(static_cast<eFEPixelFormat>(configuration.pixelFormat));
    return RoundUp((width * bits + 7) / 8, kCompressedAlignment);
  }
  if (configuration.pixelFormat == FE_RAW10 && configuration.packType == FE_PACKED)
    return RoundUp((width + 15) / 16 * 20, kAlignment);
  return RoundUp(width * 2, kAlignment);
}

}  // namespace

void CDSControllerBase::RecycleModeSet(const sDSCChannelInfo& info, eRecycleMode mode) {
  for (std::uint32_t kind = 0; kind < kChannelPools; ++kind)
    if (info.pool[kind]) poolManager_->Recycle(PoolNumber(info.channel, kind), mode);
}

void CDSControllerBase::BufferRecycleStart(sDSCChannelInfo& info) {
  if (!info.recycling.emptyOnly) flow_->UnbindSink(info.channel);
  RecycleModeSet(info, info.recycling.emptyOnly ? eRecycleMode::KeepEmpty : eRecycleMode::KeepAll);
  info.recycling.active = true;
}

void CDSControllerBase::BufferRecycleStop(sDSCChannelInfo& info) {
  RecycleModeSet(info, eRecycleMode::GiveBack);
  if (!info.recycling.emptyOnly) flow_->BindSink(info.channel);
  info.recycling.active = false;
}

// A pool that keeps its buffers would never be empty. One whose buffers were returned before does so, even if the
// channel doesn't recycle.
void CDSControllerBase::BufferReturn(sDSCChannelInfo& info) {
  const bool recycling = info.recycling.active;
  recycling ? BufferRecycleStop(info) : RecycleModeSet(info, eRecycleMode::GiveBack);
  for (std::uint32_t kind = 0; kind < kChannelPools; ++kind)
    if (info.pool[kind]) PoolReturn(info, kind);
  if (recycling) BufferRecycleStart(info);
}

void CDSControllerBase::PoolReturn(sDSCChannelInfo& info, std::uint32_t kind) {
  CBufferPoolDynamic& pool = *info.pool[kind];
  const std::uint32_t number = PoolNumber(info.channel, kind);
  const auto drain = [&] {
    while (CBuffer* buffer = pool.Get(0)) buffer->Release();
    return poolManager_->InFlight(number);
  };
  std::uint64_t inFlight = drain();
  for (std::uint32_t i = 0; i < kReturnWaits && inFlight; ++i) {
    KS_delay(0, kReturnTicks);
    inFlight = drain();  // Those that have waited for room follow.
  }
  if (!inFlight) return;
  if (LogsErrors())
    FFW_ERROR("ch=%ld, %s Buffer pool %zu not empty (%zu,%ld)\n", static_cast<long>(info.channel), pool.Name(),
              std::size_t{number}, std::size_t{inFlight}, static_cast<long>(pool.BufferInPoolGet()));
  pool.Info();
}

std::uint32_t CDSControllerBase::BufferPoolInfoGet(sDSCChannelInfo& info, CHostCommand& command) {
  sCICHwInfo hardware;
  sCICConfigurationGet configuration;
  info.capture->HwInfoGet(info.channel, &hardware, false);
  info.capture->ConfigurationGet(info.channel, 0, &configuration, CONTEXT_NONE);

  const std::uint32_t wanted = command.Get<std::uint32_t>(kInfoEntries);
  std::uint32_t entries = 0;
  for (std::uint32_t kind = 0; kind < kChannelPools; ++kind) {
    if (kHostType[kind] == kUnreported) continue;
    const std::uint32_t at = kInfoFirst + entries * sizeof(sPoolInformation);
    if (entries == wanted || !command.At(at, sizeof(sPoolInformation))) {
      if (LogsErrors()) FFW_ERROR("Not all the supported pools are reported!\n");
      break;
    }
    command.Set<sPoolInformation>(
        at, {kHostType[kind], static_cast<std::uint16_t>(PoolNumber(info.channel, kind)), kAlignment,
             SizeUnit(kind, hardware), PoolBufferSizeGet(info, kind, hardware, configuration), kInfoFlags});
    ++entries;
  }
  return entries;
}

std::uint32_t CDSControllerBase::PoolBufferSizeGet(const sDSCChannelInfo& info, std::uint32_t kind,
                                                   const sCICHwInfo& hardware,
                                                   const sCICConfigurationGet& configuration) {
  constexpr std::uint32_t kSegmentationBytes = 512'000;
  switch (kind) {
    case POOL_META:
    case POOL_FULL_RES_META:
      return info.MetaDataBytes();
    case POOL_FACE_DETECTION:
      return flow_->FDBufferOutputSize();
    case POOL_SENSOR_RAW:
    case POOL_RAW_PROC:
      return ImageBytes(configuration.rawWidth, configuration.rawHeight, 2);
    case POOL_RAW_PROC_FSCL:
      return ImageBytes(info.maxRawWidth, info.maxRawHeight, 8);
    case POOL_CAPTURE_OUTPUT_YCC:
    case POOL_RENDERED_RAW:
    case POOL_CAPTURE_PDC_RAW:
      return ImageBytes(info.maxRawWidth, info.maxRawHeight, 2);
    case POOL_CAPTURE_FPC_DATA:
      return configuration.alternativeFpcBytes;
    case POOL_DIDUV_SEG:
      return kSegmentationBytes;
    case POOL_SPLIT_PD:
      return hardware.splitPDBytes;
    case POOL_DEPTH_META:
      return RoundUp(flow_->GetDepthMetaDataBufferSize(info.channel), kAlignment);
  }
  return 0;
}

int CDSControllerBase::BufferPoolConfig(sDSCChannelInfo& info, CHostCommand& command) {
  const std::uint32_t kind = command.Get<std::uint16_t>(kConfigKind);
  if (kind >= kChannelPools) return kFailed;
  CBufferPoolDynamic* pool = info.pool[kind];
  if (!pool) return 0;

  const bool isPlain = HasOnePlane(kind);
  const std::uint32_t planes = isPlain ? 1 : command.Get<std::uint16_t>(kConfigPlaneCount);
  if (planes == 0 || planes > CBuffer::kPlanesMax) return kFailed;
  std::uint32_t type = isPlain ? CISP_COMPRESS_TYPE_NONCOMP : command.Get<std::uint32_t>(kConfigCompression);
  if (type > CISP_COMPRESS_TYPE_COMP) {
    if (LogsErrors())
      FFW_ERROR(
          "Driver didn't initialize info->compressionType when non-compressed buffer pool, Forcing "
          "info->compressionType = CISP_COMPRESS_TYPE_NONCOMP");
    type = CISP_COMPRESS_TYPE_NONCOMP;
  }

  unsigned long sizes[CBuffer::kPlanesMax] = {};
  unsigned long alignments[CBuffer::kPlanesMax] = {};
  unsigned long strides[CBuffer::kPlanesMax] = {};
  sCompressBufferConfig compression[CBuffer::kPlanesMax] = {};
  for (std::uint32_t i = 0; i < planes; ++i) {
    const std::uint32_t at = kConfigPlanes + i * sizeof(sPlaneConfiguration);
    auto plane = command.Get<sPlaneConfiguration>(at);
    if (isPlain) {  // whose record may end after the stride
      plane.size = command.Get<std::uint32_t>(at + offsetof(sPlaneConfiguration, size));
      plane.stride = command.Get<std::uint32_t>(at + offsetof(sPlaneConfiguration, stride));
    }
    strides[i] = plane.stride;
    alignments[i] = isPlain ? kAlignment : command.Get<std::uint32_t>(kConfigAlignment);
    sizes[i] = plane.size;
    if (type == CISP_COMPRESS_TYPE_NONCOMP) continue;
    sizes[i] = std::uint64_t{plane.header} + plane.payload + plane.padding;
    compression[i] = {.tileMode = plane.compression[0],
                      .headerMode = plane.compression[1],
                      .secondHeaderMode = plane.compression[2],
                      .headerStride = plane.stride,
                      .headerSize = plane.header,
                      .dataOffset = plane.header,
                      .dataSize = plane.payload,
                      .type = sCompressBufferConfig::kCompressed};
  }
  pool->Configure(planes, sizes, alignments, strides, type == CISP_COMPRESS_TYPE_COMP ? compression : nullptr);
  return 0;
}

std::uint32_t CDSControllerBase::LocalStreamingBufferCountGet(sDSCChannelInfo& info, bool paired) {
  constexpr std::uint32_t kWithoutLocalRaw = 6;
  constexpr std::uint32_t kByMode[] = {kWithoutLocalRaw, 4, 5};
  constexpr std::uint32_t kForHighFrameRate = 4;

  std::uint32_t count = info.buffers.extra + kByMode[std::min(info.buffers.localRawMode, 2u)];
  if (info.configuration.frameRate >= k120FramesPerSecond) count += kForHighFrameRate;
  if (!paired) return count;
  const std::uint32_t ratio = info.multiCam.skipRatio;
  return ratio < 2 ? 2 * count : count + (count + ratio - 1) / ratio;
}

int CDSControllerBase::ImageCaptureInit(std::uint64_t channel) {
  sDSCChannelInfo& info = Channel(channel);
  const std::uint32_t width = info.configuration.answer.rawWidth, height = info.configuration.answer.rawHeight;

  const bool paired = IsPaired(channel);
  std::uint32_t count = LocalStreamingBufferCountGet(info, paired);
  if (paired) count *= GetNumberOfChannelsInSync(channel);
  flow_->LocalRawPoolSelect(channel, paired ? RAW_POOL_OWN : RAW_POOL_SHARED);
  flow_->ThumbnailBufCountSet(channel, count);

  int result = 0;
  if (width && height) {
    const bool compressed = info.configuration.dmaCompressed;
    const std::uint32_t lines = height >> info.WritesOneReadout();
    result = flow_->ImageCaptureLocalRawOutEnable(channel, LocalRawStride(info.configuration, width), width, lines,
                                                  count, compressed, false);
  }
  if (info.module.splitPDBytes) flow_->AllocateBufForSplitPD(channel, info.module.splitPDBytes, count);
  if (info.fes.sideBySide) {
    result |= flow_->AllocateBufForSifr(channel, info.fes.width, info.fes.height);
    result |= info.capture->InitSifrBufferConfig(channel);
  }
  return result;
}

int CDSControllerBase::InterfaceFormatApply(sDSCChannelInfo& info) {
  sDSCConfiguration& configuration = info.configuration;
  const std::optional<sDSCInterfaceFormat>& format = configuration.hostFormat;
  if (!format) return 0;
  configuration.pixelFormat = format->pixelFormat;
  configuration.packType = format->packType;
  configuration.dmaCompressed = format->compressed;
  return info.capture->SensorInterfaceConfig(info.channel, eFEPixelFormat{format->pixelFormat},
                                             eFEPixelPackType{format->packType}, format->compressed, false);
}

bool CDSControllerBase::IsPaired(std::uint64_t channel) const {
  const CSystemConfigurator* board = CSystemConfigurator::instance;
  return board && IsRear(channel) && (board->MasterSlaveMaskGet() >> channel & 1) && board->StatsMasterGet() == channel;
}
