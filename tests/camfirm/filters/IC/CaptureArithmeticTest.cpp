/*
 * Checks five calculations of the capture filter on fixed inputs: dividing a gain among stages,
 * averaging black levels, building a range expansion curve, binning a defect table, and finding
 * ringing in position samples. The tests share no state. Gains have eight fractional bits, so
 * 0x100 is one.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "camfirm/bases/RangeExpansion.h"
#include "camfirm/filters/IC/BlackLevel.h"
#include "camfirm/filters/IC/DefectBinning.h"
#include "camfirm/filters/IC/GainSplit.h"
#include "camfirm/filters/IC/NoGelDetector.h"

namespace ic {
namespace {

TEST(GainSplit, KeepsTheProductAndPrefersAnalogGain) {
  const struct {
    Gains in;
    std::uint32_t minIsp;
    Gains out;
  } cases[] = {
      {{0, 0, 0}, 0, {0x100, 0x100, 0x100}},
      {{0x3c0, 0x100, 0x100}, 0, {0x300, 0x140, 0x100}},      // The sensor has only whole gains.
      {{0x1000, 0x180, 0x100}, 0, {0x800, 0x300, 0x100}},     // Beyond the analog limit,
      {{0x4000, 0x100, 0x180}, 0, {0x800, 0x400, 0x300}},     // and beyond that of the ISP.
      {{0x600, 0x100, 0x100}, 0x200, {0x300, 0x200, 0x100}},  // The ISP's gain is raised to its minimum,
      {{0x180, 0x100, 0x100}, 0x200, {0x100, 0x180, 0x100}},  // as far as the analog gain allows.
  };
  // The callback stands for the sensor's rounding, here down to whole gains. 0x3c0 is 3.75: the
  // sensor gives 3 and the ISP the remaining 1.25, which is 0x140.
  for (const auto& c : cases)
    EXPECT_EQ(GainsSplit(c.in, c.minIsp, {0x800, 0x400}, [](std::uint16_t gain) { return gain & 0xff00; }), c.out)
        << c.in.analog;

  EXPECT_EQ(TotalGainSplit(0x2000, {0x800, 0xffff}), (Gains{0x800, 0x400, 0x100}));
  EXPECT_EQ(TotalGainSplit(0x3000, {0x800, 0x400}), (Gains{0x800, 0x400, 0x180}));
}

TEST(BlackLevelHistory, AveragesUntilTheGainJumps) {
  BlackLevelHistory history;
  history.Add({10, -10, 0, 0, 100}, 0x100);
  history.Add({13, -13, 0, 0, 200}, 0x180);
  // Halves round away from zero, so 11.5 gives 12 and -11.5 gives -12. The argument is a shift
  // applied before rounding: 1 gives 23, not 24.
  EXPECT_EQ(history.Average(0), (BlackLevelHistory::Levels{12, -12, 0, 0, 150}));
  EXPECT_EQ(history.Average(1), (BlackLevelHistory::Levels{23, -23, 0, 0, 300}));
  history.Add({40, 0, 0, 0, 0}, 0x241);
  EXPECT_EQ(history.Average(-1)[0], 20);

  history.LengthSet(2);
  for (int level : {1, 50, 70}) history.Add({level, 0, 0, 0, 0}, 0x241);
  EXPECT_EQ(history.Average(0)[0], 60);
}

TEST(RangeExpansion, StartsAtTheOffsetAndSaturates) {
  std::uint32_t curve[257];
  GenerateRangeExpansionCurve(curve, 257, 300, 1.5f);
  EXPECT_EQ(curve[1], 0u);
  // Entry i stands for the input 256 * i, so this is (512 - 300) * 1.5.
  EXPECT_EQ(curve[2], 318u);
  EXPECT_EQ(curve[256], 65535u);
}

TEST(DefectBinning, HalvesMergesAndSorts) {
  const auto at = [](std::uint32_t x, std::uint32_t y) { return x | y << 13; };
  // (2, 2) and (3, 3) both halve to (1, 1) and merge. The order is by row first, as y has the
  // upper bits.
  std::uint32_t table[] = {at(8191, 4), at(2, 2) | 0xab000000, at(4000, 1), at(3, 3)};
  ASSERT_EQ(DefectsBin(table), 3u);
  EXPECT_EQ(table[0], at(2000, 0));
  EXPECT_EQ(table[1], at(1, 1));
  EXPECT_EQ(table[2], at(4095, 2));
}

TEST(NoGelDetector, FiresOnlyForStrongRingingWithinItsBand) {
  const struct {
    double period, amplitude;
    bool rings;
  } cases[] = {{13.3, 100, true}, {13.3, 15, false}, {40.3, 100, false}, {6.3, 100, false}};
  for (const auto& c : cases) {
    OisSampleRing still, moving;
    moving.position = 77;
    moving.sum = 500.5f * OisSampleRing::kSamples;
    // Filling starts just behind position, so the sine runs from the oldest sample to the newest
    // across the wrap.
    for (int i = 0; i < OisSampleRing::kSamples; ++i)
      moving.samples[(78 + i) % OisSampleRing::kSamples] = 500 + c.amplitude * std::sin(2 * M_PI * i / c.period);
    EXPECT_EQ(IsOisRinging(moving, still), c.rings) << c.period;
    EXPECT_EQ(IsOisRinging(still, moving), c.rings) << c.period;
  }
}

}  // namespace
}  // namespace ic
