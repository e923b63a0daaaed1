/*
 * Unpacks the chip's stored coefficients and evaluates the compensation formulas with them. load
 * copies the integer block as it is but scales the float block once, so that compensateFloats
 * needs no scaling per sample. compensate follows the format that load set, and both paths work
 * out temperature first because pressure depends on it.
 */
#include "sensfirm/Vnx/pressure/BMP284Coefficients.h"

#include <cstring>

void BMP284Coefficients::load(Format format, const std::array<std::uint8_t, kMostBytes>& bytes) {
  format_ = format;
  if (format == kInteger) {
    std::memcpy(&integers_, bytes.data(), sizeof integers_);
    return;
  }
  FloatBlock b;
  std::memcpy(&b, bytes.data(), sizeof b);
  // Powers of two bring the stored integers to their real size. p1 and p2 are also stored with a
  // bias: a raw p1 of 20480 becomes 4096 / 2^20, or 0.00390625.
  floats_ = {.t1 = b.t1 * 0x1p8f,
             .t2 = b.t2 * 0x1p-30f,
             .t3 = b.t3 * 0x1p-48f,
             .p1 = (b.p1 - 16384) * 0x1p-20f,
             .p2 = (b.p2 - 16384) * 0x1p-29f,
             .p3 = b.p3 * 0x1p-32f,
             .p4 = b.p4 * 0x1p-37f,
             .p5 = b.p5 * 0x1p3f,
             .p6 = b.p6 * 0x1p-6f,
             .p7 = b.p7 * 0x1p-8f,
             .p8 = b.p8 * 0x1p-15f,
             .p9 = b.p9 * 0x1p-48f,
             .p10 = b.p10 * 0x1p-48f,
             .p11 = b.p11 * 0x1p-65f};
}

BMP284Coefficients::Air BMP284Coefficients::compensate(std::uint32_t temperature, std::uint32_t pressure) const {
  if (format_ == kInteger) return compensateIntegers(temperature, pressure);
  // Raw values of 24 bits fit a float's significand, so the conversion is exact.
  return compensateFloats(static_cast<float>(temperature), static_cast<float>(pressure));
}

BMP284Coefficients::Air BMP284Coefficients::compensateIntegers(double t, double p) const {
  const IntegerBlock& c = integers_;
  // With t 524288, t1 16384, t2 8000 and t3 0, fine is 16 * 8000 = 128000, which gives 25 °C.
  const double x = t / 131072 - c.t1 / 8192.0;
  const double fine = (t / 16384 - c.t1 / 1024.0) * c.t2 + x * x * c.t3;
  const double temperature = fine / 5120;

  // Zero at 25 °C, where b is simply p1 and offset is 16 * p4.
  const double a = fine / 2 - 64000;
  const double b = ((c.p2 * a + c.p3 * a * a / 524288) / 524288 / 32768 + 1) * c.p1;
  // Guards the division below; a p1 of 0 leads here.
  if (b == 0) return {temperature, 0};
  const double offset = (c.p4 * 65536.0 + (c.p6 * a * a / 32768 + c.p5 * a * 2) / 4) / 4096;
  const double first = (1048576 - p - offset) * 6250 / b;
  const double cube = first / 256 * (first / 256) * (first / 256);
  const double rest = c.p9 * first * first / 2147483648.0 + c.p8 * first / 32768 + c.p10 * cube / 131072 + c.p7;
  return {temperature, first + rest / 16};
}

BMP284Coefficients::Air BMP284Coefficients::compensateFloats(float raw, float p) const {
  const Floats& c = floats_;
  const float d = raw - c.t1;
  const float t = d * c.t2 + d * d * c.t3;
  const float constant = c.p5 + t * (c.p6 + t * (c.p7 + t * c.p8));
  const float linear = c.p1 + t * (c.p2 + t * (c.p3 + t * c.p4));
  const float square = c.p9 + t * c.p10;
  // A cubic in the raw pressure, whose lower three coefficients vary with temperature.
  return {t, constant + p * (linear + p * (square + p * c.p11))};
}
