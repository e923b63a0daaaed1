// The ROHM64305's position sensor: the estimate, its calibration, and the optics.

#include <cmath>
#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusROHM64305.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Focus;

void CAutoFocusROHM64305::ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance,
                                                     bool read) {
  if (reads_.Due(read)) {
    CoilMeasure();
    if (coilResistance) *coilResistance = coilResistance_;
  }
  if (read) Port().FrameRead(frame_, sizeof frame_);
  *west = static_cast<std::int16_t>(frame_[0] << 8 | frame_[1]);
  *east = static_cast<std::int16_t>(frame_[2] << 8 | frame_[3]);
}

void CAutoFocusROHM64305::CoilMeasure() {
  constexpr std::uint8_t kCoilVoltageRegister = 0x0A;
  constexpr double kVoltsPerCount = 1.2 / 4095, kTestMilliamperes = 1.9138;
  constexpr float kDivider = 3;
  const float volts = std::fabs(static_cast<std::int16_t>(Port().Read(kCoilVoltageRegister)) * kVoltsPerCount);
  const float resistance = volts * kDivider / kTestMilliamperes * 1000 * 65536;
  coilResistance_ = Truncated(resistance);
  coilTemperature_ = CoilTemperature(resistance, cal_.coil_res, cal_.coil_init_temp);
}

void CAutoFocusROHM64305::ApsGetCoilTemp(int* resistance, int* temperature) {
  *resistance = coilResistance_;
  *temperature = coilTemperature_;
}

void CAutoFocusROHM64305::SetAPSRaw(std::int16_t west, std::int16_t east, float temperature) {
  frame_[0] = west >> 8;
  frame_[1] = west & 0xFF;
  frame_[2] = east >> 8;
  frame_[3] = east & 0xFF;
  ActuatorTemperatureSet(temperature);
}

void CAutoFocusROHM64305::APSSetB1B2(std::int16_t b1, std::int16_t b2) {
  oisCodes_[0] = b1;
  oisCodes_[1] = b2;
}

float CAutoFocusROHM64305::SelfCoupling(CouplingRange limits, float dac) const {
  return limits.Gain(dac, cal_.Bz_emCoupling_n_Delta, cal_.Bz_emCoupling_p_Delta) * (dac - kMidScale);
}

float CAutoFocusROHM64305::APSDeltaGetOisInterOffset(float x, float y) {
  const float drive = cal_.ois_inter_b0 * oisCodes_[0] + cal_.ois_inter_b1 * oisCodes_[1];
  sample_.oisInteraction[1] = ToZ(drive);
  const float blend = Has(INTERACTION_BY_HEIGHT) ? oisBlend_ : 0;
  return OisInteractionAt(cal_.ois_inter_c, cal_.ois_inter_c_M, blend, x, y).offset + drive;
}

float CAutoFocusROHM64305::APSGetOisInterOffset(const sApsWexolCalData& neutral, const sApsWexolCalData& macro, float x,
                                                float y, float, float) {
  const bool byHeight = cal_.apsCalibrationOption == kOptionFD || cal_.apsCalibrationOption == kOptionF8;
  return ChannelOisInteraction(neutral, macro, byHeight ? oisBlend_ : 0, x, y, oisCodes_[0], oisCodes_[1]);
}

// Half the difference of the two channels loses the fields of the coils, its offsets and its drift with the
// temperature, part of which depends on the height. A cubic then gives the height, and a line the linearised height.
void CAutoFocusROHM64305::APSDeltaGetPosition(int* z, int oisX, int oisY, float current, std::uint32_t how) {
  const bool read = how & kApsRead;
  const sApsCalData& c = cal_;
  GetOLTargetPosition(rawDac_, &zGcol_, gravity_);
  std::int16_t west, east;
  ApsGetRawSensorMeasurement(&west, &east, nullptr, read);
  const float ois = oisInteraction_ ? APSDeltaGetOisInterOffset(Micrometres(oisX), Micrometres(oisY)) : 0;
  const float self = selfInteraction_ ? SelfCoupling(bzLimits_, rawDac_) : 0;
  const float neighbour = selfInteraction_ ? c.UT_AF_emCOupling_Delta * current : 0;

  const auto height = [&c](double delta, std::size_t terms) { return Polynomial({c.APS_Delta_C, terms}, delta); };
  const double warming = actuatorTemperature_ - c.ApsInitialTemp_Delta;
  const float reading = (west - east) * 0.5f - ois - self - offsets_.endStop - neighbour -
                        Quotient(zOffsetCorrection_, c.APS_Lin_C1) - warming * c.beta_Delta -
                        warming * warming * c.d2_Delta;
  delta_ = reading - DriftShape(c, WithinStops(c, height(reading, 4)), 5) * warming * c.rho_Delta;
  z_ = ToZ(height(delta_, 4));
  zFeedback_ = ToZ(c.APS_Lin_C0 + c.APS_Lin_C1 * (useOffsetEstimate_ ? delta_ - offsets_.estimate : delta_));
  quadraticZ_ = ToZ(height(delta_ - offsets_.estimate, 3));
  if (z) *z = z_;

  sample_.oisInteraction[0] = ToZ(ois);
  sample_.z[0] = zFeedback_;
  sample_.z[1] = zGcol_;
  sample_.reading[1] = ToZ(reading);
  sample_.offsetEstimate = ToZ(offsets_.estimate * c.APS_Lin_C1);
  sample_.selfInteraction[0] = ToZ(self);
  sample_.selfInteraction[1] = ToZ(neighbour);
}

void CAutoFocusROHM64305::ApsSetZOffsetEst(float z) {
  offsets_.estimate = Quotient(z, cal_.APS_Lin_C1);
  CLogger::Print("%s zOffsetEst = %f\n", __func__, offsets_.estimate);
}

void CAutoFocusROHM64305::ApsGetZOffsetEstBesc(float* withOffset, float* estimate, float* relative) {
  offsets_.Report(cal_.APS_Lin_C1, 0, withOffset, estimate, relative);
}

void CAutoFocusROHM64305::ApsGetZOffsetEst(float* withOffset, float* estimate, float* relative) {
  const float added = useOffsetEstimate_ ? offsets_.estimate * cal_.APS_Lin_C1 : 0;
  offsets_.Report(cal_.APS_Lin_C1, added, withOffset, estimate, relative);
}

int CAutoFocusROHM64305::Evaluate(StoredReading reading, int oisX, int oisY) {
  SetAPSRaw(reading.Raw(), 0, reading.temperature);
  APSDeltaGetPosition(nullptr, oisX, oisY, 0, kApsEvaluation);
  return z_;
}

// The assumed DAC value is never sent, so the real one is put back afterwards.
int CAutoFocusROHM64305::EvaluateDriven(StoredReading reading, bool driven, std::int16_t dac, int oisX, int oisY) {
  const std::int16_t real = rawDac_;
  selfInteraction_ = driven;
  if (driven) ApsSetRawActuatorValueManual(dac);
  const int z = Evaluate(reading, oisX, oisY);
  rawDac_ = real;
  return z;
}

// The order matters: each step runs the estimate with the values that the earlier ones have left.
void CAutoFocusROHM64305::APSCalibrationDataSet(const sApsCalData* data) {
  cal_ = *data;
  if (cal_.cameraBuild < kD11Build) {
    DAC_PER_mA = 8.3551016f;
    mA_PER_DAC = 0.11968735f;
  }
  const float estimate = std::exchange(offsets_.estimate, 0);
  const float correction = std::exchange(zOffsetCorrection_, 0);
  const float endStopOffset = std::exchange(offsets_.endStop, 0);
  sensorsAdd_ = SensorsAdd(cal_);
  temperatureCoefficient_ = cal_.EFL_Model_Temp_COE;
  if (Has(DELTA_EFL)) useDeltaEfl_ = true;
  APSGetFocusOffset();
  updateAFDACLimits();

  sensitivity_ = cal_.vcmSensitivity;
  infinityPeakDac_ = cal_.infdPeak;
  macroPeakDac_ = cal_.mcupPeak;
  infinityNominalDac_ = limitedWindow_.low;
  macroNominalDac_ = limitedWindow_.high;
  infinityChartDistance_ = OrDefault(cal_.APS_infinity_ChartDistance, 7800);
  macroChartDistance_ = OrDefault(cal_.APS_macro_ChartDistance, 400);
  OpenLoopDerive();
  ApsCalculateLinearRange();
  SearchRangeDerive();

  oisInteraction_ = selfInteraction_ = false;
  ApsGetNeutralPosition();
  offsets_.endStop = endStopOffset;
  bottomStop_ = EvaluateDriven(BottomStop(cal_), !Has(END_STOP_WITHOUT_DRIVE), EndStopDrive(cal_));
  oisInteraction_ = selfInteraction_ = true;

  ApsGetGravitySag(nullptr);
  z_ = zFeedback_ = static_cast<std::int32_t>(neutralPosition_);
  const auto current = [this](double z) { return Polynomial(cal_.aps_vcm_c_mAum, Micrometres(z)); };
  sagDacs_ = -DAC_PER_mA * (current(z_ + 2.0 * halfSag_) - current(z_));
  BzLimitsSet(0);
  damper_ = {};
  offsets_.estimate = estimate;
  zOffsetCorrection_ = correction;
}

// The open loop's range reaches 25 µm beyond the peaks, but stays 15 µm and 10 µm off the end stops.
void CAutoFocusROHM64305::OpenLoopDerive() {
  const sApsCalData& c = cal_;
  const bool calibrated = c.linear_Bottom_Delta_DAC != 0 && c.linear_Top_Delta_DAC != 0;
  const auto code = [&](std::int16_t dac, std::int32_t z) {
    return (calibrated ? dac : Truncated(DAC_PER_mA * Polynomial(c.aps_vcm_c_mAum, Micrometres(z)) + kMidScale)) -
           float{kMidScale};
  };
  openLoop_ = {c.aps_vcm_c_ummA, code(c.linear_Bottom_Delta_DAC, closedLoopLimits_.low),
               code(c.linear_Top_Delta_DAC, closedLoopLimits_.high), DAC_PER_mA};

  const auto height = [this](std::uint16_t dac, float gravityZ) {
    int z;
    GetOLTargetPosition(Saturate<std::int16_t>(dac), &z, gravityZ);
    return Micrometres(z);
  };
  const double infinityUp = height(limitedWindow_.low, 1);
  double top = height(c.mcupPeak, 1) + 25;
  double bottom = std::min(infinityUp, height(c.infdPeak, -1)) - 25;
  if (c.aps_topEndStop_zPos != 0) {
    top = std::min(top, c.aps_topEndStop_zPos - 10.0);
    bottom = std::max(bottom, c.aps_bottomEndStop_zPos + 15.0);
  }
  gcolLinearEnds_ = {.high = ToZ(top), .low = ToZ(bottom)};
}

void CAutoFocusROHM64305::ApsCalculateLinearRange() {
  oisInteraction_ = selfInteraction_ = false;
  range_.bottomEstimate = Evaluate(LinearBottom(cal_));
  range_.bottom = zFeedback_;
  range_.topEstimate = Evaluate(LinearTop(cal_));
  range_.top = zFeedback_;
  Evaluate(BottomStop(cal_));
  range_.bottomStop = zFeedback_;
  Evaluate(TopStop(cal_));
  range_.topStop = zFeedback_;
  range_.GainsDerive(cal_);
  oisInteraction_ = selfInteraction_ = true;
}

// The same margins around the linear region, in the sensor's own scale.
void CAutoFocusROHM64305::SearchRangeDerive() {
  range_.bottom = std::min(range_.bottom, ToZ(45));
  float bottom = range_.bottom - range_.bottomGain * ToZ(25), top = range_.top + range_.topGain * ToZ(25);
  if (cal_.linear_zLaser_BottomLin != 0 && cal_.linear_zLaser_TopLin != 0) {
    bottom = std::max(bottom, range_.bottomStop + range_.bottomGain * ToZ(15));
    if (cal_.cameraBuild < kFirstLateBuild) top = std::min(top, range_.topStop - range_.topGain * ToZ(10));
  }
  closedLoopLimits_ = {.high = Truncated(top), .low = Truncated(bottom)};
}

void CAutoFocusROHM64305::ApsGetNeutralPosition() {
  neutralHeight_ = Evaluate({cal_.ois_inter_c[0], cal_.ApsInitialTemp_Delta});
  macroHeight_ = Evaluate({cal_.ois_inter_c_M[0], cal_.ApsInitialTemp_Delta});
  const std::int32_t neutral = cal_.pAps_B_zPos != 0 ? ToZ(cal_.pAps_B_zPos) : neutralHeight_;
  neutralPosition_ = neutral;
  if (cal_.aps_vcm_c_ummA[0] != 0 || cal_.aps_vcm_c_ummA[1] != 0) return;
  cal_.aps_vcm_c_ummA[0] = Micrometres(neutral);
  cal_.aps_vcm_c_ummA[1] = cal_.vcmSensitivity;
  openLoop_ = {cal_.aps_vcm_c_ummA, openLoop_.bottom, openLoop_.top, DAC_PER_mA};
}

void CAutoFocusROHM64305::ApsGetGravitySag(float* sag) {
  constexpr double kTypicalHalfSag = 35;
  halfSag_ = ToZ(cal_.vcmSagUm != 0 ? std::fabs(cal_.vcmSagUm) / 2 : kTypicalHalfSag);
  if (sag) *sag = Micrometres(halfSag_);
}

void CAutoFocusROHM64305::APSGetFocusOffset() {
  constexpr std::size_t kCharts = 4;
  focusOffset_ = pflOffset_.offset = pflOffset_.fromNvm = FocusOffsetOfCharts(cal_, cal_.EFL, kCharts);
  const bool selfInteraction = selfInteraction_;
  infinityFocus_ = EvaluateDriven(PflPoint(cal_), true, Saturate<std::int16_t>(minDac_));
  selfInteraction_ = selfInteraction;
}

void CAutoFocusROHM64305::SetRecalibratedOffsetValue(int offset, bool fromSystem) {
  pflOffset_.Recalibrate(offset, fromSystem);
  recalibratedOffset_ = pflOffset_.zOffset;
}

// The offset is how far a reading at the bottom end stop has moved since the factory took its own.
void CAutoFocusROHM64305::SetRecalibratedApsRawOffsetValue(std::int16_t west, std::int16_t east, float temperature,
                                                           std::int16_t dac, int oisX, int oisY, bool keep) {
  const float estimate = std::exchange(offsets_.estimate, 0);
  const float correction = std::exchange(zOffsetCorrection_, 0);
  const std::int16_t realDac = rawDac_;
  offsets_.west = west;
  offsets_.east = east;
  offsets_.temperature = temperature;
  deltaBeforeRecalibration_ = Saturate<std::int16_t>(delta_);
  oisInteraction_ = oisX != 0 || oisY != 0;

  EvaluateDriven(BottomStop(cal_), !Has(REFERENCE_WITHOUT_DRIVE), EndStopDrive(cal_), oisX, oisY);
  const float reference = delta_;
  selfInteraction_ = true;
  SetAPSRaw(west, east, temperature);
  ApsSetRawActuatorValueManual(dac);
  APSDeltaGetPosition(nullptr, oisX, oisY, 0, kApsEvaluation);

  oisInteraction_ = offsets_.recalibrated = true;
  offsets_.endStop = delta_ - reference;
  if (keep) offsets_.sysConfig = offsets_.endStop;
  rawDac_ = realDac;
  offsets_.estimate = estimate;
  zOffsetCorrection_ = correction;
}

void CAutoFocusROHM64305::SetOisNeutralPosition(float x, float y) {
  neutralOis_[0] = x;
  neutralOis_[1] = y;
}

void CAutoFocusROHM64305::APSEndStopClampCompute(int target, int measured, int* clamped) {
  *clamped = clamp_.Compute(target, measured);
}

void CAutoFocusROHM64305::setEndStopClampFlag(int mode) {
  endStopClampMode_ = mode;
  clamp_.ModeSet(mode);
}

void CAutoFocusROHM64305::UseNominalEFL() {
  cal_.EFL = kEfl6_6mm;
  APSGetFocusOffset();
}

std::uint32_t CAutoFocusROHM64305::GetNominalEFL() const {
  return cal_.EFL != 0 ? cal_.EFL : NominalLensOf(cal_.cameraModule).efl;
}

std::uint32_t CAutoFocusROHM64305::ApsGetEFL() {
  return EflAtTemperature(cal_.EFL, actuatorTemperature_ - cal_.EFL_Temp_Delta, temperatureCoefficient_);
}

void CAutoFocusROHM64305::GetHyperFocalObjectDistance(int efl, float* blur, int* distance) {
  HyperFocalDistance(efl, NominalLensOf(cal_.cameraModule).blur, blur, distance);
}

int CAutoFocusROHM64305::APSGetOpticalFocusPosition(int z) {
  return sample_.opticalFocusPosition = OpticalPosition(z, focusOffset_);
}

int CAutoFocusROHM64305::APSGetObjectDistance(int opticalPosition) {
  return sample_.objectDistance = ObjectDistance(VergenceSingle(ApsGetEFL(), opticalPosition));
}

int CAutoFocusROHM64305::APSGetPositionFromObjectDistance(int inverseDistance) {
  return ZOfInverseDistance(inverseDistance, ApsGetEFL(), pflOffset_.offset);
}
