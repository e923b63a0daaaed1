// The AD5842's moves by Z, its focus offset and its optics.

#include <utility>

#include "camfirm/drivers/FOCUS/CAutoFocusAD5842.h"

using namespace Focus;

// Notes a move by this much from the resting position, and returns its code.
std::int16_t CAutoFocusAD5842::MoveTake(double z, int* drive) {
  const std::int16_t code = LimitedCode(Truncated(Ratio(kCodesPerMilliampere, cal_.vcmSensitivity) * Micrometres(z)));
  dac_ = (code + 2 * kMidScale) >> 1;
  position_ = dac_ <= minDac_ ? 0 : std::min(255, Quotient((dac_ - minDac_) * 256, FullWindow().Count()));
  *drive = lastDrive_ = ToZ(code * cal_.vcmSensitivity / kCodesPerMilliampere);
  return code;
}

void CAutoFocusAD5842::APSMoveToPosition(int z, int* drive) { CodeWrite(MoveTake(z, drive)); }

void CAutoFocusAD5842::APSMoveToPositionOL(int z, int* drive) {
  const std::int16_t code = MoveTake(static_cast<double>(z) - RestingZ(), drive);
  if (code != focusCode_) CodeWrite(code);
}

void CAutoFocusAD5842::APSMoveToPositionVelOL(int z, int* drive) {
  damper_.WarmUp(z_);
  if (velocityWeight_ != 0) z = Truncated(damper_.Feedback(z_, velocityWeight_) + z);
  APSMoveToPositionOL(z, drive);
}

// Each generation of modules has its own measurement of where infinity lies.
void CAutoFocusAD5842::APSGetFocusOffset() {
  constexpr std::size_t kCharts = 5;
  const float imageDistance = cal_.apsFocalLengthQ16 / 65536;
  oisInteraction_ = selfInteraction_ = false;
  deltaOffsetFromNvm_ = 0;
  if (cal_.cameraVersion == 10 || cal_.cameraVersion == 12 || cal_.cameraVersion == 22) {
    ConjugateOffsetsDerive();
  } else if (cal_.cameraBuild >= kFirstLateBuild) {
    const int z = Evaluate(cal_.aps_W_ADC_PFL, cal_.aps_E_ADC_PFL, cal_.aps_PFL_temp);
    pfl_ = imageDistance;
    pflOffset_.offset = ToZ(pfl_ * 1000.0 - Micrometres(z));
  } else if (cal_.cameraBuild != kD11Build) {
    deltaPfl_ = 0;
    pflOffset_.offset = deltaOffset_ = FocusOffsetOfCharts(cal_, cal_.aps_EFL, kCharts);
  } else {
    pfl_ = deltaPfl_ = imageDistance;
    pflOffset_.offset = deltaOffset_ = ToZ(pfl_ * 1000.0 - cal_.pflZEstimate);
  }
  pflOffset_.fromNvm = pflOffset_.offset;
  oisInteraction_ = selfInteraction_ = true;
}

// Each model has its own measurement of a chart at a known distance, which was in focus at a known image distance.
void CAutoFocusAD5842::ConjugateOffsetsDerive() {
  const int z = Evaluate(cal_.aps_W_ADC_PFL, cal_.aps_E_ADC_PFL, cal_.aps_PFL_T);
  cal_.aps_EFL = EflOfConjugates(cal_.apsSingleModulePFL, cal_.apsPflChartDistance);
  const double imageDistance = ImageDistance(cal_.aps_EFL, cal_.apsPflChartDistance);
  pfl_ = imageDistance;
  pflOffset_.offset = ToZ(imageDistance * 1000 - Micrometres(z));

  selfInteraction_ = true;
  const std::int16_t code = std::exchange(focusCode_, LimitedCode(minDac_));
  infinityFocus_ = Evaluate(PflPoint(cal_));
  focusCode_ = code;
  cal_.EFL = EflOfConjugates(cal_.singleModulePFL, cal_.pflChartDistance);
  const double deltaImageDistance = ImageDistance(cal_.EFL, cal_.pflChartDistance);
  deltaPfl_ = deltaImageDistance;
  deltaOffset_ = deltaOffsetFromNvm_ = ToZ(deltaImageDistance * 1000 - Micrometres(infinityFocus_));
}

void CAutoFocusAD5842::SetRecalibratedOffsetValue(int offset, bool fromSystem) {
  pflOffset_.Recalibrate(offset, fromSystem);
  recalibratedOffset_ = pflOffset_.zOffset;
}

void CAutoFocusAD5842::UseNominalEFL() {
  cal_.aps_EFL = kEfl4_0mm;
  APSGetFocusOffset();
}

std::uint32_t CAutoFocusAD5842::GetNominalEFL() const {
  return cal_.EFL != 0 ? cal_.EFL : NominalLensOf(cal_.cameraModule).efl;
}

std::uint32_t CAutoFocusAD5842::ApsGetEFL() {
  const float reference = useDeltaEfl_ ? cal_.EFL_Temp_Delta : cal_.aps_EFL_Model_T;
  return EflAtTemperature(useDeltaEfl_ ? cal_.EFL : cal_.aps_EFL, actuatorTemperature_ - reference,
                          temperatureCoefficient_);
}

void CAutoFocusAD5842::GetHyperFocalObjectDistance(int efl, float* blur, int* distance) {
  HyperFocalDistance(efl, NominalLensOf(cal_.cameraModule).blur, blur, distance);
}

int CAutoFocusAD5842::APSGetOpticalFocusPosition(int z) {
  return sample_.opticalFocusPosition = OpticalPosition(z, OffsetInUse());
}

int CAutoFocusAD5842::APSGetZEstimateFromDi(int imageDistance) {
  return ZOfImageDistance(imageDistance, OffsetInUse());
}

int CAutoFocusAD5842::APSGetObjectDistance(int opticalPosition) {
  return sample_.objectDistance = ObjectDistance(Vergence(ApsGetEFL(), opticalPosition));
}

int CAutoFocusAD5842::APSGetPositionFromObjectDistance(int inverseDistance) {
  return ZOfInverseDistance(inverseDistance, ApsGetEFL(), pflOffset_.offset);
}

void CAutoFocusAD5842::APSEndStopClampCompute(int target, int measured, int* clamped) {
  *clamped = clamp_.Compute(target, measured);
}

void CAutoFocusAD5842::setEndStopClampFlag(int mode) {
  endStopClampMode_ = mode;
  clamp_.ModeSet(mode);
}
