// Commands that choose the sensor's configuration and the frame's windows, and those that describe the camera.

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/sConnectivity.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/NVMParser/CNVStorage.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Cmd";

constexpr double kAspectTolerance = 10.0;  // Pixels of width.
// Both sizes are counted for each focus pixel, not for each image pixel. SideDataDescribe()
// multiplies them by the sensor's largest focus pixel count.
constexpr std::uint32_t kFpcBytesPerPixel = 4;
constexpr std::uint32_t kAfeBytesPerPixel = 6;

// Bits of a projector's status.
constexpr std::uint32_t kProjectorStatusUnknown = 0xffffffff;
// The two masks share bit 2. A status of 0x4 is thus a fault that still stands, and 0xc one that
// counts as cleared, while 0x8 alone is no fault.
constexpr std::uint32_t kProjectorStatusFaults = 0x6;
constexpr std::uint32_t kProjectorStatusCleared = 0xc;

// Returns the bits that a pixel takes in memory, for the bandwidth request of CmdSifConfig().
// Unpacked pixels fill 16 bits, except RAW8. For the rest the format decides, and one above
// FE_RAW12 that isn't FE_RAW16 counts as FE_RAW14.
std::uint32_t TransferBits(eFEPixelFormat format, eFEPixelPackType packing) {
  if (packing == FE_UNPACKED && format != FE_RAW8) return 16;
  return RawPixelCountGet(format == FE_RAW16 || format <= FE_RAW12 ? format : FE_RAW14);
}

// Fills what the mode alone decides. It runs before SideDataDescribe(), which reads the pixel
// format from the answer.
void ModeDescribe(sCICConfigurationGet& answer, const sCImageSensorConfig& mode) {
  answer.width = mode.outputWidth;
  answer.height = mode.outputHeight;
  answer.crop = {mode.cropX, mode.cropY, mode.outputWidth, mode.outputHeight};
  answer.pixelFormat = mode.pixelFormat;
  answer.horizontalBinning = mode.binH;
  answer.verticalBinning = mode.binV;
  // The rate in the answer is the mode's highest, not the one at which the stream runs.
  answer.frameRate = answer.maxFrameRate = mode.maxFrameRate;
  answer.minFrameRate = mode.minFrameRate;
  answer.frameSize = mode.frameLength;
  answer.lineLength = mode.lineLength;
  answer.pixelClock = mode.pixelClock;
  answer.unityGain = mode.unityGain;
  answer.blackLevel = mode.blackLevel;
  answer.lanes = mode.ifParamB;
}

// Adds what comes beside the image: the second exposure, the thumbnail and the focus pixels'
// buffers. Call it after ModeDescribe(), since the thumbnail takes over the pixel format that the
// answer already holds.
void SideDataDescribe(sCICConfigurationGet& answer, const CImageSensor& sensor, std::uint32_t config) {
  answer.interleaved = sensor.IsSifrOnGet(config);
  answer.sifrBinning[0] = answer.sifrBinning[1] = sensor.SifrBinningFactorGet(config);
  answer.sifrReadoutOffset = sensor.SifrReadoutOffsetQuery(1);
  answer.sifrHeightOffset = sensor.OffsetForSifrRDHeightGet();
  answer.nonImageBytes = sensor.NonImageDataMaxSizeGet(config);

  std::uint32_t decimationX = 0, decimationY = 0;
  std::uint64_t width = 0, height = 0;
  sensor.ThumbnailGet(config, &decimationX, &decimationY, &width, &height);
  // The sizes start at 0, so a sensor that leaves them alone has no thumbnail. One size without
  // the other doesn't count either, and the format is then 0.
  answer.thumbnail = width != 0 && height != 0;
  answer.thumbnailWidth = width;
  answer.thumbnailHeight = height;
  answer.thumbnailFormat = answer.thumbnail ? answer.pixelFormat : 0;

  // The counts are asked for without a configuration, so the buffer sizes below are the same for
  // each one.
  const std::uint32_t pixels = sensor.FocusPixelMaxCountGet(false), alternative = sensor.FocusPixelMaxCountGet(true);
  answer.fpcBytes = kFpcBytesPerPixel * pixels;
  // Six bytes a pixel may not end on a word, hence the rounding: 101 pixels need 606 bytes and get
  // 608. At four bytes a pixel, the FPC size needs none.
  answer.afeBytes = RoundUp(kAfeBytesPerPixel * pixels, 4);
  answer.alternativeFpcBytes = kFpcBytesPerPixel * alternative;
  answer.alternativeAfeBytes = RoundUp(kAfeBytesPerPixel * alternative, 4);
}

sModuleColorCal ColorCal(std::uint16_t kind, const sModuleColorRatios& ratios) {
  return {kind, {ratios.rgA, ratios.bgA, ratios.rgD50, ratios.bgD50}};
}

// Copies the module's identity and calibration into the answer. The focus limits are taken over
// unchecked, and FocusDescribe() judges them afterwards.
void ModuleDescribe(sCICHwInfo& info, const sCImageSensorModuleInfo& module) {
  info.hasModuleInfo = true;
  info.moduleVendor = module.integratorPlantCode;
  info.moduleId = module.moduleId;
  info.moduleRevision = module.moduleConfig;
  info.moduleBuild = module.cameraBuild;
  info.nvmRevision = module.nvmRevision;
  // An empty serial number is copied all the same, so a reader has to look at this flag first.
  info.moduleSerialValid = module.moduleSerialNumString[0] != 0;
  std::ranges::copy(module.moduleSerialNumString, info.moduleSerial);
  std::ranges::copy(module.identity, info.sensorSerial);
  info.sensorRevision = module.sensorVersion;
  info.hardwareId = module.driver;
  // Only the lowest three bits of the lens number are reported: 0x1d gives 5.
  info.lensBits = module.lens.id & 7;
  info.nativeFocusLower = module.afInfinityLimit;
  info.nativeFocusUpper = module.afMacroLimit;

  // Some modules hold what the sensor sees of a reference light, and others how it differs from the typical sensor.
  const auto& [relative, absolute] = module.colorCal;
  info.sensorGain[0] = relative.rgD50;
  info.sensorGain[1] = relative.bgD50;
  // The kind is 1 if either red ratio is set and 0 otherwise. The blue ratios aren't looked at,
  // and are copied in both cases.
  info.colorBias = ColorCal(relative.rgA != 0 || relative.rgD50 != 0, relative);
  info.colorCal = ColorCal(absolute.rgA != 0 || absolute.rgD50 != 0, absolute);
  const sDualColorReCalData& dual = module.dualColor;
  // The mode serves twice: as the kind of the second calibration, and, if it isn't 0, as the sign
  // that there is an exposure ratio.
  info.dualColorKind = dual.Mode;
  info.colorCal2 = ColorCal(dual.Mode, {dual.A_R_G, dual.A_B_G, dual.D50_R_G, dual.D50_B_G});
  info.hasExposureRatio = dual.Mode != 0;
  info.exposureRatio = dual.D50_AE_ratio;
}

// Needs the limits that ModuleDescribe() has put into the answer, and replaces them if they make
// no range.
void FocusDescribe(sCICHwInfo& info, const CAutoFocusDevice& focus) {
  info.hasFocus = true;
  info.hasPositionSensor = focus.ApsAvailableGet();
  info.hasOpenLoopModel = focus.GcolAvailableGet();
  info.focusId = focus.IDGet();
  info.focusType = focus.AltIDGet();
  // The shift leaves 0 only if the lower limit fits into the driver's number of bits: with 10
  // bits, 1023 passes and 1024 doesn't. Limits of 100 and 900 are then kept, while 0 and 0 fail
  // the comparison below.
  const bool reachesRange = info.nativeFocusLower >> focus.NativeDacUnitsGet() == 0;
  if (reachesRange && info.nativeFocusLower < info.nativeFocusUpper) return;

  // The module's memory has no usable limits, so the lens keeps the range that its driver starts with.
  std::uint16_t bits;
  focus.NativeFocusLimitsGet(&info.nativeFocusLower, &info.nativeFocusUpper, &bits);
}

// Describes the strobe, and for a projector or a laser also its state. The status fields are
// written only where there is something to tell, so the caller must have cleared the answer.
void StrobeDescribe(sCICHwInfo& info, CStrobeDriver& strobe, bool isProjector, bool withSerialNumber) {
  info.hasStrobe = true;
  info.hasProjector = isProjector;
  info.strobeId = strobe.IDGet();
  info.strobeType = strobe.AltIDGet();
  info.ledType = strobe.GetLEDType();
  std::uint32_t longest = 0, shortest = 0;
  // The longest pulse comes first in this call. It becomes that of the main flash, and the
  // shortest that of the pre-flash.
  strobe.DurationGet(&longest, &shortest);
  info.preFlashPulse = shortest;
  info.mainFlashPulse = longest;
  if (withSerialNumber) strobe.GetSerialNumberString(info.strobeSerial, sizeof info.strobeSerial);

  if (isProjector) {
    const std::uint32_t status = strobe.GetProjectorStatus(COMPONENT_FLOOD, false);
    // An unknown status has all bits set and would pass for a cleared fault, so it is sorted out
    // first. Without a fault both fields stay 0.
    if (status == kProjectorStatusUnknown || !(status & kProjectorStatusFaults)) return;
    const bool cleared = (status & kProjectorStatusCleared) == kProjectorStatusCleared;
    // A status of 0xc gives 0 and 2, and one of 0x4 or 0x2 gives 1 and 1.
    info.projectorStatus[0] = cleared ? 0 : 1;
    info.projectorStatus[1] = cleared ? 2 : 1;
  } else if (strobe.GetLEDType() == LED_TYPE_TOF_LASER) {
    info.projectorStatus[0] = strobe.GetProjectorStatus(COMPONENT_LASER, true) == 1;
  }
}

}  // namespace

// Returns the handlers of this group. Each one takes the camera and its command's record, and
// either changes the state directly or passes the work to one of the methods below.
std::span<const IcCommand> CImageCaptureTq6::ConfigurationCommands() {
  using ic::Immediate, ic::Queued;
  using Ic = CImageCaptureTq6;
  // The table is static because the returned span only points to it.
  static constexpr IcCommand kTable[] = {
      Immediate([](Ic& ic, const ICCmd::ConfigurationGet& c) {
        ic.CmdConfigurationGet(c.configuration, c.context, *c.answer);
      }),
      Immediate([](Ic& ic, const ICCmd::ConfigurationCurrentGet& c) { *c.value = ic.stream_.config; }),
      Queued([](Ic& ic, const ICCmd::ConfigurationSet& c) { ic.CmdConfigurationSet(c.value); }),
      Queued([](Ic& ic, const ICCmd::CaptureConfig& c) {
        ic.stream_.requestedSize = {c.width, c.height};
        // A crop without width stands for the whole requested picture: 1920x1080 gives {0, 0,
        // 1920, 1080}. CmdConfigurationSet() overwrites this crop, so the configuration has to be
        // chosen first.
        ic.stream_.crop = c.crop.width != 0 ? c.crop : sBTRect{0, 0, c.width, c.height};
        ic.stream_.windowSize = {c.scaledWidth, c.scaledHeight};
      }),
      Queued([](Ic& ic, const ICCmd::TestPatternConfig& c) {
        CImageSensor* sensor = ic.devices_.sensor;
        if (!sensor) return;
        // The choice is noted before the sensor's abilities and power are checked, so it isn't
        // lost when nothing can be written yet.
        ic.stream_.testPattern = c.enable ? c.pattern : IcStreamState::kNoTestPattern;
        // A sensor without power gets it at the next start.
        if (sensor->NumTestPatternsGet() != 0 && !CModulePower::IsOff(ic.channel_, RAIL_SENSOR))
          sensor->TestPatternSet(c.pattern, c.enable != 0);
      }),
      Queued([](Ic& ic, const ICCmd::SensorInterfaceConfig& c) { ic.CmdSifConfig(c); }),
      Queued([](Ic& ic, const ICCmd::SetImageOrientation& c) { ic.stream_.imageOrientation = c.value; }),
      Queued([](Ic& ic, const ICCmd::PreviewStreamSet& c) { ic.stream_.previewStream = c.value; }),
      Queued([](Ic& ic, const ICCmd::AFStatConfig& c) { ic.stream_.secondaryFocusStatistics = c.value; }),
      Immediate([](Ic& ic, const ICCmd::VisionRawResizeEnable& c) { ic.stream_.visionRawResize = c.value; }),
      Immediate([](Ic& ic, const ICCmd::InitSifrBufferConfig&) { ic.InitSifrBuffer(); }),
      Immediate([](Ic& ic, const ICCmd::VHDREnable& c) { ic.stream_.vhdrEnabled = ic.sifr_.enabled = c.value; }),

      // Windows.
      Immediate([](Ic&, const ICCmd::Zoom1xFESCropSet&) {}),  // nothing depends on it
      Immediate([](Ic& ic, const ICCmd::ZoomUpdate& c) { ic.ProcessZoomUpdate(c.value); }),
      Immediate([](Ic& ic, const ICCmd::FSCLSizeSet& c) {
        const sRectSize size = {c.width, c.height};
        ic.CmdProcWindowSizeSet(PROC_WINDOW_FES, &c.crop, &size);
      }),
      Immediate([](Ic& ic, const ICCmd::ProcWindowSizeSet& c) { ic.CmdProcWindowSizeSet(c.window, c.crop, c.size); }),
      Immediate([](Ic& ic, const ICCmd::SBSEnable& c) { ic.geometry_.sbs = c.value; }),
      Immediate([](Ic& ic, const ICCmd::PreviewScalerSet& c) { ic.geometry_.previewScaler = c.value; }),
      Immediate([](Ic& ic, const ICCmd::CameraControlROISet& c) { ic.stream_.controlRoi = c.value; }),
      Queued([](Ic& ic, const ICCmd::MultiCamFOVDeltaSet& c) {
        if (c.horizontal == 0 || c.vertical == 0) return;  // Nothing is known about this pair.
        const float a = c.horizontal, b = c.vertical;
        // Each direction gets a scale and its counterpart, whose product is 2: a value of 768
        // gives 1.5 and about 1.33. The order must stay as it is, since the four are copied by
        // position.
        const float scales[] = {a / 512, Quotient(1024.0f, a), b / 512, Quotient(1024.0f, b)};
        std::ranges::copy(scales, ic.frame_.fovScale);
      }),
      Immediate([](Ic& ic, const ICCmd::CameraCalibrationDataSet& c) { ic.CmdCameraCalibrationDataSet(c.value); }),

      // The host's metadata.
      Immediate([](Ic& ic, ICCmd::MetaDataSizeGet& c) { c.value = ic.hostMeta_.recordSize; }),
      Immediate([](Ic& ic, const ICCmd::MetaDataNVMEnable& c) {
        // Loading can be requested only while idle, and a refused request leaves the earlier one
        // in place. It can be withdrawn in any state.
        if (c.value && ic.fsm_.Get() != IC_STATE_IDLE) return;
        ic.stream_.nvmLoadRequested = c.value && ic.devices_.sensor;
        ic.stream_.nvmLoadBytes = ic.stream_.nvmLoadRequested ? ic.devices_.sensor->DataSizeGet() : 0;
      }),
      Queued([](Ic& ic, const ICCmd::SetfileInfoSet& c) {
        ic.hostMeta_.setfileMainVersion = c.version;
        ic.hostMeta_.setfileSubVersion = c.subVersion;
      }),
      Queued([](Ic& ic, const ICCmd::LSCTableSourceSet& c) { ic.hostMeta_.lscTableSource = c.value; }),

      // Descriptions.
      Immediate([](Ic& ic, const ICCmd::HwInfoGet& c) { ic.CmdHwInfoGet(*c.answer, c.withSerialNumber); }),
      Immediate([](Ic& ic, const ICCmd::InfoGet& c) { ic.CmdInfoGet(*c.value); }),
      Immediate([](Ic& ic, const ICCmd::SensorInfoGet& c) {
        *c.value = {};
        if (!ic.devices_.sensor) return;
        const IcModuleState& module = ic.module_;
        *c.value = {true,         ic.devices_.sensor->IDGet(), module.hasFocus, module.hasStrobe, module.sensorType,
                    module.hasOis};
      }),
      Immediate([](Ic& ic, const ICCmd::PDAFInfoGet& c) {
        *c.answer = {};
        // A negative number asks for the configuration in use. SensorModeGet() then checks either
        // number, and also that there is a sensor to ask.
        const std::uint32_t config = c.configuration < 0 ? ic.stream_.config : c.configuration;
        if (ic.SensorModeGet(config)) ic.devices_.sensor->PDAFInfoGet(config, c.answer);
      }),
  };
  return kTable;
}

// The common check of a configuration number. Null means that there is no sensor or no such
// configuration, so after any other result devices_.sensor may be used. Callers also rely on the
// null to end a loop.
const sCImageSensorConfig* CImageCaptureTq6::SensorModeGet(std::uint32_t config) const {
  const CImageSensor* sensor = devices_.sensor;
  return sensor && config < sensor->ConfigCountGet() ? sensor->ConfigGet(config) : nullptr;
}

// Makes a configuration current and resets what depends on it: the sensor's size, the crop, the
// processing windows and the frame rate. An unknown number changes nothing.
void CImageCaptureTq6::CmdConfigurationSet(std::uint32_t config) {
  const sCImageSensorConfig* mode = SensorModeGet(config);
  if (!mode) {
    if (LogsErrors()) FFW_ERROR("%s: There is no sensor configuration %u\n", Name(), config);
    return;
  }
  CImageSensor& sensor = *devices_.sensor;
  // The last stream's rate is kept for a restart in the same configuration only.
  if (std::exchange(stream_.config, config) != config) handOver_.frameRate = stream_.initFrameRate;
  // The sensor has to know the configuration before the rate is worked out, because TotalVGet() is
  // asked without a number.
  sensor.ConfigUpdate(config);
  sensor.ImageDataRegionGet(config, &geometry_.imageData);

  // With a second exposure in the read-out, the height is that of the image data region, which the
  // call above has just filled in. The size, the crop and the windows all use it.
  const std::uint16_t height = sensor.IsSifrOnGet(config) ? geometry_.imageData.height : mode->outputHeight;
  stream_.sensorSize = {mode->outputWidth, height};
  stream_.sensorPixelFormat = mode->pixelFormat;
  stream_.crop = {0, 0, mode->outputWidth, height};
  InitProcWindow(mode->outputWidth, height);
  // The rate has 8 fractional bits. A clock of 480 MHz with 4000 lines of 4000 clocks gives 30
  // frames a second, stored as 7680.
  stream_.frameRate = ic::FrameRate(mode->pixelClock, sensor.TotalVGet(), mode->lineLength);
  FocusDriverInitCheck();
  ComputeCameraCalData();
}

// Notes the output format, then asks for the memory bandwidth that it takes. The request uses the
// width that CmdConfigurationSet() has stored, so that command must come first.
void CImageCaptureTq6::CmdSifConfig(const ICCmd::SensorInterfaceConfig& config) {
  stream_.format.pixelFormat = config.format;
  stream_.format.packing = config.packing & 0xf;
  stream_.format.compandType = config.compandMode & 0xf;
  stream_.format.compressed = config.compressed;
  CSystemConfigurator* system = CSystemConfigurator::instance;
  // The format is kept even if no bandwidth can be requested.
  if (!devices_.sensor || !system) return;
  // The output DMA of a channel has the channel's number in the bandwidth budget.
  system->RTDmaRequest(channel_, channel_, stream_.sensorSize.width, TransferBits(config.format, config.packing),
                       devices_.sensor->LineTimeGet());
}

void CImageCaptureTq6::CmdConfigurationGet(std::uint32_t config, eContextSwitchConfiguration context,
                                           sCICConfigurationGet& answer) const {
  // A caller that names an unknown configuration gets this empty answer.
  answer = {};
  if (!SensorModeGet(config)) return;
  const CImageSensor& sensor = *devices_.sensor;
  // A context may have a mode of its own. If the sensor returns none, the configuration's own mode
  // is described.
  const sCImageSensorConfig* mode = sensor.ContextSensorConfigGet(config, context);
  ModeDescribe(answer, mode ? *mode : *sensor.ConfigGet(config));
  SideDataDescribe(answer, sensor, config);

  sensor.ImageDataRegionGet(config, &answer.imageData);
  // These three repeat fields that the two helpers above have filled, so they can't move up.
  answer.rawSized = answer.interleaved;
  answer.rawWidth = answer.width;
  answer.rawHeight = answer.height;
  answer.packType = stream_.format.packing;
  answer.pixelMaxValue = sensor.PixelMaxValueGet(config);
  answer.binningPattern = static_cast<std::uint8_t>(sensor.ConfigBinningModeGet(config));
  answer.hdr = sensor.IsHDRConfiguration(config);
  answer.nonQuadra = sensor.IsNonQudraConfiguration(config);
  answer.frameSizeAlignment = sensor.FrameSizeQuery(1, true);
  answer.splitPdLineLength = static_cast<std::uint16_t>(sensor.SplitPdLineLengthGet());
  answer.fineIntegration = sensor.FineIntegrationGet(config);
  answer.integrationMargin = static_cast<std::uint16_t>(sensor.IntegrationMarginGet());
  answer.interfaceType = sensor.InterfaceType();
  std::ranges::fill(answer.contextGain, 1);

  const std::uint32_t partner = sensor.ContextSwitchConfigGet(config);
  answer.contextSwitchMode = partner;
  // The exposure limits are the partner's if a context is asked for and the partner exists. With
  // configuration 3 and partner 7, a sensor of five configurations falls back to the limits of 3,
  // though 7 is still reported.
  const std::uint32_t limited = context != CONTEXT_NONE && SensorModeGet(partner) ? partner : config;
  answer.minExposure = GetMinExposure(limited);
  answer.maxExposure = GetMaxExposure(limited);
}

// Describes the sensor, its module and the devices around it. The module is read over the bus
// until that succeeds once, and later calls use the stored copy.
void CImageCaptureTq6::CmdHwInfoGet(sCICHwInfo& info, bool withSerialNumber) {
  RecordClear(info);
  CImageSensor* sensor = devices_.sensor;
  if (!sensor) return;
  if (!module_.moduleInfoCached) {
    const CModulePower power(channel_, {RAIL_ALL});  // The host may ask before it starts the camera.
    // Without a bus the count is 0 both times, so the reading counts as good.
    const auto busErrors = [this] { return devices_.bus ? devices_.bus->ErrorCountGet() : 0; };
    // The count is compared with its earlier value, not with 0, as older errors may be in it: 5
    // before and 5 after is a success.
    const std::uint32_t before = busErrors();
    sensor->ModuleInfoGet();
    sensor->InfoGet(&module_.sensorInfo);
    module_.moduleInfoCached = busErrors() == before;  // After a fault it is read again next time.
  }
  // The answer is filled even after a fault, with whatever the reading left in the stored copy.
  info.hasSensor = true;
  info.sensorId = sensor->IDGet();
  info.sensorVariant = sensor->AltIDGet();
  info.sensorType = module_.sensorInfo.sensorType;
  info.sideBySideStill = !info.IsIRCamera();  // Their colours are processed at half size.
  info.firstPixel = module_.sensorInfo.firstPixel;
  info.testPatterns = sensor->NumTestPatternsGet();
  info.dataRate = sensor->MipiFreqGet(sensor->MipiFreqIndexGet());
  info.nvmBytes = sensor->DataSizeGet();
  info.storageBytes = devices_.nvStorage ? devices_.nvStorage->GetSize() : 0;
  info.projectId = sensor->GetProjectID();
  info.projectVersion = sensor->GetProjectVer();
  info.moduleInfoWord = sensor->ModuleInfoWordGet();
  // This goes before FocusDescribe(), which checks the limits written by it.
  ModuleDescribe(info, module_.sensorInfo.module);

  if (devices_.focus) FocusDescribe(info, *devices_.focus);
  if (devices_.strobe) StrobeDescribe(info, *devices_.strobe, HasProjector(), withSerialNumber);
  info.hasOis = devices_.ois != nullptr;
}

void CImageCaptureTq6::CmdInfoGet(sCICInfo& info) const {
  info = {.frameCount = static_cast<std::uint32_t>(frame_.count)};
  // Before the first frame there is no record, and the exposure and gains stay 0.
  if (record_) {
    info.exposure = record_->ae.exposure;
    info.analogGain = record_->ae.analogGain;
    info.ispGain = record_->ae.ispGain;
  }
  if (devices_.sensor) {
    info.sensorClock = SensorMode().pixelClock;
  } else {
    CLogger::Log("%s: There is no sensor", Name());
  }
}

// The calibration belongs to the first unbinned configuration that has its aspect ratio.
void CImageCaptureTq6::CmdCameraCalibrationDataSet(const sCameraCalibrationData& calibration) {
  // Only the sensor's presence decides this. It stays true if no configuration matches below.
  geometry_.calibrationValid = devices_.sensor != nullptr;
  if (!devices_.sensor) {
    CLogger::Log("%s: %s: Failed to set calibration, sensor is missing!", Name(), "CmdProcessor");
    return;
  }
  // Stored before the search, so without a match the calibration keeps the configuration number
  // that came with it.
  geometry_.calibration = calibration;
  const double aspect = calibration.height ? static_cast<double>(calibration.width) / calibration.height : 0;
  // SensorModeGet() returns null past the last configuration, which ends the search. The lowest
  // matching number wins.
  for (std::uint32_t config = 0; const sCImageSensorConfig* mode = SensorModeGet(config); ++config) {
    // A calibration of 4032x3024 expects a width of 2016 at 1512 lines, so 2016x1512 fits. At 1080
    // lines it expects 1440, which is 480 pixels off for 1920x1080. A calibration without height
    // has an aspect of 0 and expects no width.
    if (std::fabs(aspect * mode->outputHeight - mode->outputWidth) <= kAspectTolerance && mode->binH == 0 &&
        mode->binV == 0) {
      geometry_.calibration.configuration = config;
      return;
    }
  }
  CLogger::Log("%s: %s: Fail to match calibration config %ux%u", Name(), "CmdProcessor", calibration.width,
               calibration.height);
}
