/*
 * Checks the coefficients and lookup tables that AlgoMisc and AlgoMiscTq11 compute for scaling,
 * noise reduction, highlights and tone grids. The tests share the two constant calculators and
 * give them small inputs whose results can be worked out by hand, often in fixed point with 4096
 * or 8192 as one.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/misc/sGdcCfg.h"

namespace {

const AlgoMisc base;
const AlgoMiscTq11 calculator;

// An entry stores all phases of one tap before the next tap, so the taps of one phase lie phases
// apart.
int phaseSum(const std::int16_t* entry, int phases, int phase) {
  int sum = 0;
  for (int tap = 0; tap < 9; ++tap) sum += entry[tap * phases + phase];
  return sum;
}

TEST(AlgoMisc, ScalerTapsFollowTheRatioAndKeepTheBrightness) {
  // Ratios count in 1/65536, so 0x10000 is 1 : 1. The values 120030 and 120161, or 1.8315 and
  // 1.8335, lie on both sides of a limit between two sets.
  const struct {
    std::uint32_t ratio;
    int backEnd, fscl;
  } cases[] = {{0xffff, 0, 1}, {0x10000, 1, 0},  {0x10001, 2, 2},  {120030, 8, 9},
               {120161, 9, 9}, {150000, 11, 12}, {0x40000, 13, 14}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.ratio);
    std::int8_t index;
    for (const std::int16_t* taps : {base.GetBESCoeffs(c.ratio, index), base.GetBESCoeffs4Taps(c.ratio, index)}) {
      EXPECT_EQ(index, c.backEnd);
      for (int phase = 1; phase < 8; ++phase) EXPECT_EQ(phaseSum(taps, 8, phase), 8192);
      EXPECT_GE(phaseSum(taps, 8, 0), 9135);
      EXPECT_LE(phaseSum(taps, 8, 0), 12288);
    }
    EXPECT_EQ(base.GetBESCoeffs4Taps(c.ratio, index)[6 * 8 + 3], 0);
    const std::int16_t* taps = base.GetFSCLCoeffs(c.ratio, index);
    EXPECT_EQ(index, c.fscl);
    for (int phase = 0; phase < 16; ++phase) EXPECT_EQ(phaseSum(taps, 16, phase), 8192);
    // Phases 3 and 13 lie equally far from a whole pixel, as 13 = 16 - 3, so the middle tap
    // agrees.
    EXPECT_EQ(taps[4 * 16 + 3], taps[4 * 16 + 13]);
  }
}

TEST(AlgoMisc, ATileNeedsTheLinesThatTheDistortionSpans) {
  sGdcCfg lens;
  lens.pitch = 2;
  EXPECT_EQ(base.CalcMaxInputTileLines(801, 601, &lens), 0u);
  // The corner is 500 pixels or 1 mm out, where 1 % + 2 x 4.5 % displace it by 500 - 500 / 1.1.
  lens.model[0].polynomial[1][1] = 1;
  lens.model[1].polynomial[1][2] = 4.5;
  lens.weight = 2;
  // The corner moves by 45.45 pixels, which round up to 46 lines.
  EXPECT_EQ(base.CalcMaxInputTileLines(801, 601, &lens), 46u);
}

TEST(AlgoMisc, TheSecondNoiseMatrixUndoesConversionAndWhiteBalance) {
  const std::int16_t matrix[] = {4096, 2048, 0, 0, 4096, 0, 0, -4096, 8192};
  // The inverse's middle row is divided by the mean of 4000 and 4192, which is 4096 or one; the
  // first row is divided by 2 and the third by 0.5.
  const std::uint16_t gains[] = {4000, 8192, 2048, 4192};
  std::array<std::int16_t, 9> inverse;
  base.CalcMBNRCSC2Coeffs(matrix, gains, inverse.data());
  EXPECT_EQ(inverse, (std::array<std::int16_t, 9>{2048, -1024, 0, 0, 4096, 0, 0, 4096, 4096}));
}

TEST(AlgoMisc, NoiseKernelsAreGaussian) {
  using Kernel = std::array<std::int8_t, 9>;
  Kernel first{}, second{1, 1, 1, 1};
  calculator.CalcMBNRNFCoeff(8 * 256, 128, 0, 4, 0, false, first.data(), second.data());  // sigma 1.3
  EXPECT_EQ(first, (Kernel{64, 48, 35}));
  // The fourth entry keeps its 1: this call writes only three.
  EXPECT_EQ(second, (Kernel{0, 0, 0, 1}));
  calculator.CalcMBNRNFCoeff(256, 128, 0, 1, 1, false, first.data(), second.data());  // sigma 1.2
  // One quadrant, centre first: row r and column c hold 64 x exp(-(r x r + c x c) / 2.88), so row
  // 1, column 1 gives 32.
  EXPECT_EQ(first, (Kernel{64, 45, 16, 45, 32, 11, 16, 11, 4}));
  EXPECT_EQ(second, (Kernel{64}));
}

TEST(AlgoMisc, InverseDeviationsHaveAnExponentAndAMantissa) {
  std::uint32_t deviations[65] = {131072, 16384, 524288, 0}, words[65];
  calculator.CalcMsMBNRinvStdMemValue(deviations, words, 64);
  // The bits from 16 up hold the exponent of 2^17 / deviation in six bits: 2^14 gives 3 and 2^19
  // gives -2, or 0x3e. Zero has no inverse and gets exponent 31 with a full mantissa.
  EXPECT_EQ(std::vector(words, words + 4), (std::vector<std::uint32_t>{0, 0x30000, 0x3e0000, 0x1fffff}));

  // At entry 10 the terms are 0.5 x 1 x 10, 0.25 x 2 x 20 and 0.125 x 4 x 40, which make 22.91.
  float rising[65];
  std::iota(rising, rising + 65, 0);
  const std::uint16_t gains[] = {4096, 8192, 16384};
  const std::int16_t weights[] = {1024, 2048, 512};
  calculator.CalcMBNRinvStdMemValue(rising, words, 128, gains, weights);
  EXPECT_NEAR(words[10], 0x3b0000 + (32 / std::sqrt(525.0) - 1) * 65536, 1);
}

TEST(AlgoMisc, HighlightTablesRiseAboveTheirStart) {
  std::uint16_t blend[129], a[289], b[289], c[289], clip[325];
  calculator.CalcHRInBlendLUT(blend, 0.5f);
  // From entry 64 on the blend falls along a parabola at first: a quarter of the way to the end it
  // is 4096 x (1 - 2 / 16) = 3584.
  EXPECT_EQ((std::vector{blend[64], blend[80], blend[96], blend[128]}),
            (std::vector<std::uint16_t>{4096, 3584, 2048, 0}));
  calculator.CalcHRrcvLUT(a, b, c, 0.5f);
  EXPECT_EQ(c[5 * 17 + 14], 3584);
  calculator.CalcHRSoftClipLUT(clip, 0.5f);
  EXPECT_EQ(clip[129], 32768);
  EXPECT_NEAR(clip[65 + 32], 32768 / (0.5 + (3 + 3 * std::exp(-2)) / 4), 1);
  EXPECT_LT(clip[32], 16384);
}

struct Grid {
  Grid() {
    // The last of the 257 points would be 65536, which does not fit into 16 bits.
    for (int i = 0; i < 257; ++i) config.inputCurve[i] = config.outputCurve[i] = std::min(256 * i, 65535);
    // Cell 9 rises half as steeply as the identity with its 2048 per entry, the other cells almost
    // as steeply.
    for (std::size_t i = 0; i < curves.size(); ++i) curves[i] = i % 33 * (i / 33 == 9 ? 1024 : 2040);
  }
  std::vector<std::uint16_t> curves = std::vector<std::uint16_t>(48 * 33), out = curves;
  AlgoMisc::sCalcHPPGridLutConfig config{8, 6, curves.data(), 8 * 33 * 2, {}, {}, 4096, false, false, true, false};
};

TEST(AlgoMisc, TheGridHoldsEachCellsSlopeUpToItsMaximum) {
  Grid grid;
  base.CalcHPPGridLut(&grid.config, 8 * 33 * 2, grid.out.data(), nullptr, 0, false, false);
  // A slope of one is stored as 1024, so 2040 / 2048 gives 1020 and cell 9 gives 512.
  EXPECT_EQ(grid.out[8], 1020);
  EXPECT_EQ(grid.out[9 * 33 + 8], 512);

  calculator.CalcHPPGridLut(&grid.config, 8 * 33 * 2, grid.out.data(), nullptr, 64, true, false);
  EXPECT_EQ(grid.out[8], 663);
  const std::uint16_t* half = &grid.out[9 * 33];
  EXPECT_EQ((std::vector{half[14], half[15], half[16]}), (std::vector<std::uint16_t>{333, 166, 3}));

  calculator.CalcHPPGridLut(&grid.config, 8 * 33 * 2, grid.out.data(), nullptr, 8, false, false);
  EXPECT_EQ(half[20], 1024);
}

TEST(AlgoMisc, TheMixingTableIsReadThroughTheInverseOfTheCurves) {
  Grid grid;
  std::uint16_t lut[257], out[257];
  for (int i = 0; i < 257; ++i) lut[i] = 100 * i;
  base.CalcSBMwMixLut(nullptr, grid.config.outputCurve, &grid.curves[9 * 33], lut, out);
  // The curve of cell 9 halves its input, so its inverse doubles: entry 10 reads lut[20] = 2000.
  EXPECT_EQ((std::vector{out[10], out[256]}), (std::vector<std::uint16_t>{2000, 32768}));
}

}  // namespace
