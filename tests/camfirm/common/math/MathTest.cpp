/*
 * Pins down the edge cases of the integer, fixed-point, lookup and register field helpers, where
 * plain C++ would be undefined, wrap or lose bits.
 */
#include <gtest/gtest.h>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"
#include "hardware/RegisterField.h"

namespace {

TEST(Arithmetic, DivisionAndShiftsAreDefinedForEveryOperand) {
  EXPECT_EQ(Quotient(7u, 0), 0u);
  EXPECT_EQ(Quotient(-7, 2), -3);
  // The true quotient, 2^31, doesn't fit, so the operand comes back.
  EXPECT_EQ(Quotient(INT32_MIN, -1), INT32_MIN);
  EXPECT_EQ(Remainder(7, 0), 7);
  // Adding the divisor before dividing would wrap here.
  EXPECT_EQ(QuotientUp(UINT32_MAX, 2), 0x8000'0000u);
  EXPECT_EQ(QuotientNearest(7u, 2), 4u);
  EXPECT_EQ(QuotientNearest(7u, 3), 2u);
  EXPECT_EQ(ShiftLeft(1u, 32), 0u);
  EXPECT_EQ(ShiftRight(~0u, 200), 0u);
  EXPECT_EQ(ShiftRight(-5, 40), -1);
}

TEST(Arithmetic, ConversionsSaturateAndTakeNanAsZero) {
  EXPECT_EQ(Saturate<std::int32_t>(NAN), 0);
  EXPECT_EQ(Saturate<std::int32_t>(2147483648.0f), INT32_MAX);
  EXPECT_EQ(Saturate<std::uint16_t>(-3.5), 0);
  EXPECT_EQ(Saturate<std::int8_t>(UINT64_MAX), 127);
  EXPECT_EQ(RoundAway(-2.5f), -3);
  EXPECT_EQ(RoundEven(-2.5f), -2);
}

TEST(FixedPoint, ProductsUseSixtyFourBitsAndRoundingKeepsTheSign) {
  // 0x1'8000 is 1.5 with 16 fraction bits; the raw product needs more than 32 bits.
  EXPECT_EQ(FixedMultiply<16>(4'000'000u, 0x1'8000), 6'000'000u);
  // -0x180 is -1.5, and the half goes upwards.
  EXPECT_EQ(FixedRound<8>(-0x180), -1);
  EXPECT_EQ(FixedRound<8>(UINT32_MAX), 0x100'0000u);
  EXPECT_EQ(SignExtend<13>(0x1fff), -1);
}

TEST(Lookup, CurvesFallAsWellAsRiseAndAreLevelBeyondTheirEnds) {
  constexpr std::uint32_t xs[] = {10, 20, 20, 50};
  constexpr std::uint16_t ys[] = {900, 100, 300, 600};
  // Two points at x = 20 make a step, and the later one counts. At 13: 900 - 800 * 3 / 10 = 660.
  for (const auto& [x, y] : {std::pair{0u, 900}, {13, 660}, {20, 300}, {30, 400}, {99, 600}})
    EXPECT_EQ(PiecewiseLinear(xs, ys, x), y) << x;

  constexpr int grid[] = {0, 8, 16, 4, 12, 40};
  // The rows give 10 and 19 at column 1.25, and halfway between them is 14.5.
  EXPECT_FLOAT_EQ(BilinearAt(grid, 3, 2, 1.25f, 0.5f), 14.5f);
  EXPECT_FLOAT_EQ(BilinearAt(grid, 3, 2, NAN, 7), 4);
}

TEST(RegisterField, AWriteKeepsTheNeighbouringBits) {
  // The value is cut to the field's eight bits, 0x5a.
  EXPECT_EQ(FieldBits(4, 11).With(0xffff'ffff, 0x15a), 0xffff'f5afu);
  EXPECT_EQ(FieldBits(0, 31).Get(0x8000'0001), 0x8000'0001u);
}

}  // namespace
