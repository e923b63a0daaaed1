// The real FFT takes its N samples as N / 2 complex values, transforms those with radix-2 butterflies that leave the
// result in bit-reversed order, and then splits the spectra of the even and the odd samples apart to combine them.

#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <utility>

#include "sensfirm/Audio/dsp/vdsp.h"

namespace {

struct Complex {
  float real;
  float imaginary;
};
Complex operator+(Complex a, Complex b) { return {a.real + b.real, a.imaginary + b.imaginary}; }
Complex operator-(Complex a, Complex b) { return {a.real - b.real, a.imaginary - b.imaginary}; }
Complex operator*(Complex a, Complex b) {
  return {a.real * b.real - a.imaginary * b.imaginary, a.real * b.imaginary + a.imaginary * b.real};
}
Complex conjugate(Complex a) { return {a.real, -a.imaginary}; }

// As in the C library's complex product, an infinite value stays infinite where the plain formula gives no number.
Complex turn(Complex twiddle, Complex value) {
  const Complex product = twiddle * value;
  if (!std::isnan(product.real) || !std::isnan(product.imaginary)) return product;
  const auto direction = [](float part) { return std::copysign(std::isinf(part) ? 1.0f : 0.0f, part); };
  const Complex turned = twiddle * Complex{direction(value.real), direction(value.imaginary)};
  return {INFINITY * turned.real, INFINITY * turned.imaginary};
}

constexpr std::size_t reverseBits(std::size_t index, std::size_t count) {
  std::size_t reversed = 0;
  for (; count > 1; count /= 2, index /= 2) reversed = 2 * reversed + index % 2;
  return reversed;
}

// e^(i * pi * numerator / denominator), for the tables.
constexpr Complex phasor(std::size_t numerator, std::size_t denominator) {
  const double angle = std::numbers::pi * numerator / denominator;
  if (2 * numerator == denominator) return {0, 1};
  return {static_cast<float>(__builtin_cos(angle)), static_cast<float>(__builtin_sin(angle))};
}

template <std::size_t kSamples>
struct Tables {
  constexpr Tables() {
    for (std::size_t i = 0; i < kSamples / 2; ++i) reversed[i] = reverseBits(i, kSamples / 2);
    for (std::size_t i = 0; i < kSamples / 4; ++i) {
      twiddles[i] = phasor(reverseBits(i, kSamples / 4), kSamples / 4);
      split[i] = phasor(2 * (i + 1), kSamples);
    }
  }

  std::array<Complex, kSamples / 4> twiddles = {};  // in bit-reversed order
  std::array<Complex, kSamples / 4> split = {};
  std::array<std::uint8_t, kSamples / 2> reversed = {};  // each index with its bits reversed
};

void butterflies(const Complex* z, Complex* y, std::size_t count, const Complex* twiddles) {
  for (std::size_t i = 0; i < count / 2; ++i) {
    y[i] = z[i] + z[i + count / 2];
    y[i + count / 2] = z[i] - z[i + count / 2];
  }
  for (std::size_t half = count / 4; half; half /= 2) {
    for (std::size_t block = 0; block < count / (2 * half); ++block) {
      const Complex twiddle = conjugate(twiddles[block]);
      Complex* const first = y + 2 * half * block;
      for (Complex* p = first; p < first + half; ++p) {
        const Complex turned = turn(twiddle, p[half]);
        p[half] = *p - turned;
        *p = *p + turned;
      }
    }
  }
}

void splitRealSpectrum(Complex* y, std::size_t count, const Complex* rotations) {
  y[0] = {2 * (y[0].real + y[0].imaginary), 2 * (y[0].real - y[0].imaginary)};
  for (std::size_t k = 1; k <= count / 2; ++k) {
    const Complex low = y[k];
    const Complex high = y[count - k];
    const Complex even = low + conjugate(high);
    const Complex odd = Complex{high.imaginary + low.imaginary, high.real - low.real} * conjugate(rotations[k - 1]);
    y[count - k] = conjugate(even - odd);
    y[k] = even + odd;
  }
}

template <std::size_t kSamples>
void realTransform(const float* x, float* y) {
  static constexpr Tables<kSamples> kTables;
  auto* const spectrum = reinterpret_cast<Complex*>(y);
  butterflies(reinterpret_cast<const Complex*>(x), spectrum, kSamples / 2, kTables.twiddles.data());
  for (std::size_t i = 0; i < kSamples / 2; ++i)
    if (const std::size_t partner = kTables.reversed[i]; partner > i) std::swap(spectrum[i], spectrum[partner]);
  splitRealSpectrum(spectrum, kSamples / 2, kTables.split.data());
}

}  // namespace

void dsp_rfft256(const float* x, float* y) { realTransform<256>(x, y); }

void dsp_rfft512(const float* x, float* y) { realTransform<512>(x, y); }
