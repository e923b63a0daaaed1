// The lens controller's commands. The sender of each waits, so a command carries only a reference to what is to be
// done.

#include "camfirm/filters/LensController/CLensController.h"

#include <bit>
#include <cstdio>
#include <utility>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"
#include "camfirm/drivers/LensCtrlDrv/CalibrationBench.h"
#include "camfirm/drivers/LensCtrlDrv/CameraProjects.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/filters/LensController/LensProperties.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

// CmdProcessor takes LC_CMD_DEBUG_1 as the highest valid code, so a new code above 71 needs that
// limit moved as well.
enum eCommand : std::int32_t {
  LC_CMD_RESET = 0,
  LC_CMD_SETUP_LENS_DEVICE = 1,
  LC_CMD_PROPERTY_WRITE = 2,
  LC_CMD_PROPERTY_READ = 3,
  LC_CMD_OIS_MODE_SET = 10,
  LC_CMD_OIS_MODE_GET = 11,
  LC_CMD_OIS_POSITION_SET = 12,
  LC_CMD_OIS_POSITION_GET = 13,
  LC_CMD_OIS_ACTUATOR_SET = 14,
  LC_CMD_OIS_ACTUATOR_GET = 15,
  LC_CMD_OIS_BOOST_MODE_SET = 16,
  LC_CMD_OIS_BOOST_MODE_GET = 17,
  LC_CMD_OIS_AFE_ON = 18,
  LC_CMD_OIS_TEMPERATURE_GET = 19,
  LC_CMD_OIS_ENDSTOP_GET = 20,
  LC_CMD_OIS_ACTIVE_PREVIEW_LIMIT = 21,
  LC_CMD_LENS_TEMPERATURE_GET = 22,
  LC_CMD_APS_MODE_SET = 23,
  LC_CMD_APS_REQUESTED_MODE_GET = 24,
  LC_CMD_APS_MODE_GET = 25,
  LC_CMD_APS_POSITION_SET = 26,
  LC_CMD_APS_POSITION_GET = 27,
  LC_CMD_APS_ACTUATOR_SET = 28,
  LC_CMD_APS_ACTUATOR_GET = 29,
  LC_CMD_PWM_MODE_SET = 30,
  LC_CMD_APS_AFE_ON = 31,
  LC_CMD_APS_DISTANCE_SET = 32,
  LC_CMD_APS_DISTANCE_GET = 33,
  LC_CMD_APS_EFL_GET = 34,
  LC_CMD_APS_FOCUS_OFFSET_OVERWRITE = 35,
  LC_CMD_APS_RECAL_SET = 36,
  LC_CMD_APS_RAW_OFFSET = 37,
  LC_CMD_AF_SEARCH_LIMITS_SET = 38,
  LC_CMD_APS_FIELD_CALIBRATION = 39,
  LC_CMD_APS_FIELD_CALIBRATION_SET = 40,
  LC_CMD_APS_CLAMPING_MODE_SET = 41,
  LC_CMD_APS_CLAMPING_MODE_GET = 42,
  LC_CMD_APS_OFFSET_EST_CAL_SET = 43,
  LC_CMD_APS_OFFSET_EST_CAL_GET = 44,
  LC_CMD_APS_STARTUP_CAL_STATS_GET = 45,
  LC_CMD_APS_OFFSET_CORR_SCHEME_SET = 46,
  LC_CMD_DYNAMIC_VOLTAGE_ENABLE = 47,
  LC_CMD_DYNAMIC_VOLTAGE_MARGIN_SET = 48,
  LC_CMD_VKF_IDENT_CAL = 49,
  LC_CMD_VKF_IDENT_CAL_SET = 50,
  LC_CMD_AF_IDENT_CAL = 51,
  LC_CMD_AF_IDENT_CAL_SET = 52,
  LC_CMD_APS_VKF_INTR_CAL = 53,
  LC_CMD_APS_VKF_INTR_CAL_SET = 54,
  LC_CMD_VKF_ENDSTOP_CAL = 55,
  LC_CMD_VKF_ENDSTOP_CAL_SET = 56,
  LC_CMD_CHANNEL_PREPARE_TO_STOP = 59,
  LC_CMD_APS_MOTION_PROCESS_START = 60,
  LC_CMD_OIS_MOTION_PROCESS_START = 61,
  LC_CMD_MOVE_TO_POSITION = 62,
  LC_CMD_PFL_DAC_FIT_GET = 63,
  LC_CMD_AF_RINGING_CONTROL_SET = 64,
  LC_CMD_AF_RINGING_CONTROL_GET = 65,
  LC_CMD_RECOVER = 66,
  LC_CMD_FOCUS_POSITION_SET = 67,
  LC_CMD_SUSPEND = 68,
  LC_CMD_FOCUS_GRAVITY_Z_OVERRIDE = 69,
  LC_CMD_DEBUG_2 = 70,
  LC_CMD_DEBUG_1 = 71,
};
constexpr std::int32_t kRetiredCommands[] = {4, 5, 7, 8, 9, 57};  // accepted without effect
// These lie inside the valid range but are logged as unsupported, unlike the retired ones.
constexpr std::int32_t kUnassignedCommands[] = {6, 58};

constexpr std::uint32_t kLoopRateHz = 1000;

// An action with its type erased: run knows the real type, and action points at the callable on
// the sender's stack. It is valid only while the sender waits.
struct Call {
  void (*run)(void* action);
  void* action;
};

// The one command that is posted without waiting, so it carries its values and not a pointer to
// the caller's data.
struct Move {
  static constexpr std::int32_t kCode = LC_CMD_MOVE_TO_POSITION;
  std::uint16_t position, fraction;
  bool hasFraction;
};

void ReservedPropertyReport(const char* name) {
  CLogger::Print("%s: Unsupported property: %d (not yet implemented)\n", name, LENS_PROPERTY_RESERVED);
}

}  // namespace

CLensController::CLensController(const char* name, CObject* parent, int priority, std::uint32_t reserved,
                                 std::uint64_t channels, std::uint64_t inputs, std::uint64_t outputs,
                                 std::uint64_t pools)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, inputs, outputs, pools), reserved_(reserved) {}

// Wraps a callable in a command and blocks until CmdProcessor has called it. That is why the
// callers below can capture arguments and result pointers by reference. The return value is that
// of Cmd, or kFailed for a bad channel, in which case nothing is sent; it says nothing about what
// the action did.
template <typename Action>
int CLensController::Run(std::int32_t code, Channel channel, Action action) {
  if (channel >= kChannels) return kFailed;
  // Held until the action has run, so commands from different callers go through one at a time.
  const CResourceLock lock(cmdLock_);
  sCIOObjectCmd command;
  command.code = code;
  // The lambda captures nothing and so converts to a plain function pointer. The type Action lives
  // on inside it, which lets it cast the pointer back.
  command.Set(0, Call{[](void* erased) { (*static_cast<Action*>(erased))(); }, &action});
  command.word = CmdWordNext(sizeof code + sizeof(Call));
  // The wait must have no time limit. If it ended early, this stack frame would be gone and
  // CmdProcessor would call through a dangling pointer.
  return Cmd(&command, kForEver);
}

// The driver is looked up when the command is handled, not when it is sent, so a set-up that ran
// in between is taken into account. On a channel with no driver the action is skipped and the
// result is the same as otherwise. Callers that read a value should therefore initialise it first.
template <typename Action>
int CLensController::WithDriver(std::int32_t code, Channel channel, Action action) {
  return Run(code, channel, [&] {
    if (CLensCtrlDrv* driver = Driver(channel)) action(*driver);
  });
}

// As WithDriver, for the autofocus driver. This one is also absent on channels that were set up
// with a capture context.
template <typename Action>
int CLensController::WithAfDriver(std::int32_t code, Channel channel, Action action) {
  return Run(code, channel, [&] {
    if (CLensCtrlAfDrv* driver = AfDriver(channel)) action(*driver);
  });
}

int CLensController::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CChannelCmd command(data);
  // Moves have to be sorted out before the general branch at the end, which would take their
  // values for a function pointer.
  if (code == LC_CMD_MOVE_TO_POSITION) {
    const Move move = command.Get<Move>();
    CLensCtrlDrv* const driver = Driver(command.Channel());
    // On a suspended lens the position goes straight to the focus device, past the driver's own
    // movement control, and the fraction is dropped.
    if (driver && lenses_[command.Channel()].suspended)
      driver->FocusDevice().PositionSet(move.position);
    else if (driver)
      move.hasFraction ? driver->MoveToPosition(move.position, move.fraction) : driver->MoveToPosition(move.position);
  } else if (code == LC_CMD_RESET) {
    if (CLensCtrlDrv* driver = Driver(command.Channel())) {
      // The driver is stopped and started again in place; the object and its trigger connections
      // are kept.
      driver->Stop();
      driver->Start(false);
    }
    CLogger::Log("%s: %s: Reset unsupported!\n", Name(), __func__);
  } else if (code < 0 || code > LC_CMD_DEBUG_1 || std::ranges::count(kUnassignedCommands, code)) {
    CLogger::Log("%s: %s: Unsupported command %zu\n", Name(), __func__, static_cast<std::size_t>(code));
  } else if (!std::ranges::count(kRetiredCommands, code)) {
    // Every other code carries the Call that Run stored at the start of the block, so these codes
    // must be sent through Run alone. The channel is not read from the block here, as Run has
    // checked it and the action has captured it. Retired codes are kept out because they need not
    // carry a Call.
    Call call;
    std::memcpy(&call, data, sizeof call);
    call.run(call.action);
  }
  // Retired and unsupported codes are answered with 0 as well.
  return 0;
}

// Accepts only the arguments 0, 0, 0 and then 1 or 2, which select codes 71 and 70. The action is
// empty, so the call does no more than send a command through the controller and wait for it.
// Other arguments return 0 without sending anything.
std::uint64_t CLensController::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) {
  if (a != 0 || b != 0 || c != 0 || (d != 1 && d != 2)) return 0;
  return Run(d == 1 ? LC_CMD_DEBUG_1 : LC_CMD_DEBUG_2, 0, [] {});
}

// Replaces whatever drivers the channel had. Passing no focus device just removes them, and later
// commands for the channel then find no driver and do nothing.
int CLensController::SetupLensDeviceByChannel(Channel channel, CAutoFocusDevice* focus, COisDevice* ois,
                                              CImageSensor* sensor, const CFSM::Machine* captureContext) {
  return Run(LC_CMD_SETUP_LENS_DEVICE, channel, [&] {
    Lens& lens = lenses_[channel];
    // The old drivers go first, because the new ones are given the same triggers of this lens.
    DriverDelete(channel);
    if (!focus) return;
    char name[kNameBytes];
    std::snprintf(name, sizeof name, "LensDrv%zu", channel);
    lens.lensDrv =
        new CLensCtrlDrv(name, this, focus, ois, sensor, captureContext,
                         {lens.triggers[kLensEvent], lens.triggers[kModeSwitch]}, channel, kLoopRateHz, nullptr);
    // With a capture context the channel gets a lens driver alone. FocusPositionSet and
    // FocusGravityZOverride then have no effect on it.
    if (captureContext) return;
    std::snprintf(name, sizeof name, "LensAfDrv%zu", channel);
    lens.afDrv =
        new CLensCtrlAfDrv(name, this, static_cast<std::uint32_t>(channel), lens.lensDrv, lens.triggers[kAfFsm]);
  });
}

// A running channel is stopped while its drivers still exist. The autofocus driver was given a
// pointer to the lens driver, so it is deleted first. Each pointer is cleared before its object is
// destroyed, which makes a second call harmless.
void CLensController::DriverDelete(Channel channel) {
  if (lenses_[channel].running) ChannelStopped(channel);
  delete std::exchange(lenses_[channel].afDrv, nullptr);
  delete std::exchange(lenses_[channel].lensDrv, nullptr);
}

// Returns once the move is posted, so 0 means accepted and not arrived. The message lives in the
// channel's own record, since this stack frame may be gone when it is handled.
int CLensController::MoveToPosition(Channel channel, std::uint16_t position, std::optional<std::uint16_t> fraction) {
  if (channel >= kChannels) return kFailed;
  // An absent fraction is sent as 0 with the flag off. An explicit fraction of 0 still selects the
  // driver's two-argument move.
  CChannelCmd::Post(*this, &lenses_[channel].moveMessage, channel,
                    Move{position, fraction.value_or(0), fraction.has_value()});
  return 0;
}

// Unlike most calls here this is not a command: it acts on the driver at once, in the caller's
// context and without cmdLock_. OisMountingSet, OisCalibrationRenew, DriverPropertyAccess and
// AFTestScriptSet do the same.
void CLensController::HostMetaDataEnable(Channel channel, eCISPMetaDataField field, bool enable) {
  CLensCtrlDrv* const driver = Driver(channel);
  if (!driver) return;
  if (field == kHostMetaOisSamples) driver->EnableOisMetaData(enable);
  if (field == kHostMetaApsSamples) driver->EnableApsMetaData(enable);
  if (field == kHostMetaApsSamplesReduced) driver->EnableApsReducedMetaData(enable);
  // The statistics fields share one switch, so turning one of them off turns off the whole range.
  // The test depends on the order of the enumeration.
  if (field >= kHostMetaMotionStatistics && field <= kHostMetaOisStatistics) driver->EnableStatsMetaData(enable);
}

void CLensController::OisMountingSet(Channel channel, const sLCOisMounting& mounting) {
  if (HasDriver(channel)) Driver(channel)->OisMountingSet(mounting);
}

void CLensController::OisCalibrationRenew(Channel channel) {
  if (HasDriver(channel)) Driver(channel)->OisCalibrationRenew();
}

std::uint32_t CLensController::DriverPropertyAccess(Channel channel, std::uint32_t id, std::uint32_t value,
                                                    bool write) {
  // A result of 0 can mean a missing driver as well as a value of 0.
  return HasDriver(channel) ? Driver(channel)->PropertyAccess(id, value, write) : 0;
}

int CLensController::AFTestScriptSet(Channel channel, std::uint32_t address, std::uint32_t size, bool append) {
  // The address is one in shared memory and has to be translated before use. Address 0 gives an
  // empty script, whatever size says.
  const auto* const text = address ? reinterpret_cast<const char*>(BSP_SHARED_CACHED_VIRTUAL_VP(address)) : nullptr;
  return HasDriver(channel) ? Driver(channel)->CmdAFTestScriptSet({text, text ? size : 0}, append) : 0;
}

int CLensController::PropertyWrite(Channel channel, std::uint32_t id, std::uint32_t value) {
  return WithDriver(LC_CMD_PROPERTY_WRITE, channel,
                    [&](CLensCtrlDrv& driver) { CmdPropertyWrite(channel, driver, id, value); });
}

// Runs inside the command, with a driver that is known to exist. Ids that match nothing are
// ignored.
void CLensController::CmdPropertyWrite(Channel channel, CLensCtrlDrv& driver, std::uint32_t id, std::uint32_t value) {
  const bool on = value != 0;
  // These three belong to the autofocus driver, which may be missing even when the lens driver
  // exists. The switch below has no case for them.
  if (CLensCtrlAfDrv* const focus = AfDriver(channel)) {
    if (id == LENS_PROPERTY_FOCUS_EARLY_COMPLETION) focus->earlyCompletion = on;
    if (id == LENS_PROPERTY_FOCUS_FINE_STEP) focus->fineStepEnable = on;
    if (id == LENS_PROPERTY_FOCUS_REPORT_LOGICAL) focus->reportLogicalPosition = on;
  }
  // A controller can be exchanged only while the channel is stopped. The refusal shows up in the
  // log alone; the sender's result does not change.
  if ((id == LENS_PROPERTY_OIS_CONTROLLER || id == LENS_PROPERTY_APS_CONTROLLER) && lenses_[channel].running) {
    CLogger::Print("%s: controller set fail while streaming\n", Name());
    return;
  }
  switch (id) {
    case LENS_PROPERTY_OIS_VERBOSE:
      return driver.OisVerboseFlag(on);
    case LENS_PROPERTY_OIS_CONTACT_STOP:
      return driver.OisContactStopValueSet(value);
    case LENS_PROPERTY_OIS_FEED_FORWARD:
      return driver.OisSetFFWOverride(on);
    case LENS_PROPERTY_OIS_INNER_LOOP:
      driver.OisInnerLoopSet(on);
      return;
    case LENS_PROPERTY_OIS_CONTROLLER:
      return driver.OisSelectController(eOpticalImageStabilizatioController{value});
    case LENS_PROPERTY_APS_VERBOSE:
      return driver.ApsVerboseFlag(on);
    case LENS_PROPERTY_APS_REQUESTED_MODE:
      return driver.ApsModeSet(eLCAbsolutePositionSystemMode{value});
    case LENS_PROPERTY_APS_MODE_IN_USE:
      // The mode in use can be set by hand only while the requested mode is automatic. Otherwise
      // the write is dropped, and LENS_PROPERTY_APS_REQUESTED_MODE is the one to use.
      if (driver.ApsRequestedModeGet() == LC_APS_MODE_AUTO)
        driver.ApsAutoModeUpdate(eLCAbsolutePositionSystemMode{value});
      return;
    case LENS_PROPERTY_APS_SATURATION_TRACE:
      driver.apsSaturationTrace = on;
      return;
    case LENS_PROPERTY_APS_OFFSET_CALCULATION:
      return driver.ApsOffsetCalculationEnable(on);
    case LENS_PROPERTY_APS_INNER_LOOP:
      driver.ApsInnerLoopSet(on);
      return;
    case LENS_PROPERTY_APS_CONTROLLER:
      return driver.ApsSelectController(eAbsolutePositionSystemController{value});
    case LENS_PROPERTY_RESERVED:
      return ReservedPropertyReport(Name());
    case LENS_PROPERTY_APS_DEVICE_HOLD:
      driver.apsDeviceHold = on;
      return;
    case LENS_PROPERTY_APS_MODE_SWITCH_ARMED:
      driver.apsModeSwitchArmed = on;
      return;
    case LENS_PROPERTY_APS_OFFSET_CORRECTION:
      return driver.EnableOffsetCorrection(on);
    case LENS_PROPERTY_APS_MODE_SWITCH_TRACE:
      driver.apsModeSwitchTrace = value;
      return;
    case LENS_PROPERTY_META_LOG_COLLECT:
      return driver.MetaLogCollectSet(on);
    case LENS_PROPERTY_APS_CONTROL_ARCH:
      return driver.ApsControlArchSet(value);
    case LENS_PROPERTY_APS_INNER_LOOP_GAIN:
      return driver.ApsILGainSetManual(value);
    case LENS_PROPERTY_APS_OPTICAL_OFFSET:
      return driver.ApsOpticalOffsetSetManual(value);
    case LENS_PROPERTY_POWER_REGISTER:
      return driver.SetPowerRegOffset(value);
    case LENS_PROPERTY_OPEN_LOOP_MAPPING:
      return driver.EnableCLToOLFocusPosMapping(on);
    case LENS_PROPERTY_FACTORY_AF_SYNC:
      return driver.AFSyncForFactoryEnableSet(on);
  }
}

// Ids that cannot be read, and channels with no driver, leave *value as it was. The result does
// not show this.
int CLensController::PropertyRead(Channel channel, std::uint32_t id, std::uint32_t* value) {
  return WithDriver(LC_CMD_PROPERTY_READ, channel, [&](CLensCtrlDrv& driver) {
    if (id == LENS_PROPERTY_OIS_CONTACT_STOP) *value = driver.OisContactStopValueGet();
    if (id == LENS_PROPERTY_APS_REQUESTED_MODE) *value = driver.ApsRequestedModeGet();
    if (id == LENS_PROPERTY_APS_MODE_IN_USE) *value = driver.ApsModeGet();
    if (id == LENS_PROPERTY_RESERVED) ReservedPropertyReport(Name());
    // The frame counters are handed over as one raw word. bit_cast compiles only while their type
    // is trivially copyable and exactly 32 bits wide, so adding a member to it would show up here.
    if (id == LENS_PROPERTY_APS_META_FRAME_STATS) *value = std::bit_cast<std::uint32_t>(driver.ApsLogCounters().frames);
    if (id == LENS_PROPERTY_APS_META_SAMPLE_COUNT) *value = driver.ApsLogCounters().samples;
    if (id == LENS_PROPERTY_OIS_META_FRAME_STATS) *value = std::bit_cast<std::uint32_t>(driver.OisLogCounters().frames);
    if (id == LENS_PROPERTY_OIS_META_SAMPLE_COUNT) *value = driver.OisLogCounters().samples;
    if (id == LENS_PROPERTY_FACTORY_AF_SYNC) *value = driver.AFSyncForFactoryEnableGet();
    const CLensCtrlAfDrv* const focus = AfDriver(channel);
    if (focus && id == LENS_PROPERTY_FOCUS_FINE_STEP) *value = focus->fineStepEnable;
    if (focus && id == LENS_PROPERTY_FOCUS_REPORT_LOGICAL) *value = focus->reportLogicalPosition;
  });
}

int CLensController::ChannelPrepareToStop(Channel channel) {
  return Run(LC_CMD_CHANNEL_PREPARE_TO_STOP, channel, [&] {
    // The signal is given only while runningChannels_ is not zero. That is a state of the whole
    // controller, not of this channel.
    if (runningChannels_ != 0) KS_signal(lenses_[channel].triggers[kAfStop]);
  });
}

int CLensController::ApsMotionProcessStart(Channel channel, bool on) {
  // Uses Run and not WithDriver because the flag belongs to the channel's record and can be set
  // before a driver exists. OisMotionProcessStart works the same way.
  return Run(LC_CMD_APS_MOTION_PROCESS_START, channel, [&] { lenses_[channel].apsMotionEnable = on; });
}

int CLensController::OisMotionProcessStart(Channel channel, bool on) {
  return Run(LC_CMD_OIS_MOTION_PROCESS_START, channel, [&] { lenses_[channel].oisMotionEnable = on; });
}

int CLensController::DynamicVoltageEnable(bool on) {
  // The setting applies to the whole controller. Channel 0 is passed only because Run needs a
  // valid one; the margin below does the same.
  return Run(LC_CMD_DYNAMIC_VOLTAGE_ENABLE, 0, [&] { dvEnable_ = on; });
}

int CLensController::DynamicVoltageMarginSet(std::int16_t volts) {
  // The argument is in steps of 1/256, so 128 is stored as 0.5 and -64 as -0.25.
  return Run(LC_CMD_DYNAMIC_VOLTAGE_MARGIN_SET, 0, [&] { dvMargin_ = volts / 256.0f; });
}

// The supply output is switched even if the channel has no driver, which is why this does not go
// through WithDriver.
int CLensController::OisBoostModeSet(Channel channel, eLCOpticalImageStabilizationBoostMode mode) {
  return Run(LC_CMD_OIS_BOOST_MODE_SET, channel, [&] {
    if (HasDriver(channel)) Driver(channel)->OisBoostModeSet(mode);
    if (CPowerSupply::instance) CPowerSupply::instance->MiscOutputSet(POWER_OUTPUT_VCM_BOOST, 0, mode, kForEver);
  });
}

// Uses Run so that a missing driver can be logged, where WithDriver would skip it silently. The
// same goes for the getter, which then leaves *on unchanged.
int CLensController::EnableAFRingingControlSet(Channel channel, std::uint8_t on) {
  return Run(LC_CMD_AF_RINGING_CONTROL_SET, channel, [&] {
    HasDriver(channel) ? Driver(channel)->EnableAFRingingControlSet(on)
                       : CLogger::Print("LC_CMD_AF_RINGING_CONTROL_SET pCtrlDrvArray = null\n");
  });
}

int CLensController::EnableAFRingingControlGet(Channel channel, std::uint8_t* on) {
  return Run(LC_CMD_AF_RINGING_CONTROL_GET, channel, [&] {
    HasDriver(channel) ? Driver(channel)->EnableAFRingingControlGet(on)
                       : CLogger::Print("LC_CMD_AF_RINGING_CONTROL_GET pCtrlDrvArray = null\n");
  });
}

int CLensController::FocusPositionSet(Channel channel, std::uint32_t requestId, std::uint16_t position) {
  return WithAfDriver(LC_CMD_FOCUS_POSITION_SET, channel,
                      [&](CLensCtrlAfDrv& driver) { driver.FocusPositionSet(requestId, position); });
}

// Run cannot pass on what an action returns, so the driver's answer leaves through a captured
// local. If there is no autofocus driver, refused stays 0 and the call reports the result of the
// command.
int CLensController::FocusGravityZOverride(Channel channel, std::uint8_t on, std::int16_t gravityZ) {
  int refused = 0;
  const int result = WithAfDriver(LC_CMD_FOCUS_GRAVITY_Z_OVERRIDE, channel, [&](CLensCtrlAfDrv& driver) {
    refused = driver.FocusGravityZOverride(on != 0, gravityZ);
  });
  return refused ? kFailed : result;
}

// The tele camera's sensors feel the magnets of the wide camera, so its calibration needs to know where these are.
int CLensController::ApsFieldCalibration(Channel channel, sLCApsFieldCalibration* record) {
  return WithDriver(LC_CMD_APS_FIELD_CALIBRATION, channel, [&](CLensCtrlDrv& driver) {
    constexpr Ticks kPowerDownMs = 10;
    // Remembers whether the power was switched on for this calibration. Only then is it switched
    // off again at the end.
    const bool powered = ::Lens::CalibrationPowerOn();
    const bool isTele = channel == kTeleChannel;
    // Cleared first, so that a position from an earlier run is not used when the wide camera has
    // no driver or no stabiliser.
    if (isTele) driver.adjacentLensPosition = {};
    if (CLensCtrlDrv* wide = Driver(kWideChannel); isTele && wide && wide->OisDevice()) {
      driver.adjacentLensPosition = wide->GetLensPosition();
      // The tele lens borrows the wide lens's gravity value for the calibration. It is set to 0
      // afterwards, not back to what it was before.
      driver.FocusDevice().GravityZSet(wide->FocusDevice().GravityZGet());
    }
    driver.ApsFieldCalibration(record);
    if (isTele) driver.FocusDevice().GravityZSet(0);
    if (!powered) return;
    ::Lens::CalibrationPowerOff();
    // The delay is part of the command, so the caller and any commands waiting for the lock are
    // held up until it has passed.
    KS_delay(0, kPowerDownMs);
  });
}

// This and most of the methods below follow one pattern: they forward their arguments to the
// channel's driver and wait. A result of success means that the command was handled, even if there
// was no driver to act on it.
int CLensController::OisRunModeSet(Channel channel, eLCOpticalImageStabilizationMode mode) {
  return WithDriver(LC_CMD_OIS_MODE_SET, channel, [&](CLensCtrlDrv& driver) { driver.OisModeSet(mode); });
}

// The result is written before the call returns, so the pointer may refer to a local of the
// caller.
int CLensController::OisRunModeGet(Channel channel, eLCOpticalImageStabilizationMode* mode) {
  return WithDriver(LC_CMD_OIS_MODE_GET, channel, [&](CLensCtrlDrv& driver) { *mode = driver.OisModeGet(); });
}

int CLensController::OisPositionSet(Channel channel, std::int32_t x, std::int32_t y) {
  return WithDriver(LC_CMD_OIS_POSITION_SET, channel, [&](CLensCtrlDrv& driver) { driver.OisPositionSet(x, y); });
}

int CLensController::OisPositionGet(Channel channel, sLCOisPosition* position) {
  return WithDriver(LC_CMD_OIS_POSITION_GET, channel, [&](CLensCtrlDrv& driver) { driver.OisPositionGet(position); });
}

int CLensController::OisActuatorSet(Channel channel, std::int16_t x, std::int16_t y) {
  return WithDriver(LC_CMD_OIS_ACTUATOR_SET, channel, [&](CLensCtrlDrv& driver) { driver.OisActuatorSet(x, y); });
}

int CLensController::OisActuatorGet(Channel channel, std::int16_t* x, std::int16_t* y) {
  return WithDriver(LC_CMD_OIS_ACTUATOR_GET, channel, [&](CLensCtrlDrv& driver) { driver.OisActuatorGet(x, y); });
}

int CLensController::OisBoostModeGet(Channel channel, eLCOpticalImageStabilizationBoostMode* mode) {
  return WithDriver(LC_CMD_OIS_BOOST_MODE_GET, channel,
                    [&](CLensCtrlDrv& driver) { *mode = driver.OisBoostModeGet(); });
}

int CLensController::OisAFEOn(Channel channel, bool on) {
  return WithDriver(LC_CMD_OIS_AFE_ON, channel, [&](CLensCtrlDrv& driver) { driver.OisAfeBiasOn(on); });
}

int CLensController::OisTemperatureGet(Channel channel, std::uint16_t* temperature) {
  return WithDriver(LC_CMD_OIS_TEMPERATURE_GET, channel,
                    [&](CLensCtrlDrv& driver) { *temperature = driver.OisTemperatureGet(); });
}

int CLensController::OisEndstopGet(Channel channel, sLCOisEndstops* stops) {
  return WithDriver(LC_CMD_OIS_ENDSTOP_GET, channel, [&](CLensCtrlDrv& driver) { driver.OisEndstopGet(stops); });
}

int CLensController::OisActivePreviewLimit(Channel channel, std::int32_t limit) {
  return WithDriver(LC_CMD_OIS_ACTIVE_PREVIEW_LIMIT, channel,
                    [&](CLensCtrlDrv& driver) { driver.OisActivePreviewLimit(limit); });
}

int CLensController::LensTemperatureGet(Channel channel, std::int32_t* centiCelsius) {
  return WithDriver(LC_CMD_LENS_TEMPERATURE_GET, channel,
                    [&](CLensCtrlDrv& driver) { driver.LensTemperatureGet(centiCelsius); });
}

int CLensController::ApsRunModeSet(Channel channel, eLCAbsolutePositionSystemMode mode) {
  return WithDriver(LC_CMD_APS_MODE_SET, channel, [&](CLensCtrlDrv& driver) { driver.ApsModeSet(mode); });
}

// Reads what was asked for. With the automatic mode requested this can differ from the mode in
// use, which ApsRunModeInUseGet reads.
int CLensController::ApsRunModeGet(Channel channel, eLCAbsolutePositionSystemMode* requested) {
  return WithDriver(LC_CMD_APS_REQUESTED_MODE_GET, channel,
                    [&](CLensCtrlDrv& driver) { *requested = driver.ApsRequestedModeGet(); });
}

int CLensController::ApsRunModeInUseGet(Channel channel, eLCAbsolutePositionSystemMode* mode) {
  return WithDriver(LC_CMD_APS_MODE_GET, channel, [&](CLensCtrlDrv& driver) { *mode = driver.ApsModeGet(); });
}

int CLensController::ApsPositionSet(Channel channel, std::int32_t position) {
  return WithDriver(LC_CMD_APS_POSITION_SET, channel, [&](CLensCtrlDrv& driver) { driver.ApsPositionSet(position); });
}

int CLensController::ApsPositionGet(Channel channel, sLCApsPosition* position) {
  return WithDriver(LC_CMD_APS_POSITION_GET, channel,
                    [&](CLensCtrlDrv& driver) { *position = driver.ApsPositionGet(); });
}

int CLensController::ApsActuatorSet(Channel channel, std::int16_t value) {
  return WithDriver(LC_CMD_APS_ACTUATOR_SET, channel, [&](CLensCtrlDrv& driver) { driver.ApsActuatorSet(value); });
}

int CLensController::ApsActuatorGet(Channel channel, std::int16_t* value) {
  return WithDriver(LC_CMD_APS_ACTUATOR_GET, channel, [&](CLensCtrlDrv& driver) { driver.ApsActuatorGet(value); });
}

int CLensController::PWMModeSet(Channel channel, std::int8_t oisMode, std::int8_t focusMode) {
  return WithDriver(LC_CMD_PWM_MODE_SET, channel, [&](CLensCtrlDrv& driver) { driver.PWMModeset(oisMode, focusMode); });
}

int CLensController::ApsAFEOn(Channel channel, bool on) {
  return WithDriver(LC_CMD_APS_AFE_ON, channel, [&](CLensCtrlDrv& driver) { driver.ApsAfeBiasOn(on); });
}

int CLensController::ApsDistanceSet(Channel channel, std::int32_t distance) {
  return WithDriver(LC_CMD_APS_DISTANCE_SET, channel, [&](CLensCtrlDrv& driver) { driver.ApsDistanceSet(distance); });
}

int CLensController::ApsDistanceGet(Channel channel, sLCApsDistance* distance) {
  return WithDriver(LC_CMD_APS_DISTANCE_GET, channel,
                    [&](CLensCtrlDrv& driver) { *distance = driver.ApsDistanceGet(); });
}

int CLensController::ApsGetEFL(Channel channel, std::uint32_t* focalLength) {
  return WithDriver(LC_CMD_APS_EFL_GET, channel, [&](CLensCtrlDrv& driver) { *focalLength = driver.ApsGetEFL(); });
}

int CLensController::ApsFocusOffsetOverwrite(Channel channel, std::int32_t offset, bool fromSystem) {
  return WithDriver(LC_CMD_APS_FOCUS_OFFSET_OVERWRITE, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsFocusOffsetOverwrite(offset, fromSystem); });
}

// Only a view of the caller's bytes crosses over, and nothing is copied at this level. The bytes
// must stay unchanged until the call returns.
int CLensController::ApsReCalSet(Channel channel, const void* data, std::uint32_t size) {
  return WithDriver(LC_CMD_APS_RECAL_SET, channel, [&](CLensCtrlDrv& driver) {
    driver.ApsReCalSet({static_cast<const std::uint8_t*>(data), size});
  });
}

// The fifth argument has no name and is not passed on, so the driver receives six of the seven
// values. Keep its place in mind when calling: it stands between temperature and dac.
int CLensController::ApsRawOffset(Channel channel, std::int16_t west, std::int16_t east, std::int16_t temperature,
                                  std::int16_t, std::int16_t dac, std::int32_t oisX, std::int32_t oisY) {
  return WithDriver(LC_CMD_APS_RAW_OFFSET, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsRawOffset(west, east, temperature, dac, oisX, oisY); });
}

// The upper limit comes first. Both have the same type, so the compiler will not notice if they
// are swapped.
int CLensController::AFSearchLimitsSet(Channel channel, std::uint32_t high, std::uint32_t low) {
  return WithDriver(LC_CMD_AF_SEARCH_LIMITS_SET, channel,
                    [&](CLensCtrlDrv& driver) { driver.AFSearchLimitsSet(high, low); });
}

// The record is passed by reference all the way to the driver, which works because the caller is
// blocked meanwhile.
int CLensController::ApsFieldCalibrationSet(Channel channel, const sLCApsFieldCalibration& record) {
  return WithDriver(LC_CMD_APS_FIELD_CALIBRATION_SET, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsFieldCalibrationSet(record); });
}

int CLensController::APSClampingModeSet(Channel channel, eLCAPSClampingMode mode) {
  return WithDriver(LC_CMD_APS_CLAMPING_MODE_SET, channel,
                    [&](CLensCtrlDrv& driver) { driver.APSClampingModeSet(mode); });
}

int CLensController::APSClampingModeGet(Channel channel, eLCAPSClampingMode* mode) {
  return WithDriver(LC_CMD_APS_CLAMPING_MODE_GET, channel,
                    [&](CLensCtrlDrv& driver) { driver.APSClampingModeGet(mode); });
}

int CLensController::ApsOffsetEstCalibrationSet(Channel channel, const sLCApsOffsetEstCal& settings) {
  return WithDriver(LC_CMD_APS_OFFSET_EST_CAL_SET, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsOffsetCalParamSet(settings); });
}

int CLensController::ApsOffsetEstCalibrationGet(Channel channel, sLCApsOffsetEstCal* settings) {
  return WithDriver(LC_CMD_APS_OFFSET_EST_CAL_GET, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsOffsetCalParamGet(settings); });
}

int CLensController::ApsStartupCalibrationGet(Channel channel, sLCApsStartupCalStats* stats) {
  return WithDriver(LC_CMD_APS_STARTUP_CAL_STATS_GET, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsStartupCalStatsGet(stats); });
}

int CLensController::ApsOffsetCorrectionSchemeSet(Channel channel, eLCAPSOffsetCorrScheme scheme) {
  return WithDriver(LC_CMD_APS_OFFSET_CORR_SCHEME_SET, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsOffsetCorrModeSet(scheme); });
}

// The caller owns the record and must keep it alive for the whole calibration. On a channel with
// no driver it is left untouched, so clear it beforehand to tell the two cases apart.
int CLensController::VkfIdentCalibration(Channel channel, sLCVkfIdentCalibration* record) {
  return WithDriver(LC_CMD_VKF_IDENT_CAL, channel, [&](CLensCtrlDrv& driver) { driver.VkfIdentCalibration(record); });
}

int CLensController::VkfIdentCalibrationSet(Channel channel, const sLCVkfIdentCalibration&) {
  return Run(LC_CMD_VKF_IDENT_CAL_SET, channel, [] {});
}

int CLensController::AfIdentCalibration(Channel channel, sLCAfIdentCalibration* record) {
  return WithDriver(LC_CMD_AF_IDENT_CAL, channel, [&](CLensCtrlDrv& driver) { driver.AfIdentCalibration(record); });
}

int CLensController::AfIdentCalibrationSet(Channel channel, const sLCAfIdentCalibration&) {
  return Run(LC_CMD_AF_IDENT_CAL_SET, channel, [] {});
}

int CLensController::ApsVkfIntrCalibration(Channel channel, sLCApsVkfIntrCalibration* record) {
  return WithDriver(LC_CMD_APS_VKF_INTR_CAL, channel,
                    [&](CLensCtrlDrv& driver) { driver.ApsVkfIntrCalibration(record); });
}

int CLensController::ApsVkfIntrCalibrationSet(Channel channel, const sLCApsVkfIntrCalibration&) {
  return Run(LC_CMD_APS_VKF_INTR_CAL_SET, channel, [] {});
}

int CLensController::VkfEndStopCalibration(Channel channel, sLCVkfEndStopCalibration* record) {
  return WithDriver(LC_CMD_VKF_ENDSTOP_CAL, channel,
                    [&](CLensCtrlDrv& driver) { driver.VkfEndStopCalibration(record); });
}

int CLensController::VkfEndStopCalibrationSet(Channel channel, const sLCVkfEndStopCalibration&) {
  return Run(LC_CMD_VKF_ENDSTOP_CAL_SET, channel, [] {});
}

int CLensController::PflDacFitGet(Channel channel, sLCPflDacGet* fit) {
  return WithDriver(LC_CMD_PFL_DAC_FIT_GET, channel, [&](CLensCtrlDrv& driver) {
    // The fit comes from the image sensor, reached through the driver. A channel may have been set
    // up with no sensor, and then the record stays as it was.
    if (driver.ImageSensor()) driver.ImageSensor()->PflDacFitGet(fit->fit);
  });
}

int CLensController::Recover(Channel channel) {
  return WithDriver(LC_CMD_RECOVER, channel, [&](CLensCtrlDrv& driver) {
    // Recovery is attempted only from safe mode. In any other state the call does nothing and
    // gives the same result.
    if (driver.IsInSafeMode()) driver.RecoverFromSafeMode();
  });
}

int CLensController::Suspend(Channel channel) {
  return WithDriver(LC_CMD_SUSPEND, channel, [&](CLensCtrlDrv& driver) {
    driver.Suspend();
    // Only a running channel is marked as suspended. While the mark is set, CmdProcessor sends
    // moves directly to the focus device; a channel that was not running keeps the normal path
    // through the driver.
    lenses_[channel].suspended = lenses_[channel].running;
  });
}
