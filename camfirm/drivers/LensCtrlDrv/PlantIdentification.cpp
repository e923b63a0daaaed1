#include "camfirm/drivers/LensCtrlDrv/PlantIdentification.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/util/FilterDesign.h"

namespace Lens {
namespace {

using std::numbers::pi;
constexpr double T = 0.001;

struct Peak {
  double time, height;
};

Peak VertexAt(const float* series, const float* at) {
  const double a = (at[1] - 2.0 * at[0] + at[-1]) / 2, c = (4.0 * at[0] - at[1] - 3.0 * at[-1]) / 2;
  return {(at - 1 - series - c / (2 * a)) * T, at[-1] - c * c / (4 * a)};
}

// The damping ratio of an oscillation that shrinks by `ratio` over this phase angle.
float DampingOf(double ratio, double angle) { return std::fabs(std::log(ratio)) / std::hypot(std::log(ratio), angle); }

}  // namespace

std::optional<Ringing> RingingOf(const StepRecord& step) {
  constexpr int kSearched = 64;
  const float *const begin = step.position, *const end = begin + kSearched;
  const float* const first = std::max_element(begin, end);
  if (first == begin) return {};
  const Peak one = VertexAt(begin, first), two = VertexAt(begin, std::max_element(std::min_element(first, end), end));
  const float damping = DampingOf((two.height - step.settled) / (one.height - step.settled), 2 * pi);
  const float frequency = 1 / (std::sqrt(1 - damping * damping) * (two.time - one.time));
  if (!std::isfinite(frequency)) return {};
  return Ringing{frequency, damping, DampingOf((one.height - step.settled) / (step.settled - step.Before()), pi)};
}

// The differences of the step response are the impulse response, here negated and of unit area. The real part of its
// transform changes sign at the natural frequency, where the magnitude is the quality factor.
std::optional<Resonance> ResonanceScan(const StepRecord& step, float centre, int bins) {
  constexpr int kPoints = 4096, kTerms = 397, kBinsMax = 61, kLastUpward = 40;
  const int lowest = Saturate<std::int16_t>(centre * kPoints * T) - bins / 2;
  float re[kBinsMax] = {}, im[kBinsMax] = {};
  for (int j = 0; j < bins; ++j)
    for (int n = 1; n <= kTerms; ++n) {
      const double impulse = (step.position[n] - step.position[n + 1]) / std::fabs(step.settled - step.Before());
      const double angle = 2 * pi * (lowest + j) * n / kPoints;
      re[j] += impulse * std::cos(angle);
      im[j] -= impulse * std::sin(angle);
    }

  int j = std::max_element(im, im + bins, [](float a, float b) { return std::fabs(a) < std::fabs(b); }) - im;
  if (re[j] > 0) {
    while (j >= 0 && re[j] >= 0) --j;
  } else {
    while (j < kLastUpward && re[j + 1] <= 0) ++j;
  }
  if (j < 0 || j == kLastUpward || j + 1 >= bins) return {};
  const float t = -re[j] / (re[j + 1] - re[j]);
  if (!std::isfinite(t)) return {};
  return Resonance{static_cast<float>((lowest + j + t) / (kPoints * T)),
                   std::hypot(re[j], im[j]) * (1 - t) + std::hypot(re[j + 1], im[j + 1]) * t};
}

// The nominal plant is driven once by the step and once by the measured response. Recursive least squares then relates
// the second output to the summed difference between the first one and the measurement.
int AFPlantGelCal(const StepRecord& step, Resonance nominal, float (&parameters)[4]) {
  constexpr int kSamples = 399;
  double P[4][4] = {{-782.38717373725, 1557.406991565868, 1787.351548577735, 1554.778901775566},
                    {4157.355251890671, -4642.883214258104, 2577.401305783334, -3288.133121884382},
                    {2922.073295595544, 3491.293058687771, 24313.24681249162, 2060.460880196088},
                    {4594.92426392903, 4339.932477575505, -1077.729804658318, -4681.671536225793}};
  sStateSpace2nd model;
  C2dReso2ndOrderModel(nominal.frequency, 0.5f / nominal.quality, T, &model);
  struct State {
    double position = 0, velocity = 0;
  } ideal, filtered;
  const auto advance = [&](State& x, double u) {
    x = {model.A11 * x.position + model.A12 * x.velocity + model.B1 * u,
         model.A21 * x.position + model.A22 * x.velocity + model.B2 * u};
  };
  const auto dot = [](const double* a, const double* b) { return std::inner_product(a, a + 4, b, 0.0); };

  double theta[4] = {}, phi[4] = {};
  for (int k = 1; k < kSamples - 1; ++k) {
    const double measured = (step.position[k - 1] - step.Before()) / (step.settled - step.Before());
    const double target = filtered.position;
    std::copy_backward(phi + 1, phi + 3, phi + 4);
    phi[1] += ideal.position - measured;
    advance(ideal, k > 1);
    advance(filtered, measured);

    double column[4] = {}, row[4] = {};
    for (int i = 0; i < 4; ++i) {
      column[i] = dot(P[i], phi);
      for (int j = 0; j < 4; ++j) row[j] += phi[i] * P[i][j];
    }
    const double weight = 1 + dot(phi, column), error = target - dot(theta, phi);
    for (int i = 0; i < 4; ++i) {
      for (int j = 0; j < 4; ++j) P[i][j] -= column[i] * row[j] / weight;
      theta[i] += dot(P[i], phi) * error;
    }
    phi[0] = -target;
  }
  std::ranges::copy(theta, parameters);
  return !std::ranges::all_of(parameters, [](float value) { return std::isfinite(value); });
}

int Convolution(std::span<const float> data, float scale) {
  constexpr float kSlopeKernel[] = {0.11873f, 0.11874f, 0.05936f, -0.05937f, -0.11873f, -0.11873f};
  constexpr int kDelay = 3, kFirst = 10, kPastEdge = 10;
  const auto slope = [&](int i) {
    float sum = 0;
    int at = i + kDelay;
    for (float tap : kSlopeKernel) sum += tap * data[at--];
    return sum / scale;
  };
  const int end = static_cast<int>(data.size()) - kDelay;
  float max = -2049, min = 2049;
  for (int i = kFirst; i < end; ++i) {
    max = std::max(max, slope(i));
    min = std::min(min, slope(i));
  }
  const float threshold = (max + min) * 0.25f;
  for (int i = kFirst; i < end; ++i)
    if (threshold >= 0 ? slope(i) <= threshold : slope(i) >= threshold) return i + kPastEdge;
  return kPastEdge;
}

}  // namespace Lens
