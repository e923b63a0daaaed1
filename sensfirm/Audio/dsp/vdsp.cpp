#include "sensfirm/Audio/dsp/vdsp.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>

#include "sensfirm/kernel/MVK_panic.h"

namespace {

template <typename Element>
struct Vector {
  Element& operator[](std::size_t i) const { return first[stride * static_cast<dsp_stride>(i)]; }

  Element* first;
  dsp_stride stride;
};

// Calls `loop` with the vectors, and with plain pointers if all are dense: then the compiler makes vector instructions.
auto overElements(auto loop, auto... vectors) {
  return ((vectors.stride == 1) && ...) ? loop(vectors.first...) : loop(vectors...);
}

// y[i] = function(x[i]...)
void transform(std::size_t n, auto function, auto y, auto... x) {
  for (std::size_t i = 0; i < n; ++i) y[i] = function(x[i]...);
}

void transformVectors(std::size_t n, auto function, auto... vectors) {
  overElements([=](auto... elements) { transform(n, function, elements...); }, vectors...);
}

// Folds `accumulate(sum, x[i]...)` from `i` on over `Width` sums that don't wait for each other, and the rest over half
// as many until one is left.
template <std::size_t Width>
float fold(std::array<float, Width> sums, std::size_t i, std::size_t n, auto accumulate, auto... x) {
  for (; i + Width <= n; i += Width)
    for (std::size_t lane = 0; lane < Width; ++lane) sums[lane] = accumulate(sums[lane], x[i + lane]...);
  if constexpr (Width == 1) {
    return sums[0];
  } else {
    std::array<float, Width / 2> halves;
    for (std::size_t lane = 0; lane < Width / 2; ++lane) halves[lane] = sums[lane] + sums[lane + Width / 2];
    return fold(halves, i, n, accumulate, x...);
  }
}

float reduce(std::size_t n, auto accumulate, auto... operands) {
  return overElements([=](auto... x) { return fold(std::array<float, 16>{}, 0, n, accumulate, x...); }, operands...);
}

constexpr int kMantissaBits = 23;
constexpr int kExponentBias = 127;

float powerOfTwo(int exponent) { return std::bit_cast<float>((exponent + kExponentBias) << kMantissaBits); }

// An estimate of eight bits, as the vector unit gives it, and two Newton-Raphson steps that each double them.
float reciprocal(float x) {
  constexpr std::uint32_t kEstimateBits = 0xffff8000;
  const float exact = 1 / x;
  float estimate = std::bit_cast<float>(std::bit_cast<std::uint32_t>(exact) & kEstimateBits);
  for (int step = 0; step < 2; ++step) estimate *= std::fma(-x, estimate, 2.0f);
  return std::isnormal(exact) ? estimate : exact;
}

// e^x = 2^k * e^r, with |r| at most ln(2) / 2 and a polynomial for e^r. ln(2) is split in two so that r stays exact,
// and 2^k so that neither factor leaves the normal range.
float exponential(float x) {
  constexpr float kLowest = -103.27893f, kHighest = 88.72284f;
  static constexpr float kSeries[] = {0.0013981999f, 0.008333452f, 0.041665796f, 0.16666666f, 0.5f};
  x = x < kLowest ? kLowest : x > kHighest ? kHighest : x;
  const float k = std::nearbyint(x * 1.442695f);
  const float r = std::fma(-k, -0.00021219444f, std::fma(-k, 0.6933594f, x));
  float series = 0.00019875691f;
#pragma GCC unroll 5  // or several values wouldn't be computed at once
  for (const float coefficient : kSeries) series = std::fma(series, r, coefficient);
  const float p = std::fma(r * r, series, 1 + r);  // NaN if x is
  const int power = std::isnan(k) ? 0 : static_cast<int>(k);
  const int shift = x >= 0 ? -1 : 33;
  return p * powerOfTwo(power + shift) * powerOfTwo(-shift);
}

// A table brings the mantissa close to 1, where a short polynomial gives the logarithm of what is left.
float logarithm(float x) {
  static constexpr struct {
    float inverse;
    float logarithm;  // of 1 / inverse
  } kEighths[] = {{1.0f, 0.0f},          {0.8871656f, 0.1197236f}, {0.8001206f, 0.2229928f}, {0.729058f, 0.316002f},
                  {0.6659105f, 0.4066f}, {0.6147341f, 0.4865654f}, {0.5718495f, 0.5588795f}, {0.531614f, 0.6318376f},
                  {0.5f, 0.0f}};
  using Limits = std::numeric_limits<float>;
  if (std::isnan(x) || x == Limits::infinity()) return x;
  if (std::fabs(x) < Limits::min()) return -Limits::infinity();
  if (x < 0) return Limits::quiet_NaN();

  const auto bits = std::bit_cast<std::int32_t>(x);
  const float mantissa = std::bit_cast<float>((bits & ((1 << kMantissaBits) - 1)) | kExponentBias << kMantissaBits);
  const int eighth = static_cast<int>(std::nearbyint(8 * mantissa)) - 8;
  const auto exponent = static_cast<float>((bits >> kMantissaBits) - kExponentBias + eighth / 8);
  const float r = std::fma(mantissa, kEighths[eighth].inverse, -1.0f);
  const float cube = r * r * r;
  const float rest = r * (1 - 0.49999934f * r) + cube * (0.33333755f - 0.2507392f * r) + cube * r * r * 0.198771f;
  return exponent * 0.6931472f + kEighths[eighth].logarithm + (rest + exponent * -1.9046542e-9f);
}

}  // namespace

void dsp_int16_to_float(const std::int16_t* x, dsp_stride sx, float* y, dsp_stride sy, std::size_t n) {
  transformVectors(n, std::identity{}, Vector{y, sy}, Vector{x, sx});
}

void dsp_mul(const float* a, dsp_stride sa, const float* b, dsp_stride sb, float* y, dsp_stride sy, std::size_t n) {
  transformVectors(n, std::multiplies{}, Vector{y, sy}, Vector{a, sa}, Vector{b, sb});
}

void dsp_negate(const float* x, dsp_stride sx, float* y, dsp_stride sy, std::size_t n) {
  transformVectors(n, std::negate{}, Vector{y, sy}, Vector{x, sx});
}

void dsp_add_scalar(const float* x, dsp_stride sx, const float* s, float* y, dsp_stride sy, std::size_t n) {
  const auto add = [s = *s](float value) { return value + s; };
  transformVectors(n, add, Vector{y, sy}, Vector{x, sx});
}

void dsp_scale_add(const float* x, dsp_stride sx, const float* a, const float* b, float* y, dsp_stride sy,
                   std::size_t n) {
  const auto scale = [a = *a, b = *b](float value) { return std::fma(value, a, b); };
  transformVectors(n, scale, Vector{y, sy}, Vector{x, sx});
}

void dsp_weighted_sum(const float* x, dsp_stride sx, const float* a, const float* y, dsp_stride sy, const float* b,
                      float* z, dsp_stride sz, std::size_t n) {
  const auto add = [a = *a, b = *b](float first, float second) { return std::fma(second, b, first * a); };
  transformVectors(n, add, Vector{z, sz}, Vector{x, sx}, Vector{y, sy});
}

void dsp_complex_magnitude_squared(const float* c, dsp_stride, float* y, dsp_stride, std::size_t n) {
  for (std::size_t i = 0; i < n; ++i) y[i] = c[2 * i] * c[2 * i] + c[2 * i + 1] * c[2 * i + 1];
}

void dsp_reciprocal(float* y, const float* x, const std::int32_t* n) { transform(std::max(*n, 0), reciprocal, y, x); }

void dsp_sqrt(float* y, const float* x, const std::int32_t* n) {
  transform(
      std::max(*n, 0), [](float square) { return std::sqrt(square); }, y, x);
}

void dsp_exp(float* y, const float* x, const std::int32_t* n) { transform(std::max(*n, 0), exponential, y, x); }

void dsp_log(float* y, const float* x, const std::int32_t* n) { transform(std::max(*n, 0), logarithm, y, x); }

void dsp_sigmoid(float* x, const std::int32_t* n) {
  constexpr float kOne = 1;
  const std::size_t count = std::max(*n, 0);
  dsp_negate(x, 1, x, 1, count);
  dsp_exp(x, x, n);
  dsp_add_scalar(x, 1, &kOne, x, 1, count);
  dsp_reciprocal(x, x, n);
}

void dsp_dot(const float* a, dsp_stride sa, const float* b, dsp_stride sb, float* out, std::size_t n) {
  const auto accumulate = [](float sum, float first, float second) { return std::fma(first, second, sum); };
  *out = reduce(n, accumulate, Vector{a, sa}, Vector{b, sb});
}

void dsp_sum(const float* x, dsp_stride sx, float* out, std::size_t n) { *out = reduce(n, std::plus{}, Vector{x, sx}); }

void dsp_mean(const float* x, dsp_stride sx, float* out, std::size_t n) {
  dsp_sum(x, sx, out, n);
  *out /= static_cast<float>(n);
}

void dsp_sgemv(dsp_order order, dsp_transposition transposition, std::size_t rows, std::size_t columns, float alpha,
               const float* a, std::size_t lda, const float* x, dsp_stride incx, float beta, float* y,
               dsp_stride incy) {
  MVK_assert(
      order == DSP_ROW_MAJOR && transposition == DSP_NO_TRANSPOSE && alpha == 1 && beta == 1 && incx == 1 && incy == 1,
      "dsp_sgemv supports these arguments");
  for (std::size_t row = 0; row < rows; ++row) {
    float product = 0;
    dsp_dot(a + row * lda, 1, x, 1, &product, columns);
    y[row] += product;
  }
}
