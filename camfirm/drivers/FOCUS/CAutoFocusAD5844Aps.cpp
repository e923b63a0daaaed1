// The AD5844's focus axis: its estimate, its search range and its drive.

#include <cmath>
#include <cstdlib>
#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusAD5844.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Focus;

namespace {

constexpr char kLogSource[] = "drivers/FOCUS/CAutoFocusAD5844Aps";
constexpr std::uint8_t kPositionTargetRegister = 0x09;
constexpr float kInteractionUnit = 2048;

// A height and the sensor's reading there.
struct Point {
  double z, reading;
};

// The reading at a height beyond one end of the linear region, along the polyline from that end through the end of the
// fully linear region to the end stop. `outwards` is -1 for the bottom and +1 for the top.
double ReadingAt(double z, int outwards, Point linear, Point fullyLinear, Point stop) {
  const auto beyond = [outwards](double a, double b) { return (a - b) * outwards > 0; };
  const auto between = [z](Point a, Point b) {
    return a.reading + (b.reading - a.reading) * Ratio(z - a.z, b.z - a.z);
  };
  if (!beyond(z, linear.z)) return linear.reading;
  if (!beyond(z, fullyLinear.z)) return between(linear, fullyLinear);
  return beyond(stop.z, fullyLinear.z) ? between(fullyLinear, stop) : fullyLinear.reading;
}

}  // namespace

void CAutoFocusAD5844::ApsCalculateSearchRange() {
  const sApsCalData& c = cal_;
  openLoop_ = OpenLoopModel(c.aps_vcm_c_ummA, c.linear_Bottom_Delta_DAC, c.linear_Top_Delta_DAC, kCodesPerMilliampere);
  MacroAndInfinityDerive();
  const double bottom = std::min(Micrometres(c.linear_zLaser_BottomLin) - 25, Micrometres(zInfDown_) - 40);
  double top = std::max(Micrometres(c.linear_zLaser_TopLin) + 30, Micrometres(zMacroUp_) + 45);
  if (c.aps_topEndStop_zPos != 0) top = std::min(top, c.aps_topEndStop_zPos - 10.0);
  gcolLinearEnds_.low = ToZ(std::max(bottom, c.aps_bottomEndStop_zPos + 15.0));
  gcolLinearEnds_.high = ToZ(top);

  ApsCalculateLinearRange();
  hybridValid_ = true;
  range_.bottomGain = BottomGain(c, range_);
  range_.topGain = TopGain(c, range_);
  if (HasHybrid()) {
    closedLoopLimits_ = gcolLinearEnds_;
    return;
  }
  const auto point = [](double z, double reading) { return Point{z, reading}; };
  closedLoopLimits_.low =
      ToZ(Linearised(ReadingAt(gcolLinearEnds_.low, -1, point(c.linear_zLaser_BottomLin, LinearBottom(c).half),
                               point(c.aps_bottomFullLinearRegionZPos, c.aps_bottomFullLinearRegionADC),
                               point(ToZ(c.aps_bottomEndStop_zPos), BottomStop(c).half))));
  closedLoopLimits_.high =
      ToZ(Linearised(ReadingAt(gcolLinearEnds_.high, +1, point(c.linear_zLaser_TopLin, LinearTop(c).half),
                               point(c.aps_topFullLinearRegionZPos, c.aps_topFullLinearRegionADC),
                               point(ToZ(c.aps_topEndStop_zPos), TopStop(c).half))));
}

// A second reading, taken with the lens pressed against the stop, shows how far that yields.
void CAutoFocusAD5844::BottomStopModelDerive() {
  constexpr std::int16_t kPressingCode = -1022;
  if (cal_.apsAuxCount == 0) return CAutoFocusAD584x::BottomStopModelDerive();
  const float touching = delta_;
  const std::int16_t code = std::exchange(focusCode_, kPressingCode);
  Evaluate(PressedStop(cal_));
  focusCode_ = code;
  const double yield = Ratio(sagCodes_ * (delta_ - touching), kPressingCode - cal_.Bottom_endStop_DAC);
  bottomFaceUp_ = Linearised(delta_);
  bottomFaceDown_ = Linearised(delta_ - yield);
}

void CAutoFocusAD5844::CalibrationFinish() {
  constexpr double kCodesPerMa = 1023.0 / 150;
  const float l0 = cal_.APS_Lin_C0, l1 = cal_.APS_Lin_C1, c1 = cal_.APS_Delta_C[1], c2 = cal_.APS_Delta_C[2];
  loops_.FeedSet(Ratio(l1 * 0.5, cal_.vcmHighPrecision) * kCodesPerMa);
  gainChange_[1] = Quotient(2 * c2, l1 * l1);
  gainChange_[0] = Quotient(c1, l1) - gainChange_[1] * l0;

  const float couplings = cal_.Bz_emCoupling_p_Delta + cal_.Bz_emCoupling_n_Delta;
  loops_.interaction[AD5844InnerLoop::OIS_X] = loops_.interaction[AD5844InnerLoop::OIS_Y] = 0;
  loops_.interaction[AD5844InnerLoop::SELF] =
      ChipCancelsSelfInteraction(cal_) ? Saturate<std::int16_t>(couplings * kInteractionUnit) : 0;
  loops_.focus.gain = static_cast<std::int8_t>(cal_.apsFeatureFlagA) * AD5844InnerLoop::kDefaultGain;
}

void CAutoFocusAD5844::GravityChanged() {
  if (!useEndStopDac_) return UpdateBzLimits();
  bzLimits_ = {SagShift(gravity_) + cal_.Bottom_endStop_DAC, SagShift(gravity_) + cal_.Top_endStop_DAC};
}

// The chip's loop needs the same correction, so it gets the slopes per code of the stabiliser.
float CAutoFocusAD5844::ApsDeltaGetOisPositionInterOffset(int oisX, int oisY) {
  const Focus::OisInteraction interaction = OisInteraction(oisX, oisY);
  float macroTerms = 0;
  for (int i = 1; i <= 5; ++i) macroTerms += cal_.ois_inter_c_M[i] + cal_.ois_inter_tele_c_M[i];
  if (macroTerms == 0) return 0;

  const auto perCode = [](float perMicrometre, int micronsToB) {
    return Saturate<std::int16_t>(Ratio(2 * perMicrometre, micronsToB / 256.0) * kInteractionUnit);
  };
  loops_.InteractionQueue(Port(), AD5844InnerLoop::OIS_X, perCode(interaction.perX, micronsToBScaled_[0]));
  loops_.InteractionQueue(Port(), AD5844InnerLoop::OIS_Y, perCode(interaction.perY, micronsToBScaled_[1]));
  Port().Trigger();
  return interaction.offset;
}

float CAutoFocusAD5844::ApsDeltaGetSelfAFInterOffset() {
  const float gain = SelfGain();
  const auto word = Saturate<std::int16_t>(2 * gain * kInteractionUnit);
  if (ChipCancelsSelfInteraction(cal_) && loops_.InteractionQueue(Port(), AD5844InnerLoop::SELF, word))
    Port().Trigger();
  return gain * focusCode_;
}

void CAutoFocusAD5844::APSDeltaGetPosition(int* z, int oisX, int oisY, float, std::uint32_t how) {
  const bool read = how & kApsRead, evaluation = how & kApsEvaluation;
  Interference terms;
  if (oisInteraction_) {
    terms.oisPosition = ApsDeltaGetOisPositionInterOffset(oisX, oisY);
    terms.drive = cal_.ois_inter_b0 * oisCodes_.x + cal_.ois_inter_b1 * oisCodes_.y;
  }
  if (selfInteraction_) terms.self = ApsDeltaGetSelfAFInterOffset();

  // A closed loop reports its own position, scaled by the feed value and with its own corrections made.
  const float reading =
      loops_.focusState.closed && (!evaluation || read)
          ? Quotient(Reading(read, true), loops_.Feed()) - (ChipCancelsSelfInteraction(cal_) ? 0 : terms.self)
          : Reading(read, false) - terms.oisPosition - terms.self;
  EstimateFinish(reading, terms, z);
  if (useOffsetEstimate_) sample_.z[0] = zFeedback_ = ToZ(Linearised(delta_ - offsets_.estimate));
  sample_.z[1] = zGcol_;
  sample_.gravityZ = ToZ(gravity_);

  // The hybrid feedback is the quadratic between the end stops and its tangents beyond them, where it would turn back.
  hybridZ_ = zFeedback_;
  if (!HasHybrid() || !hybridValid_) return;
  const auto [low, high] = std::minmax(stopDeltas_[0], stopDeltas_[1]);
  const double within = Clamp(delta_, low, high);
  hybridZ_ = ToZ(Height(within) + (delta_ - within) * (cal_.APS_Delta_C[1] + 2 * cal_.APS_Delta_C[2] * within));
}

// Sends only what has changed. After a failure the old code stands, so the next call tries the same step again.
int CAutoFocusAD5844::ApsDACWrite(std::int16_t code, bool force) {
  const unsigned bits = code & kCodeMask;
  const bool closed = loops_.focusState.closed, changed = force || code != focusCode_;
  bool queued = false, wordQueued = false;

  if (const std::uint16_t ringing = UpdateARCControl(code, focusCode_, ringing_.word); ringing != ringing_.word) {
    ringing_.word = ringing;
    queued = Port().Queue(chip_.ringing, ringing) == BUS_OK;
    if (!queued && LogsErrors()) FFW_ERROR("%s: %s: ARC control %u I2C enqueue fail", Name(), __func__, ringing);
  }
  if (closed && focusWordDue_) {
    wordQueued = Port().Queue(REG_FOCUS, DriveWord(0, focusPwm_)) == BUS_OK;
    if (!wordQueued && LogsErrors()) FFW_ERROR("%s: %s: PWMMode %u I2C enqueue fail", Name(), __func__, focusPwm_);
  }
  if (closed && changed) {
    if (const int result = Port().Queue(kPositionTargetRegister, bits); result != BUS_OK) {
      if (LogsErrors()) FFW_ERROR("%s: %s: AF_POS I2C enqueue fail, dac %u", Name(), __func__, bits);
      return result;
    }
    queued = true;
  } else if (!closed && (changed || focusWordDue_)) {
    if (const int result = Port().Queue(REG_FOCUS, DriveWord(code, focusPwm_)); result != BUS_OK) {
      if (LogsErrors())
        FFW_ERROR("%s: %s: AF_CODE I2C enqueue fail, dac %u PWMMode %u", Name(), __func__, bits, focusPwm_);
      return result;
    }
    wordQueued = true;
  }
  if (!queued && !wordQueued) return 0;

  if (const int result = Port().Trigger(); result != BUS_OK) {
    CLogger::Log("%s: %s [%.2f ms]: I2C trigger fail! INNER %s, %8.8d afDAC 0x%03x\n", Name(), __func__,
                 TimeCodeMilliseconds(), closed ? "CLOSE" : "OPEN", code, bits);
    return result;
  }
  if (wordQueued) focusWordDue_ = false;
  focusCode_ = code;
  return 0;
}

void CAutoFocusAD5844::Drive(std::int16_t code, double sensitivity) {
  dac_ = code + kMidScale;
  ApsDACWrite(code, false);
  lastDrive_ = DriveOf(focusCode_, sensitivity);
}

void CAutoFocusAD5844::OpenLoopDrive(int, std::int32_t code, double sensitivity) {
  Drive(checkBzClampLimits(code, 1, 1), sensitivity);
}

double CAutoFocusAD5844::SlopeAt(int z) const {
  const double height = Micrometres(LimitedZ(z)) - Micrometres(Neutral());
  return sensitivityFactor_ * WithinCalibratedFactors(Slope(cal_.aps_vcm_d_Delta, height));
}

void CAutoFocusAD5844::APSMoveToPosition(int z, int* drive) {
  const double sensitivity = SlopeAt(SlopeFollowsTarget(cal_) ? lastTarget_ : zFeedback_);
  Drive(checkBzClampLimits(CodeOf(sensitivity, z), 0, 2), sensitivity);
  *drive = lastDrive_;
}

int CAutoFocusAD5844::APSMoveToPosition(int z, int* drive, int reference) {
  const double sensitivity = SlopeAt(lastTarget_);
  const double current = SecantAt(reference) * (static_cast<double>(reference) - RestingZ()) + sensitivity * z;
  Drive(checkBzClampLimits(CodeOf(1, current), 0, 2), sensitivity);
  *drive = Truncated(lastDrive_ - Ratio(current, sensitivity) + z);
  return 0;
}

std::uint32_t CAutoFocusAD5844::ApsGetEFL() {
  const float warming = actuatorTemperature_ - cal_.EFL_Temp_Delta - cal_.EFL_Temp_Delta_Offset;
  return EflAtTemperature(cal_.EFL, warming, temperatureCoefficient_);
}

int CAutoFocusAD5844::APSGetObjectDistance(int opticalPosition) {
  return sample_.objectDistance = ObjectDistanceNearLimited(Vergence(ApsGetEFL(), opticalPosition));
}

std::int32_t CAutoFocusAD5844::CalibrationStopZ() const {
  return CalibratesAtTopStop(cal_) ? range_.topStop : range_.bottomStop;
}

std::uint32_t CAutoFocusAD5844::ApsGetBzNearEndStop(std::int16_t* near, std::int16_t* endStop, bool top) {
  constexpr float kNearCodes = 30;
  const bool atTop = CalibratesAtTopStop(cal_);
  const float shift = gravitySeen_ ? SagShift(gravity_) : top != atTop ? sagCodes_ : 0;
  const float stop = (atTop ? cal_.Top_endStop_DAC : cal_.Bottom_endStop_DAC) + shift;
  const float linear = (atTop ? cal_.linear_Top_Delta_DAC : cal_.linear_Bottom_Delta_DAC) + shift;
  if (near)
    *near = Saturate<std::int16_t>(atTop ? std::max(stop - kNearCodes, linear) : std::min(stop + kNearCodes, linear));
  if (endStop) *endStop = Saturate<std::int16_t>(stop);
  return gravitySeen_;
}

// After a step of more than 10 µm the inner loop's gain makes up for the sensor's gain at the new height.
void CAutoFocusAD5844::GainSchedule(int target) {
  if (std::abs(std::int64_t{lastTarget_} - target) <= ToZ(10)) return;
  const double change = Clamp(Polynomial(gainChange_, Micrometres(target)), 0.95, 1.05);
  loops_.FocusGainWrite(Port(), Clamp(change * innerLoopGain_, 3.5, 10.0));
}

void CAutoFocusAD5844::APSEndStopClampCompute(int target, int measured, int* clamped) {
  if (SchedulesInnerLoopGain(cal_)) GainSchedule(target);
  lastTarget_ = target;
  *clamped = clamp_.Compute(ZWithinStops(cal_, target), measured);
}
