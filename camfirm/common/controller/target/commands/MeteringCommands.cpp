// How auto-exposure meters the scene, and what the host's photometer says about flicker.

#include <array>

#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

using namespace dsc;
using std::uint16_t;
using std::uint32_t;
using std::uint8_t;

namespace {

// Passes the host's exposure metering settings to the auto-exposure object of the channel. The
// payload is copied out of the command, adapted where needed and given to a method of info.ae; the
// getters write their answer back into the same command. Flicker readings also go to white balance
// when the channel has it. The handlers use info.ae without asking whether it is there, so it must
// be set before MeteringCommands runs, while info.awb may be null.
constexpr uint8_t kLastWhiteBalanceFlickerStatus = 3;
constexpr bool kAsOverride = true;

struct sCIspCmdVorteChAEFlickerFreqSet {
  sCIspControllerCmdHdrCh header;
  uint8_t exposureStatus;
  uint8_t whiteBalanceStatus;
  uint16_t count;
  // In 16.16 the integer part is in the upper half, so 50 Hz arrives as 50 * 65536 = 3276800.
  uint32_t frequencies[2];  // Of the mains: Hz, 16.16.
  uint16_t wordsA[2];
  uint16_t wordsB[2];
  int channels[2];  // The photometer's readings for white balance.
  int level;
};
// The fields after the header take 1 + 1 + 2 + 8 + 4 + 4 + 8 + 4 = 32 bytes, which leaves 12 for
// the header. The layout is shared with the host, so a field that moves it must fail to compile.
static_assert(sizeof(sCIspCmdVorteChAEFlickerFreqSet) == 44);

struct sCIspCmdVorteChAEWindowWeightSet {
  sCIspControllerCmdHdrCh header;
  uint8_t weights[4];
};

using LumaWeights = std::array<uint16_t, 3>;
using Thresholds = std::array<uint32_t, 2>;

}  // namespace

struct CDSControllerBase::MeteringHandlers {
  using Controller = CDSControllerBase;

  static int SceneConfigSet(Controller&, CmdContext& command) {
    const auto params = command.Value<sCAESceneDynamicMeteringParams>();
    return command.info.ae->DynamicSceneMeteringConfigSet(command.info.channel, &params, kApplyNow);
  }

  // The operation is a template argument, so that start and stop, which take the same arguments,
  // can share one body and still be plain function pointers in the table.
  template <auto operation>
  static int SceneSwitch(Controller&, CmdContext& command) {
    return (command.info.ae->*operation)(command.info.channel, kApplyNow);
  }

  static int WindowWeightSet(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdVorteChAEWindowWeightSet>();
    return command.info.ae->WindowWeightSet(command.info.channel, record.weights, kApplyNow);
  }

  static int ModeSet(Controller& controller, CmdContext& command) {
    const auto mode = static_cast<MeteringMode>(command.Value<uint8_t>());
    // A mode past kMeteringFaces is reported through the auxiliary status alone: the result stays
    // 0 and auto-exposure keeps its present mode.
    if (mode > kMeteringFaces) command.Auxiliary(AUXILIARY_WRONG_STATE);
    const int result =
        mode > kMeteringFaces ? 0 : command.info.ae->MeteringModeSet(command.info.channel, mode, kApplyNow);
    return Traced(controller, command, result, "[%s] CH = 0x%x   AE Metering Mode Set [%u] %s\n", mode);
  }

  static int ModeGet(Controller&, CmdContext& command) {
    sAEControlParam control;
    const int result = command.info.ae->ControlParamGet(command.info.channel, &control);
    // The mode is written back only if it was read and lies in the known range. Otherwise the
    // payload stays as the host sent it, and a mode out of range still returns 0.
    if (result == 0 && control.meteringMode <= kMeteringFaces) command.SetValue<uint8_t>(control.meteringMode);
    return result;
  }

  static int FlickerSet(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto record = command.Read<sCIspCmdVorteChAEFlickerFreqSet>();
    // A status beyond the last known one is taken as 0, so that the casts below yield only values
    // in range: a white balance status of 3 stays 3, and 7 becomes 0.
    const auto known = [](uint8_t status, uint8_t last) { return status <= last ? status : 0; };
    const auto status = static_cast<eAEPhotometerDataStatus>(known(record.exposureStatus, kPhotometerNoData));
    // The photometer's report is passed as an override, unlike the single frequency in
    // FlickerCurrentSet.
    const int result = info.ae->FlickerFreqSet(info.channel, status, record.count, record.frequencies, record.wordsA,
                                               record.wordsB, kApplyNow, kAsOverride);
    if (!info.awb) return result;
    const auto light =
        static_cast<eAWBFlickerDetectionStatus>(known(record.whiteBalanceStatus, kLastWhiteBalanceFlickerStatus));
    // White balance gets its own channels and level, and of the shared words the first of each
    // pair and the second of wordsA.
    return info.awb->FlickerDetectionResultSet(info.channel, light, record.channels, record.level, record.wordsA[0],
                                               record.wordsB[0], record.wordsA[1]);
  }

  static int FlickerCurrentSet(Controller& controller, CmdContext& command) {
    const auto frequency = command.Value<uint32_t>();
    // The auto-exposure call takes words beside each frequency, and this command carries none, so
    // one zero stands in for both lists; a count of 1 matches the single element behind each
    // pointer.
    constexpr uint16_t kNoWord = 0;
    const int result = command.info.ae->FlickerFreqSet(command.info.channel, kPhotometerFlickers, 1, &frequency,
                                                       &kNoWord, &kNoWord, kApplyNow, !kAsOverride);
    return Traced(controller, command, result, "[%s] CH = 0x%x AE FlickerFreqUpdateCurrentSet freq=%d %s \n",
                  frequency);
  }

  static int BinningThresholdSet(Controller&, CmdContext& command) {
    const auto [first, second] = command.Value<Thresholds>();
    return command.info.ae->BinningGainLuxThresholdSet(command.info.channel, first, second);
  }

  static int PseudoYWeightSet(Controller&, CmdContext& command) {
    const auto [red, green, blue] = command.Value<LumaWeights>();
    // The weights are scaled so that together they make 4096, whatever scale the host uses: 77,
    // 150 and 29 add up to 256 and become 1232, 2400 and 464. The product is computed in int,
    // where the largest, 65535 * 4096, still fits, and a share is at most 4096, so it fits the 16
    // bits.
    const auto share = [sum = red + green + blue](int weight) {
      return static_cast<uint16_t>(Quotient(weight * 4096, sum));
    };
    return command.info.ae->PseudoYWeightSet(command.info.channel, share(red), share(green), share(blue));
  }

  static int FaceConfigSet(Controller&, CmdContext& command) {
    const auto params = command.Value<sCAEFDExposureParameters>();
    return command.info.ae->FDMeteringConfigSet(command.info.channel, &params);
  }
};

CmdResult CDSControllerBase::MeteringCommands(CmdContext& command) {
  using H = MeteringHandlers;
  using AE = CAEVorte;
  constexpr uint16_t kByte = kPayloadOf<uint8_t>, kWord = kPayloadOf<uint32_t>;
  constexpr uint16_t kFaceConfig = kPayloadOf<sCAEFDExposureParameters>;
  // Plain values need no handler of their own: ExposureValueSet and ExposureValueGet are given the
  // type and the method to call. The type named there has to agree with the payload size in the
  // same row.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_VORTE_CH_AE_DYNAMIC_SCENE_METERING_CONFIG_SET, kPayloadOf<sCAESceneDynamicMeteringParams>,
       H::SceneConfigSet},
      {CISP_CMD_VORTE_CH_AE_DYNAMIC_SCENE_METERING_START, kNoPayload, H::SceneSwitch<&AE::DynamicSceneMeteringStart>},
      {CISP_CMD_VORTE_CH_AE_DYNAMIC_SCENE_METERING_STOP, kNoPayload, H::SceneSwitch<&AE::DynamicSceneMeteringStop>},
      {CISP_CMD_VORTE_CH_AE_WINDOW_WEIGHT_SET, kNoPayload, H::WindowWeightSet},
      {CISP_CMD_VORTE_CH_AE_METERING_MODE_SET, kByte, H::ModeSet},
      {CISP_CMD_VORTE_CH_AE_METERING_MODE_GET, kByte, H::ModeGet},
      {CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_SET, sizeof(sCIspCmdVorteChAEFlickerFreqSet), H::FlickerSet},
      {CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_UPDATE_CURRENT_SET, kWord, H::FlickerCurrentSet},
      {CISP_CMD_VORTE_CH_AE_MAX_FRAMERATE_GAIN_LIMIT_SET, kWord,
       ExposureValueSet<uint32_t, &AE::MaxFrameRateGainLimitSet>},
      {CISP_CMD_VORTE_CH_AE_MAX_FRAMERATE_GAIN_LIMIT_GET, kWord,
       ExposureValueGet<uint32_t, &AE::MaxFrameRateGainLimitGet>},
      {CISP_CMD_VORTE_CH_AE_TILES_MATRIX_METADATA_ENABLE, kWord,
       ExposureValueSet<uint32_t, &AE::TilesMatrixMetaDataEnable>},
      {CISP_CMD_VORTE_CH_AE_BINNING_GAIN_LUX_THRESHOLD_SET, kPayloadOf<Thresholds>, H::BinningThresholdSet},
      {CISP_CMD_VORTE_CH_AE_PSEUDO_Y_WEIGHT_SET, kPayloadOf<LumaWeights>, H::PseudoYWeightSet},
      {CISP_CMD_VORTE_CH_AE_FD_SCENE_METERING_CONFIG_SET, kFaceConfig, H::FaceConfigSet},
      {CISP_CMD_VORTE_CH_AE_FD_SCENE_METERING_CONFIG_GET, kFaceConfig,
       ExposureValueGet<sCAEFDExposureParameters, &AE::FDMeteringConfigGet>},
      {CISP_CMD_VORTE_CH_AE_GAIN_CONVERGENCE_NORMALIZATION_SET, kByte,
       ExposureValueSet<uint8_t, &AE::GainConvergenceNormalizationSet>},
      {CISP_CMD_VORTE_CH_AE_GAIN_CONVERGENCE_NORMALIZATION_GET, kByte,
       ExposureValueGet<uint8_t, &AE::GainConvergenceNormalizationGet>},
  };
  return RunCommand(kCommands, *this, command);
}
