#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "camfirm/common/math/Arithmetic.h"

// The voice coil and its lens, as all actuators with a calibration model them. Z is the lens height in µm as 24.8 fixed
// point. A code is a DAC value, counted from zero current unless its name says DAC.
namespace Focus {

inline constexpr double kZPerMicrometre = 256;

inline std::int32_t Truncated(double value) { return Saturate<std::int32_t>(value); }
inline std::int32_t ToZ(double micrometres) { return Truncated(micrometres * kZPerMicrometre); }
inline double Micrometres(double z) { return z / kZPerMicrometre; }
inline double Ratio(double dividend, double divisor) { return Quotient(dividend, divisor); }

// Coefficients start at order 0.
using Cubic = float[4];
double Polynomial(std::span<const float> c, double x);
inline double Slope(const Cubic& c, double x) { return c[1] + 2 * c[2] * x + 3 * c[3] * x * x; }
inline double Secant(const Cubic& c, double x) { return c[1] + c[2] * x + c[3] * x * x; }  // the mean slope from 0
void Reexpand(const Cubic& c, double origin, Cubic& around);                               // around(u) = c(origin + u)

struct DacWindow {
  std::uint16_t low = 0;
  std::uint16_t high = 0;

  int Count() const { return high - low + 1; }
  std::uint16_t Limit(int dac) const { return dac < low ? low : static_cast<std::uint16_t>(std::min<int>(dac, high)); }
  // Limits only a value that lies beyond the window stretched by these factors.
  int LimitLoosely(int dac, double lowFactor, double highFactor) const;

  // The window spans the logical positions 0 to 256. `fraction` counts 1/65536 of a position.
  std::uint16_t DacOf(std::uint16_t position) const;
  std::uint16_t DacOf(std::uint16_t position, std::uint16_t fraction) const;
  std::uint16_t PositionOf(int dac) const;
};

// The lens's weight shifts its travel. At +1 g the window runs from the limited low end to the full high end, at -1 g
// from the full low end to the limited high end.
DacWindow GravityWindow(DacWindow full, DacWindow limited, float gravityZ);

// Takes the shift of that window out of a logical position.
std::uint16_t PositionWithoutGravity(std::uint16_t position, DacWindow full, DacWindow limited, float gravityZ);

// The focus coil's field reaches the hall sensors with one gain at the low end of its drive and another at the high
// end.
struct CouplingRange {
  float low = 0;
  float high = 0;

  float Gain(float drive, float atLow, float atHigh) const;
};

// The position for a code: a cubic of the current within the linear region, and its tangents beyond.
struct OpenLoopModel {
  OpenLoopModel() = default;
  OpenLoopModel(const Cubic& micrometresOfCurrent, float bottomCode, float topCode, float codesPerMilliampere);

  bool IsLinear(double code) const { return code >= bottom && code <= top; }
  double ZOf(double code) const;

  Cubic position = {};
  float codesPerMa = 0;
  float bottom = 0, top = 0;
  float bottomZ = 0, topZ = 0;
};

// Damps the lens in the open loop: the target passes a low-pass, and the sensed velocity is fed back. The feedback
// needs a few samples to warm up.
class VelocityDamper {
 public:
  bool IsWarm() const { return samples_ >= kWarmUpSamples; }
  void WarmUp(float z);  // counts a sample and remembers its position
  float LowPass(float target);
  float Feedback(float z, float weight);

 private:
  static constexpr int kWarmUpSamples = 4;

  int samples_ = 0;
  float previousTarget_ = 0, filtered_ = 0;
  float previousZ_ = 0, feedback_ = 0;
};

// The temperature of a copper coil in 16.16, from its resistance in 16.16 and a reference point in 8.8. 0 without one.
std::int32_t CoilTemperature(float resistance, std::int16_t referenceResistance, std::int16_t referenceTemperature);

}  // namespace Focus
