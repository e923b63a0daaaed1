// Chooses the way of a channel's frames through the image flow, and connects the statistics and the control loops.

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/controller/target/SensorQuirks.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/service/CPipelineDecimationService.h"

namespace {

constexpr std::uint32_t k60FramesPerSecond = 60 << 8;
constexpr std::uint32_t kConnectionMode4 = 4;
constexpr std::uint16_t kLTMBlockParameter = 4;

// The frame rate in units of `unit`, rounded to nearest.
std::uint32_t RateIn(std::uint32_t frameRate, std::uint32_t unit) { return (frameRate + unit / 2) / unit; }

std::uint32_t FlowTypeBySensor(const sDSCChannelInfo& info) {
  const sSensorQuirks& quirks = QuirksOf(info.module.sensorId);
  if (quirks.wantsRateClass)
    info.capture->PropertyWrite(info.channel, IC_PROPERTY_STATISTICS_INTERVAL,
                                RateIn(info.configuration.frameRate, k120FramesPerSecond));
  const bool listed = quirks.flow.configurations.Has(info.configuration.selected);
  const std::int8_t type = listed ? quirks.flow.listedType : quirks.flow.otherType;
  return type != sSensorQuirks::FlowRule::kNone ? static_cast<std::uint32_t>(type) : info.flow.fromMemory;
}

// The statistics see the frame with its black level removed, and without linearisation.
int BlackLevelPathSelect(CFEStat& statistics) {
  statistics.ComponentEnable(CFESTAT_COMPONENT_SLIN, false, kApplyNow);
  return statistics.ComponentEnable(CFESTAT_COMPONENT_BLC, true, kApplyNow);
}

}  // namespace

int CDSControllerTq8::ChannelConfigurationApply(sDSCChannelInfo& info) {
  if (info.flow.processingMode == sDSCFlow::kProcessingOnly) {
    algoControl_->CameraProcessingConfig(info.channel, static_cast<eCIspCamProcMode>(info.flow.processingMode));
    return 0;
  }
  Extension(info).statistics->ModeSet(STREAMING_OTF, kApplyNow);
  SecondaryStatPipeConfig(info);
  CDSControllerBase::ChannelConfigurationApply(info);

  // What the host has changed in the last stream waits for this one.
  const sDSCFrontEndScaler& fes = info.fes;
  if (fes.cropActive || fes.isCropped) info.capture->FSCLSizeSet(info.channel, &fes.crop, fes.width, fes.height);
  sDSCZoom& zoom = info.zoom;
  if (zoom.cascade) algoControl_->AuxSclCascadeEnable(info.channel, true);  // A stop has switched it off.
  const bool hasZoomed = zoom.sequence != 0;  // The record still has the crops of the last stream.
  const bool isZoomed = std::ranges::any_of(zoom.pending, [](std::uint16_t factor) { return factor != kZoom1x; });
  const auto apply = [&](bool reconfigure) {
    std::uint16_t factors[] = {zoom.pending[0], zoom.pending[1], zoom.pending[2]};
    ApplyZoomFactor(info.channel, factors, /*first=*/true, reconfigure, zoom.achieved,
                    zoom.isPending || zoom.perOutput);
  };
  if (hasZoomed || zoom.isPending || isZoomed) apply(/*reconfigure=*/true);
  // A sensor that keeps its crop while it streams has now got that of the whole picture. The zoom comes on top.
  if (isZoomed && zoom.option.keepSensorCrop) apply(/*reconfigure=*/false);
  return ControlLoopsStart(info);
}

int CDSControllerTq8::RawReprocessConfigurationApply(sDSCChannelInfo& info) {
  info.flow.type = FLOW_STREAMING_SINGLE;
  flow_->StatAlgoControlEnable(info.channel, true);
  flow_->StreamingModeSet(info.channel, FLOW_STREAMING_SINGLE, info.statistics.secondaryFocusInFlow, true);
  UpdateSetFileParams(info.channel);
  Extension(info).statistics->ModeSet(STREAMING_OTF, kApplyNow);
  SecondaryStatPipeConfig(info);
  CDSControllerBase::RawReprocessConfigurationApply(info);
  return ControlLoopsStart(info);
}

int CDSControllerTq8::ControlLoopsStart(sDSCChannelInfo& info) {
  FlowConfigurationApply(info);
  TracePoint(KTRACE_EVENT_DSC_3A_ENABLE);
  AEEnable(info.channel, info.exposure.enabled);
  int result = AWBEnable(info.channel, info.whiteBalance.enabled);
  if (info.af) result = info.af->ChannelStart(info.channel);
  const sDSCChannelInfo& partner = Partner(info);
  if (info.statistics.secondaryFocus && partner.af) result = partner.af->ChannelStart(partner.channel);
  return result;
}

void CDSControllerTq8::DetermineFlowType(sDSCChannelInfo& info) {
  SecondaryFocusDecide(info);
  ConnectionDecide(info);
  if (info.overrides.flowType != sDSCFlow::kNotForced)
    FlowTypeSet(info, *info.ForcedFlowType());
  else
    FlowTypeSet(info, info.flow.forceType3 ? FLOW_STREAMING_BACK_END : FlowTypeBySensor(info));

  CPipelineDecimationService* decimation = CPipelineDecimationService::instance;
  if (!decimation) return;
  const std::uint32_t rate = info.configuration.frameRate;
  if (rate <= k60FramesPerSecond / 2)
    decimation->GroupSelect(DUTY_EVERY_FRAME, 240);
  else if (rate <= k60FramesPerSecond)
    decimation->GroupSelect(DUTY_60_FPS, 60);
  else if (rate <= k120FramesPerSecond)
    decimation->GroupSelect(DUTY_120_FPS, 120);
  else
    decimation->GroupSelect(DUTY_240_FPS, 240);
}

void CDSControllerTq8::SecondaryFocusDecide(sDSCChannelInfo& info) {
  info.statistics.secondaryFocus = Tuning(info).UseSecondaryStatAF(info.configuration.selected);
  info.capture->AFStatConfig(info.channel, info.statistics.secondaryFocus);
}

void CDSControllerTq8::ConnectionDecide(sDSCChannelInfo& info) {
  info.flow.connectionMode = info.flow.connectionMode4 ? kConnectionMode4 : FLOW_CONNECTION_DEFAULT;
  info.statistics.secondaryFocusInFlow = info.statistics.secondaryFocus;
  info.tone.blockParameter = kLTMBlockParameter;
  CropOptionRead(info);
}

void CDSControllerTq8::CropOptionRead(sDSCChannelInfo& info) {
  CSensorTuningParam& tuning = Tuning(info);
  sCropOption& option = info.zoom.option;
  bool enable = false, fesAlign = false, keep = false;
  tuning.CropOptionGet(info.configuration.selected, &enable, &fesAlign, &option.sensorAlignX, &option.sensorAlignY,
                       &option.fesAlignX, &option.fesAlignY);
  tuning.SensorCropUseCaseGet(&keep);
  option.enable = enable || (option.sensorCrop && (option.sensorAlignX || option.sensorAlignY));
  option.fesAlign = fesAlign;
  option.keepSensorCrop = keep;
}

// The decimation of the statistics depends on the flow type, and is chosen with it.
void CDSControllerTq8::FlowTypeSet(sDSCChannelInfo& info, std::uint32_t type) {
  info.flow.type = type;
  flow_->StreamingModeSet(info.channel, static_cast<eImageFlowStreamingMode>(type),
                          info.statistics.secondaryFocusInFlow, false);

  auto& [horizontal, vertical] = info.statistics.decimation;
  if (const std::int32_t forced = info.overrides.statDecimation; forced != sDSCFlow::kNotForced) {
    horizontal = forced & 1;
    vertical = forced >> 1 & 1;
  } else {
    Tuning(info).StatDecimationGet(info.configuration.selected, info.configuration.frameRate, &horizontal, &vertical,
                                   info.flow.BypassesFrontEnd());
  }
}

int CDSControllerTq8::FlowConfigurationApply(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  const std::uint32_t connection = info.flow.connectionMode;
  info.ae->PropertyWrite(channel, AE_PROPERTY_EV_MINUS_ENABLE, 0, kForEver);
  const bool isSlow = QuirksOf(info.module.sensorId).slowExposure.Has(info.configuration.selected);
  info.ae->ProcessFreqSet(channel, isSlow ? 4 : 1, kApplyNow);
  info.toneCurve->ProcessFreqSet(static_cast<std::uint16_t>(RateIn(info.configuration.frameRate, k60FramesPerSecond)),
                                 kApplyNow);

  flow_->MakeFlowConnection(channel, static_cast<eImageFlowConnectionType>(connection), info.flow.BypassesFrontEnd(),
                            info.reprocess.IsRaw());
  int result = info.capture->StatsUseSlinForBLC(channel, false);

  const std::uint16_t evMinus = Tuning(info).EVMinusGet(connection);
  if (connection != FLOW_CONNECTION_OTHER_AWB && connection <= kConnectionMode4) {
    result = BlackLevelPathSelect(*Extension(info).statistics);
    if (connection != FLOW_CONNECTION_NONE) {
      info.ae->PropertyWrite(channel, AE_PROPERTY_EV_MINUS_RATIO, evMinus, kForEver);
      result = info.ae->PropertyWrite(channel, AE_PROPERTY_EV_MINUS_ENABLE, 1, kForEver);
    }
    if (connection == FLOW_CONNECTION_OTHER_HDR) result = SecondaryStatPipeSetup(info);
  }
  return info.statistics.secondaryFocus ? SecondaryStatPipeSetup(info) : result;
}

int CDSControllerTq8::SecondaryStatPipeSetup(sDSCChannelInfo& info) {
  constexpr std::uint16_t kAllWindows = 0xffff;
  CFEStat* secondary = Extension(Partner(info)).statistics;
  if (!secondary) return kFailed;  // The partner is not set up.
  const int result = info.flow.connectionMode == FLOW_CONNECTION_OTHER_HDR ? BlackLevelPathSelect(*secondary) : 0;
  if (!info.statistics.secondaryFocus) return result;

  secondary->ComponentEnable(CFESTAT_COMPONENT_SLIN, true, kApplyNow);
  for (const eCFEStatComponent component :
       {CFESTAT_COMPONENT_BLC, CFESTAT_COMPONENT_DPR, CFESTAT_COMPONENT_LSC, CFESTAT_COMPONENT_IBLC})
    secondary->ComponentEnable(component, false, kApplyNow);
  secondary->DecimationClipPreserveSet(false);
  secondary->AFBayerYSumModeSet(kAllWindows, 0, 0);
  secondary->AFCountValidPixEnableSet(false);
  secondary->AFSumEnableSet(true);
  secondary->AFSum2EnableSet(true);
  return secondary->AFCamYOutputFunctionSet(0, 0, 0, 0);
}
