#include "sensfirm/Motion/Pelko/Pedometer/QvmGaitClassifier.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

namespace {

struct Linear {
  float operator()(float a, float b, float c) const { return constant + perA * a + perB * b + perC * c; }

  float constant, perA, perB, perC;
};

struct GaitModel {
  Linear third;  // the odds of class 2 against the rest
  Linear first;  // of class 0; those of class 1 are their opposite
  std::array<float, 3> thresholds;
  float stridePerHeight;
  std::array<Linear, 4> strides;  // what each class adds, in metres
};

constexpr GaitModel kCalm{
    .third = {-11.162046f, -0.253574f, 0.397392f, 0.27827099f},
    .first = {-9.17501163f, 0.26841f, -0.031324f, 2.1439321f},
    .thresholds = {0.5f, 0.7f, 0.5f},
    .stridePerHeight = 0.415f,
    .strides = {{{-0.0282123908f, 0, 0.0525588803f, 0},
                 {-0.0542839803f, 0, 0.110202841f, 0},
                 {0.265047789f, 0.501291335f, 0.134323046f, -0.895159006f},
                 {0.161836475f, 0, 0.0983754024f, -0.199243695f}}},
};
constexpr GaitModel kVigorous{
    .third = {15.28358f, -1.497652f, -0.16144f, 2.158349f},
    .first = {-20.5493298f, 0.092999f, 0.303701f, 5.90640211f},
    .thresholds = {0.8f, 0.6f, 0.5f},
    .stridePerHeight = 0.585f,
    .strides = {{{-0.482953489f, 0, 0, 0.320414394f},
                 {-0.640714109f, 0, 0.156322837f, 0},
                 {-0.834734976f, 0, 0, 0.588836968f},
                 {-0.435289919f, 0, 0, 0.312785208f}}},
};

struct Band {
  float of(const QvmSpectrum& spectrum) const { return QvmBandSum(spectrum, first, last) / 64; }

  std::size_t first;
  std::size_t last;
};
constexpr Band kLow{1, 4};
constexpr Band kMiddle{5, 20};
constexpr Band kHigh{21, 127};
constexpr Band kAll{1, 127};

// The likeliest of the three classes, the later one among equals, if it is 0 or 1 and likely enough.
std::optional<std::uint32_t> likelyClass(const GaitModel& model, float logOdds) {
  const float total = 1 + std::exp(logOdds) + std::exp(-logOdds);
  const std::uint32_t best = logOdds > 0 ? 0 : 1;
  const float probability = std::isinf(total) ? 1 : std::exp(std::fabs(logOdds)) / total;
  return probability >= model.thresholds[best] ? std::optional(best) : std::nullopt;
}

}  // namespace

void QvmGaitClassifier::consume(const QvmSampleWindow&, const QvmSpectra& spectra) {
  const float total = kAll.of(spectra.summed);
  highEnergy = total > 1.9f || cadence > 2.35f;
  const GaitModel& model = highEnergy ? kVigorous : kCalm;
  const Band& compared = highEnergy ? kMiddle : kLow;
  const float xOverY = compared.of(spectra.axes[0]) / compared.of(spectra.axes[1]);
  const float lowShare = 100 * kLow.of(spectra.summed) / total;
  const float secondShare = 100 * (highEnergy ? kMiddle : kHigh).of(spectra.summed) / total;

  const QvmVector3f mean = meanAcceleration;
  const bool isUpright = std::fabs(mean.y) >= 0.8f && std::fabs(mean.x) + std::fabs(mean.z) <= 0.8f;
  if (lowShare < 10 && secondShare < 20)
    gaitClass = kUndecided;
  else if (QvmSigmoid(model.third(lowShare, secondShare, xOverY)) > model.thresholds[2])
    gaitClass = 2;
  else
    gaitClass = likelyClass(model, model.first(lowShare, secondShare, xOverY))
                    .value_or(highEnergy && !isUpright ? 0 : kUndecided);
}

float QvmGaitClassifier::stride(float height, const Motion& motion) const {
  constexpr float kLongest = 244;
  const GaitModel& model = highEnergy ? kVigorous : kCalm;
  const float metres = height * 0.01f * model.stridePerHeight +
                       model.strides[gaitClass](motion.amplitude, motion.roughness, motion.meanNorm);
  return std::clamp(metres * 100 + 0.5f, 0.0f, kLongest);
}

void QvmBandEnergyMeter::consume(const QvmSampleWindow&, const QvmSpectra& spectra) {
  energy = 0;
  for (const QvmSpectrum& axis : spectra.axes)
    for (std::size_t bin = 2; bin <= 21; ++bin) energy += QvmSquare(axis[bin]);
}
