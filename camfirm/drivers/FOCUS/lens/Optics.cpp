/*
 * Solves the thin-lens equation, 1/f = 1/image + 1/object, for whichever quantity a caller lacks,
 * and converts between the units involved. The free functions keep no state. An image distance
 * passes through Vergence, which gives a reciprocal, and then through ObjectDistance, which turns
 * that into centimetres. FocusOffset and SensorOffsets are the exception: they carry the
 * calibration results that shift lens heights and sensor readings.
 */
#include "camfirm/drivers/FOCUS/lens/Optics.h"

#include <cmath>

#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"

namespace Focus {
namespace {

constexpr double kPerMillimetre = 65536;
constexpr double kMicrometresPerMm = 1000;
constexpr double kCentimetresPerMm = 0.1;

}  // namespace

NominalLens NominalLensOf(std::uint8_t cameraModule) {
  return cameraModule == kTele24 ? kTeleLens : cameraModule == kTele26 ? kLongTeleLens : kWideLens;
}

std::uint32_t EflAtTemperature(std::int32_t efl, float degreesAboveReference, float coefficient) {
  return Saturate<std::uint32_t>(degreesAboveReference * coefficient * kPerMillimetre / kMicrometresPerMm + efl);
}

// The sum f + f²/blur loses its fraction of a centimetre before the shift, so the distance is a
// whole number of cm. The 4 mm wide lens with a blur of 0.004392 gives 3647 mm, then 364 cm, then
// 364 * 256 = 93184.
void HyperFocalDistance(int efl, float lensBlur, float* blur, int* distance) {
  const float f = efl / kPerMillimetre;
  if (blur) *blur = lensBlur;
  if (distance) *distance = ShiftLeft(Truncated((f + f * f / lensBlur) * kCentimetresPerMm), 8);
}

double Vergence(std::uint32_t efl, int imageDistance) { return 256.0 / efl - 256.0 / imageDistance; }

float VergenceSingle(std::uint32_t efl, int imageDistance) {
  return static_cast<float>(256.0 / efl) - static_cast<float>(256.0 / imageDistance);
}

int ObjectDistance(double vergence) {
  constexpr double kLeast = 1e-8;
  constexpr int kFarthest = 10'000'000;
  // The limit meets the formula at 1e-8, where 0.1 / 1e-8 is 10,000,000. The scale follows from
  // Vergence: an object at 100 mm gives 1 / 25600, hence 2560, which is 10 cm in 24.8.
  if (vergence != 0 && std::fabs(vergence) < kLeast) return vergence > 0 ? kFarthest : -kFarthest;
  return Truncated(kCentimetresPerMm / vergence);
}

int ObjectDistanceNearLimited(double vergence) {
  constexpr double kGreatest = 0.0001;
  constexpr int kNearest = 1000;
  return vergence >= kGreatest ? kNearest : Truncated(kCentimetresPerMm / std::max(vergence, -kGreatest));
}

int OpticalPosition(int z, int focusOffset) { return Truncated((static_cast<double>(focusOffset) + z) * 256 * 0.001); }

int ZOfImageDistance(int imageDistance, int focusOffset) {
  return Truncated(Truncated(imageDistance / 256.0 * kMicrometresPerMm - focusOffset) + 0.5);
}

int ZOfInverseDistance(int inverseDistance, std::uint32_t efl, int focusOffset) {
  // `inverseDistance` is 2^24 over the distance in cm, so 10 cm is 1,677,722 and takes 2.56 from
  // the 64 of a 4 mm lens. 65,536,000 / 61.44 is then 4.167 mm in the unit of Z.
  const double imageVergence = Ratio(256, efl / kPerMillimetre) - inverseDistance / kPerMillimetre / 10;
  return Saturate<int>(std::int64_t{Truncated(Ratio(kPerMillimetre * kMicrometresPerMm, imageVergence))} - focusOffset);
}

std::int32_t EflOfConjugates(float imageDistance, float objectDistance) {
  return Truncated(kPerMillimetre / (1.0 / imageDistance + 1.0 / objectDistance));
}

double ImageDistance(std::int32_t efl, float objectDistance) {
  const double f = efl / kPerMillimetre;
  return Ratio(objectDistance * f, objectDistance - f);
}

double MacroExtension(std::uint32_t efl, float objectDistance) {
  return std::fabs(ImageDistance(static_cast<std::int32_t>(efl), objectDistance) - efl / kPerMillimetre);
}

int FocusOffsetOfCharts(const sApsCalData& calibration, std::int32_t efl, std::size_t charts) {
  double sum = 0;
  for (std::size_t i = 0; i < charts; ++i)
    sum += ImageDistance(efl, calibration.chartDistance[i]) * kMicrometresPerMm - calibration.chartZEstimate[i];
  return ToZ(sum / charts);
}

int DistortionFactor(const sApsCalData& calibration, int z) {
  return Truncated((double{calibration.dynamicDistortionFactor_m} * z + calibration.dynamicDistortionFactor_b * 256) *
                   1000);
}

int DistortionFactorByBuild(const sApsCalData& calibration, int z, int opticalPosition) {
  if (calibration.cameraBuild < kFirstLateBuild && calibration.cameraBuild != kD11Build)
    return DistortionFactor(calibration, z);
  // An optical position in 16.16 mm becomes µm in 24.8: 262144, or 4 mm, gives 1,024,000.
  return Saturate<int>(std::int64_t{opticalPosition} * 1000 / 256);
}

void FocusOffset::Recalibrate(int value, bool fromSystem) {
  constexpr int kLargestCorrection = 1000 * 256;
  recalibrated = true;
  zOffset = fromSystem ? Saturate<int>(std::int64_t{value} - offset) : 0;
  if (fromSystem) return;
  // A value of exactly 1000 µm still counts as a correction. Corrections add up in `offset`, while
  // `correction` keeps the latest: 1,280 on top of 1,030,000 gives 1,031,280.
  if (value < -kLargestCorrection || value > kLargestCorrection) {
    offset = value;
    return;
  }
  offset = Saturate<int>(std::int64_t{offset} + value);
  correction = value;
}

void SensorOffsets::Report(float micrometresPerUnit, float added, float* withOffset, float* estimateOnly,
                           float* relative) const {
  if (withOffset) *withOffset = (bottomStop + endStop) * micrometresPerUnit + added;
  if (estimateOnly) *estimateOnly = bottomStop * micrometresPerUnit + added;
  if (relative) *relative = (bottomStop + endStop - sysConfig) * micrometresPerUnit + added;
}

}  // namespace Focus
