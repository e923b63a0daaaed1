#include "camfirm/common/misc/NoiseModelCurve.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kUnitGain = 256;

float FromFixed(std::uint32_t value) { return static_cast<float>(value) / 65536; }

float Square(float x) { return x * x; }

// Read noise before and after the analog gain, which the model gives as sums at the unit gain and at a gain of 8. A
// model that contradicts itself would ask for the root of a negative number.
struct ReadNoise {
  explicit ReadNoise(const sSensorNoiseModel& model) {
    const float A = Square(FromFixed(model.readNoiseHighGain));
    const float B = Square(FromFixed(model.readNoiseUnitGain));
    const float S = A + B;
    const float T = B + A / 64;
    before = std::sqrt(std::max(1.0332f * S - 1.0481f * T, 0.0f));
    after = std::sqrt(std::max(2.064f * T - 1.0481f * S, 0.0f));
  }
  float before;
  float after;
};

std::uint32_t Rounded(float value) {
  if (!(value > 0)) return 0;
  return value + 0.5f < 0x1p32f ? static_cast<std::uint32_t>(value + 0.5f) : UINT32_MAX;
}

}  // namespace

void computeNoiseModelCurve(const sSensorNoiseModel* model, std::uint16_t gain, std::uint8_t shift,
                            const std::uint16_t* levels, std::uint8_t count, std::uint32_t* out) {
  const ReadNoise noise(*model);
  const float g = gain / kUnitGain;
  const float r = std::sqrt(Square(noise.before) + Square(noise.after / g));
  const float C = FromFixed(model->conversionGain);
  for (int i = 0; i < count; ++i) {
    const float shot = g * std::sqrt(levels[i] / g / C);
    out[i] = Rounded(std::ldexp(C * std::sqrt(Square(shot) + Square(g * r)), shift));
  }
}
