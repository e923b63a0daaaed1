// The AD5842's position sensors: their calibration and the two estimates.

#include <cmath>
#include <limits>
#include <numbers>
#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusAD5842.h"

using namespace Focus;

namespace {

sApsWexolCalData InteractionSet(const std::int16_t (&c)[6], std::int16_t b1, std::int16_t b2) {
  sApsWexolCalData set = {.B1_emCoupling = b1, .B2_emCoupling = b2};
  std::ranges::copy(c, set.c);
  return set;
}

// What the focus coil's field adds to a reading. The gain runs from `negative` to `positive` over the codes -680 to
// 1023.
float SelfCoupling(double code, float positive, float negative) {
  const double share = (code + 680) / 1703;
  return (positive * share + negative * (1 - share)) * code;
}

}  // namespace

void CAutoFocusAD5842::APSCalibrationDataSet(const sApsCalData* data) {
  cal_ = *data;
  const sApsCalData& c = cal_;
  Channel &west = channels_[HallChannel::WEST], &east = channels_[HallChannel::EAST];
  west.model.Calibrate(c, HallChannel::WEST);
  west.neutral = InteractionSet(c.W_ois_inter_c, c.W_B1_emCoupling, c.W_B2_emCoupling);
  west.macro = InteractionSet(c.W_ois_inter_macro_c, c.W_B1_emCoupling, c.W_B2_emCoupling);
  east.model.Calibrate(c, HallChannel::EAST);
  east.neutral = InteractionSet(c.E_ois_inter_c, c.E_B1_emCoupling, c.E_B2_emCoupling);
  east.macro = InteractionSet(c.E_ois_inter_macro_c, c.E_B1_emCoupling, c.E_B2_emCoupling);
  reconstructed_ = false;
  if (Has(DELTA_EFL)) useDeltaEfl_ = true;
  APSGetFocusOffset();

  sensitivity_ = c.vcmSensitivity;
  dacCurrent_ = kMilliamperesPerCode;
  infinityPeakDac_ = c.infdPeak;
  macroPeakDac_ = c.mcupPeak;
  infinityNominalDac_ = limitedWindow_.low;
  macroNominalDac_ = limitedWindow_.high;
  infinityChartDistance_ = OrDefault(c.APS_infinity_ChartDistance, 3600);
  macroChartDistance_ = OrDefault(c.APS_macro_ChartDistance, 100);

  oisInteraction_ = selfInteraction_ = false;
  closedLoopLimits_.low = Evaluate(LinearBottom(c));
  closedLoopLimits_.high = Evaluate(LinearTop(c));
  ApsGetNeutralPosition();
  bottomStop_ = BottomStopEvaluate();
  oisInteraction_ = selfInteraction_ = true;
  ApsGetGravitySag(nullptr);
  z_ = zFeedback_ = 0;
}

int CAutoFocusAD5842::Evaluate(StoredReading reading) {
  int z;
  SetAPSRaw(reading.Raw(), 0, reading.temperature);
  APSDeltaGetPosition(&z, 0, 0, 0, kApsEvaluation);
  return z;
}

int CAutoFocusAD5842::Evaluate(std::int16_t west, std::int16_t east, float temperature) {
  int z;
  SetAPSRaw(west, east, temperature);
  APSGetPosition(&z, 0, 0, 0, false);
  return z;
}

// The assumed code is never sent, so the real one is put back afterwards.
int CAutoFocusAD5842::BottomStopEvaluate() {
  const std::int16_t code = focusCode_;
  selfInteraction_ = !Has(END_STOP_WITHOUT_DRIVE);
  if (selfInteraction_) ApsSetRawActuatorValueManual(EndStopDrive(cal_));
  const int z = Evaluate(BottomStop(cal_));
  focusCode_ = code;
  return z;
}

void CAutoFocusAD5842::ApsGetNeutralPosition() {
  neutralPosition_ = Evaluate(NeutralPoint(cal_));
  neutralHeight_ = Evaluate({cal_.ois_inter_c[0], cal_.ApsInitialTemp_Delta});
  macroHeight_ = Evaluate({cal_.ois_inter_c_M[0], cal_.ApsInitialTemp_Delta});
}

void CAutoFocusAD5842::ApsGetGravitySag(float* sag) {
  halfSag_ = ToZ(43);
  if (sag) *sag = Micrometres(halfSag_);
}

std::int32_t CAutoFocusAD5842::RestingZ() const {
  return Truncated((1.0 - gravity_) * halfSag_ + static_cast<std::int32_t>(neutralPosition_));
}

void CAutoFocusAD5842::SetAPSRaw(std::int16_t west, std::int16_t east, float temperature) {
  ApsReadingsStore(west, east);
  ActuatorTemperatureSet(temperature);
}

void CAutoFocusAD5842::ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool) {
  ApsReadingsReport(west, east);
  if (coilResistance) *coilResistance = coilResistance_;
}

void CAutoFocusAD5842::ApsGetCoilTemp(int* resistance, int* temperature) {
  *resistance = coilResistance_;
  *temperature = coilTemperature_;
}

CAutoFocusOis::Codes CAutoFocusAD5842::Readings(bool read) {
  Codes hall, aps;
  OisGetRawSensorMeasurement(&hall.x, &hall.y, read, &aps.x, &aps.y);
  return aps;
}

// Both models use the heights that the delta model gives.
float CAutoFocusAD5842::HeightBlend() {
  const double span = Micrometres(macroHeight_) - Micrometres(neutralHeight_);
  oisBlend_ = span > 0 ? (Micrometres(z_) - Micrometres(neutralHeight_)) / span : 0;
  return Has(INTERACTION_BY_HEIGHT) ? oisBlend_ : 0;
}

float CAutoFocusAD5842::APSGetOisInterOffset(const sApsWexolCalData& neutral, const sApsWexolCalData& macro, float x,
                                             float y, float, float) {
  return ChannelOisInteraction(neutral, macro, HeightBlend(), x, y, oisCodes_.x, oisCodes_.y);
}

float CAutoFocusAD5842::APSDeltaGetOisInterOffset(float x, float y) {
  const float drive = cal_.ois_inter_b0 * oisCodes_.x + cal_.ois_inter_b1 * oisCodes_.y;
  sample_.oisInteraction[1] = ToZ(drive);
  return OisInteractionAt(cal_.ois_inter_c, cal_.ois_inter_c_M, HeightBlend(), x, y).offset + drive;
}

// The channels were calibrated while the coil held the lens at each height, so only the field of the drive beyond that
// is taken off their readings.
void CAutoFocusAD5842::APSGetPosition(int* z, int oisX, int oisY, float, bool read) {
  constexpr double kHoldingMilliamperesPerCode = 0.11236;
  const Codes readings = Readings(read);
  const double holdingCode = Polynomial(cal_.aps_vcm_c, Micrometres(z_)) / kHoldingMilliamperesPerCode;
  double sum = 0;
  for (const HallChannel::eSide side : {HallChannel::WEST, HallChannel::EAST}) {
    Channel& channel = channels_[side];
    const bool west = side == HallChannel::WEST;
    const float p = west ? cal_.w_Bz_emCoupling_p : cal_.e_Bz_emCoupling_p;
    const float n = west ? cal_.w_Bz_emCoupling_n : cal_.e_Bz_emCoupling_n;
    const float self = selfInteraction_ ? SelfCoupling(focusCode_, p, n) - SelfCoupling(holdingCode, p, n) : 0;
    const float ois = oisInteraction_ ? APSGetOisInterOffset(channel.neutral, channel.macro, Micrometres(oisX),
                                                             Micrometres(oisY), 0, 0)
                                      : 0;
    const HallChannel::Estimate estimate =
        channel.model.Evaluate((west ? readings.x : readings.y) - channel.offset - (ois + self), actuatorTemperature_);
    channel.reading = estimate.finalReading;
    sum += estimate.micrometres;

    sample_.oisInteraction[side] = ToZ(ois);
    sample_.selfInteraction[side] = ToZ(self);
    sample_.z[side] = ToZ(estimate.micrometres);
    (west ? sample_.reading[1] : sample_.offsetEstimate) = ToZ(estimate.reading);
  }
  *z = z_ = zFeedback_ = Truncated(sum / 2 * kZPerMicrometre + pflOffset_.zOffset);
}

void CAutoFocusAD5842::APSDeltaGetPosition(int* z, int oisX, int oisY, float, std::uint32_t how) {
  const bool read = how & kApsRead;
  const sApsCalData& c = cal_;
  const Codes readings = Readings(read);
  zGcol_ = Truncated(static_cast<double>(ToZ(focusCode_ * c.vcmSensitivity / kCodesPerMilliampere)) + RestingZ());
  sample_.oisInteraction[1] = 0;
  const float ois = oisInteraction_ ? APSDeltaGetOisInterOffset(Micrometres(oisX), Micrometres(oisY)) : 0;
  const float self = selfInteraction_ ? SelfCoupling(focusCode_, c.Bz_emCoupling_p_Delta, c.Bz_emCoupling_n_Delta) : 0;

  const auto height = [&c](double delta) { return Polynomial({c.APS_Delta_C, 4}, delta); };
  const float warming = actuatorTemperature_ - c.ApsInitialTemp_Delta;
  const float reading = (readings.x - readings.y) / 2.0f - ois - self - offsets_.endStop - c.beta_Delta * warming -
                        c.d2_Delta * warming * warming;
  delta_ = reading - c.rho_Delta * warming * DriftShape(c, height(reading), 5);
  z_ = zFeedback_ = ToZ(height(delta_));
  if (z) *z = z_;

  sample_.oisInteraction[0] = ToZ(ois);
  sample_.selfInteraction[0] = ToZ(self);
  sample_.z[0] = z_;
  sample_.z[1] = zGcol_;
  sample_.reading[1] = ToZ(reading);
  sample_.offsetEstimate = sample_.selfInteraction[1] = 0;
}

void CAutoFocusAD5842::SetRecalibratedBetaValues(std::int16_t west, std::int16_t east) {
  channels_[HallChannel::WEST].model.BetaSet(cal_.beta_W = west);
  channels_[HallChannel::EAST].model.BetaSet(cal_.beta_E = east);
  newBeta_ = true;
}

// In both models, the offset is how far a reading at the bottom end stop has moved since the factory took its own.
void CAutoFocusAD5842::SetRecalibratedApsRawOffsetValue(std::int16_t west, std::int16_t east, float temperature,
                                                        std::int16_t code, int oisX, int oisY, bool) {
  const Pair<float> neutralOis = std::exchange(neutralOis_, {});
  const std::int16_t realCode = focusCode_;
  offsets_.west = west;
  offsets_.east = east;
  offsets_.temperature = temperature;
  oisInteraction_ = oisX != 0 || oisY != 0;
  selfInteraction_ = false;
  const auto pointLoad = [&] {
    z_ = 0;
    SetAPSRaw(west, east, temperature);
    ApsSetRawActuatorValueManual(code);
  };
  int z;

  if (!Has(REFERENCE_WITHOUT_DRIVE)) {
    z_ = 0;
    ApsSetRawActuatorValueManual(EndStopDrive(cal_));
  }
  Evaluate(cal_.endstop_offset_W, cal_.endstop_offset_E, cal_.endstop_sensor_temp / 256.0f);
  const float references[] = {channels_[0].reading, channels_[1].reading};
  pointLoad();
  APSGetPosition(&z, oisX, oisY, 0, false);
  for (int side = 0; side < 2; ++side) {
    Channel& channel = channels_[side];
    channel.systemReading = channel.reading;
    channel.offset = Saturate<std::int16_t>(channel.reading - references[side]);
  }

  BottomStopEvaluate();
  const float reference = delta_;
  selfInteraction_ = true;
  pointLoad();
  APSDeltaGetPosition(&z, oisX, oisY, 0, kApsEvaluation);
  offsets_.endStop = delta_ - reference;

  oisInteraction_ = offsets_.recalibrated = true;
  focusCode_ = realCode;
  neutralOis_ = neutralOis;
}

// The factory measured the interaction by driving the stabiliser, so its slopes include the coils' own fields. This
// takes them out, by the codes that a micrometre of X and of Y needs.
void CAutoFocusAD5842::APSInteractionEMCoefficientReconstruct() {
  const double gainX = oisCal_.calFudgeFactor * oisCal_.micronsToB[0] / 256.0;
  const double gainY = oisCal_.calFudgeFactor * oisCal_.micronsToB[1] / 256.0;
  const double theta = oisCal_.radiansFromXtoB[1] - std::numbers::pi / 2, beta = oisCal_.radiansFromXtoB[0];
  const Pair<double> perX = {std::cos(theta) * gainX, -std::sin(beta) * gainY};
  const Pair<double> perY = {std::sin(theta) * gainX, std::cos(beta) * gainY};

  for (Channel& channel : channels_) {
    std::int16_t* original = channel.originalSlopes;
    for (sApsWexolCalData* set : {&channel.neutral, &channel.macro}) {
      for (const auto& [slope, codes] : {std::pair{&set->c[1], perX}, std::pair{&set->c[3], perY}}) {
        // A second OIS calibration starts again from the factory's slopes.
        if (!reconstructed_) *original = *slope;
        const double field = (set->B1_emCoupling * codes.x + set->B2_emCoupling * codes.y) * 0x1p-15;
        *slope = Saturate<std::int16_t>(*original++ - 256 * field);
      }
    }
  }
  reconstructed_ = true;
}
