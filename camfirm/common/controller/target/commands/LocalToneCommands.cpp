// Local tone mapping.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/Algorithm/3A/CLTM.h"
#include "camfirm/protocol/HostCommands.h"

struct CDSControllerBase::LocalToneHandlers {
  using Controller = CDSControllerBase;

  static int Start(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const int result = info.ltm->Start();
    if (result == 0) info.tone.localStarted = true;
    if (info.tone.rgbCurve) c.LTMRGBToneCurveEnable(info.channel, true);
    return result;
  }

  static int Stop(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    if (info.tone.rgbCurve) c.LTMRGBToneCurveEnable(info.channel, false);
    const int result = info.ltm->Stop();
    if (result == 0) info.tone.localStarted = false;
    return result;
  }

  static int ModeSet(Controller& c, CmdContext& command) {
    const auto mode = command.Value<std::uint16_t>();
    if (mode <= LTM_MODE_LAST) command.info.ltm->ModeSet(static_cast<eLTMMode>(mode));
    c.Print("[%s] CH = 0x%x   LTM Mode Set [%u] %s\n", c.Name(), command.ChannelWord(), mode, ResultText(0));
    return 0;
  }

  static int RGBToneCurveEnable(Controller& c, CmdContext& command) {
    const bool on = command.Value<std::uint8_t>() != 0;
    const int result = c.LTMRGBToneCurveEnable(command.info.channel, on);
    command.info.tone.rgbCurve = on;
    return result;
  }

  static int HLGEnable(Controller&, CmdContext& command) {
    command.info.ltm->EnableHLGGammaCurve(command.Value<std::uint8_t>() != 0);
    return 0;
  }

  template <int (*handler)(Controller&, CmdContext&)>
  static int IfPresent(Controller& c, CmdContext& command) {
    return command.info.ltm && command.info.toneCurve ? handler(c, command) : kFailed;
  }
};

CmdResult CDSControllerBase::LocalToneCommands(CmdContext& command) {
  using H = LocalToneHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_LTM_START, kNoPayload, H::IfPresent<H::Start>},
      {CISP_CMD_CH_LTM_STOP, kNoPayload, H::IfPresent<H::Stop>},
      {CISP_CMD_CH_LTM_MODE_SET, kPayloadOf<std::uint16_t>, H::IfPresent<H::ModeSet>},
      {CISP_CMD_CH_LTM_RGB_TONE_CURVE_ENABLE, kPayloadOf<std::uint8_t>, H::IfPresent<H::RGBToneCurveEnable>},
      {CISP_CMD_CH_LTM_HLG_GAMMA_CURVE_ENABLE, kPayloadOf<std::uint8_t>, H::IfPresent<H::HLGEnable>},
  };
  return RunCommand(kCommands, *this, command);
}
