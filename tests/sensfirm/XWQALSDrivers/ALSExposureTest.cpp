#include "sensfirm/XWQALSDrivers/ALSExposure.h"

#include <gtest/gtest.h>

#include "tests/sensfirm/XWQALSDrivers/CalibrationBlock.h"

namespace {

using Change = ALSExposure::Change;

class ALSExposureTest : public testing::Test {
 protected:
  ALSExposureTest() {
    const CalibrationBlock block;
    calibration.load(&block, sizeof block);
    exposure.calibrated();
    exposure.restart(400'000);
    exposure.updateThresholds();
  }

  static ALSCounts all(std::uint16_t count) {
    ALSCounts counts;
    counts.fill(count);
    return counts;
  }
  Change see(const ALSCounts& counts) { return exposure.adapt(counts, false); }

  void lowerGain() {
    exposure.gain = 8;
    EXPECT_EQ(see(all(60'000)), Change::kGain);
    EXPECT_EQ(exposure.gain, 7);
    exposure.updateThresholds();
    exposure.takeSnapshot(all(100));
  }

  ALSCalibration calibration;
  ALSLog log;
  ALSExposure exposure{calibration, log};
};

TEST_F(ALSExposureTest, ALoweredGainIsRaisedWhenItHasBecomeDarker) {
  lowerGain();
  EXPECT_EQ(see(all(100)), Change::kNone);
  EXPECT_EQ(see(all(95)), Change::kNone);
  EXPECT_EQ(see(all(94)), Change::kGain);
  EXPECT_EQ(exposure.gain, 8);
}

TEST_F(ALSExposureTest, ALoweredGainIsRaisedAfterFiveRefusals) {
  lowerGain();
  for (int i = 0; i < 5; ++i) EXPECT_EQ(see(all(100)), Change::kNone) << i;
  EXPECT_EQ(see(all(100)), Change::kGain);
}

TEST_F(ALSExposureTest, DarknessIsIntegratedForLonger) {
  exposure.gain = ALSCalibration::kHighestGain;
  const struct {
    std::uint16_t count;
    bool isSaturated;
    std::uint32_t time;  // microseconds
  } kSteps[] = {{10, false, 550'000}, {10, false, 700'000}, {10, false, 700'000},
                {90, false, 700'000}, {91, false, 550'000}, {91, true, 400'000}};
  for (const auto& step : kSteps) {
    const std::uint32_t before = exposure.integrationTime();
    EXPECT_EQ(exposure.adapt(all(step.count), step.isSaturated), step.time == before ? Change::kNone : Change::kTime);
    EXPECT_EQ(exposure.integrationTime(), step.time) << step.count;
  }
  EXPECT_EQ(exposure.gain, ALSCalibration::kHighestGain);
}

// One channel is bright, the others are dark.
TEST_F(ALSExposureTest, NothingIsRaisedThatWouldOverflow) {
  ALSCounts counts = all(10);
  const auto seeBright = [&](std::uint16_t count) {
    counts[2] = count;
    return see(counts);
  };
  exposure.gain = 8;
  see(all(100));  // in range: from now on the gain may be raised at once
  EXPECT_EQ(seeBright(30'000), Change::kNone);
  EXPECT_EQ(seeBright(29'000), Change::kGain);
  EXPECT_EQ(seeBright(43'000), Change::kNone);
  EXPECT_EQ(seeBright(42'000), Change::kTime);
  EXPECT_EQ(seeBright(47'000), Change::kNone);
  EXPECT_EQ(seeBright(46'000), Change::kTime);
}

}  // namespace
