/*
 * Holds what drivers for a focus coil and two stabiliser coils have in common. A focus move keeps
 * its wanted code in targetDac_ and sends that code limited to the gravity window, so a change of
 * gravity can limit the wanted code afresh. A stabiliser move goes through the inverse drive
 * matrix to two coil codes, which are cut to their limits and sent, and the drive matrix turns
 * them back into the position achieved. The sensor readings come from frame_, which the chip
 * fills, or ApsReadingsStore for an assumed reading. The matrices have to be built from a
 * calibration or the preset before any position is converted.
 */
#include "camfirm/drivers/FOCUS/CAutoFocusOis.h"

#include <cmath>
#include <cstdlib>
#include <numbers>

#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"
#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Focus;

namespace {

constexpr double kOisReach = 500 * kZPerMicrometre;

}  // namespace

// Each axis fills one column with its direction times its gain. Angles of 0 and a quarter turn
// with gains 2 and 3 give a diagonal of 2 and 3.
Matrix Matrix::OfAxes(const float (&radians)[2], double first, double second) {
  return {.xx = static_cast<float>(std::cos(radians[0]) * first),
          .xy = static_cast<float>(std::cos(radians[1]) * second),
          .yx = static_cast<float>(std::sin(radians[0]) * first),
          .yy = static_cast<float>(std::sin(radians[1]) * second)};
}

// Two parallel axes make the determinant zero, so the axes of a calibration have to differ in
// direction.
Matrix Matrix::Inverse() const {
  const float determinant = xx * yy - yx * xy;
  return {Quotient(yy, determinant), Quotient(-xy, determinant), Quotient(-yx, determinant), Quotient(xx, determinant)};
}

// The negative stops are compared with -reach, so nx and ny are expected to be zero or below.
HardStops HardStops::Capped(std::int32_t reach) const {
  return {std::min(px, reach), std::max(nx, -reach), std::min(py, reach), std::max(ny, -reach)};
}

HardStops HardStops::Narrowed(std::int32_t margin) const {
  // In double the differences cannot overflow before they are cut to integers.
  const double m = margin;
  return {Truncated(px - m), Truncated(nx + m), Truncated(py - m), Truncated(ny + m)};
}

void HardStops::Report(int* maxX, int* minX, int* maxY, int* minY) const {
  *maxX = px;
  *minX = nx;
  *maxY = py;
  *minY = ny;
}

CAutoFocusOis::CAutoFocusOis(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                             Model model)
    : COisDevice(name, parent, bus, address), model_(model), parkDac_(model.midScale), targetDac_(model.midScale) {
  state_ = DEVICE_STANDBY;
  dac_ = model.midScale;
  // Mid-scale is half the range: 512 gives a highest code of 1023.
  maxDac_ = 2 * model.midScale - 1;
  limitedWindow_ = gravityWindow_ = FullWindow();
  dacLimiting_ = true;
  oisReadCount_ = 1;
}

void CAutoFocusOis::InitResultLog(int result, const char* kLogSource) const {
  if (result != 0 && LogsErrors()) FFW_ERROR("%s: Init failed\n", Name());
}

void CAutoFocusOis::WindowsPrint(const Dump& dump, float micrometresPerCode) const {
  dump.Windows(FullWindow(), limitedWindow_, gravityWindow_, micrometresPerCode);
  dump.Gravity(gravity_, gravityOverride_, gravityOverrideValue_);
  dump("bEnableFocusDACLimiting", dacLimiting_);
}

void CAutoFocusOis::OisPrint(const Dump& dump, float hallUnit) const {
  dump.Ois(oisCal_, hallUnit);
  dump("micronsToBScaled", micronsToBScaled_[0] / 256.0, micronsToBScaled_[1] / 256.0);
  dump("wexol drive limit in DAC counts", driveSumLimit_);
  dump("limited hard stops PX, NX", Micrometres(limitedStops_.px), Micrometres(limitedStops_.nx));
  dump("limited hard stops PY, NY", Micrometres(limitedStops_.py), Micrometres(limitedStops_.ny));
}

int CAutoFocusOis::Standby(bool on) {
  if (on && state_ == DEVICE_STANDBY) return 0;
  if (on && focusEnabled_) {
    // The lens goes to mid-scale while the device still counts as active. With the focus disabled
    // this is skipped, and the park code stays in the chip.
    if (dac_ != model_.midScale) FocusWrite(model_.midScale);
    dac_ = model_.midScale;
  }
  state_ = on ? DEVICE_STANDBY : DEVICE_ACTIVE;
  return 0;
}

// Enabling sends nothing, and the next move brings the lens back under control. Disabling sends
// the park code at once, unless the device is in standby.
int CAutoFocusOis::FocusEnable(bool enable, std::uint16_t parkDac) {
  focusEnabled_ = enable;
  parkDac_ = parkDac;
  if (enable) return 0;
  dac_ = parkDac_;
  if (state_ != DEVICE_STANDBY) FocusWrite(dac_);
  return 0;
}

void CAutoFocusOis::TargetSet(std::uint16_t dac, std::uint16_t position) {
  // Keeps the code as asked for, before the limit. If 100 is held at 140 by one window, a later
  // window that starts at 90 lets it return to 100.
  targetDac_ = dac;
  dac_ = focusEnabled_ ? gravityWindow_.Limit(dac) : parkDac_;
  position_ = position;
}

int CAutoFocusOis::MoveToPosition(std::uint16_t position) {
  TargetSet(FullWindow().DacOf(position), position);
  return FocusWrite(dac_);
}

int CAutoFocusOis::UpdateZGravity(float gravityZ, bool apply) {
  if (gravityOverride_) gravityZ = gravityOverrideValue_;
  // Unchanged gravity is skipped unless the window has become stale.
  if (!focusEnabled_ || (!GravityIsStale() && gravityZ == gravity_)) return 0;
  gravityWindow_ = GravityWindow(FullWindow(), limitedWindow_, gravityZ);
  const std::uint16_t dac = gravityWindow_.Limit(targetDac_);
  // The window and the gravity are updated even if no code is to be sent, so the next move uses
  // them in any case.
  if (apply && dac != dac_ && FollowsGravity()) {
    FocusWrite(dac);
    dac_ = dac;
  }
  gravity_ = gravityZ;
  GravityChanged();
  return 0;
}

int CAutoFocusOis::InfinityToStandby(std::uint32_t* delay) {
  *delay = kParkStepNs;
  if (!focusEnabled_) {
    FocusWrite(parkDac_);
    Standby(true);
    return 1;
  }
  // A focus loop that still runs goes on writing codes of its own, so the target counts, too.
  const bool resting = dac_ == model_.midScale || targetDac_ == model_.midScale;
  // Standby compares dac_ with mid-scale to decide whether to write, so it must run before dac_ is
  // overwritten. A lens that is not resting is only sent to mid-scale by this call, and the next
  // call finds it resting and enters standby.
  if (resting) Standby(true);
  dac_ = targetDac_ = model_.midScale;
  if (!resting) FocusWrite(model_.midScale);
  return 1;
}

int CAutoFocusOis::StandbyToInfinity(std::uint32_t* delay) {
  *delay = kParkStepNs;
  // A disabled focus is held at its park code and does not go to infinity.
  if (!focusEnabled_) {
    FocusWrite(parkDac_);
    return 1;
  }
  if (targetDac_ == minDac_) return 1;
  // The position is passed on unchanged, as only the code moves to the lower limit.
  TargetSet(minDac_, position_);
  FocusWrite(dac_);
  return 0;
}

void CAutoFocusOis::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                     bool towardsInfinity) const {
  *config = OneStepPerFrame(towardsInfinity, 16'667, 255);
}

int CAutoFocusOis::BiasesClear(std::uint16_t keep) const {
  const int result = Port().Modify(REG_CONTROL, keep, 0);
  // Queued values take effect with the trigger, which is not sent if the register could not be
  // changed.
  return result != BUS_OK ? result : Port().Trigger();
}

// A typical module, for the time before its own calibration arrives. The hall gains differ by chip.
void CAutoFocusOis::OisPresetLoad() {
  constexpr float kEighthTurn = std::numbers::pi_v<float> / 4;
  // The angles of each pair are a quarter turn apart, so both matrices can be inverted. The hard
  // stops are copied from rawStops_, which has to be set by then. The drive matrix comes last,
  // since it reads the angles and scales written here.
  oisCal_.calFlags = kSwappedAxes;
  oisCal_.emCoupling[0] = oisCal_.emCoupling[1] = 61696;
  oisCal_.micronsToB[0] = micronsToBScaled_[0] = 4330;
  oisCal_.micronsToB[1] = micronsToBScaled_[1] = 4361;
  oisCal_.radiansFromXtoH[0] = 5 * kEighthTurn;
  oisCal_.radiansFromXtoH[1] = 7 * kEighthTurn;
  oisCal_.radiansFromXtoB[0] = 3 * kEighthTurn;
  oisCal_.radiansFromXtoB[1] = 5 * kEighthTurn;
  oisCal_.autofocusDampingGel = 1;
  rawStops_.Report(&oisCal_.hardStopPX, &oisCal_.hardStopNX, &oisCal_.hardStopPY, &oisCal_.hardStopNY);
  DriveMatrixSet();
}

// Turns coil codes into Z units, and its inverse does the opposite. A scale of 4330 gives about
// 15.1 Z units per code. micronsToBScaled_ has to be filled first, and both matrices must be
// rebuilt when it changes.
void CAutoFocusOis::DriveMatrixSet() {
  drive_ =
      Matrix::OfAxes(oisCal_.radiansFromXtoB, Ratio(65536, micronsToBScaled_[0]), Ratio(65536, micronsToBScaled_[1]));
  driveInverse_ = drive_.Inverse();
}

// Built afresh from the calibration, where the gains have 8 fractional bits.
Matrix CAutoFocusOis::HallMatrix() const {
  return Matrix::OfAxes(oisCal_.radiansFromXtoH, oisCal_.hToMicrons[0] / 256.0, oisCal_.hToMicrons[1] / 256.0);
}

void CAutoFocusOis::NeutralOisPositionDerive() {
  // OisGetPosition subtracts the neutral reading, so a corrected reading of zero lies at minus
  // that value, hence the negative divisor. The result is kept within 500 µm.
  const auto [x, y] = HallMatrix()(oisCal_.neutralHallPosition[0] / -256.0, oisCal_.neutralHallPosition[1] / -256.0);
  neutralOis_.x = Micrometres(Clamp(x, -kOisReach, kOisReach));
  neutralOis_.y = Micrometres(Clamp(y, -kOisReach, kOisReach));
}

void CAutoFocusOis::GetNeutralOisPosition(float* x, float* y) {
  *x = neutralOis_.x;
  *y = neutralOis_.y;
}

HardStops CAutoFocusOis::CalibratedStops() const {
  return {oisCal_.hardStopPX, oisCal_.hardStopNX, oisCal_.hardStopPY, oisCal_.hardStopNY};
}

// The cap comes before the margin, so no side exceeds 175 µm: 240 µm gives 210 and then 175, where
// the other order would give 205.
HardStops CAutoFocusOis::VideoStops() const { return CalibratedStops().Capped(ToZ(210)).Narrowed(ToZ(35)); }

// The limit is applied before the cut to an integer, which keeps an extreme result within range.
void CAutoFocusOis::OisPositionReport(Pair<double> position, int* x, int* y) {
  *x = Truncated(Clamp(position.x, -kOisReach, kOisReach));
  *y = Truncated(Clamp(position.y, -kOisReach, kOisReach));
}

// Each coil has its own limit, and the two share a current budget.
void CAutoFocusOis::OisMoveToPosition(int x, int y, int* achievedX, int* achievedY) {
  const Pair<double> wanted = driveInverse_(x, y);
  int codeX = Clamp(Truncated(wanted.x), -OisCodeLimit(), OisCodeLimit());
  int codeY = Clamp(Truncated(wanted.y), -OisCodeLimit(), OisCodeLimit());
  // Both codes are scaled by the same factor, which keeps the direction. With a budget of 600,
  // codes of 500 and -300 become 375 and -225. The division truncates towards zero, so the sum
  // cannot exceed the budget.
  if (const int sum = std::abs(codeX) + std::abs(codeY); sum > driveSumLimit_) {
    codeX = codeX * driveSumLimit_ / sum;
    codeY = codeY * driveSumLimit_ / sum;
  }
  OisSetRawActuatorValue(codeX, codeY);
  OisAchievedReport(achievedX, achievedY);
}

// Works from the codes last set, so limits show in the result. It has to follow
// OisSetRawActuatorValue.
void CAutoFocusOis::OisAchievedReport(int* x, int* y) {
  const Pair<double> achieved = drive_(oisCodes_.x, oisCodes_.y);
  oisAchieved_ = {Truncated(achieved.x), Truncated(achieved.y)};
  OisGetLastDriveValue(x, y);
}

void CAutoFocusOis::OisGetLastDriveValue(int* x, int* y) {
  *x = oisAchieved_.x;
  *y = oisAchieved_.y;
}

void CAutoFocusOis::OisGetRawActuatorValue(std::int16_t* x, std::int16_t* y) {
  *x = oisCodes_.x;
  *y = oisCodes_.y;
}

// The first byte has the PWM mode and the three high bits of each code, and the two low bytes follow.
int CAutoFocusOis::OisStreamQueue(Codes codes) const {
  // The codes are 11-bit two's complement: 300 splits into 1 and 0x2C, and -1 into 7 and 0xFF. A
  // code outside -1024 to 1023 would lose its sign.
  const unsigned first = oisPwm_ << 6 | (codes.x >> 8 & 7) << 3 | (codes.y >> 8 & 7);
  return Port().StreamQueue(first << 16 | (codes.x & 0xFF) << 8 | (codes.y & 0xFF), 3);
}

void CAutoFocusOis::OisSetRawActuatorValue(std::int16_t x, std::int16_t y) {
  // The codes are kept even on hardware that does not get them, so later estimates and reports
  // build on them.
  oisCodes_ = {x, y};
  if (OisIsSupported()) {
    OisStreamQueue(oisCodes_);
    Port().Trigger();
  } else {
    CLogger::Print(kDeprecatedHardware);
  }
  OisCurrentTrack();
}

// Each call moves the tracked value by one towards eight times the code, which gives a slow mean.
// A steady code of 100 takes 800 calls to reach 800, and then the value swings between 799 and
// 800. The speed therefore depends on how often codes are set.
void CAutoFocusOis::OisCurrentTrack() {
  const auto track = [](std::int16_t& current, int code) {
    if (current < 8 * std::abs(code))
      current = Saturate<std::int16_t>(current + 1);
    else if (current > 0)
      --current;
  };
  track(oisCurrent_.x, oisCodes_.x);
  track(oisCurrent_.y, oisCodes_.y);
}

std::uint16_t CAutoFocusOis::OisGetMeanWexolCurrent() {
  constexpr double kMilliamperesPerCode = 0.0977;
  // The shift removes the factor of eight from the tracking: 800 on each axis gives 200 codes, or
  // about 19.5 mA.
  return Saturate<std::uint16_t>(((oisCurrent_.x + oisCurrent_.y) >> 3) * kMilliamperesPerCode);
}

bool CAutoFocusOis::OisGetActuatorIsSaturated() {
  const int x = std::abs(oisCodes_.x), y = std::abs(oisCodes_.y);
  return std::max(x, y) >= OisCodeLimit() || x + y >= driveSumLimit_;
}

void CAutoFocusOis::OisStandby() {
  OisSetRawActuatorValue(0, 0);
  // Cleared at once, as the tracking would otherwise fall by only one with each call.
  oisCurrent_ = {};
}

// With the focus disabled too, nothing needs the chip any longer.
void CAutoFocusOis::OisPowerDown() {
  // The qualified name runs this class's version even if a derived class overrides it.
  CAutoFocusOis::OisStandby();
  if (!focusEnabled_) Port().Queue(REG_CONTROL, 0);
  Port().Trigger();
}

void CAutoFocusOis::OisTemperatureGet(std::uint16_t* temperature) {
  *temperature = static_cast<std::uint16_t>(Saturate<std::int16_t>(actuatorTemperature_));
}

// Two 12-bit readings share three bytes: 0x12, 0x34, 0x56 hold 0x123 and 0x456. The second
// argument still carries bits of the first reading above bit 11, which Signed12 has to drop.
CAutoFocusOis::Codes CAutoFocusOis::Unpack(std::size_t at) const {
  return {Signed12(frame_[at] << 4 | frame_[at + 1] >> 4), Signed12(frame_[at + 1] << 8 | frame_[at + 2])};
}

void CAutoFocusOis::ApsReadingsReport(std::int16_t* west, std::int16_t* east) const {
  // Both outputs are needed. If either is null, neither is written.
  if (!west || !east) return;
  const Codes readings = Unpack(kApsAt);
  *west = readings.x;
  *east = readings.y;
}

// The reverse of Unpack. Only the low 12 bits are stored, so a reading has to lie between -2048
// and 2047 to come back unchanged.
void CAutoFocusOis::ApsReadingsStore(std::int16_t west, std::int16_t east) {
  frame_[kApsAt] = static_cast<std::uint8_t>(west >> 4);
  frame_[kApsAt + 1] = static_cast<std::uint8_t>((west & 0x0F) << 4 | (east >> 8 & 0x0F));
  frame_[kApsAt + 2] = static_cast<std::uint8_t>(east);
}

void CAutoFocusOis::FrameReadTrigger(std::size_t length) {
  // A completion set for the stabiliser takes precedence over the general one.
  Port().FrameReadAsync(frame_, length, oisCompletion_ ? oisCompletion_ : completion_);
}
