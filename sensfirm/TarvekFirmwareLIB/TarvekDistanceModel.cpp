#include "sensfirm/TarvekFirmwareLIB/TarvekDistanceModel.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Where a curve goes through both of the measured points, more or less.
struct Points {
  explicit Points(const TarvekDetection::Fit& from) {
    for (int i = 0; i < 2; ++i) {
      const double kept = from.reducedSignals[i] / from.signals[i];
      losses[i] = -std::log(kept);
      levels[i] = from.levels[i] / kept;
    }
    lowLevel = from.lowLevel;
  }
  double level(int i, double exponent) const { return std::pow(levels[i], exponent) - std::pow(lowLevel, exponent); }
  double error(double rate, double exponent) const {
    double sum = 0;
    for (int i = 0; i < 2; ++i) sum += std::pow(losses[i] - rate * level(i, exponent), 2);
    return sum;
  }
  double bestRate(double exponent) const {
    const double first = level(0, exponent);
    const double second = level(1, exponent);
    return (losses[0] * first + losses[1] * second) / (first * first + second * second);
  }

  double losses[2];
  double levels[2];
  double lowLevel;
};

bool isUsable(const TarvekDetection::Fit& fit) {
  const float inputs[] = {fit.signals[0],        fit.signals[1],        fit.levels[0], fit.levels[1],
                          fit.reducedSignals[0], fit.reducedSignals[1], fit.lowLevel};
  return std::ranges::all_of(inputs, [](float input) { return input > 0 && std::isfinite(input); });
}

}  // namespace

void TarvekDistanceModel::setUp(const TarvekDetection& detection) {
  levels_ = {0.0f, 965.6f, 1931.2f, 2896.7f, 3862.3f, 4827.9f, 5793.5f, 6759.1f, 7724.7f, 8690.2f};
  losses_ = {0.0f, 0.0394f, 0.0806f, 0.1239f, 0.1698f, 0.2191f, 0.2729f, 0.3334f, 0.4051f, 0.5034f};
  parameter_ = 0;
  Curve curve;
  if (!fit(detection, &curve)) return;
  tabulate(curve);
  if (detection.model == TarvekDetection::kExponential) parameter_ = static_cast<float>(curve.rate);
}

bool TarvekDistanceModel::fit(const TarvekDetection& detection, Curve* best) {
  constexpr int kRates = 100;
  constexpr double kRateStep = 1e-6;
  constexpr int kExponents = 20;
  constexpr double kFirstExponent = 0.9;
  constexpr double kExponentStep = 0.005;
  const TarvekDetection::Fit inputs = detection.fit;
  if (!isUsable(inputs)) return false;
  const Points points(inputs);
  *best = {0, 1, std::numeric_limits<double>::infinity()};
  const auto attempt = [&](double rate, double exponent) {
    const double error = points.error(rate, exponent);
    if (rate > 0 && error < best->error) *best = {rate, exponent, error};
  };
  if (detection.model == TarvekDetection::kExponential)
    for (int i = 1; i <= kRates; ++i) attempt(i * kRateStep, 1);
  else
    for (int i = 0; i <= kExponents; ++i) {
      const double exponent = kFirstExponent + i * kExponentStep;
      attempt(points.bestRate(exponent), exponent);
    }
  return best->rate > 0;
}

// Up to where half of the signal is lost.
void TarvekDistanceModel::tabulate(const Curve& curve) {
  constexpr double kMost = 0.7;
  constexpr int kHalvings = 30;
  const auto lossAt = [&](double u) { return 1 - std::exp(-curve.rate * std::pow(u, curve.exponent)); };
  const double last = std::pow(kMost / curve.rate, 1 / curve.exponent);
  const double lastLevel = last * (1 - lossAt(last));
  for (std::size_t i = 0; i < kPoints; ++i) {
    const double level = lastLevel * static_cast<double>(i) / (kPoints - 1);
    double low = 0;
    double high = last;
    for (int n = 0; n < kHalvings; ++n) {
      const double middle = (low + high) / 2;
      (middle * (1 - lossAt(middle)) < level ? low : high) = middle;
    }
    levels_[i] = static_cast<float>(level);
    losses_[i] = static_cast<float>(i ? lossAt(high) : 0);
  }
}

TarvekDistanceModel::Values TarvekDistanceModel::evaluate(float level, float signal) const {
  constexpr float kScale = 42'000;
  float loss = losses_.front();
  if (level > levels_.back()) {
    loss = losses_.back();
  } else if (level > levels_.front()) {
    const std::size_t i = std::ranges::lower_bound(levels_, level) - levels_.begin();
    const float part = (level - levels_[i - 1]) / (levels_[i] - levels_[i - 1]);
    loss = losses_[i - 1] + part * (losses_[i] - losses_[i - 1]);
  }
  return {signal / (1 - loss), level / ((1 - loss) * kScale), loss};
}
