/*
 * Turns the factory record into numbers for the lens estimators: the stabiliser's pull on a
 * reading, the sensor's gain near the end stops, and the open loop's validity word. The functions
 * keep no state. Only GainsDerive writes, and it needs the sensed region ends and stops of its
 * LinearRange to be filled in first.
 */
#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"

namespace Focus {
namespace {

float RelativeGain(double sensedZ, double sensedStopZ, double laserZ, float stopMicrometres) {
  constexpr double kGreatest = 2;
  if (laserZ == 0) return 1;
  // If the laser puts the region's end 20 µm from the stop and the sensor 25 µm, the gain is 25 /
  // 20 = 1.25. At the top both differences are negative, so the ratio is still positive.
  return Clamp(Ratio(sensedZ - sensedStopZ, laserZ - stopMicrometres * kZPerMicrometre), 0, kGreatest);
}

}  // namespace

OisInteraction OisInteractionAt(const float (&neutral)[6], const float (&macro)[6], float blend, float x, float y) {
  const auto k = [&](int i) { return neutral[i] + blend * (macro[i] - neutral[i]); };
  // Each slope takes half of the cross term, so that the products add up to the full quadratic:
  // with k(4) = 2, x = 3 and y = 4 they give 12 + 12 = 2 * 3 * 4. k(0) is left out, so the offset
  // is 0 at the centre.
  const float perX = k(1) + k(2) * x + k(4) / 2 * y;
  const float perY = k(3) + k(4) / 2 * x + k(5) * y;
  return {perX, perY, perX * x + perY * y};
}

float ChannelOisInteraction(const sApsWexolCalData& neutral, const sApsWexolCalData& macro, float blend, float x,
                            float y, int codeX, int codeY) {
  // Blended coefficients are cut to whole numbers first and scaled afterwards: 8 fraction bits for
  // the linear terms, 15 for the others. The coupling is not blended.
  const auto k = [&](int i) -> double { return Truncated(neutral.c[i] + blend * (macro.c[i] - neutral.c[i])); };
  const double coupling = neutral.B1_emCoupling * codeX + static_cast<double>(neutral.B2_emCoupling) * codeY;
  return (k(1) * x + k(3) * y) * 0x1p-8 + (k(2) * x * x + k(4) * x * y + k(5) * y * y + coupling) * 0x1p-15;
}

float BottomGain(const sApsCalData& c, const LinearRange& range) {
  return RelativeGain(range.bottom, range.bottomStop, c.linear_zLaser_BottomLin, c.aps_bottomEndStop_zPos);
}

float TopGain(const sApsCalData& c, const LinearRange& range) {
  return RelativeGain(range.top, range.topStop, c.linear_zLaser_TopLin, c.aps_topEndStop_zPos);
}

void LinearRange::GainsDerive(const sApsCalData& c) {
  // Requiring both differences to be positive also keeps the divisor in RelativeGain from being 0.
  const bool bottomInOrder = Micrometres(c.linear_zLaser_BottomLin) > c.aps_bottomEndStop_zPos && bottom > bottomStop;
  const bool topInOrder = Micrometres(c.linear_zLaser_TopLin) < c.aps_topEndStop_zPos && top < topStop;
  bottomGain = bottomInOrder ? BottomGain(c, *this) : 1;
  topGain = topInOrder ? TopGain(c, *this) : 1;
}

std::int16_t OpenLoopValidity(const sApsCalData& c, bool linear, std::int32_t z, float gravityZ) {
  constexpr float kFacingDownBelow = -0.25f;
  // The sum is taken in 64 bits because two 32-bit ends could overflow. A height exactly at the
  // midpoint still counts as the lower half.
  if (!linear || z > (std::int64_t{c.linear_zLaser_BottomLin} + c.linear_zLaser_TopLin) / 2) return 0;
  return gravityZ >= kFacingDownBelow ? 1 : 2;
}

}  // namespace Focus
