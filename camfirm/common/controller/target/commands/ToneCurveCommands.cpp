// The adaptive global tone curve, and the HDR ratio that its filter derives.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/drivers/Algorithm/3A/ToneCurveProperties.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

struct CurveParams {
  std::int16_t black;
  std::int16_t whiteWeight;
  std::int16_t linearityWhite;
  std::int16_t maxAdjustment;
  std::int16_t linearityBlack;
};

}  // namespace

struct CDSControllerBase::ToneCurveHandlers {
  using Controller = CDSControllerBase;

  template <bool on>
  static int Enable(Controller& c, CmdContext& command) {
    return c.ToneCurveEnable(command.info.channel, on);
  }

  // While local tone mapping makes the curve, the filter stays suspended.
  template <bool held>
  static int Hold(Controller&, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    if (info.tone.rgbCurve && info.tone.localStarted) return 0;
    info.tone.curveHeld = held;
    return ToneCurveFollow(info);
  }

  static int ParamsSet(Controller&, CmdContext& command) {
    const auto p = command.Value<CurveParams>();
    return command.info.toneCurve->CurveParamSet(p.black, p.whiteWeight, p.linearityWhite, p.maxAdjustment,
                                                 p.linearityBlack);
  }

  static int ParamsGet(Controller&, CmdContext& command) {
    CurveParams p = {};
    const int result = command.info.toneCurve->CurveParamGet(&p.black, &p.whiteWeight, &p.linearityWhite,
                                                             &p.maxAdjustment, &p.linearityBlack);
    command.SetValue<CurveParams>(p);
    return result;
  }

  static int HistogramEnable(Controller&, CmdContext& command) {
    return command.info.toneCurve->HistogramOutputEnable(command.Flag());
  }

  template <std::uint32_t property>
  static int RatioSet(Controller&, CmdContext& command) {
    return command.info.toneCurve->PropertyWrite(property, command.Value<std::uint32_t>(), kForEver);
  }
};

CmdResult CDSControllerBase::ToneCurveCommands(CmdContext& command) {
  using H = ToneCurveHandlers;
  constexpr std::uint16_t kWord = kPayloadOf<std::uint32_t>;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_HISTOGRAM_ENABLE, kFlagPayload, H::HistogramEnable},
      {CISP_CMD_VORTE_CH_TONE_CURVE_ADAPTATION_START, kNoPayload, H::Enable<true>},
      {CISP_CMD_VORTE_CH_TONE_CURVE_ADAPTATION_STOP, kNoPayload, H::Enable<false>},
      {CISP_CMD_VORTE_CH_TONE_CURVE_PARAM_SET, kPayloadOf<CurveParams>, H::ParamsSet},
      {CISP_CMD_VORTE_CH_TONE_CURVE_PARAM_GET, kPayloadOf<CurveParams>, H::ParamsGet},
      {CISP_CMD_VORTE_CH_TONE_CURVE_UPDATE_SUSPEND, kNoPayload, H::Hold<true>},
      {CISP_CMD_VORTE_CH_TONE_CURVE_UPDATE_RESUME, kNoPayload, H::Hold<false>},
      {CISP_CMD_VORTE_CH_HDRRATIO_CLIPSCORE_IIRSTRENGTH_SET, kWord, H::RatioSet<TONE_CURVE_PROPERTY_ALPHA>},
      {CISP_CMD_VORTE_CH_HDRRATIO_HIGHLIGHTCLIP_DETECTION_SENSITIVITY_SET, kWord,
       H::RatioSet<TONE_CURVE_PROPERTY_TARGET>},
      {CISP_CMD_VORTE_CH_HDRRATIO_MANUAL_SET, kWord, H::RatioSet<TONE_CURVE_PROPERTY_MANUAL_VALUE>},
  };
  return RunCommandIf(command.info.toneCurve, kCommands, *this, command);
}
