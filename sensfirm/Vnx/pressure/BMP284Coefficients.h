/*
 * Holds the coefficients in either of two layouts and hides the choice behind compensate. The
 * caller reads size(format) bytes from firstRegister(format), hands them to load, and must then
 * pass raw values of the width that format() implies.
 */
#pragma once

#include <array>
#include <cstdint>

// Turns the raw values of a chip into temperature and pressure, with what its maker has measured and stored in it.
class BMP284Coefficients {
 public:
  enum Format : std::uint8_t { kInteger = 0, kFloat = 1 };  // raw values have 20 or 24 bits
  struct Air {
    double temperature;  // °C
    double pressure;     // Pa
  };
  static constexpr std::uint32_t kMostBytes = 26;

  static constexpr std::uint8_t firstRegister(Format format) { return format == kInteger ? 139 : 140; }
  // Each size is one byte more than its block, 26 for 25 and 22 for 21; load ignores the last
  // byte.
  static constexpr std::uint32_t size(Format format) { return format == kInteger ? kMostBytes : 22; }

  void load(Format format, const std::array<std::uint8_t, kMostBytes>& bytes);
  Format format() const { return format_; }
  Air compensate(std::uint32_t temperature, std::uint32_t pressure) const;

 private:
  // The fields mirror the register bytes, so their order and widths must not change. Without
  // packing, p1 of the float block would move from byte 5 to byte 6.
  struct [[gnu::packed]] IntegerBlock {
    std::uint16_t t1;
    std::int16_t t2, t3;
    std::uint16_t p1;
    std::int16_t p2, p3, p4, p5, p6, p7, p8, p9;
    std::int8_t p10;
  };
  struct [[gnu::packed]] FloatBlock {
    std::uint16_t t1, t2;
    std::int8_t t3;
    std::int16_t p1, p2;
    std::int8_t p3, p4;
    std::uint16_t p5, p6;
    std::int8_t p7, p8;
    std::int16_t p9;
    std::int8_t p10, p11;
  };
  static_assert(sizeof(IntegerBlock) == 25 && sizeof(FloatBlock) == 21);
  struct Floats {
    float t1, t2, t3;
    float p1, p2, p3, p4, p5, p6, p7, p8, p9, p10, p11;
  };

  Air compensateIntegers(double t, double p) const;
  Air compensateFloats(float t, float p) const;

  Format format_ = kInteger;
  // Until load runs, the zeros yield 0 °C and 0 Pa.
  IntegerBlock integers_ = {};
  Floats floats_ = {};
};
