// Tells the host what a channel's camera can do, and selects one of its configurations.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/CameraRecords.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kAlignment = 64;
constexpr std::uint64_t kMicrosecondsPerSecond = 1'000'000;

// Replaces the bits of the mask, and leaves the host's others.
template <typename T>
void BitsSet(T& word, std::uint32_t mask, std::uint32_t value) {
  word = static_cast<T>((word & ~mask) | (value & mask));
}

void PoolsDescribe(sCIspCmdChCameraConfigGet& reply, std::uint64_t channel) {
  reply.previewPool = PoolNumber(channel, POOL_PREVIEW);
  std::ranges::fill(reply.previewAlignment, kAlignment);
  reply.sensorRawPool = PoolNumber(channel, POOL_SENSOR_RAW);
  std::ranges::fill(reply.sensorRawAlignment, kAlignment);
  reply.rawProcPool = PoolNumber(channel, POOL_RAW_PROC);
  reply.yccPool = PoolNumber(channel, POOL_YCC_PROC_DMA);
  reply.capturePool = PoolNumber(channel, POOL_CAPTURE_OUTPUT);
  reply.scl1Pool = PoolNumber(channel, POOL_PREVIEW_SCL1);
  reply.renderedRawPool = PoolNumber(channel, POOL_RENDERED_RAW);
  reply.visionRawPool = PoolNumber(channel, POOL_VISION_RESIZE_RAW);
}

void ModeDescribe(sCIspCmdChCameraConfigGet& reply, const sCICConfigurationGet& mode) {
  reply.width = mode.width;
  reply.height = mode.height;
  reply.horizontalBinning = mode.horizontalBinning;
  reply.verticalBinning = mode.verticalBinning;
  reply.pixelFormat = mode.pixelFormat;
  reply.frameRate = mode.frameRate;
  reply.minFrameRate = mode.minFrameRate;
  reply.maxFrameRate = mode.maxFrameRate;
  reply.pixelClock = mode.pixelClock;
  reply.hdr = mode.hdr;
  reply.interleaved = mode.interleaved;
  BitsSet(reply.flags, 0x1, mode.nonQuadra);
  reply.maxExposure = mode.maxExposure;
  reply.imageData = mode.imageData;
  std::ranges::copy(mode.sifrBinning, reply.sifrBinning);
}

void ModuleDescribe(sCIspCmdChInfoGet& reply, const sCICHwInfo& hardware) {
  reply.hasModuleInfo = hardware.hasModuleInfo;
  reply.moduleVendor = hardware.moduleVendor;
  reply.moduleId = hardware.moduleId;
  reply.moduleRevision = hardware.moduleRevision;
  reply.moduleBuild = hardware.moduleBuild;
  reply.nvmRevision = hardware.nvmRevision;
  reply.nvmBytes = hardware.nvmBytes;
  reply.storageBytes = hardware.storageBytes;
  reply.moduleSerialValid = hardware.moduleSerialValid;
  std::ranges::copy(hardware.moduleSerial, reply.moduleSerial);
  reply.projectId = hardware.projectId;
  reply.projectVersion = hardware.projectVersion;
  reply.moduleInfoWord = hardware.moduleInfoWord;
  BitsSet(reply.lensBits, 0x7, hardware.lensBits);
}

void SensorDescribe(sCIspCmdChInfoGet& reply, const sCICHwInfo& hardware) {
  reply.hasSensor = hardware.hasSensor;
  reply.sensorId = hardware.sensorId;
  reply.sensorRevision = hardware.sensorRevision;
  reply.sensorVariant = hardware.sensorVariant;
  reply.isInfrared = hardware.sensorType == kSensorTypeIR;
  reply.testPatterns = hardware.testPatterns;
  reply.hardwareId = hardware.hardwareId;
  std::ranges::copy(hardware.sensorSerial, reply.sensorSerial);
  reply.sideBySide = hardware.sideBySide;
  reply.sideBySideStill = hardware.sideBySideStill;
}

void LensAndStrobeDescribe(sCIspCmdChInfoGet& reply, const sCICHwInfo& hardware) {
  reply.hasFocus = hardware.hasFocus;
  reply.hasPositionSensor = hardware.hasPositionSensor;
  reply.focusId = hardware.focusId;
  reply.focusType = hardware.focusType;
  reply.nativeFocusLower = hardware.nativeFocusLower;
  reply.nativeFocusUpper = hardware.nativeFocusUpper;
  reply.hasOis = hardware.hasOis;
  reply.hasStrobe = hardware.hasStrobe;
  reply.hasProjector = hardware.hasProjector;
  reply.strobeId = hardware.strobeId;
  reply.strobeType = hardware.strobeType;
  reply.ledType = hardware.ledType;
  reply.preFlashPulse = hardware.preFlashPulse;
  reply.mainFlashPulse = hardware.mainFlashPulse;
  std::ranges::copy(hardware.strobeSerial, reply.strobeSerial);
  for (int i = 0; i < 2; ++i) reply.projectorStatus[i] = static_cast<std::uint8_t>(hardware.projectorStatus[i]);
}

std::uint32_t AtLeastOne(std::uint64_t value) { return std::max(Saturate<std::uint32_t>(value), 1u); }

}  // namespace

struct CDSControllerBase::CameraHandlers {
  using Controller = CDSControllerBase;

  static void GainsDescribe(Controller& c, sDSCChannelInfo& info, sCIspCmdChCameraConfigGet& reply) {
    info.capture->ISOBaseGet(info.channel, reply.configuration, &reply.isoBase);
    reply.maxGain = static_cast<std::uint16_t>(c.GetAEMaxGain(info, reply.configuration));
  }

  static int ConfigReply(Controller& c, CmdContext& command, const sCIspCmdChCameraConfigGet& reply, int result) {
    command.Write(reply);
    c.Print("[%s] CH = 0x%x   Camera current config Get [%u] %s\n", c.Name(), command.Channel(), reply.configuration,
            ResultText(result));
    return result;
  }

  static int ConfigCurrentGet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    auto reply = command.Read<sCIspCmdChCameraConfigGet>();
    reply.configuration = info.configuration.selected;
    sCICConfigurationGet mode;
    if (const int result = ConfigurationRead(info, reply.configuration, &mode)) return result;
    PoolsDescribe(reply, info.channel);
    ModeDescribe(reply, mode);
    reply.minMicroseconds = AtLeastOne(QuotientNearest(mode.lineLength * kMicrosecondsPerSecond, mode.pixelClock));
    GainsDescribe(c, info, reply);
    return ConfigReply(c, command, reply, 0);
  }

  static int ConfigGet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    auto reply = command.Read<sCIspCmdChCameraConfigGet>();
    PoolsDescribe(reply, info.channel);
    sCICConfigurationGet mode;
    const int result = ConfigurationRead(info, reply.configuration, &mode);
    if (result == 0) {
      ModeDescribe(reply, mode);
      reply.thumbnail = mode.thumbnail;
      reply.thumbnailWidth = static_cast<std::uint16_t>(mode.thumbnailWidth);
      reply.thumbnailHeight = static_cast<std::uint16_t>(mode.thumbnailHeight);
      reply.thumbnailFormat = static_cast<std::uint16_t>(mode.thumbnailFormat);
      reply.interfaceType = mode.interfaceType;
      std::uint32_t binningModes = 0;
      info.capture->SensorBinningModeSupportGet(info.channel, reply.configuration, &binningModes);
      reply.binningModes = binningModes & 0x7;
      reply.minMicroseconds = AtLeastOne(Quotient(mode.minExposure * kMicrosecondsPerSecond, mode.pixelClock));
      GainsDescribe(c, info, reply);
    }
    reply.fhs = c.Tuning(info).EnableFHS(Saturate<std::uint16_t>(reply.configuration));
    return ConfigReply(c, command, reply, result);
  }

  static int ConfigSelect(Controller& c, CmdContext& command) {
    const auto configuration = command.Value<std::uint32_t>();
    const int result = c.ChannelReset(command.info.channel, configuration);
    c.SlaveCameraFrameSkippingControl(command.info);
    c.Print("[%s] CH = 0x%x   Camera set to config -> %u %s\n", c.Name(), command.Channel(), configuration,
            ResultText(result));
    return result;
  }

  static int InfoGet(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const std::uint64_t channel = info.channel;
    sCICHwInfo hardware;
    const int result = info.capture->HwInfoGet(channel, &hardware, true);

    auto reply = command.Read<sCIspCmdChInfoGet>();
    ModuleDescribe(reply, hardware);
    SensorDescribe(reply, hardware);
    LensAndStrobeDescribe(reply, hardware);
    reply.meteringWindows = sDSCStatistics::kMeteringWindows - sDSCStatistics::kHostExposureWindow;
    reply.focusWindows = sDSCStatistics::kFocusWindows;
    reply.metadata = {PoolNumber(channel, POOL_META), info.MetaDataBytes(), kAlignment, 1};
    reply.faceDetection = {PoolNumber(channel, POOL_FACE_DETECTION), c.flow_->FDBufferOutputSize(), kAlignment, 1};
    reply.fullResMetadataPool = PoolNumber(channel, POOL_FULL_RES_META);
    reply.maxTileWidth = CSystemConfigurator::instance->MaxTileWidthGet();
    reply.depthMetadataPool = PoolNumber(channel, POOL_DEPTH_META);
    reply.depthMetadataBytes = RoundUp(c.flow_->GetDepthMetaDataBufferSize(channel), kAlignment);
    std::ranges::fill(reply.depthMetadataAlignment, 2);
    command.Write(reply);
    return result;
  }

  static int PolynomialGet(Controller& c, CmdContext& command) {
    auto reply = command.Read<sCIspCmdChLSCPolynomialCoeffGet>();
    const double* coefficients = c.Tuning(command.info).LSCPolynomialCoeffGet(reply.configuration);
    for (std::size_t i = 0; i < std::size(reply.coefficients); ++i)
      reply.coefficients[i] = coefficients ? Saturate<std::int64_t>(coefficients[i] * 0x1p56) : 0;
    command.Write(reply);
    return 0;
  }

  static int DeviceNVMGet(Controller& c, CmdContext& command) {
    constexpr eCICDevice kReadable[] = {CIC_DEVICE_SENSOR, CIC_DEVICE_STORAGE, CIC_DEVICE_STROBE_NVM_1,
                                        CIC_DEVICE_STROBE_NVM_0};
    auto record = command.Read<sCIspCmdChDeviceNVMGet>();
    const auto device = static_cast<eCICDevice>(record.device);
    if (!std::ranges::count(kReadable, device)) return c.CommandUnknown(command);
    record.lengthRead = std::min<std::uint32_t>(record.length, command.Length() - sizeof record);
    auto* data = static_cast<std::uint8_t*>(command.At(sizeof record, record.lengthRead));
    const int result = command.info.capture->DeviceNVMGet(command.info.channel, device, data, 0, &record.lengthRead);
    if (result == 0) command.Write(record);
    return result;
  }

  static int HwInfoGet(Controller&, CmdContext& command) {
    sCICSensorInfo sensor;
    const int result = command.info.capture->SensorInfoGet(command.info.channel, &sensor);
    auto reply = command.Read<sCIspCmdChHwInfoGet>();
    reply.hasSensor = sensor.present;
    reply.sensorId = sensor.sensorId;
    command.Write(reply);
    return result;
  }
};

CmdResult CDSControllerBase::CameraCommands(CmdContext& command) {
  using H = CameraHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_CAMERA_CONFIG_CURRENT_GET, sCIspCmdChCameraConfigGet::kCurrentLength, H::ConfigCurrentGet},
      {CISP_CMD_CH_CAMERA_CONFIG_GET, sizeof(sCIspCmdChCameraConfigGet), H::ConfigGet},
      {CISP_CMD_CH_CAMERA_CONFIG_SELECT, kPayloadOf<std::uint32_t>, H::ConfigSelect},
      {CISP_CMD_CH_INFO_GET, sizeof(sCIspCmdChInfoGet), H::InfoGet},
      {CISP_CMD_CH_LSC_POLYNOMIAL_COEFF_GET, sizeof(sCIspCmdChLSCPolynomialCoeffGet), H::PolynomialGet},
      {CISP_CMD_CH_DEVICE_NVM_GET, sizeof(sCIspCmdChDeviceNVMGet), H::DeviceNVMGet},
      {CISP_CMD_CH_HW_INFO_GET, sizeof(sCIspCmdChHwInfoGet), H::HwInfoGet},
  };
  return RunCommand(kCommands, *this, command);
}
