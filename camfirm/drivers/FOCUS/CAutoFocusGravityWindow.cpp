/*
 * Turns focus positions from 0 to 255 into DAC codes, inside a window that depends on gravity.
 * FocusLimitsSet derives the margin and the narrowed limits, and UpdateZGravity makes the window
 * from them. For a move, SoftwareSlewRateControl picks the next position and maps it onto the
 * window, and the derived class sends the code in MoveToDac. One call may cover only part of the
 * way, so a move into an end zone has to be repeated until position_ arrives.
 */
#include "camfirm/drivers/FOCUS/CAutoFocusGravityWindow.h"

#include <algorithm>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/SysUtil.h"

namespace {

constexpr int kMacroEnd = 255;

// The next position on the way to `target`, for the end zone at infinity. Mirrored, it serves the macro end too.
int StepNearInfinity(int current, int target, int slowBelow) {
  // From 100 to 0 the calls give 51, 31, 11, 1 and 0. Moves away from the end are not slowed: from
  // 0 to 40 takes one call.
  constexpr int kZoneBorder = 51, kSlowStep = 10, kStep = 20;
  if (target > kZoneBorder) return target;
  if (current > kZoneBorder) return kZoneBorder;
  return std::max(target, current - (current < slowBelow ? kSlowStep : kStep));
}

int NextPosition(int current, int target) {
  constexpr int kSlowBelow = 26, kSlowAbove = 228;
  if (target <= kMacroEnd / 2) return StepNearInfinity(current, target, kSlowBelow);
  // Both positions are mirrored and the result is mirrored back. From 100 to 255 the calls give
  // 204, 224, 244, 254 and 255.
  return kMacroEnd - StepNearInfinity(kMacroEnd - current, kMacroEnd - target, kMacroEnd - kSlowAbove);
}

}  // namespace

CAutoFocusGravityWindow::CAutoFocusGravityWindow(const char* name, CObject* parent, CSMBusController* bus,
                                                 std::uint64_t address, const Chip& chip)
    : CAutoFocusSimple(name, parent, bus, address, chip) {
  window_ = limited_ = {minDac_, maxDac_};
}

void CAutoFocusGravityWindow::ModuleOpticsSet() {
  registerBase_ = id_;
  sensitivity_ = 5.44f;
  dacCurrent_ = 100.0f / 1023;
  infinityChartDistance_ = 2000;
  macroChartDistance_ = 100;
}

int CAutoFocusGravityWindow::Info() const {
  CAutoFocusSimple::Info();
  ChipInfo();
  outputter_("  sensitivity    = %f um/mA\n", sensitivity_);
  outputter_("  sfr chart distance inf, macro: %f, %f\n", infinityChartDistance_, macroChartDistance_);
  outputter_("  inf down, macro up:            %u, %u\n", infinityNominalDac_, macroNominalDac_);
  outputter_("  peak inf down, macro up:       %u, %u\n", infinityPeakDac_, macroPeakDac_);
  return 0;
}

void CAutoFocusGravityWindow::FocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  constexpr float kMarginMicrometres = 40;
  // The base class sets the limits that the windows below are built from, so it has to run first.
  CAutoFocusSimple::FocusLimitsSet(min, max);
  const bool hasMargin = dacLimiting_ && dacCurrent_ > 0 && sensitivity_ > 0;
  // With 100/1023 mA per code and 5.44 µm/mA, 40 µm come to about 75 codes. Without a known
  // current or sensitivity the margin is 0, which also avoids a division by zero.
  margin_ = hasMargin ? Saturate<std::uint16_t>(kMarginMicrometres / dacCurrent_ / sensitivity_) : 0;
  window_ = {minDac_, maxDac_};
  limited_ = {static_cast<std::uint16_t>(minDac_ + margin_), static_cast<std::uint16_t>(maxDac_ - margin_)};
}

void CAutoFocusGravityWindow::NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  FocusLimitsSet(min, max);
  infinityPeakDac_ = infinityNominalDac_ = minDac_;
  macroPeakDac_ = macroNominalDac_ = maxDac_;
}

int CAutoFocusGravityWindow::UpdateZGravity(float gravityZ, bool apply) {
  // Before the first update appliedGravity_ is empty and equals no value. A call outside the
  // active state is not recorded, so the same gravity still takes effect once the device is
  // active.
  if (appliedGravity_ == gravityZ || state_ != DEVICE_ACTIVE) return 0;
  window_ = Focus::GravityWindow({minDac_, maxDac_}, limited_, gravityZ);
  const std::uint16_t dac = applyAFDACLimits(GravityBaseDac());
  if (apply && dac != dac_) {
    MoveToDac(dac);
    // Only the current code follows gravity. commandedDac_ keeps what the last move asked for.
    dac_ = dac;
  }
  appliedGravity_ = gravityZ;
  return 0;
}

std::uint16_t CAutoFocusGravityWindow::applyAFDACLimits(std::uint16_t dac) const {
  return dac < window_.low ? window_.low : std::min(dac, window_.high);
}

void CAutoFocusGravityWindow::SoftwareSlewRateControl(std::uint16_t position) {
  position_ = static_cast<std::uint16_t>(NextPosition(position_, position));
  // Position 0 is the low end of the window and 255 the high end: in a window from 100 to 900,
  // position 51 gives 260.
  const std::int64_t dac = window_.low + std::int64_t{window_.high - window_.low} * position_ / kMacroEnd;
  commandedDac_ = dac_ = applyAFDACLimits(Saturate<std::uint16_t>(dac));
}

void CAutoFocusGravityWindow::Move(std::uint16_t position, std::uint16_t) {
  SoftwareSlewRateControl(position);
  MoveToDac(dac_);
}

void CAutoFocusGravityWindow::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                               bool towardsInfinity) const {
  *config = Focus::OneStepPerFrame(towardsInfinity, 16'667, 170);
}

int CAutoFocusGravityWindow::InfinityToStandby(std::uint32_t* delay) {
  constexpr std::uint16_t kParkStep = 20;
  while (dac_ != 0) {
    // The last step is cut to what is left, so the unsigned code cannot wrap: 45 goes to 25, 5 and
    // 0.
    commandedDac_ = dac_ -= std::min(dac_, kParkStep);
    MoveToDac(dac_);
    ISP_delay(0, 1);
  }
  Standby(true);
  // The next move then starts from the infinity end.
  position_ = 0;
  *delay = chip_.parkStepNs;
  return 1;
}

std::uint32_t CAutoFocusGravityWindow::GetNominalEFL() const { return FloatToFixed<16>(3.3); }

void CAutoFocusGravityWindow::GetHyperFocalObjectDistance(int efl, float* blur, int* distance) {
  constexpr float kBlurCircleMm = 0.005376f;
  const float focalLength = FixedToFloat<16>(efl);
  if (blur) *blur = kBlurCircleMm;
  if (distance)
    *distance = ShiftLeft(Saturate<int>((focalLength + focalLength * focalLength / kBlurCircleMm) * 0.1), 8);
}
