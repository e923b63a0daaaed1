// Configures the processing blocks, the crops and the outputs of a channel from its record.

#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/controller/target/SensorQuirks.h"
#include "camfirm/common/misc/SensorConfigMode.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/OutputTables.h"
#include "camfirm/controller/target/Tq8/ProxyComponents.h"
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/params/Bt709Curve.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/DPC/CDPCVorte.h"
#include "camfirm/service/CNoiseModel.h"

namespace {

// Programs the processing blocks, crops and outputs of a channel from the values in its record.
// ProcessingPipeInit and StaticDPCSetup load what depends on the sensor and its mode, while
// CropRegionSet takes a finished geometry and passes it on in turn to the output scalers, the
// statistics, lens shading, the block regions and the front-end scaler. The geometry must
// therefore be complete in the record before CropRegionSet runs; raw reprocessing replaces it
// there and calls the same method. Flags and sizes kept in the record decide which steps are
// repeated, so a stop clears some of them to make the next start send everything again.
constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8";

constexpr std::uint16_t kLowLightLux = 5;
constexpr sRectSize kMinLTMGridSize = {544, 416};

// Keeps the low 16 bits without a check, so 65537 would become 1. Callers have to pass sizes that
// fit.
std::uint16_t Low16(std::uint32_t value) { return static_cast<std::uint16_t>(value); }

// Relies on the windows of the outputs following PROC_WINDOW_MAIN in the order of eBackEndOutput.
// A value inserted in one enumeration alone would send crops to the wrong window.
eProcWindow WindowOf(eBackEndOutput output) {
  return static_cast<eProcWindow>(PROC_WINDOW_MAIN + std::uint32_t{output});
}

// Where the processed image lies on the sensor, in unbinned pixels.
sLSParamsCropped ShadingCrop(const sDSCChannelInfo& info) {
  const sDSCConfiguration& configuration = info.configuration;
  // The binning values serve as shift counts, so they are powers of two: 0 is unbinned, 1 halves a
  // side and 2 quarters it.
  const std::uint16_t shiftX = configuration.horizontalBinning;
  const std::uint16_t shiftY = configuration.verticalBinning;
  const sBTRect& crop = info.zoom.sensorCrop;
  // The zoom crop counts binned pixels from the corner of the sensor mode's own crop, which is
  // added unshifted because it is already unbinned. With a shift of 1, a zoom crop at x 100 with
  // width 2000 and a mode crop at x 8 give x 208 and width 4000.
  return {.width = crop.width << shiftX,
          .height = crop.height << shiftY,
          .x = (crop.x << shiftX) + configuration.answer.crop.x,
          .y = (crop.y << shiftY) + configuration.answer.crop.y,
          .shiftX = shiftX,
          .shiftY = shiftY,
          .imageWidth = info.fes.width,
          .imageHeight = info.fes.height,
          .imageWindow = {0, 0, info.fes.width, info.fes.height},
          .sensorWindow = info.fes.crop,
          .sensorWidth = Low16(configuration.sensor.width << shiftX),
          .sensorHeight = Low16(configuration.sensor.height << shiftY),
          .binned = shiftX != 0 || shiftY != 0};
}

}  // namespace

// Needs the capture object, the defect filter and the selected configuration in place, since it
// uses them unconditionally. The result is that of the phase detection set-up alone.
int CDSControllerTq8::ProcessingPipeInit(std::uint64_t channel, std::uint32_t) {
  sDSCChannelInfo& info = Channel(channel);
  const sDSCConfiguration& configuration = info.configuration;
  sCICHwInfo hardware;
  info.capture->HwInfoGet(channel, &hardware, false);

  bayerProc_->ComponentEnable(channel, dsc::kRawBlackLevel, true, kApplyNow);
  // The same flag guards the shading geometry in CropRegionSet, so the block is not enabled for a
  // channel whose geometry is left unset.
  bayerProc_->ComponentEnable(channel, dsc::kRawLensShading, info.lensShading.configured, kApplyNow);
  bayerProc_->ComponentEnable(channel, dsc::kRawScaler, true, kApplyNow);
  bayerProc_->ComponentEnable(channel, dsc::kRawFixedPatternNoise, false, kApplyNow);
  bayerProc_->ComponentEnable(channel, dsc::kRawHighlightRecovery, false, kApplyNow);
  const std::uint32_t bits = RawPixelCountGet(static_cast<eFEPixelFormat>(configuration.pixelFormat));
  // BlackLevelSet repeats this call with the same gain, clip, white level and bit count when the
  // level changes during a stream. A change to these arguments has to be made in both places, or a
  // property write would alter more than the level.
  for (const eColorChannel color : {COLOR_GR, COLOR_GB, COLOR_R, COLOR_B})
    bayerProc_->BLCConfig(channel, color, dsc::kUnitGain, configuration.blackLevel, 0, dsc::kBlackLevelClip,
                          configuration.whiteLevel, bits);
  bayerProc_->RNFEnable(channel, Extension(info).spatialFilter.rnfPair[1], kApplyNow);
  bayerProc_->RNFBinningModeSet(channel, static_cast<std::uint8_t>(configuration.horizontalBinning),
                                static_cast<std::uint8_t>(configuration.verticalBinning));
  Extension(info).defectPixels->LowLightLuxSet(kLowLightLux, QuirksOf(hardware.sensorId).correctsLowLight);
  bayerProc_->SBSEnable(channel, info.fes.sideBySide, kApplyNow);

  noiseColorProc_->ComponentEnable(channel, dsc::kColorHistogram, true, kApplyNow);
  algoctl::Curve gamma = algoctl::baseGammaTable1;
  noiseColorProc_->GammaMemAccess(channel, gamma.data(), 0, 0, gamma.size(), true, kApplyNow);
  noiseColorProc_->ComponentEnable(channel, dsc::kColorPostProcessing, false, kApplyNow);
  noiseColorProc_->ComponentEnable(channel, dsc::kColorHueSaturation, false, kApplyNow);

  // The result is held back until the noise models are installed, so a failure here does not keep
  // them from the service.
  const int result = bayerProc_->PDAFSensorSet(channel, configuration.pdaf);
  NoiseModelsInstall(info);
  return result;
}

// The modes that the host has not characterised share the full mode's noise. The host may send its models before or
// after it has selected a configuration, so they are installed then and at each start.
void CDSControllerTq8::NoiseModelsInstall(sDSCChannelInfo& info) {
  sDSCConfiguration& configuration = info.configuration;
  const auto mode = static_cast<eCIspCameraConfigModeEnum>(
      GetSensorConfigMode(configuration.horizontalBinning, configuration.verticalBinning, configuration.binningPattern,
                          configuration.hdr, configuration.nonQuadra, configuration.sensorVariant));
  const sSensorNoiseModel& full = configuration.noiseModel[SENSOR_MODE_FULL];
  // The copy carries the set flag along. At the next call these modes count as characterised and
  // keep what they have, and a model that the host sent for one of them is not overwritten.
  for (const eCIspCameraConfigModeEnum other : {SENSOR_MODE_NON_QUADRA, SENSOR_MODE_HDR})
    if (full.set && !configuration.noiseModel[other].set) configuration.noiseModel[other] = full;

  CNoiseModel* service = CNoiseModel::instance;
  // The copies made above stay in the record, so a later call finds them there once the service
  // exists.
  if (!service) return;
  const auto channel = static_cast<std::uint8_t>(info.channel);
  // The full mode's model goes in beside that of the current mode. If the current mode is the full
  // one, both calls carry the same model.
  service->SensorNoiseModelSet(channel, info.module.sensorId, &full, SENSOR_MODE_FULL, false);
  service->SensorNoiseModelSet(channel, info.module.sensorId, &configuration.noiseModel[mode], mode, false);
}

// Loads one defect table for stills and one for the preview, each looked up by its sensor mode.
// The caller gets the result of the preview table.
int CDSControllerTq8::StaticDPCSetup(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  const sDSCReprocess& stills = info.reprocess;
  const std::uint16_t preview = info.configuration.selected;
  // Picks the sensor mode whose defects apply to stills. With preview mode 2 and capture mode 5,
  // full quadra capture gives 2 and on-demand gives 5. Other quadra modes give 5 too, but fall
  // back to 2 when the capture mode is kNoConfiguration.
  const bool stillsAsPreview = stills.quadraMode == QUADRA_FULL_CAPTURE ||
                               (stills.quadraMode != QUADRA_ON_DEMAND && stills.captureMode == kNoConfiguration);
  const std::uint16_t still = stillsAsPreview ? preview : stills.captureMode;

  sCImageSensorStaticDefecTableInfo defects;
  std::uint32_t count = 0;
  info.capture->SensorDefectTableGet(channel, still, &defects, &count, nullptr, false);
  bayerProc_->DefectivePixelTableConfig(channel, defects.table, static_cast<std::uint32_t>(defects.size),
                                        IMAGE_CAPTURE_STILL, still);

  // Emptied first, so that a lookup which fills nothing in cannot pass the stills' table off as
  // the preview's.
  defects = {};
  info.capture->SensorDefectTableGet(channel, preview, &defects, &count, nullptr, info.configuration.sensorVariant);
  // The preview's table goes to the defect filter as well as to the hardware block. The filter
  // takes the number of entries, the block the table's size.
  Extension(info).defectPixels->StaticDefectsTableSet(defects.table, defects.count);
  return bayerProc_->DefectivePixelTableConfig(channel, defects.table, static_cast<std::uint32_t>(defects.size),
                                               IMAGE_CAPTURE_PREVIEW, preview);
}

// Pushes the whole geometry of the record to the hardware, and can be called again whenever the
// record changes. The result comes from the last step reached, which is the front-end scaler or,
// on the early return, the block regions; the results of the crops and of lens shading are not
// passed on.
int CDSControllerTq8::CropRegionSet(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  OutputCropSet(info);
  // Raw frames may each bring another geometry, so their windows are set at every call. A paused
  // stream that lends its flow to such frames keeps the windows it has.
  if (!info.statistics.windowsSet || (info.reprocess.IsRaw() && !info.flow.inStandby)) {
    StatWindowsSet(channel, Extension(info).statistics);
    info.statistics.windowsSet = info.flow.HasStarted();  // Until then the host may crop anew.
  }

  if (info.lensShading.configured) {
    sLSParamsCropped crop = ShadingCrop(info);
    info.lsc->LSParamsCroppedImageSet(&crop, kApplyNow);
    // The filter has been given the zoom crop, but the block takes the size of the whole front-end
    // image, again in unbinned pixels: an image width of 2016 with a shift of 1 becomes 4032. This
    // has to come after the filter's call, because both use the same structure.
    crop.width = std::uint32_t{crop.imageWidth} << crop.shiftX;
    crop.height = std::uint32_t{crop.imageHeight} << crop.shiftY;
    bayerProc_->LSParamsCroppedImageSet(channel, &crop);
  }
  const auto mode = static_cast<eLSMode>(info.lensShading.mode);
  // Filter and block are told the same mode, also when shading is not configured, so that the two
  // do not drift apart.
  info.lsc->LensShadingModeSet(mode, kApplyNow);
  bayerProc_->LensShadingModeSet(channel, mode);

  const int result = ProcWindowRegionSet(channel, info.configuration.selected);
  // Side by side, the front-end scaler works only if the host has sized it. A stop has switched it off.
  if (info.fes.sideBySide && !info.fes.cropActive) return result;
  bayerProc_->FSCLCropSet(channel, &info.fes.crop);
  return bayerProc_->FSCLOutputSizeSet(channel, info.fes.width, info.fes.height);
}

void CDSControllerTq8::ScalerOutputSet(const sDSCChannelInfo& info, eBackEndOutput index) {
  const sDSCOutput& output = info.output[index];
  const dsc::ScalerFormat format = dsc::ScalerFormatOf(output.pixelFormat);
  besProc_->OutputFormatSet(info.channel, static_cast<eBESProcOutputFormat>(format.format),
                            static_cast<eBESProcOutputPackType>(format.packType), index, output.compressed);
  besProc_->OutputSizeSet(info.channel, Low16(output.width), Low16(output.height), Low16(output.paddingRows),
                          Low16(output.bufferWidth), Low16(output.bufferHeight), index);
}

// Sets format, size and colour range of the three outputs. The result is that of the capture
// output's window, the last in the loop.
int CDSControllerTq8::OutputConfigSet(sDSCChannelInfo& info) {
  int result = 0;
  for (const eBackEndOutput index : {OUTPUT_MAIN, OUTPUT_SCL1, OUTPUT_CAPTURE}) {
    const sDSCOutput& output = info.output[index];
    ScalerOutputSet(info, index);
    OutputColorRangeConfig(info, static_cast<eCIspVOutputColorRangeModes>(output.colorRange), index);
    const sRectSize size = {output.width, output.height};
    // The null crop leaves this call to the size; crops go through OutputCropSet.
    result = info.capture->ProcWindowSizeSet(info.channel, WindowOf(index), nullptr, &size);
  }
  info.preview.outputsChanged = false;
  return result;
}

// An unknown range returns before anything is written, so the previous conversion stays whole. The
// main and SCL1 outputs share the conversion of the video flow, and OutputConfigSet handles SCL1
// second, so its range is the one written last.
int CDSControllerTq8::OutputColorRangeConfig(sDSCChannelInfo& info, eCIspVOutputColorRangeModes mode,
                                             eBackEndOutput output) {
  const dsc::ColorConversion* conversion = dsc::ColorConversionOf(mode);
  if (!conversion) {
    if (LogsErrors()) FFW_ERROR("Unknown color range %u, the conversion stays as it is", unsigned{mode});
    return kFailed;
  }
  // Fields that are not filled in below stay zero. The upper clip limits are opened to 65535, the
  // top of the 16-bit range, so that limiting is left to the matrix and the offsets.
  sCLRProcCSCSettings settings = {};
  std::ranges::copy(conversion->offset, settings.outputOffset);
  std::ranges::fill(settings.clipMax, UINT16_MAX);
  const eAlgoControlFlowType flow = output == OUTPUT_CAPTURE ? ALGOCONTROL_FLOW_STILL : ALGOCONTROL_FLOW_VIDEO;
  noiseColorProc_->CSCCoefficientsSet(info.channel, conversion->matrix, flow, kApplyNow);
  return noiseColorProc_->CSCConfigSet(info.channel, &settings, flow, kApplyNow);
}

// The scaler gets the crop in every case. What capture is told depends on the output and on the
// flow: nothing for a preview output before the start, the crop alone while it runs, and crop with
// size for the capture output or after a change of windows.
int CDSControllerTq8::OutputCropSet(sDSCChannelInfo& info, eBackEndOutput index) {
  FFW_ASSERT(index < kBackEndOutputs);
  sDSCOutput& output = info.output[index];
  const int result = besProc_->ScalerCropSet(info.channel, &output.crop, index);
  if (index != OUTPUT_CAPTURE && !info.preview.windowsChanged) {
    // A stream takes each frame's crop from capture; one that starts gets it with the zoom.
    if (!info.flow.HasStarted()) return result;
    return result | info.capture->ProcWindowSizeSet(info.channel, WindowOf(index), &output.crop, nullptr);
  }
  const sRectSize size = {output.width, output.height};
  return info.capture->ProcWindowSizeSet(info.channel, WindowOf(index), &output.crop, &size);
}

int CDSControllerTq8::OutputCropSet(sDSCChannelInfo& info) {
  OutputCropSet(info, OUTPUT_MAIN);
  OutputCropSet(info, OUTPUT_SCL1);
  int result = OutputCropSet(info, OUTPUT_CAPTURE);
  // The flag is cleared after the three calls above because each of them reads it to decide
  // whether its size must go along. Cleared earlier, the preview windows would keep their old
  // sizes.
  if (std::exchange(info.preview.windowsChanged, false)) {
    result |= info.capture->ProcWindowSizeSet(info.channel, PROC_WINDOW_YCC, &info.ycc.crop, nullptr);
    result |= info.capture->ProcWindowSizeSet(info.channel, PROC_WINDOW_YCC_CAPTURE, &info.ycc.captureCrop, nullptr);
  }
  return result;
}

// The raw blocks work on the whole sensor image, the tone blocks on the front end's output. Side
// by side, the tone area is one quarter of the sensor at the origin: 4000 by 3000 gives 2000 by
// 1500.
int CDSControllerTq8::ProcWindowRegionSet(std::uint64_t channel, std::uint32_t) {
  const sDSCChannelInfo& info = Channel(channel);
  RawRegionsSet(info);
  const sBTRect& sensor = info.configuration.sensor;
  return ToneRegionsSet(channel, info.fes.sideBySide ? sBTRect{0, 0, sensor.width / 2, sensor.height / 2}
                                                     : sBTRect{0, 0, info.fes.width, info.fes.height});
}

void CDSControllerTq8::RawRegionsSet(const sDSCChannelInfo& info) {
  const sBTRect whole = {0, 0, info.configuration.sensor.width, info.configuration.sensor.height};
  for (const auto component :
       {dsc::kRawBlackLevel, dsc::kRawWhiteBalance, dsc::kRawLensShading, dsc::kRawDefects, dsc::kRawNoiseFilter})
    bayerProc_->ComponentRegionSet(info.channel, component, &whole, kApplyNow);
  // The optical centre is taken as the middle of the image, so 4000 by 3000 gives 2000 and 1500.
  // Crop and zoom do not move it.
  bayerProc_->RNFOptCenterSet(info.channel, Low16(whole.width / 2), Low16(whole.height / 2));
}

// Local tone mapping gets its grid before the blocks get their region. The result is that of the
// histogram, the last component.
int CDSControllerTq8::ToneRegionsSet(std::uint64_t channel, const sBTRect& area) {
  UpdateLTMParam(channel, area);
  int result = 0;
  for (const auto component : {dsc::kColorNoiseFilter, dsc::kColorLocalToneMapping, dsc::kColorHistogram})
    result = noiseColorProc_->ComponentRegionSet(channel, component, &area, kApplyNow);
  return result;
}

void CDSControllerTq8::UpdateLTMParam(std::uint64_t channel, const sBTRect& area) {
  // Both sides must reach the minimum: 640 by 400 fails on its height. The block then keeps the
  // grid it had, while the gain below still follows the new size.
  if (area.width >= kMinLTMGridSize.width && area.height >= kMinLTMGridSize.height) {
    const sLTMBlockGeometry grid = CLTMCoreLTM51::GetLTMBlockSize(area.width, area.height);
    noiseColorProc_->LTMGridConfig(channel, grid.x.phase, grid.y.phase, Low16(grid.x.blockSize),
                                   Low16(grid.y.blockSize), kApplyNow);
  }
  // The gain map has one entry for 8 by 8 pixels, so 1920 by 1080 gives 240 by 135. A remainder is
  // dropped.
  noiseColorProc_->LTMCompGainConfig(channel, Low16(area.width / 8), Low16(area.height / 8), kApplyNow);

  sDSCChannelInfo& info = Channel(channel);
  sDSCToneMapping& tone = info.tone;
  // Resetting the filter throws away its state, so that happens only when the size or the block
  // parameter has changed. A stop sets localWidth to 0, which matches no real area and so forces
  // the reset at the next start.
  if (tone.localWidth == area.width && tone.localHeight == area.height && tone.localParameter == tone.blockParameter)
    return;
  info.ltm->InitParamsSet(Low16(area.width), Low16(area.height), static_cast<eLTMMode>(tone.blockParameter));
  info.ltm->ParamsReset(Low16(area.width), Low16(area.height));
  tone.localWidth = area.width;
  tone.localHeight = area.height;
  tone.localParameter = tone.blockParameter;
}
