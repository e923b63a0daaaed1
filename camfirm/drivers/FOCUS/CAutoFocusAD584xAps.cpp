// The position sensor: its calibration, the steps of an estimate, the offsets and the optics.

#include <cmath>
#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusAD584x.h"

using namespace Focus;

namespace {

constexpr int kPressingCode = -1022;  // holds the lens hard against the bottom end stop
constexpr std::size_t kCharts = 4;

// A zero in the record means that it has no value for this register, so the shadow keeps what it
// had.
void ReplaceUnlessZero(std::uint16_t& shadow, std::uint16_t value) {
  if (value != 0) shadow = value;
}

}  // namespace

// The order matters: each step runs the estimate with the values that the earlier ones have left.
void CAutoFocusAD584x::APSCalibrationDataSet(const sApsCalData* data) {
  // The member is a copy because later steps write into it: the focus offset can replace the EFL,
  // and a missing current-to-height line is filled in.
  cal_ = *data;
  ReplaceUnlessZero(afeGainReg_, cal_.afeGainReg);
  ReplaceUnlessZero(apsBiasReg_, cal_.apsCurrentBiasReg);
  ReplaceUnlessZero(afeOffsetReg_, cal_.afeOffsetReg);
  ReplaceUnlessZero(oisBiasReg_, cal_.oisBiasReg);
  temperatureCoefficient_ = cal_.EFL_Model_Temp_COE;
  // Both offsets are set aside until the end, so that the factory readings evaluated below are not
  // shifted by what was learnt in use.
  const float estimate = std::exchange(offsets_.estimate, 0);
  const float bottomStopOffset = std::exchange(offsets_.bottomStop, 0);

  APSGetFocusOffset();
  SensorOptionsTake();
  updateAFDACLimits();

  const bool tele = IsModule(cal_, {kTele14, kTele24, kTele26, kTele36, kTele54, kTele60, kTele63});
  infinityChartDistance_ = OrDefault(cal_.APS_infinity_ChartDistance, tele ? 7500 : 3600);
  macroChartDistance_ = OrDefault(cal_.APS_macro_ChartDistance, tele ? 400 : 100);
  sensitivity_ = cal_.vcmSensitivity;
  infinityPeakDac_ = cal_.infdPeak;
  macroPeakDac_ = cal_.mcupPeak;
  infinityNominalDac_ = limitedWindow_.low;
  macroNominalDac_ = limitedWindow_.high;

  constexpr double kRingingTickSeconds = 5.12e-5, kShortestPeriod = 128;
  // A zero frequency would divide by zero. At 100 the quotient is about 195.3, which leaves a
  // period of about 67. Above roughly 152 the difference turns negative, and below roughly 51 it
  // outgrows a byte, which is why it is saturated.
  if (cal_.afResFrequency != 0) {
    ringing_.period = Saturate<std::uint8_t>(1 / (cal_.afResFrequency * kRingingTickSeconds) - kShortestPeriod);
    // The period fills only the low byte, and the mode bits in the high byte stay.
    ringing_.word = (ringing_.word & 0xFF00) | ringing_.period;
  }

  // The end stop offset is out only while the neutral position is derived. It is back before
  // BottomStopEvaluate runs, so bottomStop_ includes it.
  const float endStopOffset = std::exchange(offsets_.endStop, 0);
  oisInteraction_ = selfInteraction_ = false;
  ApsGetNeutralPosition();
  offsets_.endStop = endStopOffset;
  // The record may have received its straight line only now.
  openLoop_ = {cal_.aps_vcm_c_ummA, openLoop_.bottom, openLoop_.top, kCodesPerMilliampere};
  bottomStop_ = BottomStopEvaluate(0, 0);
  oisInteraction_ = selfInteraction_ = true;

  ApsGetGravitySag(nullptr);
  // The evaluations have left the height at the bottom stop. OisInteraction blends by the last z_,
  // so the next estimate starts from neutral instead.
  z_ = zFeedback_ = Neutral();
  UpdateBzLimits();
  if (useEndStopDac_) {
    bzLimits_ = {OrDefault(cal_.Bottom_endStop_DAC, bzLimits_.low), OrDefault(cal_.Top_endStop_DAC, bzLimits_.high)};
    // The flag survives only if the record has both codes. With just one of them, that one still
    // replaces its limit here.
    useEndStopDac_ = cal_.Bottom_endStop_DAC != 0 && cal_.Top_endStop_DAC != 0;
  }
  // Twice the half sag above neutral is one full sag, so ApsGetGravitySag has to come first.
  // BottomStopModelDerive then needs the result for the yield.
  sagCodes_ = -kCodesPerMilliampere * Polynomial(cal_.aps_vcm_c_mAum, Micrometres(Neutral() + 2.0 * halfSag_));
  BottomStopModelDerive();

  // A new damper must warm up again, so heights from the earlier calibration do not enter the
  // velocity feedback.
  damper_ = {};
  offsets_.estimate = estimate;
  offsets_.bottomStop = bottomStopOffset;
  CalibrationFinish();
}

// The sensitivity factor scales the secant when a height is turned into a code, and 1 leaves it as
// calibrated.
void CAutoFocusAD584x::SensorOptionsTake() {
  sensorsAdd_ = SensorsAdd(cal_);
  sensitivityFactor_ = cal_.apsFeatureFlagB ? cal_.afResQScale : 1;
}

// Runs a stored factory reading through the same estimate as a live one, by writing it into the
// frame first. It overwrites z_, zFeedback_, delta_ and the actuator temperature. Some callers
// rely on that and pick up their results there.
int CAutoFocusAD584x::Evaluate(StoredReading reading, int oisX, int oisY) {
  int z;
  SetAPSRaw(reading.Raw(), 0, reading.temperature);
  APSDeltaGetPosition(&z, oisX, oisY, 0, kApsEvaluation);
  return z;
}

// The assumed code is never sent, so the real one is put back afterwards.
int CAutoFocusAD584x::BottomStopEvaluate(int oisX, int oisY) {
  const std::int16_t code = focusCode_;
  // The drive is assumed only if the coil's own field is to count. The flag stays as it is set
  // here, so a caller has to switch it on again afterwards.
  selfInteraction_ = !(cal_.apsCalibrationOption & kEndStopWithoutDrive);
  if (selfInteraction_) ApsSetRawActuatorValueManual(EndStopDrive(cal_));
  const int z = Evaluate(BottomStop(cal_), oisX, oisY);
  focusCode_ = code;
  return z;
}

// The constant terms of the two interaction tables serve as readings at the neutral and the macro
// height, between which OisInteraction blends. A module of neither group keeps the heights it had.
void CAutoFocusAD584x::ApsGetNeutralPosition() {
  if (Group() != eGroup::None) {
    const bool wide = Group() == eGroup::Wide;
    neutralHeight_ = Evaluate({wide ? cal_.ois_inter_c[0] : cal_.ois_inter_tele_c[0], cal_.ApsInitialTemp_Delta});
    macroHeight_ = Evaluate({wide ? cal_.ois_inter_c_M[0] : cal_.ois_inter_tele_c_M[0], cal_.ApsInitialTemp_Delta});
  }
  // A stored neutral position takes precedence over the evaluated one.
  neutralPosition_ = cal_.pAps_B_zPos != 0 ? ToZ(cal_.pAps_B_zPos) : neutralHeight_;
  // Two zero coefficients mean that the record has no curve. It then gets a straight line through
  // the neutral height at zero current, with the coil's sensitivity as its slope.
  if (cal_.aps_vcm_c_ummA[0] == 0 && cal_.aps_vcm_c_ummA[1] == 0) {
    cal_.aps_vcm_c_ummA[0] = Micrometres(Neutral());
    cal_.aps_vcm_c_ummA[1] = cal_.vcmSensitivity;
  } else {
    NeutralAdopt();
  }
  // The moves take their secant from aps_vcm_d_Delta, which is expanded about neutral, so the
  // neutral position must be final by now.
  Reexpand(cal_.aps_vcm_c_mAum, Micrometres(Neutral()), cal_.aps_vcm_d_Delta);
}

// Half the sag is the distance from the middle to either extreme. The sign of the record is
// dropped: -80 gives 40 µm, and 0 gives the typical 43 µm. The output is in µm and may be null.
void CAutoFocusAD584x::ApsGetGravitySag(float* sag) {
  constexpr double kTypicalHalfSag = 43;
  halfSag_ = ToZ(cal_.vcmSagUm != 0 ? std::fabs(cal_.vcmSagUm) / 2 : kTypicalHalfSag);
  if (sag) *sag = Micrometres(halfSag_);
}

// The end stop yields under the drive. Its height per code gives how much less it yields with the lens facing down.
void CAutoFocusAD584x::BottomStopModelDerive() {
  // Inverts the quadratic from reading to height, and returns the linearised height for the
  // reading found. With coefficients 0, 2, 1 and a height of 3, the root is 4 and the reading 1,
  // not the other solution, -3. The chosen branch is the one on which the slope has the sign of
  // c1. A height beyond the vertex counts as the vertex.
  const auto linearisedAt = [this](double micrometres) {
    const double c0 = cal_.APS_Delta_C[0] - micrometres, c1 = cal_.APS_Delta_C[1], c2 = cal_.APS_Delta_C[2];
    if (c2 == 0) return Linearised(Ratio(-c0, c1));
    const double root = std::sqrt(std::max(c1 * c1 - 4 * c2 * c0, 0.0));
    return Linearised((c1 > 0 ? root - c1 : -c1 - root) / (2 * c2));
  };
  const double pressed = Micrometres(bottomStop_) - cal_.aps_bottomEndStop_zPos;
  // The divisor is the number of codes between the end stop code and the hard press. With
  // sagCodes_ at -50, a stored position of 10 and an end stop code of -522, it is -500 and the
  // yield is 1.
  const double yield = Ratio(sagCodes_ * cal_.aps_bottomEndStop_zPos, kPressingCode - cal_.Bottom_endStop_DAC);
  bottomFaceUp_ = linearisedAt(pressed);
  bottomFaceDown_ = linearisedAt(pressed + yield);
}

// Each evaluation overwrites zFeedback_ and delta_, so they are saved before the next one. Both
// interactions are off, which leaves the sensor's own curve. Afterwards the current estimate is
// that of the top stop until a new reading arrives.
void CAutoFocusAD584x::ApsCalculateLinearRange() {
  oisInteraction_ = selfInteraction_ = false;
  range_.bottomEstimate = Evaluate(LinearBottom(cal_));
  range_.bottom = zFeedback_;
  range_.topEstimate = Evaluate(LinearTop(cal_));
  range_.top = zFeedback_;
  Evaluate(BottomStop(cal_));
  range_.bottomStop = zFeedback_;
  stopDeltas_[0] = delta_;
  Evaluate(TopStop(cal_));
  range_.topStop = zFeedback_;
  stopDeltas_[1] = delta_;
  oisInteraction_ = selfInteraction_ = true;
}

// Copies six coefficients for each height. A module of neither group leaves the arrays untouched,
// so the caller has to clear them first, as OisInteraction does.
void CAutoFocusAD584x::APSVkfCalibrationDataGet(float* atNeutral, float* atMacro) {
  if (Group() == eGroup::None) return;
  std::ranges::copy(Group() == eGroup::Wide ? cal_.ois_inter_c : cal_.ois_inter_tele_c, atNeutral);
  std::ranges::copy(Group() == eGroup::Wide ? cal_.ois_inter_c_M : cal_.ois_inter_tele_c_M, atMacro);
}

// West and east get the same stored code, and any of the four outputs may be null.
void CAutoFocusAD584x::ApsGetValueAtStops(std::uint16_t* bottomWest, std::uint16_t* bottomEast, std::uint16_t* topWest,
                                          std::uint16_t* topEast) {
  for (std::uint16_t* bottom : {bottomWest, bottomEast})
    if (bottom) *bottom = cal_.endstop_MI_Delta;
  for (std::uint16_t* top : {topWest, topEast})
    if (top) *top = cal_.apsAuxCode3;
}

// The readings go into the frame, just where a read from the chip puts them, and stay until the
// next read.
void CAutoFocusAD584x::SetAPSRaw(std::int16_t west, std::int16_t east, float temperature) {
  ApsReadingsStore(west, east);
  ActuatorTemperatureSet(temperature);
}

// Reports what the frame already holds and reads nothing from the chip, so the last argument has
// no effect.
void CAutoFocusAD584x::ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool) {
  ApsReadingsReport(west, east);
  if (coilResistance) *coilResistance = 0;
}

Focus::OisInteraction CAutoFocusAD584x::OisInteraction(int oisX, int oisY) {
  constexpr double kLeastSpan = 1e-8;
  // The lower bound keeps the divisor positive when the macro height is not above the neutral one.
  const double span = std::max(Micrometres(macroHeight_) - Micrometres(neutralHeight_), kLeastSpan);
  // The blend is 0 at neutral and 1 at macro: with heights of 100 and 300 µm, 150 µm gives 0.25.
  // It is not clamped, so it extrapolates outside them. The height comes from the previous
  // estimate, because the new one still needs this result.
  oisBlend_ = (Micrometres(z_) - Micrometres(neutralHeight_)) / span;
  float atNeutral[6] = {}, atMacro[6] = {};
  APSVkfCalibrationDataGet(atNeutral, atMacro);
  return OisInteractionAt(atNeutral, atMacro, oisBlend_, Micrometres(oisX), Micrometres(oisY));
}

float CAutoFocusAD584x::SelfGain() const {
  return bzLimits_.Gain(focusCode_, cal_.Bz_emCoupling_n_Delta, cal_.Bz_emCoupling_p_Delta);
}

// A module of neither group counts as a wide one.
CouplingRange CAutoFocusAD584x::GroupBzLimits() const { return {-448, Group() == eGroup::Tele ? 960.0f : 896.0f}; }

// Uses the fixed limits of the group, whereas SelfGain uses bzLimits_, which the end stop codes of
// the record may have replaced.
float CAutoFocusAD584x::ApsBzCorrection(float code) {
  return code * GroupBzLimits().Gain(code, cal_.Bz_emCoupling_n_Delta, cal_.Bz_emCoupling_p_Delta);
}

// Halves the sum or the difference of the two sensors. Readings of 600 and -400 give 100 as a sum,
// 500 as a difference and 300 with the first alone. The hall values are fetched along with them
// and dropped.
float CAutoFocusAD584x::Reading(bool read, bool firstOnly) {
  std::int16_t hallX, hallY, first, second;
  OisGetRawSensorMeasurement(&hallX, &hallY, read, &first, &second);
  return (first + (firstOnly ? 0 : sensorsAdd_ ? second : -second)) * 0.5f;
}

// The reading loses its offsets and its drift with the temperature, part of which depends on the height. A quadratic
// then gives the height, and a line the linearised height.
void CAutoFocusAD584x::EstimateFinish(float reading, const Interference& terms, int* z) {
  GetOLTargetPosition(focusCode_, &zGcol_, gravity_);
  const float warming = actuatorTemperature_ - cal_.ApsInitialTemp_Delta;
  const float corrected = reading - terms.drive - offsets_.endStop - offsets_.bottomStop;
  const float atReference = corrected - warming * cal_.beta_Delta;
  // The drift depends on the height, which is not known yet. A first height without this term,
  // kept within the stops, is close enough to find it. With a warming of 10 and a beta of 2, a
  // corrected 500 enters that first height as 480.
  delta_ = atReference - warming * cal_.rho_Delta * DriftShape(cal_, WithinStops(cal_, Height(atReference)), 2);
  z_ = ToZ(Height(delta_));
  zFeedback_ = ToZ(Linearised(delta_));
  if (z) *z = z_;

  sample_.oisInteraction[0] = ToZ(terms.oisPosition);
  sample_.oisInteraction[1] = ToZ(terms.drive);
  sample_.z[0] = zFeedback_;
  sample_.reading[0] = ToZ(corrected);
  sample_.reading[1] = ToZ(atReference);
  sample_.reading[2] = ToZ(delta_);
  // The offsets are in units of the reading, and the slope of the line turns them into heights.
  sample_.offsetEstimate = ToZ(offsets_.estimate * cal_.APS_Lin_C1);
  sample_.bottomStopOffset = ToZ(offsets_.bottomStop * cal_.APS_Lin_C1);
  sample_.selfInteraction[0] = ToZ(terms.self);
}

// Three sources in order of precedence: the thin-lens equation, a stored optical offset, and the
// chart distances. The first also replaces the EFL in the record, and it alone leaves a fromNvm
// other than zero.
void CAutoFocusAD584x::APSGetFocusOffset() {
  focusOffset_.fromNvm = 0;
  if (UsesThinLensOffset()) {
    cal_.EFL = EflOfConjugates(cal_.singleModulePFL, cal_.pflChartDistance);
    const double imageDistance = ImageDistance(cal_.EFL, cal_.pflChartDistance);
    referenceImageDistance_ = imageDistance;
    focusOffset_.fromNvm = Truncated(imageDistance * 1000 * kZPerMicrometre - InfinityFocusPosition(cal_));
    focusOffset_.offset = focusOffset_.fromNvm;
  } else if (cal_.apsOpticalOffset != 0) {
    focusOffset_.offset = ToZ(cal_.apsOpticalOffset * 1000.0);
  } else {
    focusOffset_.offset = FocusOffsetOfCharts(cal_, cal_.EFL, kCharts);
  }
}

void CAutoFocusAD584x::UseNominalEFL() {
  cal_.EFL = kEfl4_0mm;
  APSGetFocusOffset();
}

int CAutoFocusAD584x::APSGetOpticalFocusPosition(int z) {
  return sample_.opticalFocusPosition = OpticalPosition(z, focusOffset_.offset);
}

int CAutoFocusAD584x::APSGetZEstimateFromDi(int imageDistance) {
  return ZOfImageDistance(imageDistance, focusOffset_.offset);
}

int CAutoFocusAD584x::APSGetPositionFromObjectDistance(int inverseDistance) {
  return ZOfInverseDistance(inverseDistance, ApsGetEFL(), focusOffset_.offset);
}

void CAutoFocusAD584x::GetHyperFocalObjectDistance(int efl, float* blur, int* distance) {
  HyperFocalDistance(efl, Lens().blur, blur, distance);
}

void CAutoFocusAD584x::SetRecalibratedOffsetValue(int offset, bool fromSystem) {
  focusOffset_.Recalibrate(offset, fromSystem);
  recalibratedOffset_ = focusOffset_.zOffset;
}

// The offset is how far a reading at the bottom end stop has moved since the factory took its own.
void CAutoFocusAD584x::SetRecalibratedApsRawOffsetValue(std::int16_t west, std::int16_t east, float temperature,
                                                        std::int16_t code, int oisX, int oisY, bool fromSystem) {
  // The learnt offsets and the neutral stabiliser position are set aside, so that they do not
  // enter either of the two estimates compared here. All are put back at the end.
  const float estimate = std::exchange(offsets_.estimate, 0);
  const float bottomStopOffset = std::exchange(offsets_.bottomStop, 0);
  const Pair<float> neutralOis = std::exchange(neutralOis_, {});
  const std::int16_t realCode = focusCode_;
  // A stabiliser position of zero on both axes leaves its interaction out of both estimates.
  oisInteraction_ = oisX != 0 || oisY != 0;
  offsets_.west = west;
  offsets_.east = east;
  offsets_.temperature = temperature;

  RecalibratesAtOisPosition() ? BottomStopEvaluate(oisX, oisY) : BottomStopEvaluate(0, 0);
  // The second estimate overwrites delta_, so the factory's value is kept here.
  const float reference = delta_;
  // The interaction blends by the last height, so the new reading starts from a fixed one and not
  // from the one that the reference has left.
  z_ = 0;
  selfInteraction_ = true;
  SetAPSRaw(west, east, temperature);
  ApsSetRawActuatorValueManual(code);
  APSDeltaGetPosition(nullptr, oisX, oisY, 0, kApsEvaluation);

  oisInteraction_ = offsets_.recalibrated = true;
  // If the factory reading comes to 500 and the new one to 512, the offset is 12, which
  // EstimateFinish then takes off every reading.
  offsets_.endStop = delta_ - reference;
  if (fromSystem) offsets_.sysConfig = offsets_.endStop;
  focusCode_ = realCode;
  neutralOis_ = neutralOis;
  offsets_.estimate = estimate;
  offsets_.bottomStop = bottomStopOffset;
}

void CAutoFocusAD584x::ApsGetZOffsetEstBesc(float* withOffset, float* estimate, float* relative) {
  offsets_.Report(cal_.APS_Lin_C1, 0, withOffset, estimate, relative);
}

// Unlike ApsGetZOffsetEstBesc, this passes the running estimate on as well, as a height, when its
// use is enabled.
void CAutoFocusAD584x::ApsGetZOffsetEst(float* withOffset, float* estimate, float* relative) {
  const float added = useOffsetEstimate_ ? offsets_.estimate * cal_.APS_Lin_C1 : 0;
  offsets_.Report(cal_.APS_Lin_C1, added, withOffset, estimate, relative);
}

void CAutoFocusAD584x::ApsSetZOffsetBottomStop(float z) {
  const float gravityZ = gravitySeen_ ? gravity_ : 0;
  // Gravity runs from 1 (facing up) to -1 (facing down). With 10 µm and 12 µm at those ends, 0.5
  // gives 7.5 + 3 = 10.5 µm. Gravity not seen yet counts as 0, which gives the mean.
  const float expected = HasBottomStopModel(cal_)
                             ? bottomFaceUp_ * (gravityZ + 1) / 2 + bottomFaceDown_ * (1 - gravityZ) / 2
                             : Micrometres(CalibrationStopZ());
  // Dividing by the slope of the line turns the height into units of the reading, in which
  // EstimateFinish subtracts it.
  offsets_.bottomStop = Quotient(z - expected, cal_.APS_Lin_C1);
}

void CAutoFocusAD584x::APSEndStopClampCompute(int target, int measured, int* clamped) {
  lastTarget_ = target;
  *clamped = clamp_.Compute(target, measured);
}

void CAutoFocusAD584x::setEndStopClampFlag(int mode) {
  endStopClampMode_ = mode;
  clamp_.ModeSet(mode);
}
