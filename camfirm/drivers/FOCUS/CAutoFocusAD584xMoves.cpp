// Moves by Z, and the chip's ringing control.

#include <cstdlib>
#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusAD584x.h"

using namespace Focus;

namespace {

constexpr std::uint16_t kModeMask = 0x0300, kSmallSteps = 0x0100, kMediumSteps = 0x0200, kLargeSteps = 0x0300;

}  // namespace

// The sensitivity is in mA per µm and z in Z units, hence the division by kZPerMicrometre. DriveOf
// goes the other way. Both truncate, so a round trip can lose a little.
std::int32_t CAutoFocusAD584x::CodeOf(double sensitivity, double z) {
  return Truncated(sensitivity * z * kCodesPerMilliampere / kZPerMicrometre);
}

std::int32_t CAutoFocusAD584x::DriveOf(int code, double sensitivity) {
  return Truncated(Ratio(code * kZPerMicrometre, sensitivity * kCodesPerMilliampere));
}

// Keeps a sensitivity within 20 % of the calibrated one: 0.5 allows 0.4 to 0.6.
double CAutoFocusAD584x::NearNominal(double sensitivity) const {
  return Clamp(sensitivity, 0.8 * cal_.vcmSensitivityInv, 1.2 * cal_.vcmSensitivityInv);
}

double CAutoFocusAD584x::WithinCalibratedFactors(double sensitivity) const {
  return Clamp(sensitivity, cal_.apsLimitFactorLow * cal_.vcmSensitivityInv,
               cal_.apsLimitFactorHigh * cal_.vcmSensitivityInv);
}

std::int16_t CAutoFocusAD584x::checkBzClampLimits(std::int32_t code, double lowFactor, double highFactor) const {
  const std::int16_t limited = LimitedCode(code);
  if (!dacClamp_) return limited;
  // The gravity window is in unsigned DAC codes, and the signed code is shifted by mid-scale to be
  // compared with it and then shifted back.
  return LimitedCode(gravityWindow_.LimitLoosely(limited + kMidScale, lowFactor, highFactor) - kMidScale);
}

void CAutoFocusAD584x::APSPositionToDAC(int z, int neutral, std::int16_t* code) {
  const double sensitivity = sensitivityFactor_ * Secant(cal_.aps_vcm_d_Delta, Micrometres(z));
  *code = LimitedCode(CodeOf(sensitivity, static_cast<double>(z) - neutral));
}

// The target is brought within the stops first, so that the sensitivity and the travel both refer
// to a height the lens can reach.
void CAutoFocusAD584x::APSMoveToPositionOL(int z, int* drive) {
  z = ZWithinStops(cal_, z);
  const double sensitivity = OpenLoopSensitivity(z);
  OpenLoopDrive(z, CodeOf(sensitivity, static_cast<double>(z) - RestingZ()), sensitivity);
  *drive = lastDrive_;
}

void CAutoFocusAD584x::APSMoveToPositionVelOL(int z, int* drive) {
  z = ZWithinStops(cal_, z);
  const float filtered = damper_.LowPass(z);
  // Feedback is asked for before WarmUp takes in the current height, and stays zero on a call that
  // starts with a cold damper.
  const float feedback = damper_.IsWarm() ? damper_.Feedback(zFeedback_, velocityWeight_) : 0;
  damper_.WarmUp(zFeedback_);
  const double sensitivity = OpenLoopSensitivity(Truncated(filtered));
  // Until the damper is warm the travel is zero, and so is the code derived from it.
  const double travel = damper_.IsWarm() ? static_cast<double>(Truncated(filtered + feedback)) - RestingZ() : 0;
  OpenLoopDrive(z, CodeOf(sensitivity, travel), sensitivity);
  *drive = lastDrive_;
}

// Holds the last code set by ApsSetRawActuatorValue and adds a correction for the lens's velocity.
// The feedback is a height, so the sensitivity at the open-loop height turns it into codes. A
// damper that is still cold after this call's WarmUp makes the code 0.
void CAutoFocusAD584x::APSMaintainDACVelOL() {
  const float filtered = damper_.LowPass(baseCode_);
  const double sensitivity = NearNominal(sensitivityFactor_ * Secant(cal_.aps_vcm_d_Delta, Micrometres(zGcol_)));
  damper_.WarmUp(zFeedback_);
  const float feedback = damper_.Feedback(zFeedback_, velocityWeight_);
  const double code = sensitivity * kCodesPerMilliampere * Micrometres(feedback) + filtered;
  ApsDACWrite(damper_.IsWarm() ? LimitedCode(Truncated(code)) : 0, false);
}

void CAutoFocusAD584x::ApsSetRawActuatorValue(std::int16_t code) {
  baseCode_ = LimitedCode(code);
  ApsDACWrite(baseCode_, false);
}

// Changes only the stored word and sends nothing to the chip.
int CAutoFocusAD584x::FocusARCControlSet(std::uint32_t value) {
  ringing_.word = static_cast<std::uint16_t>(value);
  return 0;
}

int CAutoFocusAD584x::ARCModeSet(std::uint32_t mode) {
  if (!ringing_.enabled || !ringing_.active) return 0;
  // Modes 0 and 1 choose small steps and all others large ones. With a period of 0x43, mode 2
  // gives 0x0343.
  ringing_.word = (mode <= 1 ? kSmallSteps : kLargeSteps) | ringing_.period;
  return Port().Send(chip_.ringing, ringing_.word);
}

int CAutoFocusAD584x::ARCOnOff(bool on) {
  const bool active = on && ringing_.enabled;
  // If nothing changes while the control is enabled, the word stays, and with it a mode set
  // earlier by ARCModeSet.
  if (active != ringing_.active || !ringing_.enabled) ringing_.word = active ? kSmallSteps | ringing_.period : 0;
  ringing_.active = active;
  // The request is remembered even while the control is disabled, so that
  // EnableAFRingingControlSet can honour it later.
  ringing_.requested = on;
  // Outside the active state only the stored word changes.
  return state_ == DEVICE_ACTIVE ? Port().Send(chip_.ringing, ringing_.word) : 0;
}

int CAutoFocusAD584x::EnableAFRingingControlSet(std::uint8_t enable) {
  ringing_.enabled = enable != 0;
  return ARCOnOff(ringing_.requested);
}

int CAutoFocusAD584x::EnableAFRingingControlGet(std::uint8_t* enable) const {
  *enable = ringing_.enabled;
  return 0;
}

// Returns the ringing-control word for a step. The first step of a software-slewed move gets no shaping.
std::uint16_t CAutoFocusAD584x::UpdateARCControl(std::int16_t code, std::int16_t previous, std::uint16_t ringing) {
  constexpr int kLargestSmallStep = 3, kLargestMediumStep = 7;
  if (!ringing_.active) return ringing;
  // The size of the step picks the mode: from 100 to 105 is a step of 5 and counts as medium.
  const int step = std::abs(code - previous);
  std::uint16_t mode = step <= kLargestSmallStep    ? kSmallSteps
                       : step <= kLargestMediumStep ? kMediumSteps
                                                    : kLargeSteps;
  // The flag is consumed here, so only one step goes without shaping.
  if (std::exchange(ringing_.firstStep, false)) mode = 0;
  // Only the mode bits are compared. A word that already has the right mode is returned whole,
  // with its own period.
  return (ringing & kModeMask) == mode ? ringing : mode | ringing_.period;
}
