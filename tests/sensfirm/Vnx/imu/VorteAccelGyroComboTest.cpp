/*
 * Checks the clock calibration that both inertial sensors share, and a client test that starts
 * them together. Records are set through one sensor's row and read back through the other's, and
 * the spacing of delivered samples shows that a record takes effect.
 */
#include "sensfirm/Vnx/imu/VorteAccelGyroCombo.h"

#include "tests/sensfirm/Vnx/imu/ImuTest.h"

namespace {

constexpr std::uint32_t kRateCalibration = 25, kClientTest = 240;

class VorteAccelGyroComboTest : public ImuTest {};

TEST_F(VorteAccelGyroComboTest, AcceptsPlausibleCalibrationsOfItsClock) {
  using Words = std::vector<std::uint32_t>;
  // The steps build on each other: a refused record must leave the values of the step before. The
  // first form gives half the interval, so 5,100 becomes 10,200, while 7,000 is refused. A record
  // of 5,000 is accepted but does not replace 10,200.
  struct {
    Words record;
    VnxStatus status;
    Words after;  // in use, with the gyroscope, accelerometer only
  } const steps[] = {
      {{1, 7'000}, VNX_ST_BAD_ARGUMENT, {10'000, 10'000, 10'000}},
      {{5, 5'000, 200, 5'000}, VNX_ST_BAD_ARGUMENT, {10'000, 10'000, 10'000}},
      {{3, 5'000, 200}, VNX_ST_BAD_ARGUMENT, {10'000, 10'000, 10'000}},
      {{2, 0x8000'0000, 2}, VNX_ST_BAD_ARGUMENT, {10'000, 10'000, 10'000}},
      {{1, 5'100}, VNX_ST_OK, {10'200, 10'200, 10'200}},
      {{1, 5'000}, VNX_ST_OK, {10'200, 10'200, 10'200}},
      {{3, 9'000, 100, 9'500}, VNX_ST_OK, {9'000, 9'000, 9'500}},
      {{2, 5'000, 200}, VNX_ST_OK, {9'000, 9'000, 9'500}},
  };
  runWithServices(kBMI262, [&](InertialServices& services, RunLoop&) {
    for (const auto& step : steps) {
      EXPECT_EQ(set(services.gyroRow, kRateCalibration, step.record), step.status) << step.record[0];
      EXPECT_EQ(get(services.accelRow, kRateCalibration, 3), step.after) << step.record[0];
    }
    int client = 0;
    set(services.accelRow, SensorProperty::kSampleInterval, {10'000}, &client);
    // With only the accelerometer running, the first word switches to its own value.
    EXPECT_EQ(get(services.accelRow, kRateCalibration, 3), (Words{9'500, 9'000, 9'500}));
  });
}

TEST_F(VorteAccelGyroComboTest, TheCalibrationSetsTheTimeBetweenSamples) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient client(&services.gyroRow);
    set(services.gyroRow, SensorProperty::kBatchInterval, {200'000}, &client);
    set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &client);
    set(services.gyroRow, kRateCalibration, {1, 5'500});
    // Twenty frames now take 20 * 11,000 = 220,000, which still fits.
    serve(runLoop, 250'000);
    expectEvenlySpaced(client.times(VNX_REPORT_GYRO), 11'000);
  });
}

TEST_F(VorteAccelGyroComboTest, ATestAsksForBothSensors) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop&) {
    int client = 0;
    // Pairs of sensor and interval: 0 is the accelerometer, 1 the gyroscope.
    EXPECT_EQ(set(services.accelRow, kClientTest, {0, 20'000, 1, 10'000}, &client), VNX_ST_OK);
    EXPECT_EQ(services.accelController.clients().find(&client)->sampleInterval, 20'000u);
    EXPECT_EQ(services.gyroController.clients().find(&client)->sampleInterval, 10'000u);
    // Refused: 2 names neither sensor, and the 1 below lacks an interval.
    EXPECT_EQ(set(services.accelRow, kClientTest, {2, 0}, &client), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(set(services.accelRow, kClientTest, {1}, &client), VNX_ST_BAD_ARGUMENT);
  });
}

}  // namespace
