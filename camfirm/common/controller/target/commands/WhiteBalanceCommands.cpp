// Controls and tunes a channel's white balance. Commands for a channel without that filter do not get here.

#include <algorithm>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

using Controller = CDSControllerBase;
using Row = CmdRow<Controller>;

constexpr int kUnknownScheme = 1;

// A list follows the word that counts its entries.
constexpr std::uint16_t kListStart = kPayloadOf<std::uint32_t>;

// The row of a command whose payload is the table, or the record, that an operation of the filter takes.
template <auto operation, typename Element, std::size_t size>
constexpr Row TableRow(std::uint16_t code, int (CAWBVorte::*)(std::uint64_t, const Element (&)[size])) {
  struct Table {
    Element values[size];
  };
  return {code, kPayloadOf<Table>, [](Controller&, CmdContext& command) {
            return (command.info.awb->*operation)(command.info.channel, command.Value<Table>().values);
          }};
}
template <auto operation, typename Record>
constexpr Row TableRow(std::uint16_t code, int (CAWBVorte::*)(std::uint64_t, const Record*)) {
  return {code, kPayloadOf<Record>, [](Controller&, CmdContext& command) {
            const auto record = command.Value<Record>();
            return (command.info.awb->*operation)(command.info.channel, &record);
          }};
}
template <auto operation>
constexpr Row Setter(std::uint16_t code) {
  return TableRow<operation>(code, operation);
}

// The row of a command that returns what an operation of the filter returns.
template <typename Value, auto operation>
constexpr Row Getter(std::uint16_t code) {
  return {code, kPayloadOf<Value>, [](Controller&, CmdContext& command) {
            Value value = {};
            const int result = (command.info.awb->*operation)(command.info.channel, &value);
            if (result == 0) command.SetValue<Value>(value);
            return result;
          }};
}

// A list is refused unless all its entries lie in the record.
template <typename Entry>
int ListSet(CmdContext& command, std::uint32_t count,
            int (CAWBVorte::*operation)(std::uint64_t, std::uint32_t, const Entry*)) {
  const void* entries = command.At(kListStart, count * sizeof(Entry));
  if (!entries || reinterpret_cast<std::uintptr_t>(entries) % alignof(Entry) != 0) return kFailed;
  return (command.info.awb->*operation)(command.info.channel, count, static_cast<const Entry*>(entries));
}
template <auto operation, typename Count = std::uint32_t>
constexpr Row ListSetter(std::uint16_t code) {
  return {code, kListStart,
          [](Controller&, CmdContext& command) { return ListSet(command, command.Value<Count>(), operation); }};
}

}  // namespace

struct CDSControllerBase::WhiteBalanceHandlers {
  using Words2 = std::array<std::uint32_t, 2>;
  using Words3 = std::array<std::uint32_t, 3>;

  template <bool on>
  static int Enable(Controller& c, CmdContext& command) {
    return c.AWBEnable(command.info.channel, on);
  }

  template <bool on>
  static int Suspend(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    on ? info.awb->UpdateSuspend(info.channel, kApplyNow) : info.awb->UpdateResume(info.channel, kApplyNow);
    return c.algoControl_->SuspendAWB(info.channel, on);
  }

  static int ManualCct(Controller& c, CmdContext& command) {
    const auto manual = command.Value<sCAWBManualCCT>();
    const int result = command.info.awb->ManualCCTSet(command.info.channel, &manual, kApplyNow);
    c.Print("[%s] CH = 0x%x   AWB CCT Manual %u, tag %u %s\n", c.Name(), command.ChannelWord(), manual.cct, manual.tag,
            ResultText(result));
    return result;
  }

  static int ManualCctRange(Controller&, CmdContext& command) {
    Words2 range = {};
    const int result = command.info.awb->ManualCCTRangeGet(command.info.channel, &range[0], &range[1]);
    command.SetValue<Words2>(range);
    return result;
  }

  static int ManualGains(Controller& c, CmdContext& command) {
    const auto gains = command.Value<sCAWBManualWBGain>();
    const int result = command.info.awb->ManualWBGainSet(command.info.channel, &gains, kApplyNow);
    c.Print("[%s] CH = 0x%x   AWB Manual WB Gain [R 0x%x, G 0x%x, B 0x%x] tag %u,  %s\n", c.Name(),
            command.ChannelWord(), gains.red, gains.green, gains.blue, gains.tag, ResultText(result));
    return result;
  }

  static int ManualCalibration(Controller& c, CmdContext& command) {
    const auto gains = command.Value<sCAWBManualColorCalGain>();
    const int result = command.info.awb->ManualColorCalGainSet(command.info.channel, &gains, kApplyNow);
    c.Print("[%s] CH = 0x%x   AWB Manual ColorCal Gain [rg 0x%x, bg 0x%x] %s\n", c.Name(), command.ChannelWord(),
            gains.redToGreen, gains.blueToGreen, ResultText(result));
    return result;
  }

  static int SecondGainsSet(Controller& c, CmdContext& command) {
    const auto gains = command.Value<sCAWBManual2ndGain>();
    const int result = command.info.awb->Manual2ndGainSet(command.info.channel, &gains, kApplyNow);
    c.Print("[%s] CH = 0x%x   AWB 2nd Gain Manual %s %s\n", c.Name(), command.ChannelWord(),
            gains.enable ? "enabled" : "disabled", ResultText(result));
    return result;
  }

  static int SecondGainsGet(Controller&, CmdContext& command) {
    Words3 gains = {};
    const int result = command.info.awb->Current2ndGainGet(command.info.channel, &gains[0], &gains[1], &gains[2]);
    command.SetValue<Words3>(gains);
    return result;
  }

  static int FlashGains(Controller&, CmdContext& command) {
    const auto gains = command.Value<sBTRGB16>();
    return command.info.awb->GainsUnderFlashSet(command.info.channel, &gains, kApplyNow);
  }

  static int Bracketing(Controller&, CmdContext& command) {
    sAWBBracketingParams params = {.count = command.Value<std::uint32_t>()};
    if (params.count == 0) {
      command.Auxiliary(AUXILIARY_WRONG_STATE);
      return 0;
    }
    const std::size_t bytes = params.count * sizeof params.value[0];
    if (bytes > sizeof params.value || !command.At(kListStart, bytes)) return kFailed;
    std::memcpy(params.value, command.At(kListStart, bytes), bytes);
    return command.info.awb->BracketingParamsSet(command.info.channel, &params, kApplyNow);
  }

  static int SchemeSet(Controller&, CmdContext& command) {
    const eAWBScheme scheme{command.Value<std::uint8_t>()};
    return scheme > AWB_SCHEME_MANUAL ? kUnknownScheme : command.info.awb->SchemeSet(command.info.channel, scheme);
  }

  static int SchemeGet(Controller&, CmdContext& command) {
    eAWBScheme scheme;
    if (const int result = command.info.awb->SchemeGet(command.info.channel, &scheme); result != 0) return result;
    if (scheme > AWB_SCHEME_MANUAL) return kUnknownScheme;
    command.SetValue<std::uint8_t>(scheme);
    return 0;
  }

  static int ColourSpaceSet(Controller&, CmdContext& command) {
    const eAWBColorspace space{command.Value<std::uint8_t>()};
    return command.info.awb->RgbColorspaceSet(command.info.channel,
                                              space <= AWB_COLORSPACE_REC2020 ? space : AWB_COLORSPACE_SRGB);
  }

  static int ColourSpaceGet(Controller&, CmdContext& command) {
    eAWBColorspace space;
    const int result = command.info.awb->RgbColorspaceGet(command.info.channel, &space);
    if (result == 0 && space <= AWB_COLORSPACE_REC2020) command.SetValue<std::uint8_t>(space);
    return result;
  }

  static int MatrixBases(Controller&, CmdContext& command) {
    return command.info.awb->CCM2DCoefficientSet(command.info.channel, command.Value<AWBMatrixBases>());
  }

  static int TemporalCoherence(Controller&, CmdContext& command) {
    return command.info.awb->TemporalCoherenceFilterSet(command.info.channel, command.Value<std::uint32_t>() != 0);
  }

  static int SuspendUponAEStable(Controller&, CmdContext& command) {
    return command.info.awb->SuspendUponAEStableSet(command.info.channel, command.Value<std::uint8_t>() != 0);
  }

  static int LuxClip(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto lux = command.Value<std::uint16_t>();
    const CTuningParamService* service = CTuningParamService::instance;
    if (CSensorTuningParam* tuning = service ? service->TuningParamsByChannel(info.channel) : nullptr)
      tuning->CCMLuxClipAdjust(&lux);
    return info.awb->CCMLuxClipSet(info.channel, lux);
  }

  static int StableGet(Controller& c, CmdContext& command) {
    std::uint8_t stable = 0;
    const int result = command.info.awb->StableGet(command.info.channel, &stable);
    command.SetValue<std::uint8_t>(stable);
    c.Print("[%s] CH = 0x%x   AWB Stable Get [%u]  %s\n", c.Name(), command.ChannelWord(), stable, ResultText(result));
    return result;
  }

  static int ModelList(Controller&, CmdContext& command) {
    using Entry = sCIspCmdVorteChAWBSlaveCameraListColorMatchingModelSetEntry;
    return command.info.awb->SlaveCameraListColorMatchingModelSet(command.info.channel, command.Value<std::uint32_t>(),
                                                                  static_cast<const Entry*>(command.At(kListStart, 0)));
  }
};

CmdResult CDSControllerBase::WhiteBalanceCommands(CmdContext& command) {
  using H = WhiteBalanceHandlers;
  using F = CAWBVorte;
  constexpr std::uint16_t kByte = kPayloadOf<std::uint8_t>;
  static constexpr Row kCommands[] = {
      {CISP_CMD_CH_AWB_START, kNoPayload, H::Enable<true>},
      {CISP_CMD_CH_AWB_STOP, kNoPayload, H::Enable<false>},
      Getter<std::uint32_t, &F::CurrentCCTGet>(CISP_CMD_CH_AWB_CCT_GET),
      {CISP_CMD_CH_AWB_CCT_MANUAL, kPayloadOf<sCAWBManualCCT>, H::ManualCct},
      {CISP_CMD_CH_AWB_BRACKETING_PARAMS_SET, kListStart, H::Bracketing},
      {CISP_CMD_CH_AWB_2ND_GAIN_MANUAL, kPayloadOf<sCAWBManual2ndGain>, H::SecondGainsSet},
      {CISP_CMD_CH_AWB_2ND_GAIN_GET, kPayloadOf<H::Words3>, H::SecondGainsGet},
      {CISP_CMD_CH_AWB_FLASH_GAIN_SET, kPayloadOf<sBTRGB16>, H::FlashGains},
      {CISP_CMD_CH_AWB_UPDATE_SUSPEND, kNoPayload, H::Suspend<true>},
      {CISP_CMD_CH_AWB_UPDATE_RESUME, kNoPayload, H::Suspend<false>},
      {CISP_CMD_CH_AWB_MANUAL_WB_GAIN_SET, kPayloadOf<sCAWBManualWBGain>, H::ManualGains},
      {CISP_CMD_CH_AWB_MANUAL_CCT_RANGE_GET, kPayloadOf<H::Words2>, H::ManualCctRange},
      {CISP_CMD_CH_AWB_MANUAL_COLORCAL_GAIN_SET, kPayloadOf<sCAWBManualColorCalGain>, H::ManualCalibration},

      {CISP_CMD_VORTE_CH_AWB_SCHEME_SET, kByte, H::SchemeSet},
      {CISP_CMD_VORTE_CH_AWB_SCHEME_GET, kByte, H::SchemeGet},
      ListSetter<&F::HistogramWeightSet, std::uint8_t>(CISP_CMD_VORTE_CH_AWB_HISTOGRAM_WEIGHT_SET),
      ListSetter<&F::ProjectionPointSet>(CISP_CMD_VORTE_CH_AWB_PROJECTION_POINT_SET),
      ListSetter<&F::HistogramXToCCTLutSet>(CISP_CMD_VORTE_CH_AWB_HISTOGRAM_X_TO_CCT_LUT_SET),
      {CISP_CMD_VORTE_CH_AWB_2D_CCM_SET, kPayloadOf<AWBMatrixBases>, H::MatrixBases},
      Getter<H::Words3, &F::PreCCMGainGet>(CISP_CMD_VORTE_CH_AWB_PRE_CCM_GAIN_GET),
      Getter<std::array<std::int32_t, 9>, &F::CCMGet>(CISP_CMD_VORTE_CH_AWB_CCM_GET),
      {CISP_CMD_VORTE_CH_AWB_TEMPORAL_COHERENCE_FILTER_SET, kPayloadOf<std::uint32_t>, H::TemporalCoherence},
      {CISP_CMD_VORTE_CH_AWB_SUSPEND_UPON_AE_STABLE_SET, kByte, H::SuspendUponAEStable},
      Getter<bool, &F::SuspendUponAEStableGet>(CISP_CMD_VORTE_CH_AWB_SUSPEND_UPON_AE_STABLE_GET),
      ListSetter<&F::PostTintParamSet>(CISP_CMD_VORTE_CH_AWB_POST_TINT_PARAM_SET),
      Setter<&F::MixLightingXLocSet>(CISP_CMD_VORTE_CH_AWB_MIX_LIGHTING_X_LOC_SET),
      Setter<&F::MixLightingCCMSet>(CISP_CMD_VORTE_CH_AWB_MIX_LIGHTING_CCM_SET),
      Setter<&F::TileStatsYThresholdSet>(CISP_CMD_VORTE_CH_AWB_TILE_STATS_Y_THRESHOLD_SET),
      Setter<&F::RatioSpace2ndGainThresholdSet>(CISP_CMD_VORTE_CH_AWB_RATIO_SPACE_2ND_GAIN_THRESHOLD_SET),
      Setter<&F::HistogramTrimFilterVSet>(CISP_CMD_VORTE_CH_AWB_HISTOGRAM_TRIM_FILTER_V_SET),
      Setter<&F::HistogramTrimFilterHSet>(CISP_CMD_VORTE_CH_AWB_HISTOGRAM_TRIM_FILTER_H_SET),
      Setter<&F::HistogramTrimScaleProfileSet>(CISP_CMD_VORTE_CH_AWB_HISTOGRAM_TRIM_SCALE_PROFILE_SET),
      {CISP_CMD_VORTE_CH_AWB_CCM_LUX_CLIP_SET, kPayloadOf<std::uint16_t>, H::LuxClip},
      ListSetter<&F::SkinToWhiteLutSet>(CISP_CMD_VORTE_CH_AWB_SKIN_TO_WHITE_LUT_SET),
      Getter<sAWBCalibrationMatrices, &F::CalibrationMatrixGet>(CISP_CMD_VORTE_CH_AWB_CALIBRATION_MATRIX_GET),
      Setter<&F::FlashProjectionConfigSet>(CISP_CMD_VORTE_CH_AWB_FLASH_PROJECTION_CONFIG_SET),
      {CISP_CMD_VORTE_CH_AWB_RGB_COLORSPACE_SET, kByte, H::ColourSpaceSet},
      {CISP_CMD_VORTE_CH_AWB_RGB_COLORSPACE_GET, kByte, H::ColourSpaceGet},
      Setter<&F::SlaveCameraColorMatchingModelSet>(CISP_CMD_VORTE_CH_AWB_SLAVE_CAMERA_COLOR_MATCHING_MODEL_SET),
      Setter<&F::SlaveCameraColorConfigSet>(CISP_CMD_VORTE_CH_AWB_SLAVE_CAMERA_COLOR_CONFIG_SET),
      ListSetter<&F::DaylightProjectionPointSet>(CISP_CMD_VORTE_CH_AWB_DAYLIGHT_PROJECTION_POINT_SET),
      ListSetter<&F::SnowSceneProjectionPointSet>(CISP_CMD_VORTE_CH_AWB_SNOWSCENE_PROJECTION_POINT_SET),
      {CISP_CMD_VORTE_CH_AWB_STABLE_GET, kByte, H::StableGet},
      {CISP_CMD_VORTE_CH_AWB_SLAVE_CAMERA_LIST_COLOR_MATCHING_MODEL_SET, kListStart, H::ModelList},
  };
  return RunCommand(kCommands, *this, command);
}
