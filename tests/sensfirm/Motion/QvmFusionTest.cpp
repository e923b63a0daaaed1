/*
 * Checks the gyroscope's bias, the records for the camera, the device motion streams and the
 * compass heading. Most tests run the whole library: they send the host's commands, feed samples,
 * and then read the camera's received bytes or the reports. A bias fit has to be sent before a
 * bias can be reported. Gyroscope samples and fits are in degrees per second, while records and
 * messages use radians, hence the conversions. The piecewise model and the judge of the magnetic
 * field are tested on their own.
 */
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <map>
#include <numeric>
#include <string>

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMStream.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxSensorFusionOIS.h"
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmMagneticDisturbance.h"
#include "tests/sensfirm/Motion/MotionTest.h"

namespace {

using Stream = QvmVnxDMStream;

class QvmFusionTest : public MotionTest {
 protected:
  static constexpr QvmVector3f kBias{0.6f, -0.3f, 0.2f};  // degrees per second

  void sendFit(QvmVector3f intercept = {}) {
    // The first half of the pair stays zero, so the model gives the intercept at every
    // temperature.
    command(QvmGyroBiasFitCommand{QvmCommand::kGyroBiasFit, 0, {{}, intercept}});
  }
  QvmVector3f reportedBias() { return last<QvmMessage::Bias>(QvmMessage::kBias).bias * kQvmDegreesPerRadian; }
  // Needs at least one record, since back() of an empty vector is undefined.
  QvmFusionRecord lastRecord() { return as<QvmFusionRecord>(camera.received.back()); }
  void turnAboutZ(int samples, float rate) {
    for (int i = 0; i < samples; ++i) {
      gyro.post(VNX_REPORT_GYRO, {0, 0, rate});
      // One sample per millisecond, whatever interval the library has asked for; feel would be too
      // coarse with its ticks of 5 ms.
      pass(kQvmMillisecond - Vnx_get_current_timestamp() % kQvmMillisecond);
    }
  }
};

TEST_F(QvmFusionTest, TheCameraGetsEveryFifthSampleWithAPrediction) {
  runMotion([this] {
    set(qvma, QvmVnxService::kStabilisationClient, 1);
    EXPECT_EQ(gyro.interval(), 1000u);
    // Posted once, so the first record carries an acceleration and the last one has neither the
    // flag nor a time for it.
    accel.post(VNX_REPORT_ACCEL, {0.25f, 0, -1});
    turnAboutZ(500, 90);
    ASSERT_EQ(camera.received.size(), 100u);
    const auto first = as<QvmFusionRecord>(camera.received[0]);
    EXPECT_EQ(first.flags, QvmFusionRecord::kHasAcceleration);
    expectNear(first.acceleration, {0.25f, 0, -1}, 0);
    const QvmFusionRecord record = lastRecord();
    EXPECT_EQ(record.flags, 0);
    EXPECT_TRUE(record.accelerationTime == kQvmNever);
    // The first sample only starts the integration: 499 ms at 90 degrees per second make 44.91
    // degrees. Twice the arcsine of z is the angle of a turn about that axis.
    EXPECT_NEAR(2 * std::asin(record.attitude.z) * kQvmDegreesPerRadian, 44.91, 0.05);
    // 1.35 degrees more is a prediction 15 ms ahead.
    EXPECT_NEAR(2 * std::asin(record.predictedAttitude.z) * kQvmDegreesPerRadian, 44.91 + 1.35, 0.05);
    expectNear(record.rate, {0, 0, kQvmPi / 2}, 1e-5f);
    EXPECT_EQ(messages(QvmMessage::kStabilisation).size(), 0u);
    set(qvma, QvmVnxService::kStabilisationClient, 0);
    EXPECT_EQ(gyro.interval(), 0u);
  });
}

TEST_F(QvmFusionTest, TheRecordsStatusFollowsTheBias) {
  runMotion([this] {
    command(QvmConfigureCommand{.hostRequest = 1, .overrideInterval = 0.001f, .biasOffset = 0.2f});
    // Lowering the uncertainty from 0.5 to 0.3 changes the status from 4 to 2; a disabled or
    // unconverged bias has a status of its own.
    const struct {
      float uncertainty;
      bool converged, disabled;
      std::uint8_t status;
    } cases[] = {{0.5f, true, false, 4}, {0.3f, true, true, 0x40}, {0.3f, true, false, 2}, {0.3f, false, false, 1}};
    for (const auto& [uncertainty, converged, disabled, status] : cases) {
      qvmEvents.gyroBias.publish({{0, 0, 0.5f}, {}, uncertainty, 0, true, converged, disabled, false, false, {}});
      // Lets the published bias arrive before the sample that is to use it.
      pass();
      // With this configuration a single sample makes a record, not every fifth.
      turnAboutZ(1, 0);
      EXPECT_EQ(lastRecord().status, status);
      EXPECT_EQ(lastRecord().flags, QvmFusionRecord::kEverySample);
      // The device is at rest, so the rate is the bias of 0.5 with its sign turned.
      expectNear(lastRecord().rate, {0, 0, -0.5f}, 0);
    }
  });
}

TEST_F(QvmFusionTest, AStickyLatencyTestRunsOn) {
  runMotion([this] {
    command(QvmConfigureCommand{.stickyISP = 1, .hostRequest = 1, .ispMode = 2});
    // Withdraws the host's request; the sticky flag alone has to keep the test going.
    command(QvmConfigureCommand{.stickyISP = 1});
    turnAboutZ(5, 0);
    ASSERT_EQ(camera.received.size(), 1u);
    // The camera gets a filler in the place where the host's copy holds a time.
    EXPECT_EQ(camera.received[0].substr(42, 8), "ZZZZZZZZ");
    const std::string copy = messages(QvmMessage::kStabilisation).at(0);
    EXPECT_EQ(copy.size(), 95u);
    // The copy has a type byte in front, so offset 43 here is offset 42 of the record. The two
    // times lie at most 100 microseconds apart.
    EXPECT_NEAR(as<std::uint64_t>(copy, 43), as<std::uint64_t>(copy, 3), 100);
    // Without the sticky flag the test ends, and the gyroscope is released.
    command(QvmConfigureCommand{});
    EXPECT_EQ(gyro.interval(), 0u);
  });
}

TEST_F(QvmFusionTest, TheBiasNeedsAModelAndDoesNotJumpWithANewOne) {
  runMotion([this] {
    command(QvmSwitchCommand{QvmCommand::kGyroBiasReporting, 1});
    EXPECT_EQ(gyro.interval(), 20'000u);
    feel(2 * kQvmSecond, kFaceUp, kBias);
    // Two seconds of perfect rest, but no fit has been sent yet.
    EXPECT_EQ(messages(QvmMessage::kBias).size(), 0u);
    sendFit({0.1f, 0.1f, 0.1f});
    feel(2 * kQvmSecond, kFaceUp, kBias);
    expectNear(reportedBias(), kBias, 0.002f);
    // The new model lies far from the learnt bias, which must stay where it is until rest teaches
    // something else.
    sendFit({1, -1, 0.5f});
    feel(2 * kQvmSecond, kFaceUp, {30, 30, 30});  // a turn teaches nothing
    expectNear(reportedBias(), kBias, 0.002f);
    // One message per second, over the four seconds since the first fit.
    EXPECT_EQ(messages(QvmMessage::kBias).size(), 4u);

    // Without dynamic bias the report is the model itself and ignores the rest that is fed, so a
    // new fit shows at once.
    command(QvmConfigureCommand{.disableDynamicBias = 1});
    feel(2 * kQvmSecond, kFaceUp, kBias);
    expectNear(reportedBias(), {1, -1, 0.5f}, 1e-5f);
    sendFit({0.4f, 0.3f, -0.2f});
    feel(2 * kQvmSecond, kFaceUp, kBias);
    expectNear(reportedBias(), {0.4f, 0.3f, -0.2f}, 1e-5f);
    // Neither a fit that isn't a number nor one beyond all reason replaces the last good one.
    sendFit({0, NAN, 0});
    sendFit({1e30f, 0, 0});
    feel(2 * kQvmSecond, kFaceUp, kBias);
    expectNear(reportedBias(), {0.4f, 0.3f, -0.2f}, 1e-5f);
  });
}

TEST_F(QvmFusionTest, WhatWasLearntBesideAChargerIsDropped) {
  runMotion([this] {
    QvmSubscriber<QvmGyroBiasRecord> published(qvmEvents.gyroBias);
    published.attach(
        RunLoop::current(), [](void*) { return false; }, nullptr);
    published.setDemanding();
    sendFit();
    feel(2 * kQvmSecond, kFaceUp, kBias);
    command(QvmBatteryStatusCommand{QvmCommand::kBatteryStatus, 1, 0, 1});
    // The doubled bias stands for a warmer device: x goes from 0.6 towards 1.2, and passing 1.1
    // shows that it was learnt.
    feel(10 * kQvmSecond, kFaceUp, kBias * 2);
    EXPECT_GT(published.read().bias.x * kQvmDegreesPerRadian, 1.1f);
    command(QvmBatteryStatusCommand{QvmCommand::kBatteryStatus, 0, 0, 0});
    // No sample has been fed since the charger left, so the earlier bias was kept aside and not
    // learnt anew.
    expectNear(published.read().bias * kQvmDegreesPerRadian, kBias, 0.002f);
  });
}

TEST_F(QvmFusionTest, TheEstimatorRunsByItselfWhenTheDeviceLiesStill) {
  runMotion([this] {
    sendFit();
    command(QvmConfigureCommand{.logLevel = 0});
    feel(4 * kQvmSecond, kFaceUp, kBias);
    EXPECT_EQ(gyro.interval(), 20'000u);
    // After 18 seconds of rest in all, the estimator has finished and switched the gyroscope off
    // by itself.
    feel(14 * kQvmSecond, kFaceUp, kBias);
    EXPECT_EQ(gyro.interval(), 0u);
    // One estimation has converged; the other has no model, and has given up.
    std::map<int, QvmVector3f> corrections;
    // Byte 3 tells the estimations apart. Later messages overwrite earlier ones, so each keeps its
    // final correction.
    for (const std::string& message : messages(QvmMessage::kBiasStatus))
      corrections[message[3]] = as<QvmVector3f>(message, 8);
    EXPECT_EQ(corrections.size(), 2u);
    expectNear(corrections[3] * kQvmDegreesPerRadian, kBias, 0.002f);
    EXPECT_TRUE(corrections.contains(5));
  });
}

TEST_F(QvmFusionTest, ThePiecewiseModelBlendsAroundItsBreakpoints) {
  QvmGyroPiecewiseModel model{
      .segments = {}, .breakpoints = {0, 10, 20, 30, 40, 50, 60}, .blendHalfWidth = 2, .errors = {}};
  // The x of the bias is the number of the segment and y is half the temperature everywhere, so x
  // alone shows how neighbours are blended.
  for (std::size_t k = 0; k < model.segments.size(); ++k) model.segments[k] = {{0, 0.5f, 0}, {float(k), 0, 0}};
  std::iota(model.errors.begin(), model.errors.end(), 10);
  // Around the breakpoint at 20 the blend runs from 18 to 22. At 21 it is 0.75 of the way, and 3 *
  // 0.75^2 - 2 * 0.75^3 = 0.84375 of segment 3 is mixed with segment 2. Beyond the ends the outer
  // segments go on.
  const float cases[][3] = {{-20, 0, 10},           {15, 2, 13.25f}, {20, 2.5f, 14.5f},
                            {21, 2.84375f, 14.75f}, {70, 7, 27},     {500, 7, 27}};
  for (const auto& [celsius, bias, error] : cases) {
    expectNear(model.biasAt(celsius) * kQvmDegreesPerRadian, {bias, celsius / 2, 0}, 1e-3f);
    // The table of errors is in hundredths of a degree per second.
    EXPECT_NEAR(model.errorAt(celsius) * kQvmDegreesPerRadian * 100, error, 1e-3);
  }
}

TEST_F(QvmFusionTest, DeviceMotionComesAtTheHostsIntervalAndOutlastsItsClient) {
  runMotion([this] {
    // 7 ms isn't offered and becomes 5 ms; the other two are taken as they are.
    const std::uint32_t cases[][2] = {{7'000, 5'000}, {1'280'000, 1'280'000}, {20'000, 20'000}};
    for (const auto& [wanted, effective] : cases) {
      EXPECT_EQ(set(plainMotion, 0, wanted), VNX_ST_OK);
      std::uint32_t found = 0, length = sizeof found;
      Vnx_service_get_property(&plainMotion, 0, &found, &length);
      EXPECT_EQ(found, effective);
    }
    sendFit();
    feel(2 * kQvmSecond, kFaceUp);
    set(plainMotion, 0, 3'600'000'001);
    // Counts from here on: 500 reports at the last valid interval of 20 ms are ten seconds, so the
    // stream outlives the request above by that time and then stops within the twelve.
    reports.clear();
    feel(12 * kQvmSecond, kFaceUp);
    EXPECT_NEAR(messages(3, &plainMotion).size(), 500, 1);
    EXPECT_NE(gyro.interval(), 5000u);
    EXPECT_EQ(request(plainMotion, {"\2\1\0\0", 4}), VNX_ST_UNSUPPORTED);
  });
}

TEST_F(QvmFusionTest, WithoutTheHostTheGyroscopeRunsOnlyInMotion) {
  runMotion([this] {
    // One more than the 16 that the service takes; the last is turned away.
    std::array<VnxClient, 17> clients{};
    for (VnxClient& client : clients)
      EXPECT_EQ(plainMotion.service->openClient(&client), &client == &clients[16] ? VNX_ST_BUSY : VNX_ST_OK);
    EXPECT_EQ(plainMotion.service->closeClient(&clients[3]), VNX_ST_OK);
    EXPECT_EQ(plainMotion.service->closeClient(&clients[3]), VNX_ST_BAD_ARGUMENT);
    // Two of the sixteen are closed now, which leaves 14 open.
    EXPECT_EQ(plainMotion.service->closeClient(&clients[15]), VNX_ST_OK);
    feel(kQvmSecond, kFaceUp);
    EXPECT_EQ(gyro.interval(), 0u);
    char state[21];
    std::uint32_t length = sizeof state;
    Vnx_service_get_property(&plainMotion, 57, state, &length);
    // An octal escape ends after three digits, so the first byte is 2 and the zeros behind it are
    // characters: 20 in all, and the terminator fills the array.
    EXPECT_STREQ(state, "\0020010001000000000-14");  // corrected, and quiescent
    // A slight change of acceleration wakes the gyroscope; the same value held on is stillness
    // again, and it goes off.
    feel(500 * kQvmMillisecond, {0, -0.1f, -1});
    EXPECT_EQ(gyro.interval(), 5000u);
    feel(800 * kQvmMillisecond, {0, -0.1f, -1});
    EXPECT_EQ(gyro.interval(), 0u);
  });
}

TEST_F(QvmFusionTest, InAVehiclesHolderTheHeadingFollowsTheCourse) {
  runMotion([this] {
    constexpr QvmVector3f kField{10, 20, -43.6f};  // north lies along y
    const auto drive = [&](float course) {
      command(
          QvmGpsSpeedCommand{QvmCommand::kGpsSpeed, QvmGpsSpeedCommand::kWithCourse, 10 << 24, 1 << 24, course, 5, 0});
      feel(900 * kQvmMillisecond, kFaceUp, {}, kField);
      return last<QvmMagneticMotionReport>(2, &courseMotion);
    };
    const auto tell = [this](const QvmActivityClassRecord& activity) {
      qvmEvents.activity.publish({.activity = activity});
      pass();
    };
    sendFit();
    command(
        QvmCompassCalibrationCommand{QvmCommand::kCompassCalibration, {10, 0, 0}, QvmVector3::all(1.0f / 48), 0.9f});
    EXPECT_EQ(request(courseMotion, {"\2\0\1", 3}), VNX_ST_OK);
    set(courseMotion, 0, 10'000);
    feel(6 * kQvmSecond, kFaceUp, {}, kField);
    command(QvmVisionCompassBiasCommand{QvmCommand::kVisionCompassBias, 20, 1});
    EXPECT_NEAR(drive(110).heading, 20, 0.5);  // it isn't mounted
    command(QvmVisionCompassBiasCommand{QvmCommand::kVisionCompassBias, 20, -1});

    tell({.code = QvmActivity::kDriving, .certainty = 2, .stable = 1, .stabilityGrade = 1, .inVehicle = 1});
    QvmMagneticMotionReport report = drive(110);
    EXPECT_NEAR(report.heading, 110, 0.5);
    EXPECT_TRUE(report.status & Stream::kCourseMode);
    tell({.code = QvmActivity::kDriving, .certainty = 2, .stable = 1, .stabilityGrade = 1, .inVehicle = 1});
    report = drive(170);  // only the first correction is a jump
    EXPECT_GT(report.heading, 130);
    EXPECT_LT(report.heading, 165);

    tell({.code = QvmActivity::kWalking, .certainty = 2});
    EXPECT_FALSE(drive(170).status & Stream::kCourseMode);
  });
}

TEST_F(QvmFusionTest, AFieldIsJudgedWhileTheDeviceTurns) {
  QvmMagneticDisturbance judge;
  std::uint64_t time = 0;
  const auto isGoodAfter = [&](float deviation, float stability, int seconds = 2) {
    for (int i = 0; i < 100 * seconds; ++i) judge.feed(deviation, stability, time += 10 * kQvmMillisecond);
    return judge.isFieldGood();
  };
  EXPECT_FALSE(isGoodAfter(0.01f, 1));
  EXPECT_TRUE(isGoodAfter(0.01f, 0.99f));
  EXPECT_TRUE(isGoodAfter(0.01f, 1));
  EXPECT_TRUE(isGoodAfter(0.15f, 1));
  EXPECT_FALSE(isGoodAfter(0.15f, 0.99f));
  EXPECT_FALSE(isGoodAfter(0.14f, 0.99f, 100));
  EXPECT_FALSE(isGoodAfter(0.25f, 0.99f, 100));
  judge.feed(0.15f, 0.99f, time);
  EXPECT_TRUE(judge.isFieldGood());  // the threshold has grown
}

}  // namespace
