// Starting and stopping auto-exposure, and its limits, targets and speeds.

#include <algorithm>
#include <array>

#include "camfirm/common/controller/target/commands/ManualExposure.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/filters/IC/IcProperties.h"

using namespace dsc;
using std::uint16_t;
using std::uint32_t;
using std::uint8_t;

namespace {

// Carries out the host's commands that start, stop, limit and tune auto-exposure on one channel.
// ExposureCommands hands RunCommand a table of record lengths and handlers. Values that concern
// only the exposure filter pass through the shared ExposureValueGet and ExposureValueSetTraced
// templates to a CAEBase method, while the other handlers also keep info.exposure, the capture
// filter or tone mapping in step. Gains and times set by hand go through ManualExposureSet. Frame
// rate commands first ask RefusesUnconfigured whether the channel can take them.
constexpr uint8_t kToneMappingFilterStrength = 128;

struct sCIspCmdChAEBiasExposureSet {
  sCIspControllerCmdHdrCh header;
  uint16_t bias;
  uint32_t requestId;
};

struct sCIspCmdChAEParamGet {
  sCIspControllerCmdHdrCh header;
  uint32_t convergenceSpeed;
  uint32_t stableRange;
  uint32_t outlierClipCount;
  uint32_t maxExposureMilliseconds;
  uint32_t maxGain;
  uint32_t flickerFrequency;
};

// The field order is the order of the bytes in the two-way speed commands: longToShort first, then
// shortToLong.
struct Speeds {
  uint8_t longToShort;
  uint8_t shortToLong;
};

using PreflashFrames = std::array<sAEPreflashFrames, 2>;

// Local tone mapping is to follow at a fixed pace, whatever the exposure's.
void ToneMappingSpeedReset(const sDSCChannelInfo& info) {
  // ltm may be null, and such a channel is passed over.
  if (info.ltm) info.ltm->FilterStrengthSet(kToneMappingFilterStrength, kApplyNow);
}

}  // namespace

struct CDSControllerBase::ExposureHandlers {
  using Controller = CDSControllerBase;

  template <bool on>
  static int Enable(Controller& controller, CmdContext& command) {
    return controller.AEEnable(command.info.channel, on);
  }

  // Serves both suspend and resume. A non-zero mask only causes a warning: the request still goes
  // to the exposure filter, whose result decides what is recorded.
  template <bool suspends>
  static int UpdateSuspend(Controller&, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    uint8_t mask;
    info.ae->suspendMaskGet(info.channel, &mask);
    // The wish is kept, and takes effect when the slave has started.
    if (mask != 0)
      CLogger::Log(suspends ? "WRN:AE suspend not supported during startup of slave channel (autoSuspendMask = 0x%x)\n"
                            : "WRN:AE resume not supported during startup of slave channel (autoSuspendMask = 0x%x)\n",
                   mask);
    const int result =
        suspends ? info.ae->UpdateSuspend(info.channel, kApplyNow) : info.ae->UpdateResume(info.channel, kApplyNow);
    // Records only what the exposure filter accepted, so a failed request leaves the earlier state
    // standing.
    if (result == 0) info.exposure.suspendedByHost = suspends;
    // A suspension that the host believes to have failed must not come with a later frame.
    if (result != 0 && suspends) info.ae->UpdateResume(info.channel, kApplyNow);
    // While exposure is enabled, a successful change is followed by ManualExposureFollow, whose
    // result becomes the command's. It runs after suspendedByHost is updated, so it is handed the
    // new state in info.
    return result == 0 && info.exposure.enabled ? ManualExposureFollow(info) : result;
  }

  // This handler and the next two differ only in the field they name to ManualExposureSet. A new
  // gain of this sort needs its own selector there and its own row in the table.
  static int AnalogGainSet(Controller& controller, CmdContext& command) {
    const auto gain = command.Value<uint16_t>();
    const int result = ManualExposureSet(command.info, kAEManualAnalogGain, gain);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE AGC param Set [%u] %s\n", gain);
  }

  static int SensorDigitalGainSet(Controller& controller, CmdContext& command) {
    const auto gain = command.Value<uint16_t>();
    const int result = ManualExposureSet(command.info, kAEManualSensorDigitalGain, gain);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE SDGC param Set [%u] %s\n", gain);
  }

  static int DigitalGainSet(Controller& controller, CmdContext& command) {
    const auto gain = command.Value<uint16_t>();
    const int result = ManualExposureSet(command.info, kAEManualIspGain, gain);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE DGC param Set [%u] %s\n", gain);
  }

  static int BiasSet(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto record = command.Read<sCIspCmdChAEBiasExposureSet>();
    // Starts out as the new bias, so if the read below fails and leaves it alone, the comparison
    // sees no change and the manual exposure is kept.
    uint16_t before = record.bias;
    // Has to come before ExposureBiasSet, after which the old bias could no longer be read.
    info.ae->ExposureBiasGet(info.channel, &before);
    const int result = info.ae->ExposureBiasSet(info.channel, record.bias, record.requestId, kApplyNow);
    // Only a different bias clears the manual settings: sending 300 over a bias of 300 leaves them
    // in place, sending 301 drops them.
    if (info.exposure.enabled && record.bias != before)
      info.exposure.manual = {};  // The locked exposure follows again.
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Bias Exposure Set [%u] %s\n", record.bias);
  }

  // When RefusesUnconfigured says yes, no value is written and the handler itself still returns 0.
  // MaxFrameRateSet and MinFrameRateSet treat a refusal the same way.
  template <bool isMax>
  static int FrameRateGet(Controller& controller, CmdContext& command) {
    if (!RefusesUnconfigured(command)) command.SetValue<uint32_t>(controller.AEMinMaxFrameRateGet(command.info, isMax));
    return 0;
  }

  static int MaxFrameRateApply(Controller& controller, sDSCChannelInfo& info, uint32_t rate) {
    int result = controller.AEMinMaxFrameRateSet(info, rate, true);
    // The capture filter is told even if the exposure filter refused. The statuses are joined with
    // OR, so the sum is 0 only when both succeeded.
    result |= info.capture->InitFrameRateSet(info.channel, rate);
    if (result != 0) return result;
    // Stored only once both filters have taken the rate, and ahead of the two calls below, which
    // are handed info and can find the new maximum there.
    info.exposure.maxFrameRate = static_cast<uint16_t>(rate);
    controller.SlaveCameraFrameSkippingControl(info);
    controller.PipelineFrequencyRequest(info);
    return 0;
  }

  static int MaxFrameRateSet(Controller& controller, CmdContext& command) {
    const auto rate = command.Value<uint32_t>();
    const int result = RefusesUnconfigured(command) ? 0 : MaxFrameRateApply(controller, command.info, rate);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Frame Rate Max Set [%u] %s\n", rate);
  }

  // Unlike the maximum, the minimum is not sent to the capture filter here, nor does it start a
  // new slave skipping or pipeline frequency decision. The stored minimum changes only on success.
  static int MinFrameRateSet(Controller& controller, CmdContext& command) {
    const auto rate = command.Value<uint32_t>();
    int result = 0;
    if (!RefusesUnconfigured(command)) {
      result = controller.AEMinMaxFrameRateSet(command.info, rate, false);
      if (result == 0) command.info.exposure.minFrameRate = static_cast<uint16_t>(rate);
    }
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Frame Rate Min Set [%u] %s\n", rate);
  }

  static int GainCapSet(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto cap = command.Value<uint32_t>();
    int result = info.ae->GainCapSet(info.channel, cap, kApplyNow);
    // The exposure filter decides first. If it refuses the cap, maxGain and the capture filter's
    // property keep their old values.
    if (result == 0) {
      info.exposure.maxGain = cap;
      result = info.capture->PropertyWrite(info.channel, IC_PROPERTY_GAIN_CAP, cap);
    }
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Gain Cap Set [%u] %s\n", cap);
  }

  static int MaxIntegrationTimeSet(Controller& controller, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto time = command.Value<uint32_t>();
    int result = info.ae->MaxIntegrationTimeSet(info.channel, time, kApplyNow);
    // In contrast to the gain cap, this limit is written to the capture filter whatever the
    // exposure filter answered, and either failure makes the command fail.
    result |= info.capture->PropertyWrite(info.channel, IC_PROPERTY_MAX_EXPOSURE, time);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Integration Time Max Set [%u] %s\n", time);
  }

  static int IntegrationTimeApply(sDSCChannelInfo& info, uint32_t time) {
    // Only a streaming channel has its time bounded by the selected configuration. Otherwise the
    // host's time goes on as it was given.
    if (info.flow.streaming) {
      sCICConfigurationGet configuration;
      if (const int result = SelectedConfigurationGet(info, &configuration)) return result;
      // An exposure can't outlast the longest frame. At a minimum of 30 frames a second that is
      // about 33,333 us, so a request for 50,000 us is cut to that and one for 10,000 us passes
      // unchanged.
      time = std::min(time, FramePeriodUs(configuration.minFrameRate));
    }
    // While auto-exposure runs, the time goes to its filter. When it doesn't, the time becomes
    // part of the manual exposure instead.
    return info.exposure.Runs() ? info.ae->IntegrationTimeSet(info.channel, time, kApplyNow)
                                : ManualExposureSet(info, kAEManualTime, time);
  }

  static int IntegrationTimeSet(Controller& controller, CmdContext& command) {
    const auto time = command.Value<uint32_t>();
    return Traced(controller, command, IntegrationTimeApply(command.info, time),
                  "[%s] CH = 0x%x   AE Integration Time Set [%u] %s\n", time);
  }

  template <bool isMax>
  static int SensorIntegrationTimeGet(Controller&, CmdContext& command) {
    sCICConfigurationGet configuration;
    if (const int result = SelectedConfigurationGet(command.info, &configuration)) return result;
    // The shortest time is that of one line, in microseconds. With 5,000 pixel clocks a line at
    // 500,000,000 a second it is 5,000,000,000 / 500,000,000 = 10. That product no longer fits 32
    // bits, so the multiplication must be done in 64.
    const std::uint64_t shortest =
        Quotient(configuration.lineLength * std::uint64_t{1'000'000}, configuration.pixelClock);
    // The longest time is the frame period at the configuration's minimum rate, the same bound
    // that IntegrationTimeApply enforces while streaming.
    command.SetValue<uint32_t>(isMax ? FramePeriodUs(configuration.minFrameRate) : Saturate<uint32_t>(shortest));
    return 0;
  }

  static int ParamGet(Controller&, CmdContext& command) {
    sAEControlParam control;
    // Returns before anything is written on failure, so the host never gets fields of control that
    // were not filled in.
    if (const int result = command.info.ae->ControlParamGet(command.info.channel, &control)) return result;
    command.Write(sCIspCmdChAEParamGet{command.Read<sCIspControllerCmdHdrCh>(), control.convergenceSpeed,
                                       control.stableRange, control.outlierClipCount, control.maxExposureMilliseconds,
                                       control.maxGain, control.flickerFrequency});
    return 0;
  }

  template <bool bothWays>
  static int SpeedGet(Controller&, CmdContext& command) {
    Speeds speeds;
    const int result =
        command.info.ae->ConvergenceSpeedGet(command.info.channel, &speeds.longToShort, &speeds.shortToLong);
    // The one-byte command reports shortToLong alone. After SpeedSet both directions are equal and
    // nothing is lost, but after a two-way set of 10 down and 20 up it answers 20.
    if (result == 0) bothWays ? command.SetValue<Speeds>(speeds) : command.SetValue<uint8_t>(speeds.shortToLong);
    return result;
  }

  static int SpeedSet(Controller& controller, CmdContext& command) {
    const auto speed = command.Value<uint8_t>();
    // One speed serves both directions here. TwoWaySpeedSet is the way to make them differ.
    const int result = command.info.ae->ConvergenceSpeedSet(command.info.channel, speed, speed, kApplyNow);
    Traced(controller, command, result, "[%s] CH = 0x%x   AE Speed Set [%u] %s\n", speed);
    // Runs even when the speed was refused. The command still answers with the exposure filter's
    // result, which is why result is kept and returned last.
    ToneMappingSpeedReset(command.info);
    return result;
  }

  static int TwoWaySpeedSet(Controller& controller, CmdContext& command) {
    // The names follow the order of Speeds: down is longToShort and up is shortToLong. Swapping
    // the struct's fields would swap the directions without a compile error.
    const auto [down, up] = command.Value<Speeds>();
    const int result = command.info.ae->ConvergenceSpeedSet(command.info.channel, down, up, kApplyNow);
    Traced(controller, command, result, "[%s] CH = 0x%x   AE Two Way Speed Set: l2s [%u], s2l [%u] %s\n", down, up);
    ToneMappingSpeedReset(command.info);
    return result;
  }

  static int LuxCalcParamsSet(Controller&, CmdContext& command) {
    const auto params = command.Value<sLuxCalcParams>();
    return command.info.ae->LuxCalcParamsSet(command.info.channel, &params, kApplyNow);
  }

  static int PreflashParamSet(Controller&, CmdContext& command) {
    sAEMainFlashParams params;
    // The filter takes the flash parameters as a whole, so the present ones are read first and
    // only the preflash frames replaced. If the read fails, nothing is written back.
    if (const int result = command.info.ae->MainFlashParamsGet(command.info.channel, &params)) return result;
    std::ranges::copy(command.Value<PreflashFrames>(), params.preflash);
    return command.info.ae->MainFlashParamsSet(command.info.channel, &params, kApplyNow);
  }

  static int ManualModeSet(Controller&, CmdContext& command) {
    // Only the value 1 selects manual mode. 0, 2 and all other bytes mean automatic.
    const eAEManualMode mode = command.Value<uint8_t>() == 1 ? AE_MANUAL : AE_AUTOMATIC;
    return command.info.ae->ManualModeSet(command.info.channel, mode, kApplyNow);
  }

  // Passes a 32-bit value to the CAEBase setter named as the template argument, so each handler
  // built on it adds only that setter and its log format. The format must have one place for the
  // value between the channel and the closing %s.
  template <auto operation>
  static int WordSet(Controller& controller, CmdContext& command, const char* format) {
    return ExposureValueSetTraced<uint32_t, operation>(controller, command, format);
  }
  static int ClipSet(Controller& controller, CmdContext& command) {
    return WordSet<&CAEBase::OutlierClipCountSet>(controller, command, "[%s] CH = 0x%x   AE Clip Set [%u] %s\n");
  }
  // Shared by the to-unstable and to-stable thresholds. Both log the same text, so a trace does
  // not show which of the two was set.
  template <auto operation>
  static int StabilitySet(Controller& controller, CmdContext& command) {
    return WordSet<operation>(controller, command, "[%s] CH = 0x%x   AE Stability Set [%u] %s\n");
  }
  static int TargetSet(Controller& controller, CmdContext& command) {
    return WordSet<&CAEBase::TargetBrightnessSet>(controller, command, "[%s] CH = 0x%x   AE Target Set [%u] %s\n");
  }
  static int GainCapMinSet(Controller& controller, CmdContext& command) {
    return WordSet<&CAEBase::GainCapMinSet>(controller, command, "[%s] CH = 0x%x   AE Gain Cap Min Set [%u] %s\n");
  }
  static int GainCapWithExposureSet(Controller& controller, CmdContext& command) {
    return WordSet<&CAEBase::GainCapInIntegrationSet>(controller, command,
                                                      "[%s] CH = 0x%x   AE Gain Cap Max w/ EXP Set [%u] %s\n");
  }
  static int GainCapOffSet(Controller& controller, CmdContext& command) {
    return WordSet<&CAEBase::GainCapMinOffExpTimeSet>(controller, command,
                                                      "[%s] CH = 0x%x   AE Gain Cap Off Time Set [%u] %s\n");
  }
};

CmdResult CDSControllerBase::ExposureCommands(CmdContext& command) {
  using H = ExposureHandlers;
  constexpr uint16_t kByte = kPayloadOf<uint8_t>, kHalf = kPayloadOf<uint16_t>, kWord = kPayloadOf<uint32_t>;
  // Lengths taken with sizeof cover a whole record including its header, and kPayloadOf serves the
  // commands that carry one bare value. Each row's length must match the type its handler reads or
  // writes: a row with kHalf belongs to a handler that uses uint16_t.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_AE_START, kNoPayload, H::Enable<true>},
      {CISP_CMD_CH_AE_STOP, kNoPayload, H::Enable<false>},
      {CISP_CMD_CH_AE_UPDATE_SUSPEND, kNoPayload, H::UpdateSuspend<true>},
      {CISP_CMD_CH_AE_UPDATE_RESUME, kNoPayload, H::UpdateSuspend<false>},
      {CISP_CMD_CH_AE_PARAM_GET, sizeof(sCIspCmdChAEParamGet), H::ParamGet},

      {CISP_CMD_CH_AE_MANUAL_MODE_SET, kByte, H::ManualModeSet},
      {CISP_CMD_CH_AE_INTEGRATION_TIME_SET, kWord, H::IntegrationTimeSet},
      {CISP_CMD_CH_AE_AGC_PARAM_SET, kHalf, H::AnalogGainSet},
      {CISP_CMD_CH_AE_SDGC_PARAM_SET, kHalf, H::SensorDigitalGainSet},
      {CISP_CMD_CH_AE_DGC_PARAM_SET, kHalf, H::DigitalGainSet},

      {CISP_CMD_CH_AE_BIAS_EXPOSURE_GET, kHalf, ExposureValueGet<uint16_t, &CAEBase::ExposureBiasGet>},
      {CISP_CMD_CH_AE_BIAS_EXPOSURE_SET, sizeof(sCIspCmdChAEBiasExposureSet), H::BiasSet},
      {CISP_CMD_CH_AE_CLIP_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::OutlierClipCountGet>},
      {CISP_CMD_CH_AE_CLIP_SET, kWord, H::ClipSet},
      {CISP_CMD_CH_AE_TARGET_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::TargetBrightnessGet>},
      {CISP_CMD_CH_AE_TARGET_SET, kWord, H::TargetSet},
      {CISP_CMD_CH_AE_LUX_CALC_PARAMS_SET, kPayloadOf<sLuxCalcParams>, H::LuxCalcParamsSet},
      {CISP_CMD_CH_AE_PREFLASH_PARAM_SET, kPayloadOf<PreflashFrames>, H::PreflashParamSet},

      {CISP_CMD_CH_AE_SPEED_GET, kByte, H::SpeedGet<false>},
      {CISP_CMD_CH_AE_SPEED_SET, kByte, H::SpeedSet},
      {CISP_CMD_CH_AE_2WAYSPEED_GET, kPayloadOf<Speeds>, H::SpeedGet<true>},
      {CISP_CMD_CH_AE_2WAYSPEED_SET, kPayloadOf<Speeds>, H::TwoWaySpeedSet},
      {CISP_CMD_CH_AE_STABILITY_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::StabilityToUnstableGet>},
      {CISP_CMD_CH_AE_STABILITY_SET, kWord, H::StabilitySet<&CAEBase::StabilityToUnstableSet>},
      {CISP_CMD_CH_AE_STABILITY_TO_STABLE_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::StabilityToStableGet>},
      {CISP_CMD_CH_AE_STABILITY_TO_STABLE_SET, kWord, H::StabilitySet<&CAEBase::StabilityToStableSet>},

      {CISP_CMD_CH_AE_FRAME_RATE_MAX_GET, kWord, H::FrameRateGet<true>},
      {CISP_CMD_CH_AE_FRAME_RATE_MAX_SET, kWord, H::MaxFrameRateSet},
      {CISP_CMD_CH_AE_FRAME_RATE_MIN_GET, kWord, H::FrameRateGet<false>},
      {CISP_CMD_CH_AE_FRAME_RATE_MIN_SET, kWord, H::MinFrameRateSet},
      {CISP_CMD_CH_AE_INTEGRATION_TIME_MAX_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::MaxIntegrationTimeGet>},
      {CISP_CMD_CH_AE_INTEGRATION_TIME_MAX_SET, kWord, H::MaxIntegrationTimeSet},
      {CISP_CMD_CH_AE_SENSOR_INTEGRATION_TIME_MIN_GET, kWord, H::SensorIntegrationTimeGet<false>},
      {CISP_CMD_CH_AE_SENSOR_INTEGRATION_TIME_MAX_GET, kWord, H::SensorIntegrationTimeGet<true>},
      {CISP_CMD_CH_AE_GAIN_CAP_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::GainCapGet>},
      {CISP_CMD_CH_AE_GAIN_CAP_SET, kWord, H::GainCapSet},
      {CISP_CMD_CH_AE_GAIN_CAP_MIN_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::GainCapMinGet>},
      {CISP_CMD_CH_AE_GAIN_CAP_MIN_SET, kWord, H::GainCapMinSet},
      {CISP_CMD_CH_AE_GAIN_CAP_MAX_WITH_EXP_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::GainCapInIntegrationGet>},
      {CISP_CMD_CH_AE_GAIN_CAP_MAX_WITH_EXP_SET, kWord, H::GainCapWithExposureSet},
      {CISP_CMD_CH_AE_GAIN_CAP_OFF_GET, kWord, ExposureValueGet<uint32_t, &CAEBase::GainCapMinOffExpTimeGet>},
      {CISP_CMD_CH_AE_GAIN_CAP_OFF_SET, kWord, H::GainCapOffSet},
  };
  return RunCommand(kCommands, *this, command);
}
