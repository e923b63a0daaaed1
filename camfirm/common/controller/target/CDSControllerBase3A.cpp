// Switches exposure, the tone curve, lens shading and focus of a channel, and gives them their limits and first
// settings.

#include <algorithm>
#include <iterator>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/SensorQuirks.h"
#include "camfirm/common/controller/target/commands/ManualExposure.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/drivers/Algorithm/3A/ToneCurveProperties.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

constexpr std::uint32_t kBootArgContextSwitch = 5;
constexpr std::uint32_t kMaxContextGain = 16384;

sEITParams Boundaries(const sCICConfigurationGet& answer, std::uint32_t maxFrameSize, std::uint32_t maxGain) {
  sEITParams params;
  params.lineLength = answer.lineLength;
  params.minFrameSize = answer.frameSize;
  params.maxFrameSize = maxFrameSize;
  params.frameOffset[0] = 4;
  params.frameOffset[1] = 3;
  params.maxGain = 0x800;
  params.maxHighGain = maxGain;
  params.maxFrameRate = answer.maxFrameRate;
  params.minFrameRate = answer.minFrameRate;
  params.binningH = answer.horizontalBinning;
  params.binningV = answer.verticalBinning;
  params.minExposure = answer.minExposure;
  params.frameSizeAlignment = answer.frameSizeAlignment;
  params.fineIntegration = answer.fineIntegration;
  params.sifrOffset[0] = answer.sifrReadoutOffset;
  params.sifrOffset[1] = answer.sifrHeightOffset;
  params.sifrEnabled = answer.interleaved;
  params.hasSecondLineLength = answer.splitPdLineLength != 0;
  params.secondLineLength = answer.splitPdLineLength;
  params.clock = answer.pixelClock;
  params.binning = answer.unityGain;
  return params;
}

// Lines in a second, 8.8 fixed point as frame rates are. Limits are set and read with it, so that one that the host
// writes back stays as it is.
std::uint64_t LineRate(const sDSCChannelInfo& info, const sCICConfigurationGet& answer) {
  const std::uint64_t rate = std::uint64_t{answer.frameSize} * answer.frameRate;
  return QuirksOf(info.module.sensorId).readsTwice.Has(info.configuration.selected) ? rate / 2 : rate;
}

// Lines of a frame at that rate, within what the sensor can do.
std::uint32_t FrameSize(std::uint64_t lineRate, std::uint32_t frameRate, const sCICConfigurationGet& answer) {
  std::uint64_t size = lineRate / frameRate;
  if (answer.minFrameRate) size = std::min(size, lineRate / answer.minFrameRate);
  if (answer.maxFrameRate) size = std::max(size, lineRate / answer.maxFrameRate);
  return static_cast<std::uint32_t>(size);
}

}  // namespace

std::uint32_t CDSControllerBase::GetAEMaxGain(sDSCChannelInfo& info, std::uint32_t configuration) {
  std::uint32_t gain = kExposureGain1x;
  Tuning(info).MaxGainCap(configuration, &gain);
  return gain;
}

int CDSControllerBase::AEConfigure(sDSCChannelInfo& info, std::uint32_t configuration,
                                   const sCICConfigurationGet& answer) {
  const std::uint64_t channel = info.channel;
  info.exposure.maxGain = GetAEMaxGain(info, configuration);
  // It also holds for the exposure that a pair's leader gives to this camera.
  info.capture->PropertyWrite(channel, IC_PROPERTY_GAIN_CAP, info.exposure.maxGain);
  info.exposure.minFrameSize = answer.frameSize;
  info.exposure.maxFrameSize = 2 * answer.frameSize;
  const sEITParams boundaries = Boundaries(answer, info.exposure.maxFrameSize, info.exposure.maxGain);
  info.ae->EITBoundariesSet(channel, CONTEXT_NORMAL, &boundaries, kApplyNow);
  info.ae->EITBoundariesUpdate(channel, CONTEXT_NORMAL, kApplyNow);

  for (std::uint32_t i = 0; i < AE_TABLES; ++i) {
    const bool isCustom = i == AE_TABLE_CUSTOM;
    info.ae->ExpGainTableSet(channel, static_cast<eCAETableType>(i), isCustom ? info.exposure.gainTableEntries : 0,
                             isCustom ? info.exposure.gainTable : nullptr, isCustom ? info.exposure.gainTableSource : 0,
                             kApplyNow);
  }
  if (answer.frameRate > k120FramesPerSecond) info.ae->PropertyWrite(channel, AE_PROPERTY_TABLE_TYPE, 14, kForEver);

  const int result = ContextSwitchConfigure(info, configuration, answer);
  if (QuirksOf(info.module.sensorId).hasTransitionPoint) return result;
  return info.ae->ContextSwitchConfig(channel, CONTEXT_SWITCH_OFF, kApplyNow);
}

int CDSControllerBase::ContextSwitchConfigure(sDSCChannelInfo& info, std::uint32_t configuration,
                                              const sCICConfigurationGet& answer) {
  info.focus.highFrameRate = false;
  if (answer.contextSwitchMode == sCICConfigurationGet::kNoContextSwitch) {
    info.configuration.context = CONTEXT_SWITCH_OFF;
    return info.ae->ContextSwitchConfig(info.channel, CONTEXT_SWITCH_OFF, kApplyNow);
  }
  std::uint32_t bootArg = 0;
  CEnvironment::instance->BootArg(kBootArgContextSwitch, &bootArg);
  const bool on = QuirksOf(info.module.sensorId).switchesContexts && bootArg == 0 && configuration == 0;
  for (std::uint32_t i = CONTEXT_LOW_LIGHT; i <= CONTEXT_FULL_RES; ++i)
    ContextBoundariesSet(info, configuration, answer, static_cast<eContextSwitchConfiguration>(i));
  info.focus.highFrameRate = on;
  info.configuration.context = on ? CONTEXT_SWITCH_ON : CONTEXT_SWITCH_OFF;
  return info.ae->ContextSwitchConfig(info.channel, on ? CONTEXT_SWITCH_ON : CONTEXT_SWITCH_OFF, kApplyNow);
}

void CDSControllerBase::ContextBoundariesSet(sDSCChannelInfo& info, std::uint32_t configuration,
                                             const sCICConfigurationGet& normal, eContextSwitchConfiguration context) {
  sCICConfigurationGet answer;
  info.capture->ConfigurationGet(info.channel, configuration, &answer, context);
  sDSCExposure& exposure = info.exposure;
  exposure.contextSwitchMaxGain =
      std::min(exposure.maxGain * (std::uint32_t{normal.contextGain[context]} >> 6), kMaxContextGain);
  std::uint32_t gain = std::max(exposure.contextSwitchMaxGain, exposure.maxGain);

  const bool isFast = context == CONTEXT_HIGH_FPS || context == CONTEXT_AE_HIGH_FPS;
  if (isFast) gain *= 2;
  if (!isFast) answer.frameSize = normal.frameSize;
  const std::uint32_t maxFrameSize = context == CONTEXT_AE_HIGH_FPS ? answer.frameSize : 2 * answer.frameSize;
  const sEITParams boundaries = Boundaries(answer, maxFrameSize, gain);
  info.ae->EITBoundariesSet(info.channel, context, &boundaries, kApplyNow);
  exposure.maxFrameSize = std::max(exposure.maxFrameSize, maxFrameSize);
}

int CDSControllerBase::AEMinMaxFrameRateSet(sDSCChannelInfo& info, std::uint32_t rate, bool isMax) {
  sCICConfigurationGet answer;
  info.capture->ConfigurationGet(info.channel, info.configuration.selected, &answer, CONTEXT_NONE);
  sAEControlParam control;
  info.ae->ControlParamGet(info.channel, &control);
  if (rate == 0) return kFailed;

  const std::uint32_t size = QuirksOf(info.module.sensorId).fixedFrameSize
                                 ? answer.frameSize
                                 : FrameSize(LineRate(info, answer), rate, answer);
  sDSCExposure& exposure = info.exposure;
  (isMax ? exposure.minFrameSize : exposure.maxFrameSize) = size;
  const std::uint32_t min = isMax ? size : std::min(size, exposure.minFrameSize);
  const std::uint32_t max = isMax ? std::max(size, exposure.maxFrameSize) : size;
  return info.ae->VirtualFrameSizeSet(info.channel, control.lineLength, min, max, answer.pixelClock, kApplyNow);
}

std::uint32_t CDSControllerBase::AEMinMaxFrameRateGet(sDSCChannelInfo& info, bool isMax) {
  sAEControlParam control;
  info.ae->ControlParamGet(info.channel, &control);
  const std::uint32_t size = isMax ? control.minFrameSize : control.maxFrameSize;
  return size ? static_cast<std::uint32_t>(LineRate(info, info.configuration.answer) / size) : 0;
}

// What automatic exposure has begun ends with it: a flash, and the hold of the lens for brackets.
int CDSControllerBase::AEEnable(std::uint64_t channel, bool on) {
  sDSCChannelInfo& info = Channel(channel);
  const bool wasOn = std::exchange(info.exposure.enabled, on);
  if (on) {
    info.ae->ChannelStart(channel);
  } else {
    FlashCancel(info);
    info.ae->ChannelStop(channel, kForEver);
    if (info.af) info.af->PropertyWrite(channel, AF_PROPERTY_BRACKET_RESUME, 1, kForEver);
  }
  if (on != wasOn) dsc::ManualExposureFollow(info);
  return 0;
}

void CDSControllerBase::FlashCancel(const sDSCChannelInfo& info) {
  bool flashes = false;
  info.capture->FlashRunsGet(info.channel, &flashes);
  if (!flashes) return;
  info.capture->FlashCancel(info.channel);
  info.ae->FlashCancel(info.channel);
}

bool CDSControllerBase::IsExposureFree(const sDSCChannelInfo& info, eAESequence sequence) const {
  const auto isFreeOn = [sequence](const sDSCChannelInfo& camera) {
    bool allowed = false, flashes = false;
    camera.ae->SequenceAllowedGet(camera.channel, sequence, &allowed);
    camera.capture->FlashRunsGet(camera.channel, &flashes);
    return allowed && !flashes;
  };
  bool isFree = !RearLeaderOf(info.channel) && isFreeOn(info);
  // In step, a sequence takes both cameras, and the one that began it may not lead any more.
  if (isFree && switches_.masterSlaveSync && IsInRearPair(info.channel)) {
    const sDSCChannelInfo& partner = Channel(info.channel == kWideChannel ? kTeleChannel : kWideChannel);
    isFree = !partner.flow.streaming || !partner.exposure.enabled || isFreeOn(partner);
  }
  if (isFree && sequence == AE_SEQUENCE_FLASH) info.capture->LampsFreeGet(info.channel, &isFree);
  if (!isFree && LogsErrors())
    FFW_ERROR("CH = 0x%x: exposure is off, or busy with a flash or brackets\n", static_cast<int>(info.channel));
  return isFree;
}

int CDSControllerBase::StillCamerasAnnounce(const CmdContext& command) const {
  if (!command.IsMultiChannel() || !frameHistory_) return 0;
  return frameHistory_->PropertyWrite(command.info.channel, QUORLITH_PROPERTY_STILL_CHANNEL_MASK,
                                      command.ChannelMask());
}

int CDSControllerBase::DefaultSetupAE(std::uint64_t channel) {
  const sDSCChannelInfo& info = Channel(channel);
  info.ae->StabilityToUnstableSet(channel, 8, kApplyNow);
  info.ae->EVMinusMinMaxSet(channel, 2083, 7692, kApplyNow);
  const int result = info.ae->ConvergenceSpeedSet(channel, 128, 128, kApplyNow);
  CSensorTuningParam& tuning = Tuning(info);
  if (const sLuxCalcParams* lux = tuning.LuxCalcParams()) info.ae->LuxCalcParamsSet(channel, lux, kApplyNow);
  if (const sAntiFlickerTuningParamters* flicker = tuning.FlickerParameters())
    info.ae->FlickerDetectionTuningParamsConfigure(channel, flicker);
  if (QuirksOf(info.module.sensorId).hasTransitionPoint) info.ae->ContextSwitchTransitionPointSet(channel, 50);
  return result;
}

int CDSControllerBase::ToneCurveEnable(std::uint64_t channel, bool on) {
  sDSCChannelInfo& info = Channel(channel);
  info.tone.curveEnabled = on;
  if (info.tone.rgbCurve) return on ? info.ltm->StartRGBToneCurve() : info.ltm->StopRGBToneCurve();
  return ToneCurveFollow(info);
}

int CDSControllerBase::ToneCurveFollow(const sDSCChannelInfo& info) {
  return info.tone.CurveAdapts() ? info.toneCurve->UpdateResume(kApplyNow) : info.toneCurve->UpdateSuspend(kApplyNow);
}

int CDSControllerBase::LTMRGBToneCurveEnable(std::uint64_t channel, bool on) {
  const sDSCChannelInfo& info = Channel(channel);
  const bool active = info.tone.CurveAdapts();
  info.ltm->EnableRGBToneCurve(on);
  if (algoControl_) algoControl_->LTMRGBToneCurveEnable(channel, on);
  if (!on) {
    if (active) info.toneCurve->UpdateResume(kApplyNow);
    return info.ltm->StopRGBToneCurve();
  }
  if (!active) return 0;
  info.toneCurve->UpdateSuspend(kApplyNow);
  return info.ltm->StartRGBToneCurve();
}

int CDSControllerBase::DefaultSetupToneCurve(std::uint64_t channel) {
  const sDSCChannelInfo& info = Channel(channel);
  CSensorTuningParam& tuning = Tuning(info);
  const sToneCurveLuxAdapationTable* tables = tuning.ToneCurveLuxAdapationTable();
  const sToneCurveLuxAdapationTableBias* biases = tuning.ToneCurveLuxAdaptationTableBias();
  for (std::uint32_t i = 0; tables && biases && i < kToneCurveParams; ++i)
    info.toneCurve->LuxAdaptationTableSet(static_cast<eToneCurveParam>(i), &tables[i], &biases[i]);

  std::uint32_t minRatio = 0;
  std::uint32_t maxRatio = 0;
  if (tuning.ExposureLimit(&minRatio, &maxRatio) != 0) return 0;
  info.toneCurve->PropertyWrite(TONE_CURVE_PROPERTY_MIN_RATIO, minRatio, kForEver);
  info.toneCurve->PropertyWrite(TONE_CURVE_PROPERTY_MAX_RATIO, maxRatio, kForEver);
  return 0;
}

int CDSControllerBase::DefaultSetupLSC(std::uint64_t channel) {
  const sDSCChannelInfo& info = Channel(channel);
  if (!info.lsc) return 0;
  CSensorTuningParam& tuning = Tuning(info);
  info.lsc->LensShadingEnableSet(true, kApplyNow);
  if (const sLSCModulationTable* table = tuning.LSCModulationTable())
    info.lsc->LensShadingModulationTableSet(table, tuning.LSCLuxModulationTable(), kApplyNow);
  info.lsc->ALSCOperationModeSet(ALSC_MODE_DEFAULT, kApplyNow);
  info.lsc->ALSCCTFilterSet(ALSC_CCT_FILTER_RECURSIVE, kApplyNow);
  info.lsc->ALSCCTThresholdSet(50, kApplyNow);
  info.lsc->ALSCCTConvSpeedSet(64, 256, kApplyNow);
  info.lsc->ALSEnableSet(false, ALS_METHOD_DEFAULT, kApplyNow);
  return 0;
}

int CDSControllerBase::AFOneShot(std::uint64_t channel) {
  const sDSCChannelInfo& info = Channel(channel);
  info.capture->HighFPSAFRestoreAEEnable(channel, !info.exposure.enabled);
  return info.af->OneShot(channel, kApplyNow);
}

int CDSControllerBase::AFEnable(std::uint64_t, bool) { return 0; }

int CDSControllerBase::AFPeakTrackingEnable(std::uint64_t channel, bool on) {
  return Channel(channel).af->PeakTrackingEnable(channel, on, kApplyNow);
}

int CDSControllerBase::AFPeakTrackingStart(std::uint64_t channel, std::uint32_t direction, std::uint32_t speed) {
  return Channel(channel).af->PeakTrackingStart(channel, direction, speed, kApplyNow);
}

int CDSControllerBase::AFFocusModeSet(std::uint64_t channel, std::uint16_t mode) {
  return Channel(channel).af->FocusModeSet(channel, mode, kApplyNow);
}

int CDSControllerBase::AFFocusModeGet(std::uint64_t channel, std::uint16_t* mode) {
  return Channel(channel).af->FocusModeGet(channel, mode, kApplyNow);
}

int CDSControllerBase::AFMatrixModeConfigSet(std::uint64_t channel, CHostCommand& command) {
  constexpr std::size_t kRecord = 22;
  auto* record = static_cast<sCIspCmdVorteChAFMatrixModeConfigSet*>(command.At(0, kRecord));
  return record ? Channel(channel).af->MatrixModeConfigSet(channel, record, kApplyNow) : kFailed;
}

int CDSControllerBase::AFMatrixModeConfigGet(std::uint64_t channel, CHostCommand& command) {
  constexpr std::size_t kRecord = 22;
  auto* record = static_cast<sCIspCmdVorteChAFMatrixModeConfigGet*>(command.At(0, kRecord));
  return record ? Channel(channel).af->MatrixModeConfigGet(channel, record, kApplyNow) : kFailed;
}

int CDSControllerBase::AFMatrixModeDebugGet(std::uint64_t channel, CHostCommand& command) {
  constexpr std::size_t kRecord = 2714;
  auto* record = static_cast<sCIspCmdVorteChAFMatrixModeDebugGet*>(command.At(0, kRecord));
  return record ? Channel(channel).af->MatrixModeDebugGet(channel, record, kApplyNow) : kFailed;
}

int CDSControllerBase::AFOverrideFocusPos(std::uint64_t channel, std::uint16_t position) {
  return Channel(channel).af->FocusPosOverride(channel, position, kApplyNow);
}

int CDSControllerBase::DefaultSetupAF(std::uint64_t channel) {
  sDSCChannelInfo& info = Channel(channel);
  if (const sFocusPeakTrackingSpeedTable* table = Tuning(info).PeakTrackingSpeedTable())
    info.af->FocusPeakTrackingSpeedTableSet(channel, table);
  constexpr sDSCFocus kDefaults;
  std::copy(std::begin(kDefaults.peakTracking), std::end(kDefaults.peakTracking), info.focus.peakTracking);
  info.focus.hintFallback = sDSCFocus::HINT_ONE_SHOT;
  return 0;
}
