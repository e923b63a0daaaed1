// The chip's registers and power, the DAC window and the moves.

#include "camfirm/drivers/FOCUS/CAutoFocusROHM64305.h"

#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"
#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr std::uint16_t kProduct5 = 5, kProduct9 = 9;
constexpr std::uint16_t kLastUnsupportedRevision = 0xB0;
constexpr std::uint8_t kBiasRegister = 0x04, kAfeOffsetRegister = 0x10, kAfeOffsetCRegister = 0x12;

void UnsupportedPrint(int line) {
  CLogger::Print("CAutoFocusROHM64305 line %d ERROR: deprecated hardware.  This device is not supported \n", line);
}

// The register counts steps of 0.4 Hz, with 48 for 49.2 Hz.
std::uint16_t ResonanceWord(float hertz) { return 0x200 | Saturate<std::uint16_t>((hertz - 49.2f) / 0.4f + 48.0f); }

}  // namespace

CAutoFocusDevice* CAutoFocusROHM64305::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                  const sCImageSensorInfo* info, std::uint64_t) {
  if (!Identify(bus, *info, {}, {kAddress + 1, 0x00, 2})) return nullptr;
  // The product number is kept for the driver's lifetime, as it picks the register values and the
  // power sequence. The driver's own identity_ stays 0 until Reset, which holds back logical
  // moves.
  const std::uint16_t product = RegisterPort(bus, kAddress).Read(REG_ID);
  if (product != kProduct5 && product != kProduct9) return nullptr;
  return new CAutoFocusROHM64305(name, parent, bus, kAddress, product);
}

CAutoFocusROHM64305::CAutoFocusROHM64305(const char* name, CObject* parent, CSMBusController* bus,
                                         std::uint64_t i2cAddress, std::uint16_t productId)
    : CAutoFocusROHM11Bit(name, parent, bus, i2cAddress), productId_(productId) {
  dacLimiting_ = gcolAvailable_ = true;
  sensitivity_ = 2.3f;
  dacCurrent_ = kDacCurrent;
  infinityChartDistance_ = 7800;
  macroChartDistance_ = 400;
  macroPeakDac_ = macroNominalDac_ = kMaxDac;
  temperatureCoefficient_ = 2.55f;
}

int CAutoFocusROHM64305::Info() const {
  CAutoFocusDevice::Info();
  const Dump dump(outputter_, Dump::AT_ONCE);
  dump.Windows(FullWindow(), limitedWindow_, gravityWindow_, cal_.vcmSensitivity * mA_PER_DAC);
  dump.Gravity(gravity_, gravityOverride_, gravityOverrideValue_);
  dump("bEnableFocusDACLimiting", dacLimiting_);
  dump("macroLimitingMode", macroLimitingMode);
  dump("end-stop Z DACs", cal_.bottomEndStopZDAC, cal_.topEndStopZDAC);
  dump.Aps(cal_);
  // The model counts codes from zero current, so mid-scale is added to print them as the chip sees
  // them.
  dump("bottom Linear Bz", openLoop_.bottom + kMidScale);
  dump("Top Linear Bz", openLoop_.top + kMidScale);
  dump.Range(range_);
  dump("linearBottom, linearTop", Micrometres(closedLoopLimits_.low), Micrometres(closedLoopLimits_.high));
  dump("linearGCOLBottom, Top", Micrometres(gcolLinearEnds_.low), Micrometres(gcolLinearEnds_.high));
  dump("dual height N, M", Micrometres(neutralHeight_), Micrometres(macroHeight_));
  dump.Z("Bottom endstop", bottomStop_);
  dump.Z("Infinity focus position", infinityFocus_);
  dump.Z("zfeedback", quadraticZ_);
  dump("OIS neutral position", neutralOis_[0], neutralOis_[1]);
  dump("last before recalibration", deltaBeforeRecalibration_);
  dump.Offsets(pflOffset_, offsets_);
  clamp_.Print(dump);
  return 0;
}

void CAutoFocusROHM64305::DeprecatedHardwarePrint() const { UnsupportedPrint(797); }

int CAutoFocusROHM64305::Reset() {
  // Product 5 needs its control word before the revision can be relied on; product 9 gets none
  // here. Using isrc_ keeps the mode chosen before the reset.
  if (productId_ == kProduct5) Port().Send(REG_CONTROL, isrc_ ? kRunningWithIsrc : kRunning);
  KS_delay(0, 10);
  identity_ = Port().Read(REG_REVISION);
  if (identity_ > kLastUnsupportedRevision)
    RegistersInit();
  else
    UnsupportedPrint(383);
  // Sends the resonance word that RegistersInit left queued, so the result returned is that of
  // this last transfer.
  const int result = Port().Trigger();
  KS_delay(0, 1);
  reads_ = {};
  return result;
}

// Leaves the last write queued.
void CAutoFocusROHM64305::RegistersInit() {
  constexpr std::uint16_t kBias = 0x4000, kHighBias = 0xC000;
  const RegisterPort port = Port();
  supported_ = true;
  if (productId_ == kProduct9) port.Queue(0x3D, 0x0400);
  port.Send({{kBiasRegister, kBias}, {0x17, 0x4316}, {0x11, 0}});
  // The high bias is for one exact option value, not for one of its bits, and one module is exempt
  // from it.
  const bool high = cal_.apsCalibrationOption == kOptionF8 && cal_.cameraModule != kTele26;
  port.Queue(0x13, 0x0505);
  port.Queue(kBiasRegister, cal_.apsCurrentBiasReg | (high ? kHighBias : kBias));
  port.Send({{kAfeOffsetRegister, cal_.afeOffsetReg}, {kAfeOffsetCRegister, cal_.afeOffsetRegC}});

  port.Queue(REG_DAC, kMidScale);
  // The code bypasses DacWrite, so it has to be recorded by hand. With a stale 1300 here, a later
  // Z move to 1300 would look already done and be skipped while the lens rested at 1024.
  rawDac_ = kMidScale;
  if (productId_ == kProduct5)
    port.Queue({{0x14, 0x0133}, {0x15, 0x0155}, {0x16, 0}, {0x3E, 0}, {0x3F, 5}, {0x40, 3}, {0x41, 0x0428}});
  else
    port.Queue({{0x14, 0x0115}, {0x15, 0x0155}, {0x16, 0x0115}, {0x3F, 5}, {0x40, 1}, {0x41, 0x00FF}});
  port.Send({{0x42, 1}, {REG_RESONANCE, 0x0275}});
  // Replaces the general word sent just before, whose 0x75 is 117 steps, or 76.8 Hz. A calibration
  // with a frequency of 0 would come out at -75 steps, which saturates to 0 and gives 0x200.
  port.Queue(REG_RESONANCE, ResonanceWord(cal_.afResFrequency));
}

void CAutoFocusROHM64305::PowerDown() {
  if (productId_ == kProduct5) {
    // Standby skips its own write when dac_ is at mid-scale, but raw and velocity writes move the
    // chip without changing dac_. The current must therefore be brought to zero here, before the
    // control word is cleared.
    GatedDacWrite(kMidScale);
    Port().Send(REG_CONTROL, 0);
  }
  Port().Send(0x3E, 0);
}

int CAutoFocusROHM64305::StandbyToInfinity(std::uint32_t* delay) {
  *delay = 1'000'000;
  // Unpark itself sets dac_ to the lower limit, so the second call finds the lens arrived.
  return Unpark(dac_ == minDac_);
}

void CAutoFocusROHM64305::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                           bool towardsInfinity) const {
  *config = OneStepPerFrame(towardsInfinity, 16'667, 255);
}

int CAutoFocusROHM64305::FocusISRCEnableSet(bool on) {
  const bool active = on && ringingControl_;
  // The mode is active only if it was requested and ringing control allows it. While ringing
  // control is off, the plain word is sent on each call, even without a change.
  if (active != isrc_ || !ringingControl_) Port().Send(REG_CONTROL, active ? kRunningWithIsrc : kRunning);
  isrc_ = active;
  // Keeps the request apart from what is active, so that a mode asked for while ringing control
  // was off comes on when EnableAFRingingControlSet allows it.
  isrcRequested_ = on;
  return 0;
}

int CAutoFocusROHM64305::EnableAFRingingControlSet(std::uint8_t enable) {
  ringingControl_ = enable != 0;
  return FocusISRCEnableSet(isrcRequested_);
}

int CAutoFocusROHM64305::EnableAFRingingControlGet(std::uint8_t* enable) const {
  *enable = ringingControl_;
  return 0;
}

void CAutoFocusROHM64305::FocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  // Dropping the top bit lets the doubled value fit in 16 bits; 1023 becomes 2046.
  NativeFocusLimitsSet((min & 0x7FFF) * 2, (max & 0x7FFF) * 2);
}

void CAutoFocusROHM64305::NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  minDac_ = min;
  maxDac_ = maxHWPosLimited = max;
  // Forgets the gravity limits of the old range. The window stays this wide until UpdateZGravity
  // works it out again.
  gravityWindow_ = FullWindow();
  updateAFDACLimits();
}

void CAutoFocusROHM64305::NativeFocusLimitsGet(std::uint16_t* min, std::uint16_t* max, std::uint16_t* units) const {
  *min = minDac_;
  *max = maxDac_;
  *units = NativeDacUnitsGet();
}

void CAutoFocusROHM64305::FocusDACLimitingEnable(bool enable) {
  dacLimiting_ = enable;
  updateAFDACLimits();
}

void CAutoFocusROHM64305::FocusMacroLimitingMode(std::uint32_t mode) {
  macroLimitingMode = mode;
  updateAFDACLimits();
}

// The peaks were found with gravity against the lens at both ends. What their distance exceeds the optical travel by is
// the sag, which comes off the macro end. The infinity end stays just below the linear region.
void CAutoFocusROHM64305::updateAFDACLimits() {
  constexpr double kOffTopStop = 10, kBelowLinear = 25;  // µm
  constexpr int kBelowEndStep = 60;
  const sApsCalData& c = cal_;
  limitedWindow_ = FullWindow();
  // Without a chart distance the calibration can't give the optical travel, so no limit is
  // derived.
  if (!dacLimiting_ || c.afCalChartDistance == 0) return;

  const double perMicrometre = Ratio(DAC_PER_mA, c.vcmSensitivity);
  // Signed and wide, so that the subtractions below can go under zero and be noticed instead of
  // wrapping round.
  std::int64_t top = maxDac_;
  // Mode 1 stays 10 µm short of the measured top stop. Otherwise a valid end step decides: 1900
  // becomes 1840, or stays 1900 if the flag is set. With neither, the upper limit stands.
  if (macroLimitingMode == 1)
    top = std::int64_t{c.topEndStopZDAC} - Truncated(kOffTopStop * perMicrometre + 0.5);
  else if (c.vcmEndStepValid)
    top = c.vcmEndStepDAC - (c.vcmEndStepFlag ? 0 : kBelowEndStep);
  // A negative result means that the calibration values don't fit, and the plain upper limit is
  // used instead.
  maxHWPosLimited = top < 0 ? maxDac_ : std::min<std::int64_t>(maxDac_, top);

  const std::int32_t linear = c.linear_zLaser_BottomLin != 0 ? c.linear_zLaser_BottomLin : closedLoopLimits_.low;
  // The polynomial gives mA for a height, so the product counts codes from zero current, like the
  // measured alternative below. The lower of the two wins, and mid-scale is added at the end.
  double lowest = DAC_PER_mA * Polynomial(c.aps_vcm_c_mAum, Micrometres(linear) - kBelowLinear);
  if (c.linear_Bottom_Delta_DAC != 0) lowest = std::min<double>(lowest, c.linear_Bottom_Delta_DAC - kMidScale);

  const std::uint32_t efl = c.EFL != 0 ? c.EFL : IsModule(c, {kWide23, kWide25}) ? kEfl4_0mm : kEfl6_6mm;
  // With peaks at 1500 and 900 and an optical travel worth 500 codes, 100 codes are sag, and an
  // upper limit of 1900 drops to 1800.
  const double margin = c.mcupPeak - MacroExtension(efl, c.afCalChartDistance) * 1000 * perMicrometre - c.infdPeak;
  limitedWindow_ = {std::max(minDac_, Saturate<std::uint16_t>(lowest + 0.5 + kMidScale)),
                    Saturate<std::uint16_t>(std::int64_t{maxHWPosLimited} - Truncated(margin + 0.5))};
}

int CAutoFocusROHM64305::UpdateZGravity(float gravityZ, bool apply) {
  if (gravityOverride_) gravityZ = gravityOverrideValue_;
  // The pending flag is tested and cleared in one step, but only with focus enabled, so an update
  // requested while it is disabled is still carried out later.
  if (!focusEnabled_ || (!std::exchange(gravityUpdatePending_, false) && gravityZ == gravity_)) return 0;
  gravityWindow_ = GravityWindow(FullWindow(), limitedWindow_, gravityZ);
  // Starts from the target and not from dac_, so a limited lens can recover: a target of 1800 is
  // held at 1700 by one window and reaches 1800 when a later one allows it.
  const std::uint16_t dac = LimitedDac(gravityWindow_.Limit(targetDac_));
  if (apply && dac != dac_ && state_ == DEVICE_ACTIVE && supported_) GatedDacWrite(dac_ = dac);
  gravity_ = gravityZ;
  // Gravity 1 gives no shift, 0 half of sagDacs_ and -1 all of it.
  BzLimitsSet((1 - gravityZ) / 2 * sagDacs_);
  return 0;
}

void CAutoFocusROHM64305::BzLimitsSet(float shift) {
  bzLimits_ = kDefaultBzLimits;
  if (!useEndStopDac_) return;
  // Both ends move together. With sagDacs_ at -100 and gravity 0, the default low end of 660
  // becomes 610.
  bzLimits_ = {shift + OrDefault(cal_.Bottom_endStop_DAC, bzLimits_.low),
               shift + OrDefault(cal_.Top_endStop_DAC, bzLimits_.high)};
}

void CAutoFocusROHM64305::TargetSet(std::uint16_t dac, std::uint16_t position) {
  // Stored before any limit, because gravity updates limit it afresh. The caller decides whether
  // and when dac_ is sent.
  targetDac_ = dac;
  dac_ = LimitedDac(focusEnabled_ ? gravityWindow_.Limit(dac) : parkDac_);
  position_ = position;
}

int CAutoFocusROHM64305::MoveToPosition(std::uint16_t position, std::uint16_t fraction) {
  TargetSet(FullWindow().DacOf(position, fraction), position);
  return GatedDacWrite(dac_);
}

int CAutoFocusROHM64305::MoveToPositionVelOL(std::uint16_t position) {
  TargetSet(FullWindow().DacOf(position), position);
  velocityDac_ = dac_;
  return 0;
}

std::uint16_t CAutoFocusROHM64305::DoZtoOLMapping(std::uint16_t position) {
  return PositionWithoutGravity(position, FullWindow(), limitedWindow_, gravity_);
}

void CAutoFocusROHM64305::GetOLTargetPosition(std::int16_t dac, int* z, float gravityZ) {
  const int code = dac - kMidScale;
  *z = ZWithinStops(cal_, static_cast<double>(Truncated((1 - gravityZ) * halfSag_)) + Truncated(openLoop_.ZOf(code)));
  // The sag is taken out of the code before the linearity test, since the model's ends hold for
  // gravity 1. As sagDacs_ is negative, this raises the code.
  gcolValid_ = OpenLoopValidity(cal_, openLoop_.IsLinear(code - (1 - gravityZ) / 2 * sagDacs_), *z, gravityZ);
}

std::int32_t CAutoFocusROHM64305::RestingZ() const {
  // Gravity 1 leaves the neutral position as it is, 0 adds halfSag_ once and -1 twice.
  return Truncated((1.0 - gravity_) * halfSag_ + static_cast<std::int32_t>(neutralPosition_));
}

// Notes a move that was asked to go to `z` and drives to `target`, and returns its DAC value. Zero current leaves the
// lens at `origin`.
std::int16_t CAutoFocusROHM64305::MoveTake(int z, int target, int origin, bool loosely, int* reached) {
  const double travel = Micrometres(target) - Micrometres(origin);
  // At 5 codes per µm, 100 µm above the origin is 500 codes from mid-scale, or 1524.
  const std::int64_t wanted = std::int64_t{Truncated(Ratio(DAC_PER_mA, cal_.vcmSensitivity) * travel)} + kMidScale;
  std::int16_t dac = LimitedDac(wanted);
  if (dacClamp_) dac = LimitedDac(loosely ? gravityWindow_.LimitLoosely(dac, 0.9, 1.1) : gravityWindow_.Limit(dac));
  dac_ = dac;
  // An unlimited move reports `z` itself, free of rounding and even if it drives to another
  // target. If 1524 is limited to 1424, the 400 codes left are converted back to 80 µm above the
  // origin.
  lastDrive_ =
      dac == wanted ? z : ToZ((dac - kMidScale) * double{cal_.vcmSensitivity} / DAC_PER_mA + Micrometres(origin));
  *reached = lastDrive_;
  return dac;
}

void CAutoFocusROHM64305::APSMoveToPosition(int z, int* reached) {
  // Takes the height as measured from zero, with a little play at the gravity limits, and skips
  // the transfer if the chip already has the code.
  if (MoveTake(z, z, 0, true, reached) != rawDac_) DacWrite(dac_);
}

void CAutoFocusROHM64305::APSMoveToPositionOL(int z, int* reached) {
  z = ZWithinStops(cal_, z);
  // The target becomes the code after limiting, so a later gravity update can't recover what was
  // cut off here.
  targetDac_ = MoveTake(z, z, RestingZ(), false, reached);
  if (dac_ != rawDac_) DacWrite(dac_);
}

// This move takes no velocity from the sensor; what is left of an earlier feedback only decays.
void CAutoFocusROHM64305::APSMoveToPositionVelOL(int z, int* reached) {
  z = ZWithinStops(cal_, z);
  const float filtered = damper_.LowPass(z);
  // Until the damper is warm the filtered target is followed alone.
  const float feedback = damper_.IsWarm() ? damper_.Feedback(zFeedback_, 0) : 0;
  damper_.WarmUp(zFeedback_);
  targetDac_ = MoveTake(z, Truncated(filtered + feedback), RestingZ(), false, reached);
  DacWrite(dac_);
}

void CAutoFocusROHM64305::APSMaintainDACVelOL() {
  // Holds the code that MoveToPositionVelOL or a raw write left in velocityDac_; meant to be
  // called repeatedly, as each call advances the filter.
  const float filtered = damper_.LowPass(velocityDac_);
  const double nominal = cal_.vcmSensitivityInv;
  // Takes the local slope of current over height and keeps it within 20% of the nominal one, so a
  // poor height estimate can't make the damping extreme: 0.5 allows 0.4 to 0.6.
  const double sensitivity =
      Clamp(gainFactor_ * Secant(cal_.aps_vcm_d_Delta, Micrometres(zGcol_)), 0.8 * nominal, 1.2 * nominal);
  damper_.WarmUp(zFeedback_);
  const double feedback = Micrometres(damper_.Feedback(zFeedback_, velocityWeight_)) * sensitivity * DAC_PER_mA;
  // The filtered code already contains mid-scale, and the feedback is only a difference. A cold
  // damper gives zero current whatever the target.
  const std::int16_t dac = LimitedDac(damper_.IsWarm() ? Truncated(feedback + filtered) : kMidScale);
  // Only rawDac_ follows this write; dac_ keeps the undamped code.
  if (dac != rawDac_) DacWrite(dac);
}
