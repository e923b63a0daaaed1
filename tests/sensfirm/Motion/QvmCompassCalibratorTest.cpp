/*
 * Checks the compass calibrator by turning a simulated device in a constant field whose offset,
 * kCentre, is known and has to be found again. The fixture is the calibrator's listener: published
 * records land in current, and resets are counted. Acceleration and field share one clock that
 * never goes back. The last two tests skip the samples and put made-up fits into the scoring and
 * the history.
 */
#include <cmath>
#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmQuaternion.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrator.h"
#include "tests/sensfirm/Motion/MotionTest.h"

namespace {

using Record = QvmCompassCalibrationRecord;

class QvmCompassCalibratorTest : public KernelTest, QvmCompassCalibrator::Listener {
 protected:
  static constexpr QvmVector3f kCentre{-300, 80, 25};

  void publish(const Record& record) override { current = record; }
  void countReset() override { ++resets; }

  // One full turn in four seconds.
  void turnAbout(QvmVector3f axis) {
    for (int i = 0; i < 400; ++i) {
      // The angle is negative because a fixed direction seen from a turning device goes the other
      // way; 400 samples of pi / 200 make one full turn.
      const QvmQuaternionf back = QvmQuaternion::fromRotationVector(axis * (i * kQvmPi / -200));
      calibrator.feedAccel({QvmQuaternion::rotate(back, {0, 0, -1}), time += 10 * kQvmMillisecond});
      // A small sawtooth from 0 to 0.6 keeps the samples from fitting a sphere perfectly.
      const QvmVector3f ripple{0, 0, i % 7 * 0.1f};
      // The field has a length of about 48, the radius that the fit should find.
      calibrator.feedField(kCentre + QvmQuaternion::rotate(back, {40, 0, -26.5f}) + ripple, time);
    }
  }
  void calibrate() {
    // A turn about one axis draws just a circle on the sphere; three axes cover enough of it for a
    // full fit.
    for (const QvmVector3f axis : {QvmVector3f{1, 0, 0}, QvmVector3f{0, 1, 0}, QvmVector3f{0, 0, 1}}) turnAbout(axis);
  }

  // Constructed before current and resets, so it must not call the listener from its constructor.
  QvmCompassCalibrator calibrator{*this};
  Record current;
  int resets = 0;
  std::uint64_t time = 0;
};

TEST_F(QvmCompassCalibratorTest, SaturationUndoesACalibrationForFiveSeconds) {
  run([this] {
    calibrate();
    EXPECT_EQ(calibrator.state(), calibrator.kCalibrated);
    expectNear(current.centre(), kCentre, 0.5f);
    EXPECT_GT(current.solidAngleCoverage, 0.5f);
    calibrator.takeHostCalibration({}, {1, 1, 1}, 1);  // it knows better by now
    EXPECT_NEAR(current.radius(), 48, 0.5);

    // Three saturated samples in a row cause one reset, not three.
    for (int i = 0; i < 3; ++i) calibrator.feedField({2400, 0, 0}, time);
    EXPECT_EQ(resets, 1);
    // This turn takes four seconds and so falls inside the five in which samples are ignored.
    turnAbout({0, 1, 0});
    EXPECT_EQ(current.source, Record::kNone);
    calibrate();
    expectNear(current.centre(), kCentre, 0.5f);
  });
}

TEST_F(QvmCompassCalibratorTest, InAHolderItSettlesForOneTilt) {
  run([this] {
    calibrator.takeHostCalibration({}, QvmVector3::all(0.02f), 0.1f);
    calibrator.feedActivity(true, true);
    const auto hold = [this] {
      // The integer division switches the x axis between 0 and 0.01 every half second, a tremor
      // small enough to count as a steady tilt.
      for (int i = 0; i < 400; ++i) calibrator.feedAccel({{i / 50 % 2 * 0.01f, 0, -1}, time += 10 * kQvmMillisecond});
    };
    hold();
    for (int i = 0; i < 1200; ++i) {
      // Two full turns about the vertical in twelve seconds, with a tilt of at most 0.1 radians:
      // far too flat for a sphere.
      const QvmVector3f turn{0.1f * std::sin(i * 0.05f), 0, i * kQvmPi / 300};
      calibrator.feedField(
          kCentre + QvmQuaternion::rotate(
                        QvmQuaternion::fromRotationVector({turn.x, 0, 0}),
                        QvmQuaternion::rotate(QvmQuaternion::fromRotationVector({0, 0, turn.z}), {40, 0, -26.5f})),
          time += 10 * kQvmMillisecond);
    }
    EXPECT_EQ(calibrator.state(), calibrator.kPlanar);
    EXPECT_EQ(current.source, Record::kPlanar);
    EXPECT_GT(current.quality, 0.825f);
  });
}

TEST_F(QvmCompassCalibratorTest, GradesByCoverageRoughnessAndStrength) {
  const Record fit{.rms = 1,
                   .horizontalCoverage = 0.6f,
                   .solidAngleCoverage = 0.5f,
                   .elevationSpread = 0.1f,
                   .matrix = Record::matrixOf({}, QvmVector3::all(0.02f))};
  EXPECT_NEAR(calibrator.score(fit, Record::kHistory, 48).quality, 0.8124, 1e-3);
  // The last argument is the strength to expect. 40 instead of 48 costs nearly half of the grade,
  // while 0 is not taken for a strength far off and gives 0.625.
  EXPECT_NEAR(calibrator.score(fit, Record::kHistory, 40).quality, 0.8124 * 0.52, 1e-3);
  EXPECT_NEAR(calibrator.score(fit, Record::kHistory, 0).quality, 0.625, 1e-3);
  EXPECT_NEAR(calibrator.score(fit, Record::kPlanar, 0).quality, 0.75, 1e-3);
}

TEST_F(QvmCompassCalibratorTest, OneFitDoesNotOutvoteMany) {
  QvmCompassCalibrationHistory history;
  const auto add = [&](float x, float score) {
    // The x of the centre identifies each fit in the answers below.
    history.add({.quality = score, .score = score, .matrix = Record::matrixOf({x, 0, 0}, QvmVector3::all(0.02f))},
                time += 61 * kQvmSecond);
    return history.best().centre().x;
  };
  EXPECT_NEAR(add(50, 0.3f), 50, 1e-3);  // poor, but all there is
  EXPECT_NEAR(add(0, 0.85f), 0, 1e-3);
  EXPECT_NEAR(add(1, 0.9f), 1, 1e-3);
  EXPECT_FALSE(history.best().confirmed);
  // The newcomer agrees with the best one, which keeps its place and becomes confirmed.
  EXPECT_NEAR(add(2, 0.85f), 1, 1e-3);
  EXPECT_TRUE(history.best().confirmed);
  // The highest score of all, but it stands alone. Once 31 and 32 have joined it, 30 wins as the
  // best of its group.
  EXPECT_NEAR(add(30, 0.99f), 1, 1e-3);
  EXPECT_NEAR(add(31, 0.85f), 1, 1e-3);
  EXPECT_NEAR(add(32, 0.85f), 30, 1e-3);
}

}  // namespace
