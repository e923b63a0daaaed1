// Focus by the lens height (APS), and the calibrations of both actuators. A module has full support with a position
// sensor, and reduced support with only an open-loop model. Commands that it lacks the support for fail silently.

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/commands/LensCommands.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/protocol/HostCommands.h"

using namespace LensCmd;

namespace {

// Handles the host commands for positioning the lens by its height, for the related run modes and
// for the actuator calibrations. PositionSensorCommands tries several tables in turn, each with
// its own condition on the lens controller and the module, and stops at the first that gives a
// result. A handler unpacks the payload, calls the lens controller or capture, and returns what
// that call returned, often after tracing it. Fixed-point values are passed on as the host sent
// them and are turned into fractions only for the trace.
constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";

// Each number is an exclusive upper bound: run modes go from 0 to 9, modes in use from 0 to 8,
// clamping modes from 0 to 2 and correction schemes from 0 to 4.
constexpr std::uint32_t kRunModes = 10, kRunModesInUse = 9, kClampingModes = 3, kCorrectionSchemes = 5;
// A bit mask indexed by run mode, with bits 0, 3, 6 and 8 set, which makes 329. RunModeSet shifts
// it right by the mode and looks at the lowest bit.
constexpr std::uint32_t kModesWithoutSensor = 1 << 0 | 1 << 3 | 1 << 6 | 1 << 8;

// Properties of the lens controller, and of capture.
constexpr std::uint32_t kOffsetCalculation = 1367, kModeSwitch = 1376, kOffsetCorrection = 1377;
// These two are written to capture through CapturePropertySet, unlike the three above, which the
// table passes to PropertySet.
constexpr std::uint32_t kDacClamp = 1368, kManualOffset = 1369;

// The payloads. Positions, temperature and resistance have 8 fraction bits.
struct [[gnu::packed]] sFocusOffset {
  // Packing keeps the record at 5 bytes. Without it the compiler would pad it to 8, and the length
  // in the command's row is taken from this type.
  std::int32_t offset;
  std::uint8_t fromSystem;
};
// The five 16-bit fields take 10 bytes and the compiler adds 2, so oisX starts at byte 12 and the
// whole has 20. A field of another width would move what follows it.
struct sRawOffset {
  std::int16_t west, east, temperature, resistance, code;
  std::int32_t oisX, oisY;
};
static_assert(sizeof(sRawOffset) == 20);
struct sPwmModes {
  std::int8_t ois, focus;
};
// Both limits are unsigned with 8 fraction bits, so 640 stands for 2.5.
struct sSearchLimits {
  std::uint32_t first, second;
};

// Runs a handler with rails of its module on, and leaves them as they were.
template <int (*handler)(CDSControllerBase&, CmdContext&), ePowerRail... rails>
int Powered(CDSControllerBase& controller, CmdContext& command) {
  // The object has to have a name. An unnamed temporary would be destroyed at the end of this
  // statement, before the handler runs; this one lives until the handler has returned its result.
  const CModulePower power(command.info.channel, {rails...});
  return handler(controller, command);
}

// A calibration measures the lens, also that of a camera which is off.
template <auto get>
constexpr CmdRow<CDSControllerBase> CalibrationRow(std::uint16_t code) {
  // The payload's length comes from the record type of the getter itself, so a row cannot disagree
  // with the method that fills it. The sensor and focus rails are both held during the call.
  return {code, kPayloadOf<RecordOf<get>>, Powered<Get<get>, RAIL_SENSOR, RAIL_FOCUS>};
}

// The property is fixed at compile time and the host supplies only the value, read with the width
// of Payload. It needs no lens controller, which is why its rows can stand in the table that is
// tried without one.
template <typename Payload, std::uint32_t property>
int CapturePropertySet(CDSControllerBase&, CmdContext& command) {
  return command.info.capture->PropertyWrite(command.info.channel, property, command.Value<Payload>());
}

}  // namespace

// Handlers that call lensController_ directly do not test it for null, so their rows must stay in
// tables that are tried only when the controller exists. RunModeSet stands in the table without
// that condition and makes the test itself.
struct CDSControllerBase::PositionSensorHandlers {
  using Controller = CDSControllerBase;

  static int PositionSet(Controller& c, CmdContext& command) {
    // A signed number with 8 fraction bits: 384 is traced as 1.5 and -128 as -0.5, while the lens
    // controller gets the integer.
    const auto z = command.Value<std::int32_t>();
    const int result = c.lensController_->ApsPositionSet(command.info.channel, z);
    c.Print("[%s] CH = 0x%x   APS POS SET [%f] %s\n", c.Name(), command.ChannelWord(), z / 256.0, ResultText(result));
    return result;
  }

  static int DistanceSet(Controller& c, CmdContext& command) {
    const auto distance = command.Value<std::int32_t>();
    const int result = c.lensController_->ApsDistanceSet(command.info.channel, distance);
    c.Print("[%s] CH = 0x%x   APS DIS SET [%f] %s\n", c.Name(), command.ChannelWord(), distance / 256.0,
            ResultText(result));
    return result;
  }

  static int RunModeSet(Controller& c, CmdContext& command) {
    const sDSCModule& module = command.info.module;
    const auto mode = command.Value<std::uint32_t>();
    // A module without either kind of support is refused first and without a log entry, whatever
    // the mode is.
    if (!module.apsFull && !module.apsReduced) return kFailed;
    // The range test comes first and keeps the shift below the width of the mask. With reduced
    // support, mode 3 passes because 329 >> 3 is 41, which is odd; mode 4 fails because 329 >> 4
    // is 20. With full support modes 0 to 9 all pass.
    if (mode >= kRunModes || (!module.apsFull && !(kModesWithoutSensor >> mode & 1))) {
      if (c.LogsErrors()) FFW_ERROR("Invalid APS mode  0x%08x\n", mode);
      return kFailed;
    }
    // Without a lens controller a valid mode still counts as success and nothing is set. An
    // invalid one has already failed above.
    if (!c.lensController_) return 0;
    const int result = ModeSet<&CLensController::ApsRunModeSet>(c, command, mode);
    c.Print("[%s] CH = 0x%x  Set APS run mode [%u] %s\n", c.Name(), command.ChannelWord(), mode, ResultText(result));
    return result;
  }
  static int RunModeGet(Controller& c, CmdContext& command) {
    // Has to run before the trace, which reads the mode back out of the command. The trace is
    // printed whether or not the call succeeded.
    const int result = ModeGet<&CLensController::ApsRunModeGet, kRunModes>(c, command);
    CLogger::Print("CISP_CMD_CH_APS_RUN_MODE_GET ch %zu modeRequested %d\n", std::size_t{command.info.channel},
                   command.Value<std::int32_t>());
    return result;
  }
  static int RunModeInUseGet(Controller& c, CmdContext& command) {
    // Takes a bound one lower than that for the requested mode, so the two getters must not share
    // a constant.
    const int result = ModeGet<&CLensController::ApsRunModeInUseGet, kRunModesInUse>(c, command);
    CLogger::Print("CISP_CMD_CH_APS_RUN_MODE_INUSE_GET ch %zu modeInUse %d\n", std::size_t{command.info.channel},
                   command.Value<std::int32_t>());
    return result;
  }

  static int FocusOffsetOverwrite(Controller& c, CmdContext& command) {
    const auto request = command.Value<sFocusOffset>();
    const int result =
        c.lensController_->ApsFocusOffsetOverwrite(command.info.channel, request.offset, request.fromSystem);
    c.Print("[%s] CH = 0x%x   Overwrite Focus Offset with [%f] with flag %d %s\n", c.Name(), command.ChannelWord(),
            request.offset / 256.0, request.fromSystem, ResultText(result));
    return result;
  }

  static int RawOffsetSet(Controller& c, CmdContext& command) {
    // Temperature, resistance and the two OIS values are divided by 256 for the trace, so a
    // temperature of 6400 shows as 25.0. West, east and code are printed as plain integers.
    const auto r = command.Value<sRawOffset>();
    const int result = c.lensController_->ApsRawOffset(command.info.channel, r.west, r.east, r.temperature,
                                                       r.resistance, r.code, r.oisX, r.oisY);
    c.Print("[%s] CH = 0x%x   Set APS Raw Offset with [%d %d %f %f %d %f %f] %s\n", c.Name(), command.ChannelWord(),
            r.west, r.east, r.temperature / 256.0, r.resistance / 256.0, r.code, r.oisX / 256.0, r.oisY / 256.0,
            ResultText(result));
    return result;
  }

  static int PwmModeSet(Controller& c, CmdContext& command) {
    // The order of the two bytes in the payload is fixed by sPwmModes, first OIS and then focus.
    // The rails are not switched here but by the row, through Powered.
    const auto [ois, focus] = command.Value<sPwmModes>();
    const int result = c.lensController_->PWMModeSet(command.info.channel, ois, focus);
    c.Print("[%s] CH = 0x%x   Set PWM mode [%d %d] %s\n", c.Name(), command.ChannelWord(), ois, focus,
            ResultText(result));
    return result;
  }

  static int SearchLimitsSet(Controller& c, CmdContext& command) {
    const auto [first, second] = command.Value<sSearchLimits>();
    const int result = c.lensController_->AFSearchLimitsSet(command.info.channel, first, second);
    c.Print("[%s] CH = 0x%x   Set closed loop AF search limit with [ %f %f] %s\n", c.Name(), command.ChannelWord(),
            first / 256.0, second / 256.0, ResultText(result));
    return result;
  }

  static int FrontEndOn(Controller& c, CmdContext& command) {
    const int result = c.lensController_->ApsAFEOn(command.info.channel, command.Flag());
    c.Print("[%s] CH = 0x%x   Set APS AFE mode [%s] %s\n", c.Name(), command.ChannelWord(),
            command.Flag() ? "ON" : "OFF", ResultText(result));
    return result;
  }

  static int ClampingModeSet(Controller& c, CmdContext& command) {
    const auto mode = command.Value<std::uint32_t>();
    // Unlike an invalid run mode, an invalid clamping mode is not refused. It is logged if errors
    // are logged, and mode 0 is set in its place: 2 is kept, 3 becomes 0.
    if (mode >= kClampingModes && c.LogsErrors()) FFW_ERROR("Invalid APS clamping mode  0x%08x\n", mode);
    return ModeSet<&CLensController::APSClampingModeSet>(c, command, mode < kClampingModes ? mode : 0);
  }

  static int CorrectionSchemeSet(Controller& c, CmdContext& command) {
    const auto scheme = command.Value<std::uint32_t>();
    // Falls back in the same way as the clamping mode: scheme 4 is kept, 5 is logged and scheme 0
    // is set.
    if (scheme >= kCorrectionSchemes && c.LogsErrors()) FFW_ERROR("Invalid Offset correctins scheme  0x%08x\n", scheme);
    return ModeSet<&CLensController::ApsOffsetCorrectionSchemeSet>(c, command,
                                                                   scheme < kCorrectionSchemes ? scheme : 0);
  }
};

CmdResult CDSControllerBase::PositionSensorCommands(CmdContext& command) {
  using H = PositionSensorHandlers;
  using L = CLensController;
  using Row = CmdRow<CDSControllerBase>;
  // Tried for every command and with no condition. RunModeSet checks the module and the controller
  // itself, and the other two rows write to capture.
  static constexpr Row kWithoutLensController[] = {
      {CISP_CMD_CH_APS_RUN_MODE_SET, kWord, H::RunModeSet},
      {CISP_CMD_CH_DAC_CLAMP_ENABLE_SET, kFlagPayload, CapturePropertySet<std::uint8_t, kDacClamp>},
      {CISP_CMD_CH_APS_OFFSET_MANUAL_SET, kWord, CapturePropertySet<std::uint32_t, kManualOffset>},
  };
  // Needs the lens controller and full support; reduced support is not enough for these rows.
  static constexpr Row kFull[] = {
      {CISP_CMD_CH_APS_RAW_OFFSET, kPayloadOf<sRawOffset>, H::RawOffsetSet},
      {CISP_CMD_CH_PWM_MODE_SET, kPayloadOf<sPwmModes>, Powered<H::PwmModeSet, RAIL_SENSOR, RAIL_FOCUS>},
      {CISP_CMD_CH_APS_AFE_ON, kFlagPayload, H::FrontEndOn},
  };
  // Open to both kinds of support. The run mode can be read here only with a lens controller,
  // although it can be set without one.
  static constexpr Row kFullOrReduced[] = {
      {CISP_CMD_CH_APS_POSITION_SET, kWord, H::PositionSet},
      GetRow<&L::ApsPositionGet>(CISP_CMD_CH_APS_POSITION_GET),
      {CISP_CMD_CH_APS_DISTANCE_SET, kWord, H::DistanceSet},
      GetRow<&L::ApsDistanceGet>(CISP_CMD_CH_APS_DISTANCE_GET),
      {CISP_CMD_CH_APS_RUN_MODE_GET, kWord, H::RunModeGet},
      {CISP_CMD_CH_APS_RUN_MODE_INUSE_GET, kWord, H::RunModeInUseGet},
      {CISP_CMD_CH_APS_FOCUS_OFFSET_OVERWRITE, kPayloadOf<sFocusOffset>, H::FocusOffsetOverwrite},
      GetRow<&L::ApsGetEFL>(CISP_CMD_CH_APS_GET_EFL),
      SetRow<&L::ApsActuatorSet>(CISP_CMD_CH_APS_ACTUATOR_SET),
      GetRow<&L::ApsActuatorGet>(CISP_CMD_CH_APS_ACTUATOR_GET),
      {CISP_CMD_CH_APS_AF_SEARCH_LIMITS_SET, kPayloadOf<sSearchLimits>, H::SearchLimitsSet},
  };
  static constexpr Row kWithFocus[] = {
      GetRow<&L::LensTemperatureGet>(CISP_CMD_CH_LENS_TEMPERATURE_GET),
  };
  // Needs the lens controller but no particular support. Rows made by CalibrationRow hold both
  // rails while they read. Among the setters, that of the field calibration holds only the focus
  // rail and that of the end stops both; the others are not wrapped in Powered.
  static constexpr Row kAnyModule[] = {
      CalibrationRow<&L::ApsFieldCalibration>(CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION),
      {CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION_SET, kPayloadOf<sLCApsFieldCalibration>,
       Powered<Set<&L::ApsFieldCalibrationSet>, RAIL_FOCUS>},
      CalibrationRow<&L::VkfEndStopCalibration>(CISP_CMD_CH_CAMERA_VKF_ENDSTOP_CALIBRATION),
      {CISP_CMD_CH_CAMERA_VKF_ENDSTOP_CALIBRATION_SET, kPayloadOf<sLCVkfEndStopCalibration>,
       Powered<Set<&L::VkfEndStopCalibrationSet>, RAIL_SENSOR, RAIL_FOCUS>},
      {CISP_CMD_CH_CAMERA_APS_CLAMPING_MODE_SET, kWord, H::ClampingModeSet},
      {CISP_CMD_CH_CAMERA_APS_CLAMPING_MODE_GET, kWord, ModeGet<&L::APSClampingModeGet, kClampingModes>},
      CalibrationRow<&L::VkfIdentCalibration>(CISP_CMD_CH_CAMERA_VKF_IDENT_CALIBRATION),
      SetRow<&L::VkfIdentCalibrationSet>(CISP_CMD_CH_CAMERA_VKF_IDENT_CALIBRATION_SET),
      CalibrationRow<&L::AfIdentCalibration>(CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION),
      SetRow<&L::AfIdentCalibrationSet>(CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION_SET),
      CalibrationRow<&L::ApsVkfIntrCalibration>(CISP_CMD_CH_CAMERA_APS_VKF_INTR_CALIBRATION),
      SetRow<&L::ApsVkfIntrCalibrationSet>(CISP_CMD_CH_CAMERA_APS_VKF_INTR_CALIBRATION_SET),
      GetRow<&L::PflDacFitGet>(CISP_CMD_CH_PFL_DAC_FIT_GET),
      {CISP_CMD_CH_APS_MODE_SWITCH_ENABLE_SET, kFlagPayload, PropertySet<std::uint8_t, kModeSwitch>},
      {CISP_CMD_CH_APS_OFFSET_CALCULATION_ENABLE_SET, kFlagPayload, PropertySet<std::uint8_t, kOffsetCalculation>},
      {CISP_CMD_CH_APS_OFFSET_CORRECTION_ENABLE_SET, kFlagPayload, PropertySet<std::uint8_t, kOffsetCorrection>},
      GetRow<&L::ApsOffsetEstCalibrationGet>(CISP_CMD_CH_APS_OFFSET_EST_CALIBRATION_GET),
      SetRow<&L::ApsOffsetEstCalibrationSet>(CISP_CMD_CH_APS_OFFSET_EST_CALIBRATION_SET),
      GetRow<&L::ApsStartupCalibrationGet>(CISP_CMD_CH_APS_STARTUP_CAL_STATS_GET),
      {CISP_CMD_CH_APS_OFFSET_CORRECTION_SCHEME_SET, kWord, H::CorrectionSchemeSet},
  };

  const sDSCModule& module = command.info.module;
  const bool ready = lensController_ != nullptr;
  // The tests of `result` below ask whether a table gave an answer, not whether the answer was
  // good. A handler's 0 therefore ends the search just as a failure does, and a code listed in two
  // tables would be served by the earlier one.
  CmdResult result = RunCommand(kWithoutLensController, *this, command);
  if (!result) result = RunCommandIf(ready && module.apsFull, kFull, *this, command);
  if (!result) result = RunCommandIf(ready && (module.apsFull || module.apsReduced), kFullOrReduced, *this, command);
  if (!result) result = RunCommandIf(ready && module.hasFocus, kWithFocus, *this, command);
  return result ? result : RunCommandIf(ready, kAnyModule, *this, command);
}
