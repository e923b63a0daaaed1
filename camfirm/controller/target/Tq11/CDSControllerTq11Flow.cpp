// Where generation 11 configures a channel's flow differently from generation 8.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/controller/target/SensorQuirks.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/controller/target/Tq8/ProxyComponents.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/params/NoiseParams.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/VisionProc/CVisionResize.h"
#include "camfirm/service/CPipelineDecimationService.h"

namespace {

// DetermineFlowType puts this in the zoom options while dual rescale is on, after ConnectionDecide
// has run, so it replaces whatever alignment that call leaves there.
constexpr std::uint16_t kDualRescaleAlignment = 16;
constexpr std::uint16_t kVersionWithMBNR = 0x71a;
constexpr std::uint8_t kMBNRLevels = 5;

// The largest centred part of the sensor that has the output's aspect ratio.
sBTRect CentredCrop(const sBTRect& sensor, std::uint16_t outputWidth, std::uint16_t outputHeight) {
  // The smaller ratio is the one that lets both sides fit. A 4000x3000 sensor with a 216x256
  // output gives min(18.52, 11.72), so the height limits the crop: it becomes 2530x3000 at x =
  // 734, y = 0.
  const float scale =
      std::min(static_cast<float>(sensor.width) / outputWidth, static_cast<float>(sensor.height) / outputHeight);
  // The product can come out slightly above the sensor's size through float rounding. The limit
  // keeps the unsigned subtractions below from wrapping, and the mask keeps sizes and offsets
  // even.
  const std::uint32_t width = std::min(Saturate<std::uint32_t>(scale * outputWidth), sensor.width) & ~1u;
  const std::uint32_t height = std::min(Saturate<std::uint32_t>(scale * outputHeight), sensor.height) & ~1u;
  return {(sensor.width - width) / 2 & ~1u, (sensor.height - height) / 2 & ~1u, width, height};
}

// Fills in what the host has left unset.
void VisionDefaultsSet(sDSCChannelInfoTq8& extension, const sBTRect& sensor) {
  sDSCVisionOutput& vision = extension.vision;
  // Width and height count as one setting, so if either is zero both are replaced. This comes
  // before the crop, whose aspect ratio follows the output and which divides by both numbers.
  if (vision.width == 0 || vision.height == 0) {
    vision.width = 216;
    vision.height = 256;
    extension.visionResize->OutputSizeSet(vision.width, vision.height);
  }
  if (vision.crop.width == 0 || vision.crop.height == 0) {
    vision.crop = CentredCrop(sensor, vision.width, vision.height);
    extension.visionResize->InputCropSet(&vision.crop);
  }
}

}  // namespace

// Settles side-by-side mode and dual rescale first, then the connection, the flow type and the
// duty cycle. The flags stay in info.fes because later steps, such as PreCameraStartConfig and
// ProcWindowRegionSet, read them from there.
void CDSControllerTq11::DetermineFlowType(sDSCChannelInfo& info) {
  const std::uint16_t configuration = info.configuration.selected;
  CSensorTuningParam& tuning = Tuning(info);
  SecondaryFocusDecide(info);
  const std::uint8_t request = info.overrides.sideBySide;
  // The host's override wins in both directions: zero turns the mode off even where the tuning
  // would enable it. Only kUnset leaves the choice to the tuning of the selected configuration.
  info.fes.sideBySide = request != sDSCOverrides::kUnset ? request != 0 : tuning.EnableSBS(configuration);
  info.capture->SBSEnable(info.channel, info.fes.sideBySide);
  info.fes.dualRescale = info.fes.sideBySideShift != 0;
  algoControl_->DualRsclEnable(info.channel, info.fes.dualRescale, info.fes.dualRescale);

  ConnectionDecide(info);
  if (info.fes.dualRescale) info.zoom.option.fesAlignX = kDualRescaleAlignment;
  // A simulated sensor takes the back-end flow instead of the tuning's. A forced flow type takes
  // precedence over both.
  const std::uint32_t usual = QuirksOf(info.module.sensorId).simulated
                                  ? FLOW_STREAMING_BACK_END
                                  : tuning.IspConfigurationParamGet(configuration).flowType;
  FlowTypeSet(info, info.ForcedFlowType().value_or(usual));
  // DutyCycleSelect looks only at channels marked as streaming, so this channel's own rate is
  // passed in to be counted in any case.
  DutyCycleSelect(info.configuration.frameRate);
}

// Algorithm control forgets this when the channel stops, but the frames of the next stream are as wide. A stored frame
// names its own width.
void CDSControllerTq11::PreCameraStartConfig(sDSCChannelInfo& info) {
  algoControl_->DualRsclEnable(info.channel, info.fes.dualRescale, info.fes.dualRescale);
}

// A camera that doesn't stream may have been configured after this one.
void CDSControllerTq11::UpdateDecimationConfig(std::uint64_t channel) {
  DutyCycleSelect(Channel(channel).configuration.frameRate);
}

// All channels share the duty cycles, and the slowest stream decides.
void CDSControllerTq11::DutyCycleSelect(std::uint16_t frameRate) {
  struct Band {
    std::uint32_t maxFramesPerSecond;
    eDutyCycleGroup group;
    std::uint32_t rate;
  };
  // The rows must stay in ascending order, since the first match is taken. The last limit admits
  // every rate, so the search always finds a row and its result can be dereferenced.
  constexpr Band kBands[] = {
      {30, DUTY_EVERY_FRAME, 30}, {60, DUTY_60_FPS, 60}, {120, DUTY_120_FPS, 120}, {~0u, DUTY_240_FPS, 240}};

  CPipelineDecimationService* decimation = CPipelineDecimationService::instance;
  if (!decimation) return;
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (Channel(channel).flow.streaming) frameRate = std::min(frameRate, Channel(channel).configuration.frameRate);
  // Frame rates have eight fractional bits, and the division drops the fraction. A rate of 7910,
  // about 30.9 frames per second, therefore still falls in the first band.
  const Band& band =
      *std::ranges::find_if(kBands, [=](const Band& row) { return frameRate / 256u <= row.maxFramesPerSecond; });
  if (!decimation->GroupSelect(band.group, static_cast<float>(band.rate))) return;
  if (band.group == DUTY_EVERY_FRAME || previewFrameRate_ == kNoFrameRate) return;

  // The ratio comes from the band's nominal rate, not from the stream's own. With a preview of 30
  // frames per second, a stream of 90 falls in the band of 120 and gives 120 / 30 = 4. A stream no
  // faster than the preview gives 1.
  const std::uint32_t ratio = frameRate <= previewFrameRate_ ? 1 : Quotient(band.rate, previewFrameRate_ / 256u);
  int index = -1, group = -1;
  decimation->AddOrModifyOneConfig(CPipelineDecimationService::kPreview, 0, 1, ratio, index, group);
}

int CDSControllerTq11::ProcWindowRegionSet(std::uint64_t channel, std::uint32_t) {
  const sDSCChannelInfo& info = Channel(channel);
  const sBTRect sensor = {0, 0, info.configuration.sensor.width, info.configuration.sensor.height};
  const sBTRect scaled = {0, 0, info.fes.width, info.fes.height};
  const bool sideBySide = info.fes.sideBySide;
  RawRegionsSet(info);
  // In side-by-side mode the histogram's region is given in sensor size, otherwise in the size of
  // the scaled frame.
  noiseColorProc_->ComponentRegionSet(channel, dsc::kColorBHistogram, sideBySide ? &sensor : &scaled, kApplyNow);
  // The flag serves as a shift of 0 or 1, so side-by-side mode halves both dimensions: 1920x1080
  // becomes 960x540.
  const int result = ToneRegionsSet(channel, {0, 0, scaled.width >> sideBySide, scaled.height >> sideBySide});
  if (info.flow.processingMode == sDSCFlow::kWithVision && Extension(info).visionResize)
    VisionDefaultsSet(Extension(info), sensor);
  return result;
}

// Loads the settings recorded with a stored frame in place of the stream's. Each step runs even if
// an earlier one failed. The results are ORed, so nonzero means that something failed but need not
// be a single step's code.
int CDSControllerTq11::RawReprocessConfigurationUpdate(sDSCChannelInfo& info, const HostMetaData& metadata,
                                                       bool force) {
  const std::uint64_t channel = info.channel;
  // This has to come first, because the steps below overwrite the noise strengths that
  // PausedSettingsRestore later puts back.
  if (info.flow.inStandby) PausedStreamKeep(info);
  if (const auto* input = metadata.Get<sCIspMetaDataSharedInput>()) {
    const bool sideBySide = input->sbsActive != 0;
    // A change of side-by-side mode forces the base class's update. If the mode is the same, the
    // caller's choice stands.
    force |= std::exchange(info.fes.sideBySide, sideBySide) != sideBySide;
    info.fes.dualRescale = input->cropShift != 0;
  }
  PreCameraStartConfig(info);

  int result = 0;
  if (const auto* noise = metadata.Get<sCIspMetaDataSharedRawProc>()) {
    // Metadata below this version takes no part in the multi-band restore, and those strengths
    // stay as they are.
    if (metadata.Header()->version >= kVersionWithMBNR) {
      for (std::uint32_t useCase = 0; useCase < std::size(noise->mbnr); ++useCase)
        result |= MBNRRestore(info, noise->mbnr[useCase], useCase);
    }
    const auto* output = metadata.Get<sCIspMetaDataSharedOutput>();
    // A frame without an output section counts as a still. The flag then selects the use case by
    // its number, 0 or 1.
    const bool still = !output || output->stillInProgress;
    result |= algoControl_->RNFStrengthSet(channel, noise->rnfKnob, static_cast<eCIspNoiseReductionUseCase>(still));
  }
  result |= info.capture->SBSEnable(channel, info.fes.sideBySide);
  result |= algoControl_->SBSEnable(channel, info.fes.sideBySide);
  result |= algoControl_->OutputStreamEnable(channel, OUTPUT_MAIN, true, 0);
  return result | CDSControllerTq8::RawReprocessConfigurationUpdate(info, metadata, force);
}

void CDSControllerTq11::PausedStreamKeep(const sDSCChannelInfo& info) {
  // Several stored frames may follow each other during one pause. Only the first saves the
  // settings, since by the second the filters hold a stored frame's values and a new copy would
  // lose the stream's.
  if (Extension(info).replacedGeometry) return;
  SensorGeometryKeep(info);
  sDSCNoiseKnobs& knobs = Extension(info).replacedNoise;
  for (std::uint32_t index = 0; index < algoctl::kUseCases; ++index) {
    const auto useCase = static_cast<eCIspNoiseReductionUseCase>(index);
    algoControl_->RNFStrengthGet(info.channel, knobs.raw[index], useCase);
    algoControl_->MBNRConfigGet(info.channel, useCase, &knobs.multiBand[index]);
  }
}

// Counterpart of PausedStreamKeep, which does nothing unless a copy was kept. The strengths lie in
// pairs, one pair per level: level 0 uses entries 0 and 1, level 4 uses 8 and 9.
void CDSControllerTq11::PausedSettingsRestore(sDSCChannelInfo& info) {
  if (!Extension(info).replacedGeometry) return;
  const std::uint64_t channel = info.channel;
  const sDSCNoiseKnobs& knobs = Extension(info).replacedNoise;
  for (std::uint32_t index = 0; index < algoctl::kUseCases; ++index) {
    const auto useCase = static_cast<eCIspNoiseReductionUseCase>(index);
    const sIspMBNRConfigInfo& bands = knobs.multiBand[index];
    algoControl_->RNFStrengthSet(channel, knobs.raw[index], useCase);
    algoControl_->MBNREnable(channel, static_cast<eCIspMBNRMode>(bands.mbnrMode), bands.chEn, useCase);
    for (std::uint8_t level = 0; level < kMBNRLevels; ++level)
      algoControl_->MBNRConfig(channel, bands.strengths[2 * level], bands.strengths[2 * level + 1], level, useCase);
  }
  CDSControllerTq8::PausedSettingsRestore(info);
}

// A frame that waits for its go still needs the flow as it is. Capture has kept the stream's zoom.
void CDSControllerTq11::PausedStreamRestore(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  for (const eBackEndOutput output : {OUTPUT_MAIN, OUTPUT_SCL1, OUTPUT_CAPTURE}) ScalerOutputSet(info, output);
  PausedSettingsRestore(info);
  // The calls from here on send flags out of `info`, so they follow PausedSettingsRestore and pass
  // on what it leaves there.
  PreCameraStartConfig(info);
  info.capture->SBSEnable(channel, info.fes.sideBySide);
  algoControl_->SBSEnable(channel, info.fes.sideBySide);
  // The update for a stored frame turned the main output on unconditionally. Here it goes back to
  // whether the host has configured it.
  algoControl_->OutputStreamEnable(channel, OUTPUT_MAIN, info.output[OUTPUT_MAIN].configured, 0);
}

// `recorded` is a copy, since the host can change the metadata at any time.
int CDSControllerTq11::MBNRRestore(const sDSCChannelInfo& info, const sHostMbnr recorded, std::uint32_t index) {
  const auto useCase = static_cast<eCIspNoiseReductionUseCase>(index);
  // Sub-band mode needs buffers of the frame's size before it is enabled. If the request fails,
  // the mode is not enabled and the error is returned, but the strengths are still written.
  int result = recorded.mode == algoctl::kMbnrModeSubBand
                   ? flow_->RequestMBNRBuffers(info.channel, info.fes.width, info.fes.height)
                   : 0;
  if (result == 0)
    result = algoControl_->MBNREnable(info.channel, static_cast<eCIspMBNRMode>(recorded.mode),
                                      recorded.channelEnable != 0, useCase);
  for (std::uint8_t level = 0; level < kMBNRLevels; ++level)
    result |= algoControl_->MBNRConfig(info.channel, recorded.strength[2 * level], recorded.strength[2 * level + 1],
                                       level, useCase);
  return result;
}

int CDSControllerTq11::FEStatPipeInit(std::uint64_t channel, std::uint32_t mode, CFEStat* statistics) {
  constexpr std::uint32_t kScale1x = 0x10000;
  const sDSCChannelInfo& info = Channel(channel);
  CDSControllerTq8::FEStatPipeInit(channel, mode, statistics);
  const int result = statistics->PDPInfoSet(info.configuration.pdaf);
  if (info.flow.BypassesFrontEnd()) return result;
  const auto tuning = Tuning(info).IspConfigurationParamGet(info.configuration.selected);
  // Each pre-scale value is a power of two, applied to the factor and the size alike. With
  // preScaleX = 1, the factor is 0x8000 and a width of 4032 becomes 2016. A flow that bypasses the
  // front end has returned before this.
  statistics->PreScaleSet(kScale1x >> tuning.preScaleX, kScale1x >> tuning.preScaleY,
                          static_cast<std::uint16_t>(info.configuration.sensor.width >> tuning.preScaleX),
                          static_cast<std::uint16_t>(info.configuration.sensor.height >> tuning.preScaleY));
  return result;
}

// A session with cameras on both sides bypasses the front end.
void CDSControllerTq11::SetMultiCamBit(std::uint32_t channel, std::uint32_t channelMask, bool set) {
  CDSControllerTq8::SetMultiCamBit(channel, channelMask, set);
  if ((channelMask & sDSCSession::kRearChannels) && (channelMask & sDSCSession::kFrontChannels))
    Channel(channel).flow.sessionType = FLOW_STREAMING_BACK_END;
}
