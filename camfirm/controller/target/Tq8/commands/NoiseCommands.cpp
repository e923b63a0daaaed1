// The temporal and the spatial noise filter. Their tuning tables are closed to the host in this generation.

#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/VisionProc/CVisionResize.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8CmdProcess";

struct MotionTuning {
  std::uint32_t a[5];
  std::uint32_t b[5];
  std::uint32_t c[3];
  std::uint32_t d[3];
};

struct RadialGains {
  std::uint16_t radiusScale;
  std::uint16_t gains[CVisionResize::kRadialGains];
};

}  // namespace

struct CDSControllerTq8::NoiseHandlers {
  using Controller = CDSControllerTq8;

  static sDSCTemporalFilter& Temporal(Controller& c, const CmdContext& command) {
    return c.Extension(command.info).temporalFilter;
  }

  static int TemporalStart(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    if (Temporal(c, command).reference) return command.WrongState();
    const unsigned shift = info.fes.sideBySide;
    return c.TemporalFilterStart(info.channel, (info.maxRawWidth + 1) >> shift, (info.maxRawHeight + 1) >> shift,
                                 false);
  }

  static int TemporalStop(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    return Temporal(c, command).reference ? c.TemporalFilterStop(info.channel, info.fes.width, info.fes.height) : 0;
  }

  static int MotionHistoryStart(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    if (Temporal(c, command).configured) return command.WrongState();
    return c.TemporalFilterMotionHistoryStart(info.channel, info.fes.width, info.fes.height);
  }

  static int MotionHistoryStop(Controller& c, CmdContext& command) {
    return c.TemporalFilterMotionHistoryStop(command.info.channel, command.info.fes.width, command.info.fes.height);
  }

  template <bool on>
  static int TemporalEnable(Controller& c, CmdContext& command) {
    sDSCTemporalFilter& filter = Temporal(c, command);
    if (on && !filter.reference) {
      if (c.LogsErrors()) FFW_ERROR("Temporal filtering is not started yet!");
      return kFailed;
    }
    const int result = c.noiseColorProc_->TFEnable(command.info.channel, on, true);
    if (result == 0) filter.enabled = on;
    return result;
  }

  static int AverageStart(Controller& c, CmdContext& command) {
    if (command.Value<eCTFAverageMode>() != CTF_AVERAGE_EQUAL) return kFailed;
    return c.noiseColorProc_->TFTNRAverageEnable(command.info.channel, true, CTF_AVERAGE_EQUAL);
  }

  static int AverageStop(Controller& c, CmdContext& command) {
    const sDSCTemporalFilter& filter = Temporal(c, command);
    c.noiseColorProc_->TFTNRAverageEnable(command.info.channel, false, CTF_AVERAGE_EQUAL);
    return c.noiseColorProc_->TFConfig(command.info.channel, filter.parameter[0], filter.parameter[1],
                                       filter.configured, true);
  }

  static int AverageFramesSet(Controller& c, CmdContext& command) {
    return c.noiseColorProc_->TFTNRAverageFrameCountSet(command.info.channel, command.Value<std::uint32_t>());
  }

  static int MotionTuningSet(Controller& c, CmdContext& command) {
    const auto tuning = command.Value<MotionTuning>();
    return c.algoControl_->CTFParamSet(command.info.channel, tuning.a, tuning.b, tuning.c, tuning.d);
  }

  template <bool on>
  static int SpatialEnable(Controller& c, CmdContext& command) {
    const int result = c.bayerProc_->RNFEnable(command.info.channel, on, true);
    if (result == 0) c.Extension(command.info).spatialFilter.rnfPair[1] = on;
    return result;
  }

  static int RadialGainsSet(Controller& c, CmdContext& command) {
    sDSCChannelInfoTq8& extension = c.Extension(command.info);
    const auto request = command.Value<RadialGains>();
    int result = c.bayerProc_->RNFRadiusScaleSet(command.info.channel, request.radiusScale);
    result |= c.bayerProc_->RNFRadialGainsInit(command.info.channel, request.gains);
    if (extension.visionResize)
      result |= extension.visionResize->RadialGainInit(static_cast<std::uint8_t>(request.radiusScale), request.gains);
    return result;
  }
};

CmdResult CDSControllerTq8::NoiseCommands(CmdContext& command) {
  using H = NoiseHandlers;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_START, kNoPayload, H::TemporalStart},
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_STOP, kNoPayload, H::TemporalStop},
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_ENABLE, kNoPayload, H::TemporalEnable<true>},
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_DISABLE, kNoPayload, H::TemporalEnable<false>},
      {CISP_CMD_VORTE_CH_MOTION_HISTORY_START, kNoPayload, H::MotionHistoryStart},
      {CISP_CMD_VORTE_CH_MOTION_HISTORY_STOP, kNoPayload, H::MotionHistoryStop},
      {CISP_CMD_VORTE_CH_TNR_AVERAGE_START, kPayloadOf<eCTFAverageMode>, H::AverageStart},
      {CISP_CMD_VORTE_CH_TNR_AVERAGE_STOP, kNoPayload, H::AverageStop},
      {CISP_CMD_VORTE_CH_TNR_AVERAGE_FRAME_COUNT_SET, kPayloadOf<std::uint32_t>, H::AverageFramesSet},
      {CISP_CMD_VORTE_CH_CTF_PARAM_SET, kPayloadOf<MotionTuning>, H::MotionTuningSet},
      {CISP_CMD_VORTE_CH_SNF_START, kNoPayload, H::SpatialEnable<true>},
      {CISP_CMD_VORTE_CH_SNF_STOP, kNoPayload, H::SpatialEnable<false>},
      {CISP_CMD_VORTE_CH_SNF_RADIAL_GAIN_SET, kPayloadOf<RadialGains>, H::RadialGainsSet},
      {CISP_CMD_VORTE_CH_TNR_LSC_GAIN_SET, kNoPayload, kAccept},
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_CONFIG_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_CONFIG_GET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_GAIN_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TEMPORAL_FILTER_GAIN_GET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_MOTION_LUT_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_MOTION_LUT_GET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_LUMA_LUT_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_LUMA_LUT_GET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TNR_MODE_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TNR_MODE_GET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TNR_INTERPOLATION_ENABLE, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TNR_CORE_PARAM_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TNR_ALG_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_TNR_TURNING_PARAM_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_BINNING_COMPENSATION_FILTER_START, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_BINNING_COMPENSATION_FILTER_STOP, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_BINNING_COMPENSATION_FILTER_MANUAL_MODE_SET, kNoPayload, kRefuse},
      {CISP_CMD_VORTE_CH_SNF_NOISE_MODEL_SET, kNoPayload, kRefuse},
  };
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
