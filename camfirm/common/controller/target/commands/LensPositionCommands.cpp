// Moves the focus actuator by hand, and sets the limits of its travel.

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint16_t kByte = kPayloadOf<std::uint8_t>;

// The payloads. Limits are codes of the actuator's converter.
struct sLimits {
  std::uint16_t lower;
  std::uint16_t upper;
};
// The reply of the native get: the two limits first, as in sLimits, then the width of the codes in
// bits.
struct sNativeLimits : sLimits {
  std::uint16_t bits;
};
// How far to shift the module's own lower and upper limit to the left.
struct sBitShifts {
  std::uint8_t lower;
  std::uint8_t upper;
};
// The position is a single byte, so three bytes of padding precede requestId, which starts at
// offset 4.
struct sPosition {
  std::uint8_t position;
  std::uint32_t requestId;  // the frames' metadata shows it once the lens has settled
};
// Request and reply in one record: the host fills the first two fields, and the whole record goes
// back with notSupported updated.
struct sEnable {
  std::uint16_t on;
  std::uint16_t parkPosition;
  std::uint32_t notSupported;  // reply
};
// One byte of padding follows the switch, so that the signed value starts at offset 2.
struct sGravityOverride {
  std::uint8_t on;
  std::int16_t gravityZ;
};

}  // namespace

// Handlers for the rows of LensPositionCommands. Most go straight to the capture filter and log
// the outcome. Autofocus and the lens controller may be absent, so the handlers that use them test
// the pointer first.
struct CDSControllerBase::LensPositionHandlers {
  using Controller = CDSControllerBase;

  // Shared by the gets below, which fetch the whole focus configuration and pick out the fields
  // they reply with.
  static int ConfigGet(CmdContext& command, sCICFocusConfig* config) {
    return command.info.capture->FocusConfigGet(command.info.channel, config);
  }

  // Sets the limits on the capture filter at once. The log line shows the host's values together
  // with the outcome, so a refused request can be seen too.
  static int LimitsSet(Controller& c, CmdContext& command) {
    const auto limits = command.Value<sLimits>();
    const int result =
        command.info.capture->FocusLimitsSet(command.info.channel, limits.lower, limits.upper, kApplyNow);
    c.Print("[%s] CH = 0x%x   Focus Limit Set [%u, %u] %s\n", c.Name(), command.ChannelWord(), limits.lower,
            limits.upper, ResultText(result));
    return result;
  }
  static int LimitsGet(Controller&, CmdContext& command) {
    sCICFocusConfig config;
    const int result = ConfigGet(command, &config);
    command.SetValue<sLimits>({config.minLimit, config.maxLimit});
    return result;
  }

  // Moves the lens by one of two routes. With directFocus the position goes to the capture filter,
  // and to the lens controller if there is one. Otherwise autofocus makes the move as a manual
  // position. The request ID travels along on both routes.
  static int PositionSet(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto move = command.Value<sPosition>();
    int result;
    if (c.switches_.directFocus) {
      result = info.capture->FocusPositionSet(info.channel, move.requestId, move.position, kApplyNow);
      // The results are combined with OR, so a failure of either call leaves a result other than
      // 0.
      if (c.lensController_) result |= c.lensController_->FocusPositionSet(info.channel, move.requestId, move.position);
    } else {
      // Without autofocus this route cannot move the lens, so it ends here, before the
      // multi-camera setting is touched and without a log line.
      if (!info.af) return kFailed;
      // Comes before the move, so that the multi-camera setting is in place when autofocus
      // receives the position.
      c.FocusMultiCamSet(info, command);
      result = info.af->ManualPositionSet(info.channel, move.requestId, move.position, kApplyNow);
    }
    c.Print("[%s] CH = 0x%x   AF Focus Position Set [%u] %s\n", c.Name(), command.ChannelWord(), move.position,
            ResultText(result));
    return result;
  }
  // Answers two commands, the one named after autofocus and the plain one, with the same byte.
  static int PositionGet(Controller& c, CmdContext& command) {
    sCICFocusConfig config;
    const int result = ConfigGet(command, &config);
    command.SetValue<std::uint8_t>(config.position);
    // The log reads the value back from the reply and so shows the byte that the host gets, not
    // the field it was made from.
    c.Print("[%s] CH = 0x%x   AF Focus Position Get [%u] %s\n", c.Name(), command.ChannelWord(),
            command.Value<std::uint8_t>(), ResultText(result));
    return result;
  }
  // Gives the converter's code in 16 bits, where PositionGet gives the position in 8.
  static int DacPositionGet(Controller&, CmdContext& command) {
    sCICFocusConfig config;
    const int result = ConfigGet(command, &config);
    command.SetValue<std::uint16_t>(config.dacPosition);
    return result;
  }

  static int StepSizeSet(Controller& c, CmdContext& command) {
    const auto step = command.Value<std::uint8_t>();
    const int result = command.info.capture->FocusStepSizeSet(command.info.channel, step, kApplyNow);
    c.Print("[%s] CH = 0x%x   Focus Step size Set [%u] %s\n", c.Name(), command.ChannelWord(), step,
            ResultText(result));
    return result;
  }
  static int StepSizeGet(Controller& c, CmdContext& command) {
    sCICFocusConfig config;
    const int result = ConfigGet(command, &config);
    command.SetValue<std::uint8_t>(config.stepSize);
    c.Print("[%s] CH = 0x%x   Focus Step size Get [%u] %s\n", c.Name(), command.ChannelWord(),
            command.Value<std::uint8_t>(), ResultText(result));
    return result;
  }

  // Derives the native limits from those stored for the module; the host sends just the shifts. A
  // stored lower limit of 100 with a shift of 2 becomes 400. The two ends have shifts of their
  // own.
  static int CalBitShiftSet(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto shifts = command.Value<sBitShifts>();
    return info.capture->NativeFocusLimitsSet(info.channel, ShiftLeft(info.module.nativeFocusLower, shifts.lower),
                                              ShiftLeft(info.module.nativeFocusUpper, shifts.upper), kApplyNow);
  }
  // Takes the native limits from the host as they are, unlike CalBitShiftSet, which computes them
  // from the module's data. Both end in the same call, so the later command replaces the limits of
  // the earlier one.
  static int NativeLimitsSet(Controller& c, CmdContext& command) {
    const auto limits = command.Value<sLimits>();
    const int result =
        command.info.capture->NativeFocusLimitsSet(command.info.channel, limits.lower, limits.upper, kApplyNow);
    c.Print("[%s] CH = 0x%x   Native Focus Limit Set [%u, %u] %s\n", c.Name(), command.ChannelWord(), limits.lower,
            limits.upper, ResultText(result));
    return result;
  }
  static int NativeLimitsGet(Controller& c, CmdContext& command) {
    // Starts from zeros, so that fields the call does not fill are 0 in the reply.
    sNativeLimits limits = {};
    const int result = command.info.capture->NativeFocusLimitsGet(command.info.channel, &limits.lower, &limits.upper,
                                                                  &limits.bits, kApplyNow);
    command.SetValue<sNativeLimits>(limits);
    c.Print("[%s] CH = 0x%x   Native Focus Limit Get [%u, %u  %u bits] %s\n", c.Name(), command.ChannelWord(),
            limits.lower, limits.upper, limits.bits, ResultText(result));
    return result;
  }
  // Any value but 0 switches limiting on, while the log shows the byte as it was sent.
  static int DacLimitingEnable(Controller& c, CmdContext& command) {
    const auto on = command.Value<std::uint8_t>();
    const int result = command.info.capture->FocusDACLimitingEnable(command.info.channel, on != 0, kApplyNow);
    c.Print("[%s] CH = 0x%x   Focus DAC Limiting Enable [%u] %s\n", c.Name(), command.ChannelWord(), on,
            ResultText(result));
    return result;
  }

  static int Enable(Controller& c, CmdContext& command) {
    // Not const, because the call below writes notSupported into this copy. If it leaves the field
    // alone, the host gets back the value it sent.
    auto request = command.Value<sEnable>();
    const int result = command.info.capture->FocusEnable(command.info.channel, request.on != 0, request.parkPosition,
                                                         &request.notSupported, kApplyNow);
    command.SetValue<sEnable>(request);
    // Lack of support is printed apart from the result, since the two are reported separately.
    c.Print("[%s] CH = 0x%x   Focus Enable [%u, %u  %u] %s %s\n", c.Name(), command.ChannelWord(), request.on,
            request.parkPosition, request.notSupported, request.notSupported ? "Not Supported" : "",
            ResultText(result));
    return result;
  }
  // The capture filter and the lens controller must work with the same gravity value, so both are
  // told. A missing lens controller is no failure here, and an error from either call shows in the
  // combined result.
  static int GravityZOverride(Controller& c, CmdContext& command) {
    const std::uint64_t channel = command.info.channel;
    const auto request = command.Value<sGravityOverride>();
    int result = command.info.capture->FocusGravityZOverride(channel, request.on != 0, request.gravityZ, kApplyNow);
    if (c.lensController_) result |= c.lensController_->FocusGravityZOverride(channel, request.on, request.gravityZ);
    c.Print("[%s] CH = 0x%x   Focus Gravity Z Override [%u %d] %s\n", c.Name(), command.ChannelWord(), request.on,
            request.gravityZ, ResultText(result));
    return result;
  }

  // Ringing control lives in the lens controller alone, so without one this fails instead of being
  // skipped as in the gravity override.
  static int RingingControlSet(Controller& c, CmdContext& command) {
    if (!c.lensController_) return kFailed;
    return c.lensController_->EnableAFRingingControlSet(command.info.channel, command.Value<std::uint8_t>());
  }
  static int RingingControlGet(Controller& c, CmdContext& command) {
    if (!c.lensController_) return kFailed;
    // Gives the reply a defined value even if the call fails. Without a lens controller the
    // payload is left as it came.
    std::uint8_t on = 0;
    const int result = c.lensController_->EnableAFRingingControlGet(command.info.channel, &on);
    command.SetValue<std::uint8_t>(on);
    return result;
  }
};

CmdResult CDSControllerBase::LensPositionCommands(CmdContext& command) {
  using H = LensPositionHandlers;
  // Pairs a command code with its payload length and handler. A payload type must match the one
  // its handler reads or writes: the native set takes the four bytes of sLimits, but the native
  // get needs the six of sNativeLimits.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_AF_FOCUS_POS_GET, kByte, H::PositionGet},
      {CISP_CMD_CH_FOCUS_LIMITS_SET, kPayloadOf<sLimits>, H::LimitsSet},
      {CISP_CMD_CH_FOCUS_LIMITS_GET, kPayloadOf<sLimits>, H::LimitsGet},
      {CISP_CMD_CH_FOCUS_POSITION_SET, kPayloadOf<sPosition>, H::PositionSet},
      {CISP_CMD_CH_FOCUS_POSITION_GET, kByte, H::PositionGet},
      {CISP_CMD_CH_FOCUS_STEP_SIZE_SET, kByte, H::StepSizeSet},
      {CISP_CMD_CH_FOCUS_STEP_SIZE_GET, kByte, H::StepSizeGet},
      {CISP_CMD_CH_FOCUS_CAL_BITSHIFT_SET, kPayloadOf<sBitShifts>, H::CalBitShiftSet},
      {CISP_CMD_CH_FOCUS_DAC_LIMITING_ENABLE, kByte, H::DacLimitingEnable},
      {CISP_CMD_CH_FOCUS_DAC_POSITION_GET, kPayloadOf<std::uint16_t>, H::DacPositionGet},
      {CISP_CMD_CH_FOCUS_ENABLE, kPayloadOf<sEnable>, H::Enable},
      {CISP_CMD_CH_FOCUS_GRAVITY_Z_OVERRIDE, kPayloadOf<sGravityOverride>, H::GravityZOverride},
      {CISP_CMD_CH_FOCUS_NATIVE_LIMITS_SET, kPayloadOf<sLimits>, H::NativeLimitsSet},
      {CISP_CMD_CH_FOCUS_NATIVE_LIMITS_GET, kPayloadOf<sNativeLimits>, H::NativeLimitsGet},
      {CISP_CMD_CH_FOCUS_RINGING_CONTROL_SET, kByte, H::RingingControlSet},
      {CISP_CMD_CH_FOCUS_RINGING_CONTROL_GET, kByte, H::RingingControlGet},
  };
  return RunCommand(kCommands, *this, command);
}
