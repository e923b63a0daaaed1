/*
 * Checks what happens to a three-axis sample between driver and client: remapping by matrix and
 * offsets, statistics, appended driver data and injected test signals. Settings go in as raw
 * property values through put() or set(), and results are read from the remap member, from
 * properties or from the packets a FakeClient receives. Many expected values are fixed-point
 * numbers with 16 fraction bits, where 65536 stands for 1.
 */
#include "sensfirm/Vnx/sensor/VorteAxisSensor.h"

#include "tests/sensfirm/Vnx/sensor/SensorTest.h"

namespace {

class VorteAxisSensorTest : public HubTest {
 protected:
  using Matrix = std::array<std::int32_t, 9>;
  static constexpr std::uint32_t kMatrix = 11, kOffsets = 26, kCalibration = 39, kWithStatistics = 82, kStatistics = 83;

  using Statistics = std::array<std::uint32_t, 12>;

  // Made of 32-bit fields alone, so it has no padding and can be sent and read back as plain
  // bytes.
  struct Calibration {
    std::uint32_t type, range;
    Matrix matrix;
  };

  // Sends the bytes of the value as they are; its type decides the length that the sensor sees, so
  // it must match the property's layout exactly.
  template <typename T>
  static VnxStatus put(FakeSensor& sensor, std::uint32_t key, const T& value) {
    return Vnx_service_set_property(&sensor.row, key, &value, sizeof value);
  }
};

TEST_F(VorteAxisSensorTest, RemapsAxesUnlessRawValuesAreWanted) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    // Before any calibration the axes keep their places and are scaled by 65536.
    EXPECT_EQ(sensor.remap.apply({3, -2, 1}), (AxisVector{3 << 16, -2 * 65536, 1 << 16}));
    put(sensor, kMatrix, Matrix{0, 1, 0, -1, 0, 0, 0x7fffffff, 0, 2});
    put(sensor, kOffsets, AxisVector{1, 2, 3});
    // Offsets go first: 11, 22, 33 less 1, 2, 3 gives 10, 20, 30. The rows then yield 1 * 20, -1 *
    // 10 and 10 * 0x7fffffff + 2 * 30. The last sum wraps around at 32 bits to 50, and the
    // unsigned factor lets the expected value wrap in the same way.
    EXPECT_EQ(sensor.remap.apply({11, 22, 33}),
              (AxisVector{20, -10, static_cast<std::int32_t>(10u * 0x7fffffff + 60)}));
    sensor.set(SensorProperty::kUncalibrated, 1);
    // Raw values skip the offsets and the matrix, and the scaling by 65536 as well.
    EXPECT_EQ(sensor.remap.apply({11, 22, 33}), (AxisVector{11, 22, 33}));
  });
}

TEST_F(VorteAxisSensorTest, ACalibrationIsOnlyReplacedByAHigherOne) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    const Matrix first{1}, second{2}, third{3};
    EXPECT_EQ(put(sensor, kMatrix, first), VNX_ST_OK);
    // A second matrix of the same rank is accepted without an error but ignored; reading it back
    // is the way to notice.
    EXPECT_EQ(put(sensor, kMatrix, second), VNX_ST_OK);
    EXPECT_EQ(sensor.get<Matrix>(kMatrix), first);

    // An unknown type and a range that the driver refuses (the fake takes up to 100) must both
    // fail before the matrix is touched.
    EXPECT_EQ(put(sensor, kCalibration, Calibration{2, 16, third}), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(put(sensor, kCalibration, Calibration{1, 101, third}), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(sensor.get<Matrix>(kMatrix), first);
    // A full calibration ranks above a plain matrix and replaces it.
    EXPECT_EQ(put(sensor, kCalibration, Calibration{1, 16, third}), VNX_ST_OK);
    const auto calibration = sensor.get<Calibration>(kCalibration);
    EXPECT_EQ(calibration.type, 1u);
    EXPECT_EQ(calibration.range, 16u);
    EXPECT_EQ(calibration.matrix, third);
  });
}

TEST_F(VorteAxisSensorTest, KeepsStatisticsOfItsSamples) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    sensor.set(kWithStatistics, 1);
    // Leaves room for sample times up to 50 ms in the past.
    MVK_thread_sleep(100'000);
    const std::uint64_t now = Vnx_get_current_timestamp();
    sensor.publish(VNX_REPORT_ACCEL, now - 50'000, 0, {5, -5, 0});
    auto statistics = sensor.get<Statistics>(kStatistics);
    // One sample makes no interval yet, so the shortest still has its highest start value and the
    // longest is 0.
    EXPECT_EQ(statistics[7], 0xffffffffu);
    EXPECT_EQ(statistics[8], 0u);
    sensor.publish(VNX_REPORT_ACCEL, now - 40'000, 0, {-6, 7, 0});
    // Counted separately as a secondary sample, but it takes part in the extremes and intervals:
    // it raises the third axis to 1 and ends a gap of 30 ms.
    sensor.publish(VNX_REPORT_ACCEL, now - 10'000, 0, {1, 1, 1}, PelkoSensor::kSecondary);
    statistics = sensor.get<Statistics>(kStatistics);
    const auto negative = [](std::int32_t value) { return static_cast<std::uint32_t>(value); };
    // In order: the count of primary samples, lowest and highest value per axis, then the shortest
    // and longest interval. Negative values are stored as their unsigned bit patterns.
    EXPECT_EQ(std::vector(statistics.begin(), statistics.begin() + 9),
              (std::vector<std::uint32_t>{2, negative(-6), 5, negative(-5), 7, 0, 1, 10'000, 30'000}));
    // Lowest and highest delay between sample time and publishing. They are measured against the
    // running clock, hence the tolerance of 1 ms.
    EXPECT_NEAR(statistics[9], 10'000, 1'000);
    EXPECT_NEAR(statistics[10], 50'000, 1'000);
    EXPECT_EQ(statistics[11], 1u);
    // Writing to the key that reads the statistics starts them anew.
    sensor.set(kStatistics, 0);
    EXPECT_EQ(sensor.get<Statistics>(kStatistics)[0], 0u);
  });
}

TEST_F(VorteAxisSensorTest, AppendsWhatTheDriverAdds) {
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    FakeClient client(&sensor.row);
    sensor.set(SensorProperty::kSampleInterval, 5'000, &client);
    const std::uint64_t time = Vnx_get_current_timestamp() + 5'000;
    // This call counts the sample, which gives the packet its number 1.
    ASSERT_TRUE(sensor.shouldReport(time));
    // The length is passed explicitly; 5 leaves out the terminating zero, and the client must get
    // exactly these bytes after the axes.
    sensor.publish(VNX_REPORT_COMPASS, time, 25, {1, 2, 3}, PelkoSensor::kSamples, {"block", 5});
    ASSERT_EQ(client.samples.size(), 1u);
    EXPECT_EQ(client.samples[0].number, 1u);
    EXPECT_EQ(client.samples[0].axes.values(), (AxisVector{1, 2, 3}));
    EXPECT_EQ(client.samples[0].extra, "block");
  });
}

TEST_F(VorteAxisSensorTest, InjectsTestSignals) {
  constexpr std::uint32_t kOn = 3, kReplace = 0, kAdd = 1, kMultiply = 2;
  constexpr std::int32_t kOne = 65536;
  // Packed, because the seed follows the single byte `hasSeed` directly. With padding, the
  // settings behind it would shift.
  struct [[gnu::packed]] Record {
    std::uint32_t mode = SensorController::kSignals;
    std::uint8_t hasSeed = 1;
    std::uint32_t seed = 1;
    TestSignal::Settings time{kOn, kReplace, 100 * kOne, 1}, x{kOn, kReplace, 5 * kOne, 1}, y{kOn, kAdd, 5 * kOne, 1},
        z{kOn, kMultiply, 5 * kOne, 1};
  };
  run([] {
    FakeSensor sensor;
    SensorController controller(&sensor);
    FakeClient client(&sensor.row);
    sensor.set(SensorProperty::kSampleInterval, 5'000, &client);
    // The mode alone is too little; it needs the whole record with its settings.
    EXPECT_EQ(sensor.set(SensorProperty::kTestMode, SensorController::kSignals), VNX_ST_BAD_ARGUMENT);
    ASSERT_EQ(put(sensor, SensorProperty::kTestMode, Record{}), VNX_ST_OK);
    const std::uint64_t time = Vnx_get_current_timestamp() + 5'000;
    sensor.publish(VNX_REPORT_GYRO, time, 0, {kOne, 2 * kOne, -3 * kOne});
    ASSERT_EQ(client.samples.size(), 1u);
    // The time signal of 100.0 shifts the sample by 100 microseconds and does not replace its
    // time.
    EXPECT_EQ(client.samples[0].time, time + 100);
    // The axes show the three operations: 1 is replaced by 5, 2 + 5 = 7, and -3 * 5 = -15.
    EXPECT_EQ(client.samples[0].axes.values(), (AxisVector{5 * kOne, 7 * kOne, -15 * kOne}));
  });
}

}  // namespace
