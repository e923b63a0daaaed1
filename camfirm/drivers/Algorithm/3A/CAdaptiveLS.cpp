/*
 * Adapts one plane of a gain grid to the CCT of the light. UpdateT moves the caller's CCT towards
 * a target and returns whether the gains need updating, and UpdateALS then scales the plane by a
 * polynomial of the distance from the centre for each reference CCT and blends two of the results.
 * The image size must be set before the cropped parameters, which build the distances from it.
 * Some setters raise `forceUpdate_`, so that the next UpdateT asks for an update even if the CCT
 * has not moved.
 */
#include "camfirm/drivers/Algorithm/3A/CAdaptiveLS.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr std::uint32_t kAdaptedPlane = 2;
constexpr std::uint32_t kNeutralReference = 1;
constexpr unsigned kPolynomialBits = 59, kFactorBits = 12;
constexpr std::uint32_t kDaylightLux = 20000, kLuxMax = 65535;

// The products are formed in 64 bits, as a gain or CCT times a weight may exceed 32.
std::uint32_t WeightedMean(std::uint64_t a, std::uint64_t weightA, std::uint64_t b, std::uint64_t weightB) {
  return static_cast<std::uint32_t>(Quotient(a * weightA + b * weightB, weightA + weightB));
}

}  // namespace

void CAdaptiveLS::getALS2state(sALS2state* state) const {
  *state = {};
  state->method = method_;
}

void CAdaptiveLS::ALSFastmodeEnable(bool on) {
  CLogger::Print("CAdaptiveLS::%s(%d) line %d: setting fastModeEn = %d \n", "ALSFastmodeEnable", on, 843, on);
  fastMode_ = on;
}

void CAdaptiveLS::SetParamsFullImage(std::uint32_t width, std::uint32_t height) {
  halfWidth_ = width / 2;
  halfHeight_ = height / 2;
}

void CAdaptiveLS::SetParamsCroppedImage(const sLSParamsCropped*, const Profile* profile) {
  // The order matters: the distances need the grid, and the reference tables need the distances.
  GridTake(*profile);
  GenerateDistanceMap();
  GenerateReferenceALSCTables(*profile);
  // Makes the next UpdateT with a valid CCT report an update even when the value already equals
  // the target.
  previousValid_ = false;
  currentCCT_ = kDefaultCCT;
}

void CAdaptiveLS::GridTake(const Profile& profile) {
  grid_ = {profile.originX, profile.originY, profile.rows, profile.columns, profile.stepX, profile.stepY};
}

void CAdaptiveLS::GenerateDistanceMap() {
  for (std::uint32_t row = 0; row < grid_.rows; ++row) {
    // The centre is at a quarter of the full size, such as 750 for a height of 3000, so the origin
    // and steps of the grid must be in units of two full-image pixels.
    const double dy = AbsoluteDifference(grid_.originY + grid_.stepY * row, halfHeight_ / 2);
    for (std::uint32_t column = 0; column < grid_.columns; ++column) {
      const double dx = AbsoluteDifference(grid_.originX + grid_.stepX * column, halfWidth_ / 2);
      distance_[row][column] = RoundAway(std::sqrt(dx * dx + dy * dy));
    }
  }
}

// The host's coefficients may overflow the sums, so these are unsigned and wrap.
void CAdaptiveLS::GenerateReferenceALSCTables(const Profile& profile) {
  for (std::uint32_t table = 0; table < kReferences; ++table) {
    for (std::uint32_t row = 0; row < grid_.rows; ++row) {
      for (std::uint32_t column = 0; column < grid_.columns; ++column) {
        std::uint64_t sum = 0;
        // Evaluates the polynomial from the highest power down. Every coefficient is multiplied at
        // least once, so two of them, a and b, give a * d * d + b * d, with no constant term.
        for (const std::uint64_t coefficient : coefficients_[table]) sum = (sum + coefficient) * distance_[row][column];
        // Adds the constant 1, which is 1 << 59 here, and keeps 12 fractional bits. At distance 0
        // the factor is therefore 4096 and the gain stays unchanged.
        const auto factor = static_cast<std::uint32_t>((sum + (std::uint64_t{1} << kPolynomialBits)) >>
                                                       (kPolynomialBits - kFactorBits));
        // A gain of 1000 with a factor of 4506 becomes 1100.
        references_[table][row][column] =
            profile.gains[kAdaptedPlane][row * grid_.columns + column] * factor >> kFactorBits;
      }
    }
  }
}

// Reads the gains from the plane that it later overwrites, so each call needs a profile with
// unadapted gains. A plane that was already adapted would be scaled a second time.
void CAdaptiveLS::UpdateALS(std::uint32_t cct, Profile* profile) {
  if (!enabled_) return;
  currentCCT_ = cct;
  const Grid previous = grid_;
  GridTake(*profile);
  // The distances survive as long as the grid does, but the reference tables also depend on the
  // profile's gains and are rebuilt on each call.
  if (grid_ != previous) GenerateDistanceMap();
  GenerateReferenceALSCTables(*profile);
  if (operationMode_ == ALSC_MODE_DEFAULT)
    UseAllCCTsForALSC(*profile);
  else
    UseSpecifiedCCTsForALSC(*profile);
}

void CAdaptiveLS::UseAllCCTsForALSC(Profile& profile) const {
  // Expects the reference CCTs in ascending order. With 2500, 3500 and 4500 first, a CCT of 4000
  // selects the second and third. Beyond either end the outermost pair is used.
  std::uint32_t upper = 1;
  while (upper < kReferences - 1 && currentCCT_ > referenceCCT_[upper]) ++upper;
  ReferencesBlend(upper - 1, upper, profile);
}

void CAdaptiveLS::UseSpecifiedCCTsForALSC(Profile& profile) const {
  if (operationMode_ == ALSC_MODE_OUTER_PAIR)
    ReferencesBlend(0, 3, profile);
  else
    ReferencesBlend(1, 2, profile);
}

void CAdaptiveLS::ReferencesBlend(std::uint32_t lower, std::uint32_t upper, Profile& profile) const {
  // Outside the pair the nearer table is used alone, which also keeps the unsigned differences
  // from wrapping. Between 3000 and 5000, a CCT of 3500 gives weights 1500 and 500, so gains of
  // 1000 and 1200 blend to 1050. The weights are never both 0, even if the two CCTs are equal.
  const bool below = currentCCT_ <= referenceCCT_[lower], above = !below && currentCCT_ >= referenceCCT_[upper];
  const std::uint32_t lowerWeight = below ? 1 : above ? 0 : referenceCCT_[upper] - currentCCT_;
  const std::uint32_t upperWeight = below ? 0 : above ? 1 : currentCCT_ - referenceCCT_[lower];
  // In half mode the columns from the middle on take the neutral table without blending. Of 17
  // columns, 8 are adapted.
  const std::uint32_t adapted = halfALSC_ ? grid_.columns / 2 : grid_.columns;
  for (std::uint32_t row = 0; row < grid_.rows; ++row) {
    for (std::uint32_t column = 0; column < grid_.columns; ++column) {
      profile.gains[kAdaptedPlane][row * grid_.columns + column] =
          column < adapted
              ? WeightedMean(references_[lower][row][column], lowerWeight, references_[upper][row][column], upperWeight)
              : references_[kNeutralReference][row][column];
    }
  }
}

// Very bright light is daylight, so there the limits close in on the default.
std::uint32_t CAdaptiveLS::TargetCCT(std::uint32_t lux) const {
  if (!givenValid_) return kDefaultCCT;
  // A single zero limit switches off both.
  if (cctLow_ == 0 || cctHigh_ == 0) return givenCCT_;
  const auto narrowed = [&](std::uint32_t limit) {
    // At 29107 lux the limit has a weight of 4/5 and the default 1/5. At 65535 only the default is
    // left.
    return lux > kDaylightLux ? WeightedMean(limit, kLuxMax - lux, kDefaultCCT, lux - kDaylightLux) : limit;
  };
  // If the limits cross, the lower one wins.
  return std::max(narrowed(cctLow_), std::min(narrowed(cctHigh_), givenCCT_));
}

int CAdaptiveLS::UpdateT(const sLsConfigMeta* frame, std::uint32_t* cct) {
  const std::uint32_t target = TargetCCT(frame->lux);
  // The validity is recorded before the early returns, so a frame that is skipped still counts as
  // the previous one.
  const bool wasValid = std::exchange(previousValid_, frame->cctValid != 0);
  // A forced update is used up here, and passes over suspension, validity and the threshold.
  if (!std::exchange(forceUpdate_, false)) {
    if (suspended_ || frame->cctValid != 1) return 0;
    // A small difference is closed at once, without the filter, which also ends its slow approach.
    // With a threshold of 50, going from 5000 to 5030 returns 1, and the same target next time
    // returns 0 if the previous frame was valid.
    if (AbsoluteDifference(*cct, target) <= cctThreshold_) return std::exchange(*cct, target) != target || !wasValid;
  }
  // `speed_` is the share of the target. At a quarter of kSpeedScale, 4000 moves to 4250 for a
  // target of 5000.
  const bool filtered = cctFilter_ == ALSC_CCT_FILTER_RECURSIVE;
  *cct = filtered ? WeightedMean(target, speed_, *cct, kSpeedScale - speed_) : target;
  return 1;
}

void CAdaptiveLS::SetEnable(bool on, eCIspALSMethod method) {
  // Only the change from off to on forces an update. Enabling again just sets the method.
  if (on && !enabled_) forceUpdate_ = true;
  enabled_ = on;
  method_ = method;
  if (on) return;
  previousValid_ = false;
  currentCCT_ = kDefaultCCT;
}

void CAdaptiveLS::GetEnable(bool* on, eCIspALSMethod* method) const {
  *on = enabled_;
  *method = method_;
}

void CAdaptiveLS::SetCCTConvSpeed(std::uint32_t numerator, std::uint32_t denominator) {
  // Widened because the product can exceed 32 bits. A fraction above 1 is capped, so the filter
  // cannot overshoot the target.
  speed_ = std::min<std::uint64_t>(Quotient(std::uint64_t{numerator} * kSpeedScale, denominator), kSpeedScale);
}

void CAdaptiveLS::SetCCTLimits(std::uint32_t low, std::uint32_t high) {
  cctLow_ = low;
  cctHigh_ = high;
}

void CAdaptiveLS::SetALSManualCCT(std::uint32_t valid, std::uint32_t cct) {
  givenValid_ = valid != 0;
  givenCCT_ = cct;
}

void CAdaptiveLS::SuspendALSUpdates(bool suspend) {
  // The light may have changed during the suspension, so resuming forces one update.
  if (suspended_ && !suspend) forceUpdate_ = true;
  suspended_ = suspend;
}

void CAdaptiveLS::EnableHalfALSC(bool on) {
  halfALSC_ = on;
  forceUpdate_ = true;
}

void CAdaptiveLS::SetCCTTableForALS(std::uint32_t count, const std::uint32_t* ccts) {
  std::copy_n(ccts, std::min(count, kReferences), referenceCCT_);
}

void CAdaptiveLS::SetALSPolynomialTable(std::uint8_t index, std::uint8_t count, std::uint32_t cct,
                                        const std::int64_t* coefficients) {
  if (index >= kReferences) return;
  // The count is shared by all tables, so they should be written with the same one.
  coefficientCount_ = std::min<std::uint8_t>(count, kCoefficients);
  referenceCCT_[index] = cct;
  std::copy_n(coefficients, coefficientCount_, coefficients_[index]);
}

void CAdaptiveLS::GetALSPolynomialTable(std::uint8_t index, std::uint8_t* count, std::uint32_t* cct,
                                        std::int64_t* coefficients) const {
  if (index >= kReferences) return;
  *count = coefficientCount_;
  *cct = referenceCCT_[index];
  // The caller's array needs room for the stored count, at most kCoefficients. A bad index leaves
  // all outputs untouched.
  std::copy_n(coefficients_[index], coefficientCount_, coefficients);
}
