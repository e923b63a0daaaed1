#pragma once

#include <cstdint>

#include "camfirm/common/math/Arithmetic.h"

// A sensor's black and white levels, widened to 16 bits, and the gain that stretches what lies between them over the
// whole range.
struct BlackLevelRange {
  static constexpr std::uint32_t kBits = 16;

  // The levels have `bits` bits, at most kBits. White is widened by repeating its top bits.
  constexpr BlackLevelRange(std::uint32_t blackLevel, std::uint32_t secondBlackLevel, std::uint32_t whiteLevel,
                            std::uint32_t bits)
      : black(blackLevel << (kBits - bits)), secondBlack(secondBlackLevel << (kBits - bits)) {
    const std::uint32_t white = whiteLevel << (kBits - bits) | ShiftRight(whiteLevel, 2 * bits - kBits);
    reciprocal = Quotient(std::uint64_t{1} << 32, white - black + 1);
  }

  constexpr std::uint16_t Stretched(std::uint16_t gain) const { return gain * reciprocal >> kBits; }

  std::uint32_t black;
  std::uint32_t secondBlack;
  std::uint32_t reciprocal = 0;  // 2^32 over the number of levels from black to white
};
