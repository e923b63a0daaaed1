// Commands to the focus actuator, its position sensor (APS) and the optical stabiliser.

#include "camfirm/bases/COisDevice.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {

// Serves the host's commands to the focus actuator, its position sensor and the stabiliser. Simple
// settings go from the table straight to the device driver, while handlers that touch the filter's
// own state take the filter and test its device pointers themselves. Focus positions and actuator
// commands are marked as queued, most of the others as immediate. A focus request leaves its id in
// focus_, where the latest and the settled request can be compared.
constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Cmd";

void FocusConfigRead(const CAutoFocusDevice& focus, sCICFocusConfig& config) {
  config.stepSize = focus.StepSizeGet();
  focus.FocusLimitsGet(&config.minLimit, &config.maxLimit);
  config.position = focus.PositionGet();
  config.dacPosition = focus.FocusDACPositionGet();
}

// The filter's own status words are not measured by anything and stay 0.
void FocusStatusRead(const IcDevices& devices, ICCmd::FocusStatus& status) {
  CAutoFocusDevice* focus = devices.focus;
  // Without an actuator the command's words are left as they came in; the clearing below is not
  // reached.
  if (!focus) return;
  status = {};
  status.actuatorStatus = focus->ApsZGet();
  status.secondActuatorStatus = focus->ApsZGcolGet();
  // The stabiliser is optional, and without it both positions keep the 0 from the clearing above.
  if (devices.ois) devices.ois->OisGetPosition(&status.oisX, &status.oisY, false);
  focus->APSGetObjectDistance(focus->APSGetOpticalFocusPosition(focus->ApsZGet()));
}

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::FocusCommands() {
  using ic::Ignored, ic::Immediate, ic::Queued;
  using Ic = CImageCaptureTq6;
  using Focus = CAutoFocusDevice;
  static constexpr IcCommand kTable[] = {
      Queued([](Ic& ic, const ICCmd::FocusPositionSet& c) { ic.CmdFocusPositionSet(c.moveSeq, c.position); }),
      Immediate([](Ic& ic, ICCmd::AfUpdateRecordAvailableGet& c) {
        // True while there is room for at least one more delayed update: with kDelayedMax - 1
        // waiting it still holds, with kDelayedMax it does not.
        c.value = ic.focus_.delayedCount < IcFocusState::kDelayedMax;
      }),
      Immediate([](Focus& f, const ICCmd::FocusStepSizeSet& c) { f.StepSizeSet(c.value); }),
      Immediate([](Focus& f, const ICCmd::FocusLimitsSet& c) { f.FocusLimitsSet(c.lower, c.upper); }),
      Immediate([](Focus& f, const ICCmd::NativeFocusLimitsSet& c) { f.NativeFocusLimitsSet(c.lower, c.upper); }),
      Immediate(
          [](Focus& f, const ICCmd::NativeFocusLimitsGet& c) { f.NativeFocusLimitsGet(c.lower, c.upper, c.bits); }),
      Immediate([](Focus& f, const ICCmd::FocusConfigGet& c) { FocusConfigRead(f, *c.value); }),
      Immediate([](Ic& ic, const ICCmd::FocusSoftLandingConfigSet& c) {
        const sCICFocusSoftLandingConfig& config = c.value;
        // Without an actuator the configuration is dropped and the command reports nothing.
        if (ic.devices_.focus) ic.focus_.move.Configure(config.key, config.value, config.delay, config.stepDelay);
      }),
      Immediate([](Ic& ic, const ICCmd::FocusSoftLandingConfigGet& c) {
        // The answer comes from the infinity direction alone. If there is no actuator, the host's
        // structure is not written.
        const sSoftLandingDirection& d = ic.focus_.move.infinity;
        if (ic.devices_.focus)
          *c.value = {d.vcmSoftLandingStepSize, d.vcmSoftLandingLimit, d.vcmSoftLandingDelay,
                      d.vcmSoftLandingStepDelay};
      }),
      Immediate([](Ic& ic, const ICCmd::HighFPSAFConfig& c) { ic.context_.highFpsFocus = c.value; }),
      Immediate([](Ic& ic, const ICCmd::HighFPSAFRestoreAEEnable& c) { ic.context_.highFpsRestoresAE = c.value; }),
      Immediate([](Ic& ic, const ICCmd::AFTestScriptSet&) { ic.CmdAFTestScriptSet(); }),
      Immediate([](Focus& f, const ICCmd::FocusPwmSet& c) { f.SetPWM(c.first, c.second); }),
      Immediate([](Focus& f, const ICCmd::FocusDACLimitingEnable& c) { f.FocusDACLimitingEnable(c.value); }),
      Immediate([](Ic& ic, ICCmd::FocusEnable& c) {
        // A missing actuator and a driver that returns an error look the same to the host.
        c.notSupported = !ic.devices_.focus || ic.devices_.focus->FocusEnable(c.on, c.parkPosition) != 0;
      }),
      Immediate([](Ic& ic, ICCmd::FocusGravityZOverride& c) {
        CAutoFocusDevice* focus = ic.devices_.focus;
        // Here a missing actuator does not count as a refusal, unlike in FocusEnable above. The
        // last argument tells the driver whether the focus state machine is idle.
        c.refused = focus && focus->GravityZImpose(c.on, c.gravityZ, !ic.focusFsm_.IsActive()) != 0;
      }),

      // The position sensor.
      Immediate([](Ic& ic, ICCmd::FocusPositionStatusGet& c) { FocusStatusRead(ic.devices_, c.value); }),
      Immediate([](Ic& ic, ICCmd::FocusPositionStatusGetAlias& c) { FocusStatusRead(ic.devices_, c.value); }),
      Immediate([](Focus& f, const ICCmd::ApsSearchLimitsSet& c) {
        if (f.ApsAvailableGet()) f.ClosedLoopFocusSearchLimitsSet(c.lower, c.upper);
      }),
      Immediate([](Ic& ic, const ICCmd::ApsTargetSet& c) {
        if (ic.devices_.focus && ic.devices_.focus->ApsAvailableGet()) ic.focus_.apsTarget = c.value;
      }),
      Immediate([](Ic& ic, ICCmd::ApsStatusGet& c) {
        // Element 0 goes to first and element 1 to second. They are written in reverse because
        // designated initialisers must follow the order in which the members are declared.
        if (ic.devices_.focus) c = {.second = ic.focus_.apsStatus[1], .first = ic.focus_.apsStatus[0]};
      }),
      Immediate([](Focus& f, const ICCmd::ApsBetaValuesSet& c) {
        if (f.ApsAvailableGet()) f.SetRecalibratedBetaValues(c.first, c.second);
      }),
      Immediate([](Focus& f, const ICCmd::ApsFlagSet& c) {
        if (f.ApsAvailableGet()) f.ApsFlagSet(c.value);
      }),
      Immediate([](Focus& f, ICCmd::ApsFlagGet& c) {
        // Without a position sensor the value is not written, so the host gets back what it sent.
        if (f.ApsAvailableGet()) c.value = f.ApsFlagGet();
      }),
      Immediate([](Focus& f, const ICCmd::ApsEndStopClampSet& c) {
        if (f.ApsAvailableGet()) f.setEndStopClampFlag(c.value);
      }),
      Immediate([](Focus& f, ICCmd::ApsEndStopClampGet& c) {
        if (f.ApsAvailableGet()) c.value = f.EndStopClampFlagGet();
      }),
      Immediate([](Focus& f, const ICCmd::ApsBiasSet& c) { f.SetAPSBias(c.value); }),
      // The lens controller calibrates the end stops and drives the actuator; capture's own operations are empty.
      Immediate([](Ic& ic, const ICCmd::ApsFieldCalibrationGet& c) {
        // The host's structure is cleared before its address is passed on, so fields that the
        // calibration does not fill read as 0. Without a position sensor it is not touched.
        if (ic.devices_.focus && ic.devices_.focus->ApsAvailableGet()) ic.FieldEndstopCalibration(&(*c.value = {}));
      }),
      Immediate([](Ic& ic, const ICCmd::ApsFieldCalibrationSet& c) {
        // The way back in asks for an image sensor and an actuator, but not for a position sensor
        // as the getter does.
        if (ic.devices_.sensor && ic.devices_.focus) ic.FieldEndstopCalibrationSet(c.value);
      }),
      Queued([](Ic& ic, const ICCmd::ApsActuatorSet&) { ic.CmdApsActuatorSet(); }),

      // The stabiliser.
      Queued([](Ic& ic, const ICCmd::OisActuatorSet& c) { ic.CmdOisActuatorSet(c.x, c.y); }),
      Queued([](Ic& ic, const ICCmd::OisParamSet&) { ic.CmdOisParamSet(); }),
      Ignored(ICCmd::OisStatusGet::kCode),
      Immediate([](COisDevice& ois, ICCmd::OisTemperatureGet& c) { ois.OisTemperatureGet(&c.value); }),
      Immediate([](COisDevice& ois, ICCmd::OisTemperatureGetAlias& c) { ois.OisTemperatureGet(&c.value); }),
      Immediate([](COisDevice& ois, ICCmd::OisDriverValuesGet& c) {
        // Starts at zero, so a measurement that the driver does not deliver reaches the host as 0.
        std::int16_t values[4] = {};
        ois.OisGetRawSensorMeasurement(&values[0], &values[1], false, &values[2], &values[3]);
        std::ranges::copy(values, c.values);
      }),
      Immediate([](COisDevice& ois, const ICCmd::OisBiasSet& c) { ois.SetOISBias(c.value); }),
      Immediate([](Ic& ic, const ICCmd::WexolBoostModeSet& c) {
        // The request is kept apart from ois_.boostMode, which the getter below returns, so a mode
        // read straight after this command can still be the former one. It is recorded even when
        // there is no power supply to pass it to.
        ic.ois_.requestedBoostMode = c.value;
        ic.ois_.boostPending = true;
        if (CPowerSupply::instance)
          CPowerSupply::instance->MiscOutputSet(POWER_OUTPUT_VCM_BOOST, 0, c.value, ~std::uint64_t{0});
      }),
      Immediate([](Ic& ic, ICCmd::WexolBoostModeGet& c) {
        // Reports the mode in ois_.boostMode, not the requested one, and leaves the value alone
        // without a stabiliser.
        if (ic.devices_.ois) c.value = ic.ois_.boostMode;
      }),
      Immediate([](Ic& ic, const ICCmd::CameraAlignmentCalSet& c) {
        // The size is tested before the cast, so a short block is not read past its end. A longer
        // one is accepted and its surplus ignored.
        if (c.data && c.bytes >= sizeof(sCameraAlignmentCalInfo))
          ic.CameraAlignmentCalibrationDataSet(*static_cast<const sCameraAlignmentCalInfo*>(c.data));
      }),
      Immediate([](Ic& ic, const ICCmd::CameraOisVideoExtendedStroke& c) { ic.CameraOisExtendedStrokeSet(c.value); }),
  };
  return kTable;
}

void CImageCaptureTq6::CmdFocusPositionSet(std::uint32_t requestId, std::uint16_t position) {
  // Recorded before the test for a driver, so the latest id is up to date even when the move
  // cannot be made.
  focus_.latestRequestId = requestId;
  if (!devices_.focus) {
    if (LogsErrors()) FFW_ERROR("%s: There is no AF driver!", Name());
    return;
  }
  // With the lens already there, no movement is left to wait for, so the request is settled at
  // once: at position 512, request 7 for 512 sets settledRequestId to 7. Otherwise the id is not
  // settled here.
  if (devices_.focus->PositionGet() == position) focus_.settledRequestId = requestId;
  // Passed on even when the position is unchanged.
  FocusPositionUpdate(position);
}
