// What the host knows about the sensor and the scene: the context to run in, noise models, the weights of the metering
// tiles and the scene's class.

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/protocol/HostCommands.h"
#include "camfirm/service/CClassifierService.h"

namespace {

// Passes on what the host knows of the sensor and the scene: which context to run in, the noise
// model of a sensor mode, metering weights and scene classes. SceneCommands runs its table on
// condition that the channel has both capture and auto-exposure, and the handlers use the two
// without testing them. The chosen context and the noise models are also kept in the channel's
// configuration. That copy is what NoiseModelGet answers from, so it never asks the sensor.
enum eHostContext : std::uint16_t { kNormal = 1, kLowLight = 2, kFullResolutionOn = 3, kFullResolutionOff = 4 };

struct NoiseModel {
  std::uint32_t sensorMode;
  std::uint32_t set;
  std::uint32_t conversionGain;
  std::uint32_t readNoiseUnitGain;
  std::uint32_t readNoiseHighGain;
};

// A byte for each tile follows.
struct TileWeights {
  // These three words take 12 bytes; a grid of 32 columns and 24 rows is then followed by 768
  // bytes of weights.
  std::uint32_t unused;
  std::uint32_t columns;
  std::uint32_t rows;
};

// Only 1 and 2 force a context; any other number gives the plain on mode. ContextSwitchSet calls
// this just for those two, so the on mode can come only from ContextSwitchEnable.
eContextSwitchMode ModeOf(std::uint16_t context) {
  if (context == kNormal) return CONTEXT_SWITCH_FORCE_NORMAL;
  return context == kLowLight ? CONTEXT_SWITCH_FORCE_LOW_LIGHT : CONTEXT_SWITCH_ON;
}

int ContextSelect(sDSCChannelInfo& info, eContextSwitchMode mode) {
  // The mode is stored before auto-exposure is asked, and stays stored if that call fails.
  info.configuration.context = mode;
  return info.ae->ContextSwitchConfig(info.channel, mode, true);
}

}  // namespace

struct CDSControllerBase::SceneHandlers {
  using Controller = CDSControllerBase;

  static int ContextSwitchEnable(Controller& c, CmdContext& command) {
    constexpr std::uint32_t kQuadraFullResolution = 1;
    sDSCChannelInfo& info = command.info;
    const auto context = command.Value<std::uint16_t>();
    // Stays 0 in the full-resolution quadra mode, where the context is only noted in the
    // configuration and auto-exposure is not told. A sensor without context switching fails, and
    // otherwise the result is that of ContextSelect.
    int result = 0;
    if (info.configuration.answer.contextSwitchMode == sCICConfigurationGet::kNoContextSwitch)
      result = kFailed;
    else if (info.reprocess.quadraMode == kQuadraFullResolution)
      info.configuration.context = ModeOf(context);
    else
      result = ContextSelect(info, ModeOf(context));
    c.Print("[%s] CH = 0x%x   Context Switch Mode Enable [%u]\n", c.Name(), command.ChannelWord(), context);
    return result;
  }

  static int ContextSwitchDisable(Controller&, CmdContext& command) {
    return ContextSelect(command.info, CONTEXT_SWITCH_OFF);
  }

  static int ContextSwitchSet(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto context = command.Value<std::uint16_t>();
    // Contexts 1 and 2 give the result of ContextSelect. 3 and 4 do not touch the stored context:
    // they write true and false to capture's full-resolution property, and the result stays 0.
    // Anything else fails, and is still traced.
    int result = 0;
    if (context == kNormal || context == kLowLight)
      result = ContextSelect(info, ModeOf(context));
    else if (context == kFullResolutionOn || context == kFullResolutionOff)
      info.capture->PropertyWrite(info.channel, IC_PROPERTY_FULL_RES_STILL, context == kFullResolutionOn);
    else
      result = kFailed;
    c.Print("[%s] CH = 0x%x   Context Switch Mode Set [%u]\n", c.Name(), command.ChannelWord(), context);
    return result;
  }

  static int NoiseModelSet(Controller&, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto request = command.Value<NoiseModel>();
    // The mode is unsigned, so this one test keeps the index within the array.
    if (request.sensorMode >= std::size(info.configuration.noiseModel)) return kFailed;
    sSensorNoiseModel& model = info.configuration.noiseModel[request.sensorMode];
    model = {request.set, request.conversionGain, request.readNoiseHighGain, request.readNoiseUnitGain};
    // Capture gets a pointer to the channel's stored copy and not to the request, which ends with
    // this call. The copy is kept even if capture reports a failure.
    return info.capture->SensorChareterizationSet(info.channel, static_cast<std::uint8_t>(request.sensorMode), &model);
  }

  static int NoiseModelGet(Controller&, CmdContext& command) {
    // Only the sensor mode is taken from the request; the reply fills in the other fields from the
    // stored model.
    const std::uint32_t mode = command.Value<NoiseModel>().sensorMode;
    if (mode >= std::size(command.info.configuration.noiseModel)) return kFailed;
    const sSensorNoiseModel& model = command.info.configuration.noiseModel[mode];
    command.SetValue<NoiseModel>(
        {mode, model.set, model.conversionGain, model.readNoiseUnitGain, model.readNoiseHighGain});
    return 0;
  }

  static int TileWeightsSet(Controller&, CmdContext& command) {
    const auto grid = command.Value<TileWeights>();
    // One factor is widened before the multiplication. In 32 bits a grid of 65536 by 65536 would
    // come out as 0 bytes and the length check would mean nothing. The command fails if At gives
    // no address for that many bytes.
    const void* weights = command.At(kPayloadOf<TileWeights>, std::size_t{grid.columns} * grid.rows);
    if (!weights) return kFailed;
    return command.info.ae->TileWeightsSet(command.info.channel, grid.columns, grid.rows,
                                           static_cast<const std::uint8_t*>(weights), true);
  }

  static int ClassifiersSet(Controller&, CmdContext& command) {
    // The service gets the address of this local copy, which is valid only during the call. If
    // there is no service, the classes are dropped and the command still succeeds.
    const auto record = command.Read<sCIspCmdSceneClassifierSet>();
    if (CClassifierService::instance) CClassifierService::instance->CClassifiersSet(command.info.channel, &record);
    return 0;
  }
};

CmdResult CDSControllerBase::SceneCommands(CmdContext& command) {
  using H = SceneHandlers;
  // The context rows take their length from eHostContext, whose underlying type has 16 bits,
  // matching the value that the handlers read.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_SCENE_CLASSIFIER_SET, sizeof(sCIspCmdSceneClassifierSet), H::ClassifiersSet},
      {CISP_CMD_VORTE_CH_CONTEXTSWITCH_ENABLE, kPayloadOf<eHostContext>, H::ContextSwitchEnable},
      {CISP_CMD_VORTE_CH_CONTEXTSWITCH_DISABLE, kNoPayload, H::ContextSwitchDisable},
      {CISP_CMD_VORTE_CH_CONTEXTSWITCH_SET, kPayloadOf<eHostContext>, H::ContextSwitchSet},
      {CISP_CMD_VORTE_CH_SENSOR_NOISE_MODEL_SET, kPayloadOf<NoiseModel>, H::NoiseModelSet},
      {CISP_CMD_VORTE_CH_SENSOR_NOISE_MODEL_GET, kPayloadOf<NoiseModel>, H::NoiseModelGet},
      {CISP_CMD_VORTE_CH_TILE_WEIGHT_SET, kPayloadOf<TileWeights>, H::TileWeightsSet},
  };
  // The condition covers the whole table, so even the scene classes, which use neither object,
  // need both to be present.
  return RunCommandIf(command.info.capture && command.info.ae, kCommands, *this, command);
}
