// The chip's registers and power, the DAC window and the moves by logical position.

#include "camfirm/drivers/FOCUS/CAutoFocusAD584x.h"

#include <utility>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr std::uint16_t kSoftReset = 0x0800, kControlBase = 0x040F, kThermalShutdownEnable = 0x0200;

// The actuator has one rail at most.
void RailSwitch(const sPowerRailInfo& rails, bool on) {
  const auto* gpio = std::ranges::find_if(rails.gpio, [](std::uint16_t line) { return line != sPowerRailInfo::kNone; });
  // With no rail line or no configurator this does nothing and does not wait either.
  if (gpio == std::end(rails.gpio) || !CSystemConfigurator::instance) return;
  CSystemConfigurator::instance->GpioSet(*gpio, on);
  // The wait follows a switch-on alone, so that the bus is not used before the rail has had time
  // to rise.
  if (on) ISP_delay(0, 1);
}

}  // namespace

sPowerRailInfo CAutoFocusAD584x::ProbeBegin(std::uint64_t channel) {
  sPowerRailInfo rails;
  CPowerSupply* supply = CPowerSupply::instance;
  if (const sPowerRailDescr* list = supply ? supply->GetPowerRail(channel, RAIL_FOCUS) : nullptr)
    CPowerSupply::PowerRailMapping(list, &rails);
  RailSwitch(rails, true);
  return rails;
}

// A driver that was found gets the rail's description, which its PowerOn and PowerOff use later. A
// failed probe leaves the rail off.
CAutoFocusDevice* CAutoFocusAD584x::ProbeEnd(CAutoFocusDevice* driver, const sPowerRailInfo& rails,
                                             std::uint64_t channel) {
  if (!driver) {
    RailSwitch(rails, false);
    return nullptr;
  }
  driver->AuxWordSet(channel);
  driver->PowerRailUpdate(&rails);
  return driver;
}

CAutoFocusAD584x::CAutoFocusAD584x(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                                   const Chip& chip)
    : CAutoFocusOis(name, parent, bus, address, {.midScale = kMidScale, .unboostedCode = 784}), chip_(chip) {
  apsAvailable_ = gcolAvailable_ = true;
  // The member initialisers have run by now, so the limits start at 20 µm and 220 µm.
  closedLoopLimits_ = gcolLinearEnds_ = {.high = zMacroUp_, .low = zInfDown_};
  dacCurrent_ = kMilliamperesPerCode;
  infinityChartDistance_ = 3600;
  macroChartDistance_ = 100;
}

// What is set after the reset reaches the chip with the next one.
void CAutoFocusAD584x::FirstReset(const char* logSource) {
  // The bias flags are still false during this reset, so it ends in BiasesClear. They are set
  // afterwards and take effect with the next reset.
  InitResultLog(Reset(), logSource);
  thermalShutdown_ = oisBias_ = apsBias_ = true;
  oisBiasReg_ = 0x2121;
  apsBiasReg_ = 0x0C0C;
  afeGainReg_ = chip_.defaultAfeGain;
  temperatureCoefficient_ = 1.07f;
}

int CAutoFocusAD584x::Info() const {
  CAutoFocusOis::Info();
  const Dump dump(outputter_, Dump::PACED);
  // The sensitivity is in µm per mA; times mA per code it gives µm per code.
  WindowsPrint(dump, cal_.vcmSensitivity * kMilliamperesPerCode);
  dump("macroLimitingMode", macroLimitingMode_);
  dump.Line("%s::Ois Calibration Data: \n", chip_.className);
  OisPrint(dump, 65536);
  dump.Line("%s::APS Calibration Data: \n", chip_.className);
  dump.Aps(cal_);
  dump.Z("neutral position", Neutral());
  dump.Z("gravity sag", halfSag_);
  dump("dual height N, M", Micrometres(neutralHeight_), Micrometres(macroHeight_));
  dump("Bz limits", bzLimits_.low, bzLimits_.high);
  dump.Range(range_);
  dump("linearBottom, linearTop", Micrometres(closedLoopLimits_.low), Micrometres(closedLoopLimits_.high));
  dump("GCOL bottom, top", Micrometres(gcolLinearEnds_.low), Micrometres(gcolLinearEnds_.high));
  dump.Z("m_zMacroUp", zMacroUp_);
  dump.Z("m_zInfDown", zInfDown_);
  dump.Z("m_zInfUp", zInfUp_);
  dump.Z("Bottom endstop", bottomStop_);
  dump("m_bottomZLinFaceUp", bottomFaceUp_);
  dump("m_bottomZLinFaceDown", bottomFaceDown_);
  dump.Z("Infinity focus position", InfinityFocusPosition(cal_));
  dump("PFL", referenceImageDistance_);
  dump.Offsets(focusOffset_, offsets_);
  ChipInfo(dump);
  clamp_.Print(dump);
  return 0;
}

void CAutoFocusAD584x::PowerOn() { RailSwitch(powerRails_, true); }
void CAutoFocusAD584x::PowerOff() { RailSwitch(powerRails_, false); }

int CAutoFocusAD584x::Reset() {
  Port().Send(REG_CONTROL, kSoftReset);
  // A revision of 0 stands for unsupported hardware: the control and setup registers are left
  // alone, while the later steps still run.
  revision_ = Port().Read(REG_REVISION);
  if (revision_ != 0) {
    ControlRegSet();
    RegistersInit();
  } else {
    CLogger::Print(kDeprecatedHardware);
  }
  // This result is what the caller gets, unless BiasesClear replaces it below.
  int result = Port().Send(chip_.hallTrim, HallTrim());
  InitInnerLoop();
  KS_delay(0, 1);
  // The reset has cleared the chip's code, so the write must go out even if the driver's has not changed.
  if (!focusEnabled_) ApsDACWrite(LimitedCode(parkDac_ - kMidScale), true);
  // Passes the chip's control bits without those of a bias that is off. With just the APS bias
  // off, the stabiliser's bits stay in.
  if (!apsBias_ || !oisBias_)
    result = BiasesClear(chip_.controlBits & ~(apsBias_ ? 0 : chip_.apsBiasBits) & ~(oisBias_ ? 0 : chip_.oisBiasBits));
  // Gravity counts as unknown after a reset until UpdateZGravity is called again.
  gravitySeen_ = false;
  return result;
}

void CAutoFocusAD584x::ShadowsQueue() const {
  // These registers hold copies that the driver keeps, so they can be restored after a reset.
  // Queued words go out with a later trigger.
  Port().Queue({{chip_.oisBias, oisBiasReg_},
                {chip_.apsBias, apsBiasReg_},
                {chip_.afeGain, afeGainReg_},
                {chip_.afeOffset, afeOffsetReg_},
                {chip_.ringing, ringing_.word}});
}

int CAutoFocusAD584x::ControlRegSet() {
  // The drive words go before the control word, so the chip holds the driver's codes and PWM modes
  // when the control bits arrive.
  Port().Send({{REG_FOCUS, DriveWord(focusCode_, focusPwm_)},
               {REG_OIS_X, DriveWord(oisCodes_.x, oisPwm_)},
               {REG_OIS_Y, DriveWord(oisCodes_.y, 0)}});
  // Both PWM modes have just been sent, so no later write has to carry them.
  focusWordDue_ = oisPwmChanged_ = false;
  Port().Write(REG_CONTROL, kControlBase | (ThermalShutdownIsOn() ? kThermalShutdownEnable : 0) |
                                (apsBias_ ? chip_.apsBiasBits : 0) | (oisBias_ ? chip_.oisBiasBits : 0));
  CLogger::Log("%s: %s Sending control reg\n", Name(), __func__);
  return 0;
}

float CAutoFocusAD584x::GetLensTemperture(float) {
  constexpr std::size_t kTemperatureAt = 7;
  // Counts above the chip's zero point, scaled to degrees: with a zero of 100 and 2 counts per
  // degree, 150 counts are 25 degrees.
  return (FrameTemperature(kTemperatureAt) - chip_.temperatureZero) / chip_.temperatureCountsPerDegree;
}

void CAutoFocusAD584x::SetPWM(std::int8_t oisMode, std::int8_t focusMode) {
  // Two bits are kept, so 5 becomes 1 and -1 becomes 3.
  oisPwm_ = oisMode & 3;
  focusPwm_ = focusMode & 3;
  // The code stays the same below, so this flag is what marks the focus word as due for its new
  // mode.
  focusWordDue_ = true;
  ApsSetRawActuatorValue(focusCode_);
  Port().Send(REG_OIS_X, DriveWord(oisCodes_.x, oisPwm_));
  oisPwmChanged_ = false;
}

void CAutoFocusAD584x::BiasSwitchOn(bool& state, std::uint16_t bits) {
  if (state) return;
  Port().Modify(REG_CONTROL, 0xFFFF, bits);
  // ControlRegSet reads this flag, so the bias comes back after a later reset.
  state = true;
  Port().Trigger();
}

int CAutoFocusAD584x::FocusEnable(bool enable, std::uint16_t parkDac) {
  // One more bit of resolution doubles the value: 500 parks at 1000.
  return CAutoFocusOis::FocusEnable(enable, Saturate<std::uint16_t>(2 * parkDac));
}

void CAutoFocusAD584x::FocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  // Masking to 15 bits before doubling keeps the result within 16 bits. A limit of 1023 becomes
  // 2046, and FocusLimitsGet halves it again.
  NativeFocusLimitsSet((min & 0x7FFF) * 2, (max & 0x7FFF) * 2);
}

void CAutoFocusAD584x::FocusLimitsGet(std::uint16_t* min, std::uint16_t* max) const {
  *min = minDac_ >> 1;
  *max = maxDac_ >> 1;
}

void CAutoFocusAD584x::NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  minDac_ = min;
  maxDac_ = max;
  // The full window follows from the two limits, so they are stored first.
  gravityWindow_ = FullWindow();
  updateAFDACLimits();
}

void CAutoFocusAD584x::NativeFocusLimitsGet(std::uint16_t* min, std::uint16_t* max, std::uint16_t* units) const {
  *min = minDac_;
  *max = maxDac_;
  *units = NativeDacUnitsGet();
}

void CAutoFocusAD584x::FocusDACLimitingEnable(bool enable) {
  dacLimiting_ = enable;
  updateAFDACLimits();
}

void CAutoFocusAD584x::FocusMacroLimitingMode(std::uint32_t mode) {
  macroLimitingMode_ = mode;
  updateAFDACLimits();
}

void CAutoFocusAD584x::updateAFDACLimits() {
  // Limiting needs a chart distance from calibration; without one the whole range between the
  // limits stays open.
  limitedWindow_ = dacLimiting_ && cal_.afCalChartDistance != 0 ? MacroLimitedWindow() : FullWindow();
  ApsCalculateSearchRange();
}

// The peaks were found with gravity against the lens at both ends. What their distance exceeds the optical travel by is
// the sag, which comes off the macro end. The infinity end stays just below the linear region.
DacWindow CAutoFocusAD584x::MacroLimitedWindow() const {
  constexpr double kLeastHeadroom = 15, kMarginWithoutHeadroom = 85, kBelowLinear = 25;  // µm
  const double perCode = cal_.vcmSensitivity / kCodesPerMilliampere;
  const double travel = 1000 * MacroExtension(MacroLimitEfl(), cal_.afCalChartDistance);
  // Peaks at 1500 and 1000 lie 500 codes apart. If the optical travel is 100 µm at 0.25 µm per
  // code, it takes 400 of them, and the other 100 come off the macro end.
  double margin = cal_.mcupPeak - Ratio(travel, perCode) - cal_.infdPeak;
  // A macro peak within 15 µm of the upper limit gets a fixed margin of 85 µm instead, which is
  // 340 codes at 0.25 µm per code.
  if (macroLimitingMode_ != 0 && LimitsMacroEnd() && perCode * (maxDac_ - cal_.mcupPeak) < kLeastHeadroom)
    margin = Ratio(kMarginWithoutHeadroom, perCode);

  const std::int32_t linear = cal_.linear_zLaser_BottomLin != 0 ? cal_.linear_zLaser_BottomLin : closedLoopLimits_.low;
  double lowest = kCodesPerMilliampere * Polynomial(cal_.aps_vcm_c_mAum, Micrometres(linear) - kBelowLinear);
  // The calibrated bottom can lower this end but not raise it.
  if (cal_.linear_Bottom_Delta_DAC != 0) lowest = std::min<double>(lowest, cal_.linear_Bottom_Delta_DAC);
  // Codes are signed, so mid-scale is added to reach DAC values, and 0.5 rounds. The lower end
  // does not go below minDac_.
  return {std::max(minDac_, Saturate<std::uint16_t>(lowest + 0.5 + kMidScale)),
          Saturate<std::uint16_t>(std::int64_t{maxDac_} - Truncated(margin + 0.5))};
}

void CAutoFocusAD584x::MacroAndInfinityDerive() {
  // The third argument is gravity: 1 takes off no sag and -1 the whole. Each call also sets
  // gcolValid_, so the value left over belongs to the last one.
  GetOLTargetPosition(Saturate<std::int16_t>(maxDac_ - kMidScale), &zMacroUp_, 1);
  GetOLTargetPosition(Saturate<std::int16_t>(minDac_ - kMidScale), &zInfDown_, -1);
  GetOLTargetPosition(Saturate<std::int16_t>(cal_.peak3 - kMidScale), &zInfUp_, 1);
}

// Reading the flag clears it, so one update is reported once.
bool CAutoFocusAD584x::GravityIsStale() { return std::exchange(gravityUpdatePending_, false); }

int CAutoFocusAD584x::UpdateZGravity(float gravityZ, bool apply) {
  gravitySeen_ = true;
  return CAutoFocusOis::UpdateZGravity(gravityZ, apply);
}

void CAutoFocusAD584x::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardsInfinity) const {
  CAutoFocusOis::SoftwareSlewRateControlConfigGet(config, towardsInfinity);
  config->stepControl = true;
}

int CAutoFocusAD584x::MoveToPosition(std::uint16_t position, std::uint16_t fraction) {
  ringing_.firstStep = true;
  // The full window is used even while limiting is on, so a logical position keeps its meaning
  // when the limited window changes.
  TargetSet(FullWindow().DacOf(position, fraction), position);
  return FocusWrite(dac_);
}

int CAutoFocusAD584x::MoveToPositionVelOL(std::uint16_t position) {
  TargetSet(FullWindow().DacOf(position), position);
  // Nothing is written here. The velocity loop starts from this signed code; DAC 1500 becomes 476.
  baseCode_ = Saturate<std::int16_t>(dac_ - kMidScale);
  return 0;
}

std::uint16_t CAutoFocusAD584x::DoZtoOLMapping(std::uint16_t position) {
  return PositionWithoutGravity(position, FullWindow(), limitedWindow_, gravity_);
}

void CAutoFocusAD584x::GetOLTargetPosition(std::int16_t code, int* z, float gravityZ) {
  // The shift is zero or negative, so subtracting it raises the code: with sagCodes_ at -40 and
  // gravity -1, code 100 is looked up as 140.
  const double effective = code - SagShift(gravityZ);
  *z = ZWithinStops(cal_, openLoop_.ZOf(effective));
  gcolValid_ = OpenLoopValidity(cal_, openLoop_.IsLinear(effective), *z, gravityZ);
  // A lens at the calibrated bottom end stop counts as valid after all, provided that the top end
  // stop is calibrated too.
  if (gcolValid_ == 0 && cal_.aps_topEndStop_zPos != 0 && *z == ToZ(cal_.aps_bottomEndStop_zPos)) gcolValid_ = 1;
}

// The moves and the model use two separately fitted cubics. A fixed-point iteration finds the target for which the
// model arrives at the present Z.
int CAutoFocusAD584x::GetZGCOLTarget() {
  // The number of rounds is fixed and convergence is not tested, so the log is where a remaining
  // error shows.
  constexpr int kRounds = 10;
  const double desired = z_;
  int iterate = z_;
  for (int round = 0; round < kRounds; ++round) {
    int modelled;
    // The sensitivity is taken at the current iterate, and the distance is counted from where the
    // lens rests under the present gravity.
    const std::int32_t code = CodeOf(SecantAt(iterate), static_cast<double>(iterate) - RestingZ());
    GetOLTargetPosition(Saturate<std::int16_t>(code), &modelled, gravity_);
    CLogger::Log("%s: %s Iter %d: zDesired: %f, zIter %f, zTmp %f, delta %f\n", Name(), __func__, round,
                 Micrometres(desired), Micrometres(iterate), Micrometres(modelled), Micrometres(desired - modelled));
    // The model's error is added to the target: if 25600 is desired and the model gives 25000, the
    // next target is 600 higher.
    iterate = Truncated(iterate + desired - modelled);
  }
  return iterate;
}
