/*
 * Holds the arithmetic shared by the lens drivers: polynomials, the mapping between 8-bit
 * positions and DAC codes, gravity's effect on the drive window, the open-loop curve, velocity
 * damping and coil temperature. Most of it is stateless. VelocityDamper is the exception: its
 * filters remember the previous sample, so each should be called once per sample.
 */
#include "camfirm/drivers/FOCUS/lens/LensMath.h"

namespace Focus {
namespace {

constexpr int kPositions = 256;
constexpr int kMacroPosition = 255;

// The low end of a range at -1 g and its high end at +1 g.
std::uint16_t AtGravity(std::uint16_t low, std::uint16_t high, float gravityZ) {
  return Saturate<std::uint16_t>((high + low) / 2.0f + (high - low) / 2.0f * gravityZ);
}

}  // namespace

double Polynomial(std::span<const float> c, double x) {
  double sum = 0;
  // Horner's scheme from the highest order down; an empty span gives 0.
  for (std::size_t i = c.size(); i-- > 0;) sum = sum * x + c[i];
  return sum;
}

// Gives the same cubic in terms of the distance from `origin`: x² around 3 becomes 9, 6, 1, 0.
void Reexpand(const Cubic& c, double origin, Cubic& around) {
  around[0] = Polynomial(c, origin);
  around[1] = Slope(c, origin);
  around[2] = c[2] + 3 * c[3] * origin;
  around[3] = c[3];
}

int DacWindow::LimitLoosely(int dac, double lowFactor, double highFactor) const {
  // A code slightly outside is left alone, and one further out returns to the exact end. With 100
  // to 200 and factors 0.9 and 1.1, 95 stays and 85 becomes 100.
  if (Truncated(lowFactor * low) > dac) return low;
  return Truncated(highFactor * high) < dac ? high : dac;
}

std::uint16_t DacWindow::DacOf(std::uint16_t position) const {
  // The product is 64 bits wide, so it cannot overflow before the shift. With a low of 100 and a
  // Count() of 200, position 255 gives 100 + 199 = 299.
  return Saturate<std::uint16_t>(low + (std::int64_t{Count()} * position >> 8));
}

std::uint16_t DacWindow::DacOf(std::uint16_t position, std::uint16_t fraction) const {
  return Saturate<std::uint16_t>(low + Truncated((fraction / 65536.0f + position) * Count() / kPositions));
}

std::uint16_t DacWindow::PositionOf(int dac) const {
  return static_cast<std::uint16_t>(Quotient((Limit(dac) - low) * kPositions, Count()));
}

DacWindow GravityWindow(DacWindow full, DacWindow limited, float gravityZ) {
  // Both ends rise with gravityZ. A full window of 0 to 1000 and a limited one of 100 to 900 give
  // 0 to 900 at -1 g, 50 to 950 at 0 and 100 to 1000 at +1 g. An end where the limited window is
  // the wider one stays at the full value.
  return {limited.low >= full.low ? AtGravity(full.low, limited.low, gravityZ) : full.low,
          full.high >= limited.high ? AtGravity(limited.high, full.high, gravityZ) : full.high};
}

std::uint16_t PositionWithoutGravity(std::uint16_t position, DacWindow full, DacWindow limited, float gravityZ) {
  const int low = Quotient((limited.low - full.low) * kPositions, full.Count());
  const int high = Quotient((limited.high - full.low) * kPositions, full.Count());
  const float share = (gravityZ + 1) / 2;
  // The low margin counts fully at +1 g and not at all at -1 g. If it is 24 positions, the shift
  // at 0 g is 12 and position 40 becomes 28.
  const int shift = Truncated(share * low);
  if (position <= shift) return 0;
  if (position >= Truncated(share * (kMacroPosition - low) + high)) return kMacroPosition;
  return Saturate<std::uint16_t>(std::int64_t{position} - shift);
}

float CouplingRange::Gain(float drive, float atLow, float atHigh) const {
  if (drive <= low) return atLow;
  if (drive >= high) return atHigh;
  // The returns above leave low < drive < high, so the divisor is positive. The clamp's bounds are
  // sorted because either gain may be the larger.
  const double t = (double{drive} - low) / (high - low);
  return Clamp<float>(t * atHigh + (1 - t) * atLow, std::min(atLow, atHigh), std::max(atLow, atHigh));
}

OpenLoopModel::OpenLoopModel(const Cubic& micrometresOfCurrent, float bottomCode, float topCode,
                             float codesPerMilliampere)
    : codesPerMa(codesPerMilliampere), bottom(bottomCode), top(topCode) {
  std::ranges::copy(micrometresOfCurrent, position);
  bottomZ = Polynomial(position, Ratio(bottom, codesPerMa)) * kZPerMicrometre;
  topZ = Polynomial(position, Ratio(top, codesPerMa)) * kZPerMicrometre;
}

double OpenLoopModel::ZOf(double code) const {
  if (IsLinear(code)) return Polynomial(position, Ratio(code, codesPerMa)) * kZPerMicrometre;
  // Outside the linear range the curve continues as a straight line with the slope at that end, so
  // height and slope have no jump and the cubic is not extrapolated.
  const double end = code < bottom ? bottom : top;
  const double beyond = Ratio(code - end, codesPerMa) * Slope(position, Ratio(end, codesPerMa));
  return (code < bottom ? bottomZ : topZ) + beyond * kZPerMicrometre;
}

void VelocityDamper::WarmUp(float z) {
  if (IsWarm()) return;
  ++samples_;
  // Keeping the latest height means that the first Feedback sees a real step and not one from 0.
  previousZ_ = z;
}

float VelocityDamper::LowPass(float target) {
  // Twice the input weight plus the pole is 1, so a steady target passes unchanged.
  constexpr float kInputWeight = 0.11216024f, kPole = 0.7756795f;
  if (samples_ == 0) filtered_ = target;
  filtered_ = kInputWeight * (previousTarget_ + target) + kPole * filtered_;
  previousTarget_ = target;
  return filtered_;
}

float VelocityDamper::Feedback(float z, float weight) {
  constexpr float kPole = 0.04321f;
  feedback_ = weight * (z - previousZ_) + kPole * feedback_;
  previousZ_ = z;
  return feedback_;
}

std::int32_t CoilTemperature(float resistance, std::int16_t referenceResistance, std::int16_t referenceTemperature) {
  constexpr double kCopperPerDegree = 0.004;
  // A missing reference gives 0, which also avoids a division by 0.
  if (referenceResistance < 1 || referenceTemperature < 1) return 0;
  const float reference = referenceResistance * 256.0f;
  // The result is 16.16. With references of 1000 and 6400 (25 degrees), a resistance of 281600 is
  // 10% above 256000, which adds 25 degrees and gives 50.
  return Truncated((resistance - reference) / reference / kCopperPerDegree * 65536 + referenceTemperature * 256);
}

}  // namespace Focus
