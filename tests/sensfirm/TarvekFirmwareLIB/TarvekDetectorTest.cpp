#include "sensfirm/TarvekFirmwareLIB/TarvekDetector.h"

#include <gtest/gtest.h>

#include <cmath>

#include "sensfirm/TarvekFirmwareLIB/TarvekMeasurement.h"

namespace {

constexpr std::uint64_t kPeriod = 16'667;

class TarvekDetectorTest : public testing::Test {
 protected:
  TarvekDetectorTest() { detector.setUp({}, 0); }

  const TarvekScanRecord& scan(float signal, float distance = 200) {
    next.time += kPeriod;
    next.signal = signal;
    next.distance = distance;
    detector.process(next);
    return detector.record();
  }
  const TarvekScanRecord& scans(int count, float signal, float distance = 200) {
    while (count--) scan(signal, distance);
    return detector.record();
  }
  void expectFlag(TarvekDetector::Flag flag, bool on = true) {
    EXPECT_EQ((detector.record().flags & flag) != 0, on) << flag;
  }

  TarvekDetector detector;
  TarvekDetector::Scan next = {.time = 1'000'000,
                               .elapsed = kPeriod,
                               .temperature = 10,
                               .duration = 10'000,
                               .chirps = 8,
                               .isEco = false,
                               .isSingleChirp = false,
                               .allowsSingleChirp = true,
                               .isTracked = true,
                               .isActive = true,
                               .hasLargeDrop = false,
                               .signal = 0,
                               .reference = 10,
                               .level = 1000,
                               .distance = 200};
};

TEST_F(TarvekDetectorTest, IsSetUpFromTheFirstValues) {
  EXPECT_NEAR(detector.record().scale, 1.1399, 1e-4);
  EXPECT_NEAR(detector.record().decayReference, 110.49 - 10, 0.01);
  EXPECT_NEAR(detector.model().evaluate(965.6f, 100).loss, 0.0394, 1e-6);
}

TEST_F(TarvekDetectorTest, SeesWhatComesNearUntilItGoes) {
  EXPECT_EQ(scan(100).baseline, 100);
  EXPECT_EQ(detector.record().adaptation, 0);
  EXPECT_EQ(scans(5, 100).distance, 300);
  expectFlag(TarvekDetector::kBelow);
  EXPECT_FALSE(detector.isDetected());

  EXPECT_NEAR(scans(3, 600, 40).distance, 46, 1);  // without the baseline's part
  EXPECT_TRUE(detector.isDetected());
  EXPECT_GT(detector.record().holdDistance, 90);
  scans(3, 600, 90);
  EXPECT_FALSE(detector.isDetected());
  scans(3, 600, 70);
  EXPECT_FALSE(detector.isDetected());
  scans(3, 600, 40);
  scans(3, 600, 70);  // farther than it had to come, but it stays
  EXPECT_TRUE(detector.isDetected());
  scan(100);
  EXPECT_FALSE(detector.isDetected());
}

TEST_F(TarvekDetectorTest, TheBaselineFollowsQuicklyDownAndSlowlyUp) {
  scan(100);
  EXPECT_EQ(scan(60).baseline, 80);
  expectFlag(TarvekDetector::kLowered);
  EXPECT_NEAR(scan(90).baseline, 80 + 10 * kPeriod / 1e6, 1e-4);
  expectFlag(TarvekDetector::kRaised);
  next.isTracked = false;
  EXPECT_NEAR(scan(10).baseline, 80.17, 0.01);
}

TEST_F(TarvekDetectorTest, AHighBaselineNeedsCloserThings) {
  scan(200);
  scan(200);
  expectFlag(TarvekDetector::kAlternative);
  EXPECT_EQ(detector.record().nearDistance, 30);
  EXPECT_EQ(detector.record().holdDistance, 80);
}

TEST_F(TarvekDetectorTest, AdaptingWaitsForFullScans) {
  next.isEco = true;
  scans(10, 100);
  EXPECT_EQ(detector.record().adaptation, 1);
  EXPECT_TRUE(detector.isHolding());
  next.isEco = false;
  scan(100);
  EXPECT_EQ(detector.record().adaptation, 0);
  EXPECT_FALSE(detector.isHolding());
}

TEST_F(TarvekDetectorTest, AnotherCalibrationNeedsAnotherBaseline) {
  scans(3, 100);
  next.isTracked = false;
  detector.setUp({}, next.time + kPeriod / 2);  // while a scan is under way
  EXPECT_TRUE(detector.isFast());
  EXPECT_EQ(scan(100).adaptation, 1);
  EXPECT_TRUE(detector.isFast());
  next.isTracked = true;
  EXPECT_EQ(scan(50).baseline, 50);
  EXPECT_FALSE(detector.isFast());
}

TEST_F(TarvekDetectorTest, WeakSignalsAreAveragedUntilTheyAreCertain) {
  next.reference = 300;  // the signal's ratio to it is low
  EXPECT_EQ(scan(100).adaptation, 1);
  int count = 1;
  while (scan(100).adaptation) ++count;
  EXPECT_GT(count, 2);
  EXPECT_LE(detector.record().baselineNoise, 1);
  EXPECT_NEAR(detector.record().baseline, 100, 0.01);
  const TarvekDetector::Events events = detector.takeEvents();
  ASSERT_EQ(events.count, 1u);
  EXPECT_EQ(events.list[0].id, 28);
  EXPECT_EQ(events.list[0].value, static_cast<std::uint32_t>(count + 1));
}

TEST_F(TarvekDetectorTest, WaitsForSingleChirpsOnlyWhenTheyMayCome) {
  next.reference = 1000;  // too much noise for eight
  scans(100, 100);
  EXPECT_TRUE(detector.wantsSingleChirp());
  EXPECT_EQ(detector.record().adaptation, 1);
  next.allowsSingleChirp = false;
  scans(100, 100);
  EXPECT_FALSE(detector.wantsSingleChirp());
  EXPECT_EQ(detector.record().adaptation, 0);
  EXPECT_NEAR(detector.record().baseline, 100, 0.01);
}

TEST_F(TarvekDetectorTest, NoiseOfWeakSignalsLeavesTheBaseline) {
  next.reference = 300;
  while (scan(100).adaptation) continue;
  const float baseline = detector.record().baseline;
  EXPECT_EQ(scan(90).baseline, baseline);
  EXPECT_EQ(scan(110).baseline, baseline);
  EXPECT_LT(scan(70).baseline, baseline - 5);
  const float lower = detector.record().baseline;
  next.hasLargeDrop = true;
  EXPECT_EQ(scan(50).baseline, lower);
}

TEST_F(TarvekDetectorTest, AConfirmedDetectionThatFadesStartsAnew) {
  scan(100);
  scans(5, 2000, 12);
  expectFlag(TarvekDetector::kConfirmed);
  scans(3, 400, 200);
  EXPECT_TRUE(detector.isDetected());  // however far it seems
  scan(90);
  EXPECT_FALSE(detector.isDetected());
  expectFlag(TarvekDetector::kFast);
  EXPECT_EQ(detector.record().baseline, 90);
}

TEST_F(TarvekDetectorTest, AConfirmedDetectionDecaysFasterTheWeakerItIs) {
  constexpr double kScale = 1.1399;  // of the signal above the baseline
  scan(100);
  EXPECT_EQ(scans(5, 2000, 12).decay, 1200);
  expectFlag(TarvekDetector::kBadHistory, false);
  float before = scans(3, 160, 12).decay;
  EXPECT_NEAR(before - scan(160, 12).decay, 1200 * 16.667 / (201 + 1000 * 60 * kScale / 100.49) + 1, 0.1);

  // Something that has been near for long is let go more slowly, but already at a stronger signal.
  EXPECT_EQ(scans(600, 2000, 12).decay, 2000);
  expectFlag(TarvekDetector::kBadHistory);
  before = scans(3, 300, 12).decay;
  EXPECT_NEAR(before - scan(300, 12).decay, 2000 * 16.667 / (501 + 1500 * 200 * kScale / 250) + 1, 0.1);
}

TEST_F(TarvekDetectorTest, ClientsHaveALimitOfTheirOwn) {
  scan(100);
  const struct {
    float signal;
    bool isNear;
  } kSteps[] = {{1500, false}, {1700, true}, {1300, true}, {1000, false}, {1300, false}};
  for (const auto& step : kSteps) {
    next.signal = step.signal;
    detector.applyClientHysteresis(next);
    EXPECT_EQ(detector.isNearClient(), step.isNear) << step.signal;
  }
  next.signal = 1700;
  detector.applyClientHysteresis(next);
  detector.clearClient();
  EXPECT_EQ(detector.record().clientFlag, 0);
}

TEST(TarvekMeasurementTest, SignalsAreTakenBackToTheGainOfTheCalibration) {
  TarvekCalibration calibration;
  calibration.gainParts[0] = 12;
  calibration.gainParts[1] = 8;
  TarvekMeasurement measurement{};
  measurement.signals = {1207, 120.7f, 2414, 241.4f};
  measurement.sum = 2655.4f;
  measurement.compensateGain(30, calibration);  // ten steps of 2.07 %
  EXPECT_NEAR(measurement.signal(), 1000, 0.01);
  EXPECT_NEAR(measurement.reference(), 100, 0.01);
  EXPECT_NEAR(measurement.sum, 2200, 0.01);
}

TEST(TarvekDistanceModelTest, FindsTheCurveThroughMeasuredPoints) {
  constexpr double kRate = 4e-5;
  const auto kept = [](double u) { return std::exp(-kRate * u); };
  for (const auto type : {TarvekDetection::kExponential, TarvekDetection::kLeastSquares}) {
    TarvekDetection detection;
    detection.model = type;
    const double points[] = {6'000, 14'000};
    for (int i = 0; i < 2; ++i) {
      detection.fit.signals[i] = 300;
      detection.fit.reducedSignals[i] = static_cast<float>(300 * kept(points[i]));
      detection.fit.levels[i] = static_cast<float>(points[i] * kept(points[i]));
    }
    detection.fit.lowLevel = 0.01f;
    TarvekDistanceModel model;
    model.setUp(detection);
    const auto values = model.evaluate(detection.fit.levels[0], detection.fit.reducedSignals[0]);
    EXPECT_NEAR(values.signal, 300, 1) << int{type};
    EXPECT_NEAR(model.parameter(), type == TarvekDetection::kExponential ? kRate : 0, 1e-7);
  }
}

}  // namespace
