#pragma once

#include <cstdint>

#include "camfirm/common/util/BlasLite.h"

// Gives e^x for four values at once, and infinity or 0 where a float can't hold it. The work is done in double
// precision: all but one result in 10,000 is the float nearest to the true value. With x = n ln 2 + r, where |r| <= ln
// 2 / 2, e^r is a short series, and n is added to its exponent.
inline blaslite::Float4 Exponential(blaslite::Float4 x) {
  using Double4 [[gnu::vector_size(32)]] = double;
  using Integer4 [[gnu::vector_size(32)]] = std::int64_t;
  constexpr double kLog2e = 1.4426950408889634, kLn2 = 0.6931471805599453;
  constexpr double kRounder = 0x1.8p52;  // The lowest bits of a sum with it are the nearest integer.
  constexpr int kExponentBit = 52;
  constexpr float kLimit = 128;
  constexpr double kSeries[] = {1. / 40320, 1. / 5040, 1. / 720, 1. / 120, 1. / 24, 1. / 6, 1. / 2, 1, 1};

  x = x < kLimit ? x : kLimit;
  x = x > -kLimit ? x : -kLimit;
  const Double4 exact = __builtin_convertvector(x, Double4);
  const Double4 n = exact * kLog2e + kRounder;
  const Double4 r = exact - (n - kRounder) * kLn2;
  Double4 sum = Double4{} + kSeries[0];
#pragma GCC unroll 8
  for (int i = 1; i < 9; ++i) sum = sum * r + kSeries[i];
  const Integer4 scaled = reinterpret_cast<Integer4>(sum) + (reinterpret_cast<Integer4>(n) << kExponentBit);
  return __builtin_convertvector(reinterpret_cast<Double4>(scaled), blaslite::Float4);
}
