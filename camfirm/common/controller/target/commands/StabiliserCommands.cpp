// Steers the optical image stabiliser. On a module without one, all of these fail silently.

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/common/controller/target/commands/LensCommands.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/LensController/LensProperties.h"
#include "camfirm/protocol/HostCommands.h"

using namespace LensCmd;

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";

constexpr std::uint32_t kRunModes = 10, kBoostModes = 2;

// The payloads.
struct sPosition {
  std::int32_t x, y;  // µm, 24.8
};
struct sCodes {
  std::int16_t x, y;
};
struct sAdaptiveBandwidthParams {
  std::uint32_t values[6];
};

}  // namespace

struct CDSControllerBase::StabiliserHandlers {
  using Controller = CDSControllerBase;

  static int PositionSet(Controller& c, CmdContext& command) {
    const auto [x, y] = command.Value<sPosition>();
    const int result = c.lensController_->OisPositionSet(command.info.channel, x, y);
    c.Print("[%s] CH = 0x%x   OIS POS SET [%f, %f] %s\n", c.Name(), command.ChannelWord(), x / 256.0, y / 256.0,
            ResultText(result));
    return result;
  }

  static int RunModeSet(Controller& c, CmdContext& command) {
    const auto mode = command.Value<std::uint32_t>();
    if (mode >= kRunModes && c.LogsErrors()) FFW_ERROR("Invalid OIS mode  0x%08x\n", mode);
    const int result = mode < kRunModes ? ModeSet<&CLensController::OisRunModeSet>(c, command, mode) : kFailed;
    c.Print("[%s] CH = 0x%x  Set OIS run mode [%u] %s\n", c.Name(), command.ChannelWord(), mode, ResultText(result));
    return result;
  }

  static int BoostModeSet(Controller& c, CmdContext& command) {
    const auto mode = command.Value<std::uint32_t>();
    if (mode >= kBoostModes && c.LogsErrors()) FFW_ERROR("Invalid OIS boost mode  0x%08x\n", mode);
    const int result = mode < kBoostModes ? ModeSet<&CLensController::OisBoostModeSet>(c, command, mode) : kFailed;
    c.Print("[%s] CH = 0x%x  Set OIS boost mode [%u] %s\n", c.Name(), command.ChannelWord(), mode, ResultText(result));
    return result;
  }

  static int StatusGet(Controller&, CmdContext& command) {
    sCICOisStatus status;
    const int result = command.info.capture->OisStatusGet(command.info.channel, &status);
    command.SetValue<std::uint32_t>(status.status);
    return result;
  }

  static int AdaptiveBandwidthSet(Controller&, CmdContext& command) {
    const auto params = command.Value<sAdaptiveBandwidthParams>();
    std::uint32_t property = IC_PROPERTY_OIS_BANDWIDTH;
    int result = 0;
    for (const std::uint32_t value : params.values)
      result |= command.info.capture->PropertyWrite(command.info.channel, property++, value);
    return result;
  }
  static int AdaptiveBandwidthGet(Controller&, CmdContext& command) {
    sAdaptiveBandwidthParams params = {};
    std::uint32_t property = IC_PROPERTY_OIS_BANDWIDTH;
    int result = 0;
    for (std::uint32_t& value : params.values)
      result |= command.info.capture->PropertyRead(command.info.channel, property++, &value);
    command.SetValue<sAdaptiveBandwidthParams>(params);
    return result;
  }

  static int ActuatorSet(Controller& c, CmdContext& command) {
    const auto [x, y] = command.Value<sCodes>();
    return c.lensController_->OisActuatorSet(command.info.channel, x, y);
  }
  static int ActuatorGet(Controller& c, CmdContext& command) {
    sCodes codes = {};
    const int result = c.lensController_->OisActuatorGet(command.info.channel, &codes.x, &codes.y);
    command.SetValue<sCodes>(codes);
    return result;
  }

  static int FrontEndOn(Controller& c, CmdContext& command) {
    const int result = c.lensController_->OisAFEOn(command.info.channel, command.Flag());
    c.Print("[%s] CH = 0x%x   Set OIS AFE mode  [%s] %s\n", c.Name(), command.ChannelWord(),
            command.Flag() ? "ON" : "OFF", ResultText(result));
    return result;
  }
};

CmdResult CDSControllerBase::StabiliserCommands(CmdContext& command) {
  using H = StabiliserHandlers;
  using L = CLensController;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_OIS_POSITION_SET, kPayloadOf<sPosition>, H::PositionSet},
      GetRow<&L::OisPositionGet>(CISP_CMD_CH_OIS_POSITION_GET),
      {CISP_CMD_CH_OIS_RUN_MODE_SET, kWord, H::RunModeSet},
      GetRow<&L::OisTemperatureGet>(CISP_CMD_CH_OIS_TEMPERATURE_GET),
      {CISP_CMD_CH_OIS_STATUS_GET, kWord, H::StatusGet},
      {CISP_CMD_CH_OIS_RUN_MODE_GET, kWord, ModeGet<&L::OisRunModeGet, kRunModes>},
      {CISP_CMD_CH_OIS_ABWC_PARAM_SET, kPayloadOf<sAdaptiveBandwidthParams>, H::AdaptiveBandwidthSet},
      {CISP_CMD_CH_OIS_ABWC_PARAM_GET, kPayloadOf<sAdaptiveBandwidthParams>, H::AdaptiveBandwidthGet},
      {CISP_CMD_CH_OIS_ACTUATOR_SET, kPayloadOf<sCodes>, H::ActuatorSet},
      {CISP_CMD_CH_OIS_BOOST_MODE, kWord, H::BoostModeSet},
      {CISP_CMD_CH_OIS_BOOST_MODE_GET, kWord, ModeGet<&L::OisBoostModeGet, kBoostModes>},
      GetRow<&L::OisEndstopGet>(CISP_CMD_CH_OIS_ENDSTOP_GET),
      SetRow<&L::OisActivePreviewLimit>(CISP_CMD_CH_OIS_ACTIVE_PREVIEW_LIMIT),
      {CISP_CMD_CH_OIS_ACTUATOR_GET, kPayloadOf<sCodes>, H::ActuatorGet},
      {CISP_CMD_CH_OIS_VIDEO_CONTACT_STOP_SET, kWord, PropertySet<std::uint32_t, LENS_PROPERTY_OIS_CONTACT_STOP>},
      {CISP_CMD_CH_OIS_AFE_ON, kFlagPayload, H::FrontEndOn},
  };
  return RunCommandIf(command.info.module.oisType != 0 && lensController_, kCommands, *this, command);
}
