// The flash LEDs, the status LED, the projector's switch and temperatures, and the supply of the lens drivers.

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/ProjectorTemperatures.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/STROBE/FlashPlanner.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

// Highest color mode that is passed on; modes 0 to 3 are valid.
constexpr std::uint16_t kLastColorMode = 3;

// Payload of two values of the same type, one right after the other without padding.
template <typename T>
struct Pair {
  T first;
  T second;
};

struct Indicator {
  std::uint8_t red;
  std::uint8_t green;
  std::uint8_t blue;
};

struct StatusLEDDebug {
  std::uint8_t selector;
  std::uint16_t first;
  std::uint16_t second;
};
// The selector is one byte, so a byte of padding follows it and the two halves lie at offsets 2
// and 4, which makes six bytes.
static_assert(kPayloadOf<StatusLEDDebug> == 18);

// The rows of each table follow its head.
struct ColorTableHead {
  std::uint16_t minCCT;
  std::uint16_t maxCCT;
  // Number of rows after the head. The handler derives the length of the table from it.
  std::uint16_t entries;
};
struct LumaTableHead {
  std::uint16_t warmFactor;
  std::uint16_t entries;
};

using dsc::ProjectorTemperatures;

// Turns degrees into whole hundredths: 25.5 becomes 2550. It goes through Saturate because a plain
// cast of a float outside the integer's range is undefined.
std::int32_t Hundredths(float celsius) { return Saturate<std::int32_t>(celsius * 100); }

// Also changes the order. The capture filter lists standby, idle, active, but the reply wants
// idle, active, standby: {20, 30, 40} becomes {3000, 4000, 2000}.
ProjectorTemperatures::Sensor Hundredths(const float (&celsius)[3]) {
  const auto [standby, idle, active] = celsius;
  return {Hundredths(idle), Hundredths(active), Hundredths(standby)};
}

}  // namespace

// Writes the temperatures at a given offset, so that a command can also carry them behind other
// fields. The reply holds hundredths of a degree in the host's order, while the log shows degrees
// in the capture filter's order.
int dsc::ProjectorTemperaturesReply(const CDSControllerBase& c, CmdContext& command, std::uint32_t offset) {
  sCICProjectorTemp t;
  const int result = command.info.capture->ProjectorTemperatureGet(command.info.channel, &t);
  command.Set<ProjectorTemperatures>(offset, {Hundredths(t.ntc), Hundredths(t.die), Hundredths(t.pukko)});
  c.Print("[%s] CH = 0x%x {%f, %f, %f, %f, %f, %f} %f, %s\n", c.Name(), command.ChannelWord(), t.ntc[0], t.ntc[1],
          t.ntc[2], t.die[0], t.die[1], t.die[2], t.pukko, ResultText(result));
  return result;
}

// Handlers for the rows of LightCommands. The capture filter drives the lights; exposure and
// autofocus are told about the torch, and the lens controller takes the supply settings.
struct CDSControllerBase::LightHandlers {
  using Controller = CDSControllerBase;

  // A command whose payload is the argument, or the two arguments, of one of the capture filter's operations.
  template <typename T, int (CICBase::*operation)(std::uint64_t, T)>
  static int Forward(Controller&, CmdContext& command) {
    // The operation is a template argument, so a new command of this kind needs a row in the table
    // and no handler. T must be the operation's exact parameter type, or the row does not compile.
    return (command.info.capture->*operation)(command.info.channel, command.Value<T>());
  }
  template <typename T, int (CICBase::*operation)(std::uint64_t, T, T)>
  static int ForwardPair(Controller&, CmdContext& command) {
    const auto [first, second] = command.Value<Pair<T>>();
    return (command.info.capture->*operation)(command.info.channel, first, second);
  }

  // One handler for LED torch and projector, on and off, chosen at compile time. The result is
  // that of the capture filter.
  template <bool on>
  static int Torch(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    // The end of a pause must not bring back the light of an exposure by hand, also if this comes within the pause.
    // Capture comes second, since exposure may have just sent that light.
    if (!on && info.exposure.suspendedByHost) info.ae->ManualExposurePartSet(info.channel, kAEManualProjector, 0);
    const int result = on ? info.capture->LEDTorchSet(info.channel, command.Value<std::uint32_t>())
                          : info.capture->LEDTurnOff(info.channel);
    // Tells autofocus whether the light is on, as 1 or 0. The hint has no time limit, so the off
    // command has to set it back. Autofocus may be absent, and its answer does not affect the
    // result.
    if (info.af) info.af->PropertyWrite(info.channel, AF_PROPERTY_HINT_OPTION, on, kForEver);
    return result;
  }

  static int IndicatorSet(Controller&, CmdContext& command) {
    const auto [red, green, blue] = command.Value<Indicator>();
    return command.info.capture->LEDIndicatorSet(command.info.channel, red, green, blue);
  }

  static int ColorModeSet(Controller&, CmdContext& command) {
    const auto [mode, value] = command.Value<Pair<std::uint16_t>>();
    // An unknown mode is ignored and reported as 0, without a call. The test must come before the
    // cast to 8 bits, which would turn 256 into mode 0.
    if (mode > kLastColorMode) return 0;
    return command.info.capture->LEDTorchColorModeSet(command.info.channel, static_cast<std::uint8_t>(mode), value);
  }

  static int CurrentsGet(Controller& c, CmdContext& command) {
    // Zeros stand in the reply if the call does not fill in the currents.
    Pair<std::uint16_t> currents = {};
    const int result =
        command.info.capture->LEDTorchCurrentsGet(command.info.channel, &currents.first, &currents.second);
    command.SetValue<Pair<std::uint16_t>>(currents);
    c.Print("[%s] CH = 0x%x   LED Torch Currents Get [%d, %d] %s\n", c.Name(), command.ChannelWord(), currents.first,
            currents.second, ResultText(result));
    return result;
  }

  // Replies with one status byte, which is 0 unless the call changes it.
  static int NtcStatusGet(Controller& c, CmdContext& command) {
    std::uint8_t status = 0;
    const int result = command.info.capture->StrobeNTCStatusGet(command.info.channel, &status);
    command.SetValue<std::uint8_t>(status);
    c.Print("[%s] CH = 0x%x   Strobe NTC status Get [%d] %s\n", c.Name(), command.ChannelWord(), status,
            ResultText(result));
    return result;
  }

  static int NtcStatusEnable(Controller& c, CmdContext& command) {
    const auto enable = command.Value<std::uint8_t>();
    const int result = command.info.capture->StrobeNTCStatusGetEnable(command.info.channel, enable != 0);
    c.Print("[%s] CH = 0x%x   Strobe NTC status Enabled [%d] %s\n", c.Name(), command.ChannelWord(), enable,
            ResultText(result));
    return result;
  }

  // The status LED is not tied to a channel, so the channel of the command is not passed on here,
  // in BrightnessGet or in StatusLEDDebugSet.
  static int BrightnessSet(Controller&, CmdContext& command) {
    return command.info.capture->StatusLEDBrightnessManSet(command.Value<std::uint16_t>());
  }

  static int BrightnessGet(Controller&, CmdContext& command) {
    // Starts from the host's own value, which goes back unchanged if the call does not write one.
    auto brightness = command.Value<std::uint16_t>();
    const int result = command.info.capture->StatusLEDBrightnessManGet(&brightness);
    command.SetValue<std::uint16_t>(brightness);
    return result;
  }

  static int StatusLEDDebugSet(Controller&, CmdContext& command) {
    const auto [selector, first, second] = command.Value<StatusLEDDebug>();
    return command.info.capture->StatusLEDDebugSet(selector, first, second);
  }

  // The head says how many rows follow it in the same command. They are passed on by pointer, with
  // their number, and not copied here.
  static int ColorTableSet(Controller&, CmdContext& command) {
    const auto [minCCT, maxCCT, entries] = command.Value<ColorTableHead>();
    // The length of the head is also the offset of the first row. The product is computed as
    // size_t, so even 65535 entries do not wrap at 16 bits. Without a table the handler fails
    // before the capture filter is called.
    const void* table = command.At(kPayloadOf<ColorTableHead>, entries * sizeof(strobe::ColorEntry));
    if (!table) return kFailed;
    return command.info.capture->LEDColorConfigParamsSet(command.info.channel, minCCT, maxCCT, entries, table);
  }

  // Works like ColorTableSet, with a head of four bytes and rows of another type.
  static int LumaTableSet(Controller&, CmdContext& command) {
    const auto [warmFactor, entries] = command.Value<LumaTableHead>();
    const void* table = command.At(kPayloadOf<LumaTableHead>, entries * sizeof(strobe::LumaEntry));
    if (!table) return kFailed;
    return command.info.capture->LEDLumaConfigParamsSet(command.info.channel, warmFactor, entries, table);
  }

  // Here the temperatures are the whole payload, so they start where the payload does.
  static int TemperaturesGet(Controller& c, CmdContext& command) {
    return dsc::ProjectorTemperaturesReply(c, command, kNoPayload);
  }

  static int DynamicVoltageEnable(Controller& c, CmdContext& command) {
    const auto enable = command.Value<std::uint8_t>();
    // A missing lens controller counts as a failure, but the request is logged all the same. The
    // setting applies to no particular channel.
    const int result = c.lensController_ ? c.lensController_->DynamicVoltageEnable(enable != 0) : kFailed;
    c.Print("[%s]  Enable Dynamic Voltage to [%d] %s\n", c.Name(), enable, ResultText(result));
    return result;
  }

  static int DynamicVoltageMarginSet(Controller& c, CmdContext& command) {
    // A signed fixed-point number with 8 fractional bits, passed on in raw form and converted for
    // the log alone: 384 is shown as 1.5 and -128 as -0.5.
    const auto margin = command.Value<std::int16_t>();
    const int result = c.lensController_ ? c.lensController_->DynamicVoltageMarginSet(margin) : kFailed;
    c.Print("[%s]  Set Dynamic Voltage Margin to  [%f] %s\n", c.Name(), FixedToFloat<8>(margin), ResultText(result));
    return result;
  }
};

CmdResult CDSControllerBase::LightCommands(CmdContext& command) {
  using H = LightHandlers;
  using std::uint16_t, std::uint32_t, std::uint8_t;
  constexpr uint16_t kTwoHalves = kPayloadOf<Pair<uint16_t>>;
  // The lengths for the two table commands cover just the head, since the number of rows varies;
  // their handlers ask for the rest themselves. Both off commands share one handler, and so do
  // both on commands.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_LED_TORCH_OFF, kNoPayload, H::Torch<false>},
      {CISP_CMD_CH_LED_TORCH_ON, kPayloadOf<uint32_t>, H::Torch<true>},
      {CISP_CMD_CH_PROJECTOR_OFF, kNoPayload, H::Torch<false>},
      {CISP_CMD_CH_PROJECTOR_ON, kNoPayload, H::Torch<true>},
      {CISP_CMD_CH_LED_TORCH_ON_INDICATOR, kPayloadOf<Indicator>, H::IndicatorSet},
      {CISP_CMD_CH_LED_TORCH_MANUAL_SET, kPayloadOf<uint16_t>, H::Forward<uint16_t, &CICBase::LEDTorchManualSet>},
      {CISP_CMD_CH_LED_TORCH_COLOR_MODE_SET, kTwoHalves, H::ColorModeSet},
      {CISP_CMD_CH_LED_TORCH_CURRENTS_GET, kTwoHalves, H::CurrentsGet},
      {CISP_CMD_CH_LED_NTC_STATUS_GET, kPayloadOf<uint8_t>, H::NtcStatusGet},
      {CISP_CMD_CH_LED_NTC_STATUS_ENABLE, kPayloadOf<uint8_t>, H::NtcStatusEnable},
      {CISP_CMD_CH_LED_SELECT_ON, kPayloadOf<uint32_t>, H::Forward<uint32_t, &CICBase::LEDFlashlightSelectSet>},
      {CISP_CMD_CH_LED_COLOR_CONFIG_PARAMS_SET, kPayloadOf<ColorTableHead>, H::ColorTableSet},
      {CISP_CMD_CH_LED_LUMA_CONFIG_PARAMS_SET, kPayloadOf<LumaTableHead>, H::LumaTableSet},
      {CISP_CMD_CH_LED_PREFLASH_MAX_CURR_SET, kTwoHalves, H::ForwardPair<uint16_t, &CICBase::LEDPreFlashCurrentSet>},
      {CISP_CMD_CH_LED_MAINFLASH_MAX_CURR_SET, kTwoHalves, H::ForwardPair<uint16_t, &CICBase::LEDMainFlashCurrentSet>},
      {CISP_CMD_CH_LED_TORCH_MAX_CURR_SET, kTwoHalves, H::ForwardPair<uint16_t, &CICBase::LEDTorchCurrentSet>},
      {CISP_CMD_CH_LED_FLASHLIGHT_MAX_CURR_SET, kTwoHalves,
       H::ForwardPair<uint16_t, &CICBase::LEDFlashlightCurrentSet>},
      {CISP_CMD_CH_LED_TOTAL_STROBE_OVERRIDE_SET, kPayloadOf<Pair<uint32_t>>,
       H::ForwardPair<uint32_t, &CICBase::LEDTotalStrobeOverrideSet>},
      {CISP_CMD_CH_STATUS_LED_MBRIGHTNESS_SET, kPayloadOf<uint16_t>, H::BrightnessSet},
      {CISP_CMD_CH_STATUS_LED_MBRIGHTNESS_GET, kPayloadOf<uint16_t>, H::BrightnessGet},
      {CISP_CMD_CH_STATUS_LED_DEBUG_SET, kPayloadOf<StatusLEDDebug>, H::StatusLEDDebugSet},
      {CISP_CMD_CH_PROJECTOR_TEMPERATURE_GET, kPayloadOf<ProjectorTemperatures>, H::TemperaturesGet},
      {CISP_CMD_CH_LC_DYNAMIC_VOLTAGE_ENABLE, kPayloadOf<uint8_t>, H::DynamicVoltageEnable},
      {CISP_CMD_CH_LC_DYNAMIC_VOLTAGE_MARGIN_SET, kPayloadOf<std::int16_t>, H::DynamicVoltageMarginSet},
  };
  return RunCommand(kCommands, *this, command);
}
