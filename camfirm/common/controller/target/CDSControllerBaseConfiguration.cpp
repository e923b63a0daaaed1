// Selects a configuration of the sensor, and derives the channel's crops, windows and exposure limits from it.

#include <algorithm>
#include <iterator>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/SensorQuirks.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

constexpr std::uint16_t kWindowWeight = 1000;
constexpr std::uint32_t kWidthWithoutSensor = 640;
constexpr std::uint32_t kHeightWithoutSensor = 480;
constexpr std::uint32_t kInitialExposure = 8333;  // microseconds
constexpr std::uint32_t kDigitalGain1x = 256;
constexpr std::uint32_t kKeepExposureAndWindows = 1;  // bit of `contextSwitch`

// From the raw image to the outputs, as each stage cuts its input.
sProcWindowRect Crops(const sDSCChannelInfo& info) {
  sProcWindowRect windows;
  windows.crop[PROC_CROP_SENSOR] = info.configuration.sensor;
  windows.crop[PROC_CROP_FES_ALIGN] = info.fes.align;
  windows.crop[PROC_CROP_FES] = info.fes.crop;
  for (std::uint32_t i = 0; i < kBackEndOutputs; ++i) windows.crop[PROC_CROP_MAIN + i] = info.output[i].crop;
  windows.crop[PROC_CROP_YCC] = info.ycc.crop;
  windows.crop[PROC_CROP_YCC_CAPTURE] = info.ycc.captureCrop;
  return windows;
}

sProcWindowSize Sizes(const sDSCChannelInfo& info) {
  sProcWindowSize sizes;
  sizes.size[PROC_SIZE_SENSOR] = {info.configuration.sensor.width, info.configuration.sensor.height};
  sizes.size[PROC_SIZE_FES] = {info.fes.width, info.fes.height};
  for (std::uint32_t i = 0; i < kBackEndOutputs; ++i)
    sizes.size[PROC_SIZE_MAIN + i] = {info.output[i].width, info.output[i].height};
  return sizes;
}

// A second exposure lies below the image in the sensor's output.
void Adopt(sDSCConfiguration& configuration, const sCICConfigurationGet& answer) {
  const sRectSize image = answer.interleaved ? sRectSize{answer.imageData.width, answer.imageData.height}
                                             : sRectSize{answer.width, answer.height};
  configuration.answer = answer;
  configuration.sensor = {0, 0, image.width, image.height};
  configuration.rawWidth = static_cast<std::uint16_t>(image.width);
  configuration.rawHeight = static_cast<std::uint16_t>(image.height);
  configuration.frameRate = answer.frameRate;
  configuration.horizontalBinning = answer.horizontalBinning;
  configuration.verticalBinning = answer.verticalBinning;
  configuration.binningPattern = answer.binningPattern;
  if (!configuration.hostFormat) {
    configuration.pixelFormat = answer.pixelFormat;
    configuration.packType = answer.packType;
  }
  configuration.blackLevel = answer.blackLevel;
  configuration.whiteLevel = answer.pixelMaxValue;
  configuration.hdr = answer.hdr;
  configuration.nonQuadra = answer.nonQuadra;
}

// The whole image goes through the front-end scaler to every output. `shift` halves the scaler's output.
void ScalerReset(sDSCChannelInfo& info, std::uint32_t shift) {
  const sBTRect& sensor = info.configuration.sensor;
  sDSCFrontEndScaler& fes = info.fes;
  fes.align = info.zoom.sensorCrop = sensor;
  fes.crop = fes.crop1x = {0, 0, sensor.width >> fes.sideBySideShift, sensor.height};
  fes.width = static_cast<std::uint16_t>(std::min(sensor.width >> shift, fes.crop.width));
  fes.height = static_cast<std::uint16_t>(sensor.height >> shift);
  fes.size1x = {fes.width, fes.height};
  const sBTRect whole = {0, 0, fes.width, fes.height};
  for (sDSCOutput& output : info.output) output.crop = whole;
  info.ycc.crop = info.ycc.captureCrop = whole;
}

void WindowsReset(sDSCStatistics& statistics) {
  std::ranges::fill(statistics.weights, kWindowWeight);
  for (std::size_t i = 0; i < std::size(statistics.coordinates); i += 4) {
    statistics.coordinates[i] = statistics.coordinates[i + 1] = 0;
    statistics.coordinates[i + 2] = statistics.width;
    statistics.coordinates[i + 3] = statistics.height;
  }
}

void WindowsScale(sDSCStatistics& statistics, std::uint32_t width, std::uint32_t previousWidth) {
  std::copy(std::begin(statistics.coordinates), std::end(statistics.coordinates), statistics.savedCoordinates);
  if (previousWidth == 0) return;
  const std::uint64_t factor = (static_cast<std::uint64_t>(width) << 8) / previousWidth;
  for (std::uint32_t& coordinate : statistics.coordinates)
    coordinate = static_cast<std::uint32_t>(coordinate * factor >> 8);
}

void WindowsRestore(sDSCStatistics& statistics) {
  std::copy(std::begin(statistics.savedCoordinates), std::end(statistics.savedCoordinates), statistics.coordinates);
}

// The filter takes the flash's limits in lines and ticks.
sAEMainFlashParams MainFlashParams(const sDSCChannelInfo& info, const sCICConfigurationGet& answer, bool hasStrobe) {
  constexpr std::uint64_t kFlashFramesMax = 8;
  return {.preflash = {{4, 0}, {0, 0}},
          .mainFlashTarget = 200,
          .flashFrameLines = hasStrobe ? CStrobeDriver::strobe_hi_period_frames * answer.frameSize : 0,
          .minFlashRatio = 1,
          .maxFlashExposure = Saturate<std::uint32_t>(kFlashFramesMax * answer.frameSize * answer.lineLength),
          .maxFlashAnalogGain = info.exposure.maxGain,
          .maxFlashDigitalGain = kDigitalGain1x};
}

}  // namespace

int CDSControllerBase::ChannelConfigSelect(std::uint64_t channel, std::uint32_t configuration,
                                           std::uint32_t contextSwitch, eContextSwitchConfiguration context) {
  TracePoint(KTRACE_EVENT_DSC_CONFIG_SELECT);
  sDSCChannelInfo& info = Channel(channel);
  info.configuration.chosen = true;
  const std::uint32_t previousWidth = info.configuration.sensor.width;
  const bool keeps = contextSwitch & kKeepExposureAndWindows;

  info.fes.sideBySideShift = static_cast<std::uint8_t>(Tuning(info).IspConfigurationParamGet(configuration).preScaleX);

  sCICHwInfo hardware;
  int result = info.capture->HwInfoGet(channel, &hardware, false);
  if (hardware.hasSensor) {
    result = SensorConfigure(info, hardware, configuration, context, keeps);
  } else {
    sCICConfigurationGet answer;
    answer.width = kWidthWithoutSensor;
    answer.height = kHeightWithoutSensor;
    Adopt(info.configuration, answer);
    ScalerReset(info, 0);
  }
  info.configuration.selected = static_cast<std::uint16_t>(configuration);

  info.statistics.width = info.configuration.sensor.width >> info.fes.sideBySideShift;
  info.statistics.height = info.configuration.sensor.height;
  if (!keeps) {
    WindowsReset(info.statistics);
  } else if (context == CONTEXT_NORMAL) {
    WindowsRestore(info.statistics);
  } else {
    WindowsScale(info.statistics, info.configuration.sensor.width, previousWidth);
  }

  DetermineFlowType(info);
  info.ae->ConfigurationInfoSet(channel, info.configuration.answer.integrationMargin, false, kApplyNow);
  WindowSwitchesSet(info);
  return result;
}

void CDSControllerBase::WindowSwitchesSet(const sDSCChannelInfo& info) {
  CProcWindowService* windows = CProcWindowService::instance;
  if (!windows) return;
  const auto channel = static_cast<std::uint8_t>(info.channel);
  windows->SbsStillEnableSet(channel, info.module.sideBySideStill);
  windows->FsclEnableSet(channel, info.fes.isCropped, false);
  windows->AuxSclCascadeEn(channel, info.zoom.cascade);
}

int CDSControllerBase::SensorConfigure(sDSCChannelInfo& info, const sCICHwInfo& hardware, std::uint32_t configuration,
                                       eContextSwitchConfiguration context, bool keepExposure) {
  const std::uint64_t channel = info.channel;
  info.capture->ConfigurationSet(channel, configuration, kApplyNow);
  // The normal context of a configuration may be another one. That is meant only when a switch of contexts ends.
  sCICConfigurationGet answer;
  info.capture->ConfigurationGet(channel, configuration, &answer, keepExposure ? context : CONTEXT_NONE);
  Adopt(info.configuration, answer);

  const bool isQuadra = QuirksOf(hardware.sensorId).quadra.Has(configuration);
  ScalerReset(info, isQuadra);
  if (isQuadra) info.capture->QudraFullResCaptureEnable(channel, QUADRA_FULL_CAPTURE);
  info.capture->CaptureConfig(channel, info.configuration.rawWidth, info.configuration.rawHeight, nullptr,
                              info.configuration.rawWidth >> isQuadra, info.configuration.rawHeight >> isQuadra,
                              kApplyNow);
  info.capture->PDAFInfoGet(channel, static_cast<std::int32_t>(configuration), &info.configuration.pdaf);

  if (!keepExposure) {
    AEConfigure(info, configuration, answer);
    info.capture->InitExposureTimeSet(channel, kInitialExposure, kApplyNow);
  }
  const int result =
      info.capture->HighFPSAFConfig(channel, info.focus.highFrameRateRequested && info.focus.highFrameRate);
  const sAEMainFlashParams flash = MainFlashParams(info, answer, hardware.hasStrobe);
  info.ae->MainFlashParamsSet(channel, &flash, kApplyNow);
  return result;
}

int CDSControllerBase::ChannelResetBase(std::uint64_t channel, std::uint32_t configuration) {
  TracePoint(KTRACE_EVENT_DSC_CHANNEL_RESET);
  sDSCChannelInfo& info = Channel(channel);
  ChannelConfigSelect(channel, configuration, 0, CONTEXT_NORMAL);
  Set1xZoomFactor(channel);
  InitProcWindowService(channel);

  // The crops refer to the scaler's output, and cannot be larger than it.
  for (sDSCOutput& output : info.output) output.crop = {0, 0, info.fes.width, info.fes.height};
  int result = info.capture->StreamingModeSet(channel, STREAMING_OTF, kApplyNow);
  if (info.faceDetection.state == sDSCFaceDetection::STARTED) result = FDStop(info);
  if (info.faceDetection.state == sDSCFaceDetection::ENABLED) result = FDDisable(info);

  info.configuration.selected = info.configuration.requested = static_cast<std::uint16_t>(configuration);
  static_cast<sDSCZoomProgress&>(info.zoom) = {};
  info.multiCam.zoomed = 0;
  std::fill(std::begin(info.multiCam.lastZoom), std::end(info.multiCam.lastZoom), 0);
  BufferInputConfigure(info);
  TracePoint(KTRACE_EVENT_DSC_CONFIG_SELECT_DONE);
  return result;
}

int CDSControllerBase::InitProcWindowService(std::uint64_t channel) {
  sDSCChannelInfo& info = Channel(channel);
  info.fes.isCropped = false;
  WindowSwitchesSet(info);
  ProcWindowUpdate(info, CProcWindowService::kAll, CProcWindowService::kAll);
  return 0;
}

void CDSControllerBase::ProcWindowUpdate(const sDSCChannelInfo& info, std::uint32_t cropMask, std::uint32_t sizeMask) {
  if (!CProcWindowService::instance) return;
  const sProcWindowRect crops = Crops(info);
  const sProcWindowSize sizes = Sizes(info);
  const bool whole = cropMask == CProcWindowService::kAll;
  CProcWindowService::instance->ProcWindowSet(static_cast<std::uint8_t>(info.channel), 0, &crops, &sizes, false,
                                              cropMask, sizeMask, VISION_PIPE_DEFAULT, PDE_PIPELINE_DEFAULT,
                                              {.sbs = info.fes.sideBySide,
                                               .doubleWidth = info.fes.sideBySideShift != 0,
                                               .setVision = whole,
                                               .setDepth = whole});
}

// Capture describes a configuration that it does not know as one without pixels.
int CDSControllerBase::ConfigurationRead(const sDSCChannelInfo& info, std::uint32_t configuration,
                                         sCICConfigurationGet* answer) {
  const int result = info.capture->ConfigurationGet(info.channel, configuration, answer, CONTEXT_NONE);
  return result == 0 && answer->width == 0 ? kFailed : result;
}

bool CDSControllerBase::ConfigurationExists(const sDSCChannelInfo& info, std::uint32_t configuration) {
  sCICHwInfo hardware;
  info.capture->HwInfoGet(info.channel, &hardware, false);
  sCICConfigurationGet answer;
  return hardware.hasSensor ? ConfigurationRead(info, configuration, &answer) == 0 : configuration < kNoConfiguration;
}

int CDSControllerBase::ControlLoopInit(std::uint64_t channel, std::uint32_t) {
  sDSCChannelInfo& info = Channel(channel);
  info.ae->MaxDGSet(channel, kDigitalGain1x);
  sCICHwInfo hardware;
  int result = info.capture->HwInfoGet(channel, &hardware, false);
  if (hardware.hasSensor) {
    sCICInfo capture;
    const int status = info.capture->InfoGet(channel, &capture);
    if (result == 0) result = status;
    if (info.awb) info.awb->SensorClockFreqSet(channel, capture.sensorClock);
  }
  const int absolute = ConfigABSColorCal(info);
  const int dual = ConfigDualColorReCalData(info);
  GetIdealColorCalData(info);
  if (result != 0) return result;
  return absolute != 0 ? absolute : dual;
}

void CDSControllerBase::DetermineFlowType(sDSCChannelInfo& info) {
  const bool isDual = info.flow.dual && channels_ >= 2;
  info.flow.type = isDual ? 1 : 0;
  info.flow.connectionMode = isDual ? 1 : 3;
  info.tone.blockParameter = isDual ? 2 : 4;
}
