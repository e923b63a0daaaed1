// Starts and tunes the channel's auto-focus. The commands for its windows and for the pair are the generation's.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/bases/FocusHostRecords.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/filters/PDAF/PDAFProperties.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kSearchPositionsMax = 256;
constexpr std::uint16_t kByte = kPayloadOf<std::uint8_t>, kHalfWord = kPayloadOf<std::uint16_t>;
constexpr std::uint16_t kListStart = kPayloadOf<std::uint32_t>;  // a list follows its count

struct sPeakTrackingStart {
  std::uint32_t direction;
  std::uint32_t speed;
};

struct sCIspCmdVorteChAFScanHistoryGet {
  sCIspControllerCmdHdrCh header;
  std::uint32_t count;
  std::uint16_t positions[kSearchPositionsMax];
  sCIspAFScoreHistory history;
};
static_assert(offsetof(sCIspCmdVorteChAFScanHistoryGet, history) == 528);

struct sFocusPixelsControl {
  std::uint32_t control;
  std::uint8_t data[36];
};

}  // namespace

struct CDSControllerBase::FocusHandlers {
  using Controller = CDSControllerBase;

  static bool IsOn(const CmdContext& command) { return command.Value<std::uint8_t>() != 0; }

  // While the firmware's own hint is on, it chooses the searches and their parameters.
  static bool IsLocked(const sDSCChannelInfo& info) {
    std::uint32_t hint = 0;
    info.af->PropertyRead(info.channel, AF_PROPERTY_HINT, &hint);
    return hint != 0;
  }

  template <typename Params, int (CAFBase::*set)(std::uint64_t, const Params*, bool)>
  static int ParamsSet(Controller&, CmdContext& command) {
    const auto params = command.Value<Params>();
    return (command.info.af->*set)(command.info.channel, &params, kApplyNow);
  }
  template <typename Params, int (CAFBase::*get)(std::uint64_t, Params*)>
  static int ParamsGet(Controller&, CmdContext& command) {
    Params params;
    if ((command.info.af->*get)(command.info.channel, &params) != 0) return kFailed;
    command.SetValue<Params>(params);
    return 0;
  }

  template <bool on>
  static int Enable(Controller& c, CmdContext& command) {
    return c.AFEnable(command.info.channel, on);
  }
  static int UpdateSuspend(Controller&, CmdContext& command) {
    return command.info.af->UpdateSuspend(command.info.channel, kApplyNow);
  }
  static int UpdateResume(Controller&, CmdContext& command) {
    return command.info.af->UpdateResume(command.info.channel, kApplyNow);
  }

  static int SearchPositionGet(Controller&, CmdContext& command) {
    std::uint8_t positions[kSearchPositionsMax];
    sAFSearchPos list = {positions, 0};
    const int result = command.info.af->SearchPositionGet(command.info.channel, &list);
    auto* reply = static_cast<std::uint8_t*>(command.At(kListStart, list.count));
    if (!reply) return kFailed;
    command.SetValue<std::uint32_t>(list.count);
    std::copy_n(positions, list.count, reply);
    return result;
  }
  static int SearchPositionSet(Controller&, CmdContext& command) {
    if (IsLocked(command.info)) return 0;
    const auto count = command.Value<std::uint32_t>();
    if (count == 0 || count > kSearchPositionsMax || !command.Holds(kListStart + count)) return kFailed;
    const sAFSearchPos list = {static_cast<std::uint8_t*>(command.At(kListStart, count)),
                               static_cast<std::uint16_t>(count)};
    return command.info.af->SearchPositionSet(command.info.channel, &list, kApplyNow);
  }

  static int SoftLandingSet(Controller&, CmdContext& command) {
    const auto config = command.Value<sCICFocusSoftLandingConfig>();
    return command.info.capture->FocusSoftLandingConfigSet(command.info.channel, &config);
  }
  static int SoftLandingGet(Controller&, CmdContext& command) {
    sCICFocusSoftLandingConfig config;
    const int result = command.info.capture->FocusSoftLandingConfigGet(command.info.channel, &config);
    if (result == 0) command.SetValue<sCICFocusSoftLandingConfig>(config);
    return result;
  }
  static int HighFrameRateEnable(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const bool on = info.focus.highFrameRateRequested = IsOn(command);
    const int result = info.capture->HighFPSAFConfig(info.channel, on && info.focus.highFrameRate);
    c.Print("[%s] CH = 0x%x   High FrameRate AF Set [%s] %s\n", c.Name(), command.ChannelWord(), on ? "ON" : "OFF",
            ResultText(result));
    return result;
  }

  static int WindowWeightGet(Controller&, CmdContext& command) {
    return command.info.af->WindowWeightGet(command.info.channel,
                                            static_cast<std::uint8_t*>(command.At(kNoPayload, kFocusWindows)));
  }
  static int PeakPredictEnable(Controller&, CmdContext& command) {
    return command.info.af->PeakPredictEnable(command.info.channel, IsOn(command), kApplyNow);
  }
  static int PositionOverride(Controller& c, CmdContext& command) {
    return c.AFOverrideFocusPos(command.info.channel, command.Value<std::uint16_t>());
  }
  static int ModeSet(Controller& c, CmdContext& command) {
    return c.AFFocusModeSet(command.info.channel, command.Value<std::uint16_t>());
  }
  static int ModeGet(Controller& c, CmdContext& command) {
    std::uint16_t mode = 0;
    const int result = c.AFFocusModeGet(command.info.channel, &mode);
    command.SetValue<std::uint16_t>(mode);
    return result;
  }
  static int MatrixConfigSet(Controller& c, CmdContext& command) {
    return IsLocked(command.info) ? 0 : c.AFMatrixModeConfigSet(command.info.channel, command);
  }
  static int MatrixConfigGet(Controller& c, CmdContext& command) {
    return c.AFMatrixModeConfigGet(command.info.channel, command);
  }
  static int MatrixDebugGet(Controller& c, CmdContext& command) {
    return c.AFMatrixModeDebugGet(command.info.channel, command);
  }
  static int ScanHistoryGet(Controller&, CmdContext& command) {
    auto& reply =
        *static_cast<sCIspCmdVorteChAFScanHistoryGet*>(command.At(0, sizeof(sCIspCmdVorteChAFScanHistoryGet)));
    return command.info.af->ScanHistoryGet(command.info.channel, &reply.count, reply.positions, &reply.history);
  }

  // Searches

  static int OneShot(Controller& c, CmdContext& command) {
    c.FocusMultiCamSet(command.info, command);
    return c.AFOneShot(command.info.channel);
  }
  static int PeakTrackingEnable(Controller& c, CmdContext& command) {
    return c.AFPeakTrackingEnable(command.info.channel, IsOn(command));
  }
  static int PeakTrackingStart(Controller& c, CmdContext& command) {
    const auto request = command.Value<sPeakTrackingStart>();
    c.FocusMultiCamSet(command.info, command);
    return c.AFPeakTrackingStart(command.info.channel, request.direction, request.speed);
  }
  static int ContinuousFocusEnable(Controller&, CmdContext& command) {
    const auto request = command.Read<sCIspCmdVorteChAFContinuousFocusEnable>();
    return command.info.af->ContinuousFocusEnable(command.info.channel, &request);
  }
  static int FocusPixelsEnable(Controller&, CmdContext& command) {
    return command.info.af->PDAFEnable(command.info.channel, IsOn(command));
  }
  static int FocusPixelsControl(Controller& c, CmdContext& command) {
    struct Record {
      sCIspControllerCmdHdrCh header;
      sFocusPixelsControl request;
    };
    const sFocusPixelsControl request = command.Read<Record>().request;
    return c.pdaf_ ? c.pdaf_->control(command.info.channel, request.control, request.data) : kFailed;
  }

  // The host tells that the scene has changed. Without phase detection that starts a search at once.
  static int FocusHint(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    if (IsLocked(info)) return 0;
    c.FocusMultiCamSet(info, command);
    int result = 0;
    if (c.pdaf_ && c.pdaf_->isEnabled(info.channel))
      result = info.af->FocusHint(info.channel);
    else if (info.focus.hintFallback == sDSCFocus::HINT_PEAK_TRACKING)
      result = c.AFPeakTrackingStart(info.channel, info.focus.peakTracking[0], info.focus.peakTracking[1]);
    else if (info.focus.hintFallback == sDSCFocus::HINT_ONE_SHOT)
      result = c.AFOneShot(info.channel);
    return c.pdaf_ && result == 0 ? c.pdaf_->focusHint(info.channel) : result;
  }

  static int TrackingEnable(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const std::uint8_t on = command.Value<std::uint8_t>();
    int result = c.pdaf_ ? c.pdaf_->PropertyWrite(info.channel, PDAF_PROPERTY_TRACKING, on, kForEver) : 0;
    for (std::uint32_t id : {AF_PROPERTY_ONE_SHOT_DEFER_TO_SCAN, AF_PROPERTY_ONE_SHOT_KEEP_CAF})
      if (result == 0) result = info.af->PropertyWrite(info.channel, id, on, kForEver);
    return result;
  }
};

void CDSControllerBase::FocusMultiCamSet(const sDSCChannelInfo& info, const CHostCommand& command) {
  info.af->PropertyWrite(info.channel, AF_PROPERTY_MULTI_CAM, IsForMultiCam(command), kForEver);
}

CmdResult CDSControllerBase::FocusCommands(CmdContext& command) {
  using H = FocusHandlers;
  using Hint = sAFFocusNowHintFWParams;
  using Stats = sAFNewCBAFStatsParams;
  using Range = sAFFocusRangeRestrictionModeParams;
  using Search = sAFNewCBAFSearchParams;
  using EarlyOut = sAFEarlyOutParams;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_AF_START, kNoPayload, H::Enable<true>},
      {CISP_CMD_CH_AF_STOP, kNoPayload, H::Enable<false>},
      {CISP_CMD_CH_AF_EARLYOUT_GET, kPayloadOf<EarlyOut>, H::ParamsGet<EarlyOut, &CAFBase::EarlyOutParamGet>},
      {CISP_CMD_CH_AF_EARLYOUT_SET, kPayloadOf<EarlyOut>, H::ParamsSet<EarlyOut, &CAFBase::EarlyOutParamSet>},
      {CISP_CMD_CH_AF_SEARCH_POS_GET, kListStart, H::SearchPositionGet},
      {CISP_CMD_CH_AF_SEARCH_POS_SET, kListStart, H::SearchPositionSet},
      {CISP_CMD_CH_AF_ONE_SHOT, kNoPayload, H::OneShot},
      {CISP_CMD_CH_AF_UPDATE_SUSPEND, kNoPayload, H::UpdateSuspend},
      {CISP_CMD_CH_AF_UPDATE_RESUME, kNoPayload, H::UpdateResume},
      {CISP_CMD_CH_AF_SOFTLANDING_SET, kPayloadOf<sCICFocusSoftLandingConfig>, H::SoftLandingSet},
      {CISP_CMD_CH_AF_SOFTLANDING_GET, kPayloadOf<sCICFocusSoftLandingConfig>, H::SoftLandingGet},
      {CISP_CMD_CH_AF_HIGH_FRAMERATE_ENABLE, kByte, H::HighFrameRateEnable},
      {CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET, kByte, H::ParamsSet<Hint, &CAFBase::FocusNowHintFWParamsSet>},
      {CISP_CMD_CH_AF_FOCUSNOWHINTFW_GET, kByte, H::ParamsGet<Hint, &CAFBase::FocusNowHintFWParamsGet>},
      {CISP_CMD_CH_AF_NEWCBAFSTATS_SET, kByte, H::ParamsSet<Stats, &CAFBase::NewCBAFStatsParamsSet>},
      {CISP_CMD_CH_AF_NEWCBAFSTATS_GET, kByte, H::ParamsGet<Stats, &CAFBase::NewCBAFStatsParamsGet>},
      {CISP_CMD_CH_AF_FOCUS_RANGE_RESTRICTION_SET, kByte, H::ParamsSet<Range, &CAFBase::FocusRangeRestrictionModeSet>},
      {CISP_CMD_CH_AF_FOCUS_RANGE_RESTRICTION_GET, kByte, H::ParamsGet<Range, &CAFBase::FocusRangeRestrictionModeGet>},
      {CISP_CMD_CH_AF_BROVIX_SET, kByte, H::ParamsSet<sAFBrovixParams, &CAFBase::BrovixParamsSet>},
      {CISP_CMD_CH_AF_BROVIX_GET, kByte, H::ParamsGet<sAFBrovixParams, &CAFBase::BrovixParamsGet>},
      {CISP_CMD_CH_AF_NEWCBAFSEARCH_SET, kPayloadOf<Search>, H::ParamsSet<Search, &CAFBase::NewCBAFSearchParamsSet>},
      {CISP_CMD_CH_AF_NEWCBAFSEARCH_GET, kPayloadOf<Search>, H::ParamsGet<Search, &CAFBase::NewCBAFSearchParamsGet>},
      {CISP_CMD_VORTE_CH_AF_WINDOW_WEIGHT_GET, kNoPayload + kFocusWindows, H::WindowWeightGet},
      {CISP_CMD_VORTE_CH_AF_PEAK_PREDICT_ENABLE_SET, kByte, H::PeakPredictEnable},
      {CISP_CMD_VORTE_CH_AF_FOCUS_POS_OVERRIDE_SET, kHalfWord, H::PositionOverride},
      {CISP_CMD_VORTE_CH_AF_PEAK_TRACKING_ENABLE, kByte, H::PeakTrackingEnable},
      {CISP_CMD_VORTE_CH_AF_PEAK_TRACKING_START, kPayloadOf<sPeakTrackingStart>, H::PeakTrackingStart},
      {CISP_CMD_VORTE_CH_AF_FOCUS_MODE_SET, kHalfWord, H::ModeSet},
      {CISP_CMD_VORTE_CH_AF_FOCUS_MODE_GET, kHalfWord, H::ModeGet},
      {CISP_CMD_VORTE_CH_AF_MATRIX_MODE_CONFIG_SET, kPayloadOf<sAFMatrixModeConfig>, H::MatrixConfigSet},
      {CISP_CMD_VORTE_CH_AF_MATRIX_MODE_CONFIG_GET, kPayloadOf<sAFMatrixModeConfig>, H::MatrixConfigGet},
      {CISP_CMD_VORTE_CH_AF_MATRIX_MODE_DEBUG_GET, kNoPayload, H::MatrixDebugGet},
      {CISP_CMD_VORTE_CH_AF_SCAN_HISTORY_GET, sizeof(sCIspCmdVorteChAFScanHistoryGet), H::ScanHistoryGet},
      {CISP_CMD_VORTE_CH_AF_CONTINUOUS_FOCUS_ENABLE, kHalfWord, H::ContinuousFocusEnable},
      {CISP_CMD_VORTE_CH_AF_FOCUS_PIXELS_ENABLE, kByte, H::FocusPixelsEnable},
      {CISP_CMD_VORTE_CH_AF_FOCUS_PIXELS_CONTROL, kListStart, H::FocusPixelsControl},
      {CISP_CMD_VORTE_CH_AF_FOCUS_HINT, kNoPayload, H::FocusHint},
      {CISP_CMD_VORTE_CH_AF_FOCUS_TRACKING_ENABLE, kByte, H::TrackingEnable},
  };
  return command.info.af ? RunCommand(kCommands, *this, command) : std::nullopt;
}
