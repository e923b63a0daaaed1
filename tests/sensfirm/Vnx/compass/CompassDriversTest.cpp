/*
 * Feeds raw fields to two simulated compass chips and compares the samples that reach a client
 * with the expected microtesla. Most tests go through stream(), which starts the first compass at
 * 10 ms and drops its first samples; next() then serves the loop for one more period and returns
 * the newest sample, or nothing if none came. Between the two, a test changes the field, injects a
 * fault or sets a correction by its property. Corrections and counters last within a test, so
 * later expectations build on earlier steps.
 */
#include <cmath>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/systick/Systick.h"
#include "standins/senshost/PlainCompass.h"
#include "tests/sensfirm/Vnx/DriverTest.h"
#include "tests/sensfirm/Vnx/sensor/SensorTest.h"

namespace {

// One microtesla in the samples' fixed point, which has 16 fraction bits.
constexpr std::int32_t kMicrotesla = 0x10000;

class CompassDriversTest : public DriverTest {
 protected:
  using Matrix = std::array<std::int32_t, 9>;
  enum Property : std::uint32_t { kRemap = 24, kSoftIron = 29, kHardIron = 215 };
  struct SoftIron {
    std::uint32_t mode;
    Matrix matrix;
  };

  void attachSlaves() override {
    static senshost::PlainCompass plain(machine().clock, [] { host().chip.buses.i2cSequencers[1].trigger(5); });
    host().chip.buses.i2c[1].bus.attach(0x0f, plain);
    plain_ = &plain;
  }

  // Takes raw counts of 0.075 microtesla each, so 100 becomes 7.5.
  static void feel(std::int16_t x, std::int16_t y, std::int16_t z) {
    host().sensors.compass.feels.field[0] = x;
    host().sensors.compass.feels.field[1] = y;
    host().sensors.compass.feels.field[2] = z;
  }

  // Runs the compass with the FIFO at 10 ms.
  void stream(const std::function<void(RunLoop& main, Driver& compass, FakeClient& client)>& body) {
    runWithRunLoop([&](RunLoop& main) {
      Driver compass("compass", Services::firstCompass());
      compass.start(main);
      FakeClient client(&compass.row);
      compass.set(SensorProperty::kSampleInterval, 10'000, &client);
      // Two and a half periods bring the first samples, which are then dropped so that the body
      // starts with an empty list.
      serve(main, 25'000);
      EXPECT_FALSE(client.samples.empty());
      client.samples.clear();
      body(main, compass, client);
    });
  }

  // The next sample, if there is one, in microtesla.
  static std::vector<float> next(RunLoop& main, FakeClient& client) {
    client.samples.clear();
    serve(main, 10'000);
    return latest(client);
  }
  static std::vector<float> latest(const FakeClient& client) {
    if (client.samples.empty()) return {};
    const AxisVector v = client.samples.back().axes.values();
    // Rounded to tenths, so that results can be compared with literals such as 74.5f without a
    // tolerance.
    const auto round = [](std::int32_t value) { return std::round(static_cast<float>(value) / kMicrotesla * 10) / 10; };
    return {round(v.x), round(v.y), round(v.z)};
  }

  static inline senshost::PlainCompass* plain_;
};

using Field = std::vector<float>;

TEST_F(CompassDriversTest, SamplesReachTheClientWithTheirTimes) {
  stream([](RunLoop& main, Driver& compass, FakeClient& client) {
    feel(100, -200, 400);
    host().sensors.compass.feels.temperature = 25 * 32;
    EXPECT_EQ(next(main, client), (Field{7.5f, -15, 30}));
    EXPECT_EQ(client.samples.back().code, VNX_REPORT_COMPASS);
    // The chip has 32 counts to a degree, the sample 16 fraction bits.
    EXPECT_EQ(client.samples.back().axes.auxiliary, 25u << 16);

    client.samples.clear();
    serve(main, 50'000);
    ASSERT_EQ(client.samples.size(), 5u);
    // Five samples have four periods of 10 ms between them.
    EXPECT_NEAR(client.samples[4].time - client.samples[0].time, 40'000, 20);

    compass.set(SensorProperty::kPowerDown, 1);
    EXPECT_EQ(next(main, client), Field{});
    compass.set(SensorProperty::kSampleInterval, 10'000, &client);
    serve(main, 51'000);
    EXPECT_EQ(client.samples.size(), 5u);

    compass.set(SensorProperty::kSampleInterval, 0, &client);
    EXPECT_EQ(next(main, client), Field{});
  });
}

TEST_F(CompassDriversTest, TakesOutWhatEachAxisFeelsOfTheOthers) {
  runWithRunLoop([](RunLoop& main) {
    // In 2000ths: x feels 5 % of y and -3 % of z, y feels 2 % of x and 1 % of z, z feels -6 % of x and 4 % of y.
    std::uint8_t address = 0x6f;
    // Written before the driver starts, which is why stream() isn't used here. 100 / 2000 is 5 %,
    // -60 / 2000 is -3 %, and so on in the order above.
    for (const std::int8_t share : {100, -60, 40, 20, -120, 80}) host().sensors.compass.writeRegister(address++, share);
    Driver compass("compass", Services::firstCompass());
    compass.start(main);
    FakeClient client(&compass.row);
    // For x, 5 % of -2000 and -3 % of 4000 are added: 1000 - 100 - 120 = 780.
    feel(780, -1'940, 3'860);  // of a field of 1000, -2000, 4000
    compass.set(SensorProperty::kSampleInterval, 10'000, &client);
    serve(main, 25'000);
    EXPECT_EQ(next(main, client), (Field{75, -150, 300}));
  });
}

TEST_F(CompassDriversTest, ChoosesTheRateThatTheChipHas) {
  stream([](RunLoop&, Driver& compass, FakeClient& client) {
    // 15 ms becomes the shorter 10 ms, while 200 ms and 1 ms end at the bounds of 100 and 5 ms.
    constexpr std::uint32_t kCases[][2] = {{15'000, 10'000}, {200'000, 100'000}, {1'000, 5'000}};
    for (const auto& [wanted, chosen] : kCases) {
      compass.set(SensorProperty::kSampleInterval, wanted, &client);
      EXPECT_EQ(compass.get<std::uint32_t>(SensorProperty::kSampleInterval), chosen);
    }
  });
}

TEST_F(CompassDriversTest, BadRecordsAreCountedAndDropped) {
  stream([](RunLoop& main, Driver&, FakeClient& client) {
    auto& feels = host().sensors.compass.feels;
    const auto expect = [&](bool published, const char* counter, std::uint64_t count) {
      EXPECT_EQ(next(main, client).empty(), !published) << counter;
      EXPECT_EQ(counters[counter](), count) << counter;
      // Clears the fault, so that the next case starts from a good record. The counters aren't
      // cleared and add up over the cases.
      feels = {};
    };
    feels.marker = 0x7f;
    expect(false, "Invalid_Packet_Count", 1);
    feels.reserved[1] = 0xaaab;
    expect(false, "Rsvd_Bad_Bytes", 1);
    // This status drops the record too, but leaves the counter at 1.
    feels.status = 1;
    expect(false, "Rsvd_Bad_Bytes", 1);
    // Both 0x33 and 0x31 are counted as a mismatch, but the first is still published.
    feels.status = 0x33;
    expect(true, "Mismatch_ODR_Packet_Count", 1);
    feels.status = 0x31;
    expect(false, "Mismatch_ODR_Packet_Count", 2);
  });
}

TEST_F(CompassDriversTest, JumpsAreCountedAndSpikesDropped) {
  stream([](RunLoop& main, Driver&, FakeClient& client) {
    // 8000 * 0.075 = 600, which is counted as a jump yet published at once.
    feel(8'000, 0, 0);
    EXPECT_EQ(next(main, client), (Field{600, 0, 0}));
    EXPECT_EQ(counters["Sample_Value_Jump"](), 1u);
    // -32000 counts are -2400. The first such sample is dropped as a spike; when the next one
    // agrees with it, that is published and counted as a jump.
    feel(0, 0, -32'000);
    EXPECT_EQ(next(main, client), Field{});
    EXPECT_EQ(counters["Sample_Spikes"](), 1u);
    EXPECT_EQ(next(main, client), (Field{0, 0, -2400}));
    EXPECT_EQ(counters["Sample_Value_Jump"](), 2u);
    EXPECT_EQ(counters["Jump_Max_AxisVal"](), 2400u << 16);
  });
}

TEST_F(CompassDriversTest, TheHostCalibratesTheField) {
  stream([](RunLoop& main, Driver& compass, FakeClient& client) {
    feel(400, 800, 1'200);
    // The field is 30, 60, 90, and the hard iron of 1 is subtracted from x. Thirteen bytes are one
    // more than three numbers take and are refused.
    EXPECT_EQ(compass.set(kHardIron, std::array<std::int32_t, 3>{kMicrotesla}), VNX_ST_OK);
    EXPECT_EQ(compass.set(kHardIron, std::array<char, 13>{}), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(next(main, client), (Field{29, 60, 90}));

    // 0x8000 is one half. Mode 1 adds half of x to y, 60 + 14.5 = 74.5; mode 2 adds half of y to
    // x, 29 + 30 = 59; mode 3 applies no matrix, as the result after the remap shows.
    const Matrix matrix{0x10000, 0x8000, 0, 0, 0x10000, 0, 0, 0, 0x10000};
    compass.set(kSoftIron, SoftIron{1, matrix});
    EXPECT_EQ(next(main, client), (Field{29, 74.5f, 90}));
    compass.set(kSoftIron, SoftIron{2, matrix});
    EXPECT_EQ(next(main, client), (Field{59, 60, 90}));
    compass.set(kSoftIron, SoftIron{3, matrix});

    // The 9s are skipped: three bytes in front and one before each row. The rest swaps x and y and
    // turns z round.
    const std::array<std::int8_t, 15> rows{9, 9, 9, 9, 0, 1, 0, 9, 1, 0, 0, 9, 0, 0, -1};
    EXPECT_EQ(compass.set(kRemap, rows), VNX_ST_OK);
    EXPECT_EQ((compass.get<std::array<std::int8_t, 9>>(kRemap)),
              (std::array<std::int8_t, 9>{0, 1, 0, 1, 0, 0, 0, 0, -1}));
    EXPECT_EQ(next(main, client), (Field{60, 29, -90}));

    // Uncalibrated samples carry the raw counts: neither the factor of 0.075 nor the remap nor the
    // matrix shows in them.
    compass.set(SensorProperty::kUncalibrated, 1);
    compass.set(kSoftIron, SoftIron{2, matrix});
    compass.set(kHardIron, std::array<std::int32_t, 3>{});
    EXPECT_EQ(next(main, client), (Field{400, 800, 1'200}));
  });
}

TEST_F(CompassDriversTest, KnownDisturbancesAreTakenOut) {
  stream([](RunLoop& main, Driver& compass, FakeClient& client) {
    feel(400, 800, 1'200);
    compass.set(212, std::uint8_t{2});
    compass.set(213, std::uint64_t{3 * kMicrotesla});
    // The 3 from property 213 times the direction (1, 0, -1) is subtracted, so x loses 3 and z
    // gains 3.
    compass.set(214, std::array<std::int32_t, 4>{0, kMicrotesla, 0, -kMicrotesla});
    EXPECT_EQ(next(main, client), (Field{27, 60, 93}));
    compass.set(212, std::uint8_t{0});

    // After the leading 1 come two directions, x and y. A negative value of property 218 is added
    // along the first, a positive one along the second: -5 takes x to 25, 5 takes y to 65.
    compass.set(217, std::array<std::int32_t, 7>{1, kMicrotesla, 0, 0, 0, kMicrotesla, 0});
    compass.set(218, std::int64_t{-5 * kMicrotesla});
    EXPECT_EQ(next(main, client), (Field{25, 60, 90}));
    compass.set(218, std::int64_t{5 * kMicrotesla});
    EXPECT_EQ(next(main, client), (Field{30, 65, 90}));
    compass.set(218, std::int64_t{0});

    // Alone this changes nothing; once property 225 is set to 35, it takes 10 off x.
    compass.set(224, std::array<std::int32_t, 4>{1, 256, 0, 0});
    EXPECT_EQ(next(main, client), (Field{30, 60, 90}));
    compass.set(225, std::int64_t{35 * kMicrotesla});
    EXPECT_EQ((compass.get<std::array<std::int32_t, 4>>(224)), (std::array<std::int32_t, 4>{1, 256, 0, 0}));
    EXPECT_EQ(next(main, client), (Field{20, 60, 90}));
  });
}

TEST_F(CompassDriversTest, TheHostsOwnMatrixCanBeLocked) {
  stream([](RunLoop& main, Driver& compass, FakeClient& client) {
    feel(400, 800, 1'200);
    // A leading 0, then a matrix with one half on its diagonal. It takes 30, 60, 90 to 15, 30, 45
    // once property 219 switches it on.
    const std::array<std::int32_t, 10> halves{0, 0x8000, 0, 0, 0, 0x8000, 0, 0, 0, 0x8000};
    EXPECT_EQ(compass.set(221, halves), VNX_ST_OK);
    EXPECT_EQ(Vnx_service_set_property(&compass.row, 219, nullptr, 0), VNX_ST_BAD_ARGUMENT);
    compass.set(219, std::uint8_t{1});
    EXPECT_EQ(next(main, client), (Field{15, 30, 45}));
    compass.set(223, std::uint8_t{1});
    // While property 223 locks it, a new matrix is refused and the old one stays in use.
    EXPECT_EQ(compass.set(221, std::array<std::int32_t, 10>{}), VNX_ST_BUSY);
    EXPECT_EQ(next(main, client), (Field{15, 30, 45}));
    compass.set(223, std::uint8_t{0});
    // After unlocking, switching off and on again brings back the unscaled field: the halves are
    // gone.
    compass.set(219, std::uint8_t{0});
    compass.set(219, std::uint8_t{1});
    EXPECT_EQ(next(main, client), (Field{30, 60, 90}));

    Systick systick;
    compass.set(SensorProperty::kTestLock, 1);
    EXPECT_EQ(compass.set(SensorProperty::kSampleInterval, 10'000, &client), VNX_ST_NOT_READY);
    EXPECT_EQ(compass.set(221, halves), VNX_ST_OK);  // A test's lock doesn't cover the compensations.
  });
}

TEST_F(CompassDriversTest, DiagnosticsFollowASampleOnRequest) {
  stream([](RunLoop& main, Driver& compass, FakeClient& client) {
    feel(400, 800, 1'200);
    compass.set(kHardIron, std::array<std::int32_t, 3>{kMicrotesla});
    compass.set(SensorProperty::kAuxiliary, 1);
    EXPECT_EQ(next(main, client), (Field{29, 60, 90}));
    // Refers into the client's list, which next() clears, so it has to be used before another
    // sample is fetched.
    const std::string& extra = client.samples.back().extra;
    ASSERT_EQ(extra.size(), 181u);
    float x, hardIron;
    EXPECT_TRUE(Vnx_read(extra.data(), 181, &x, 8) && Vnx_read(extra.data(), 181, &hardIron, 112));
    // The diagnostics hold x before the hard iron of 1 is taken out, so 30 where the sample has
    // 29.
    EXPECT_FLOAT_EQ(x, 30);
    EXPECT_FLOAT_EQ(hardIron, 1);
  });
}

TEST_F(CompassDriversTest, TheOtherChipSharesTheSequences) {
  runWithRunLoop([](RunLoop& main) {
    Driver first("compass", Services::firstCompass());
    Driver second("compass", Services::secondCompass());
    // Changes what the first chip answers, so that its driver finds no device; the second must
    // still start after that failure.
    host().sensors.compass.writeRegister(1, 0x41);
    EXPECT_EQ(first.find(main), VNX_ST_NO_DEVICE);
    second.start(main);
    FakeClient client(&second.row);
    second.set(SensorProperty::kSampleInterval, 20'000, &client);
    plain_->feels[0] = 1'000;
    plain_->feels[3] = 16;
    serve(main, 90'000);
    // In 90 ms come four samples at 20 ms, and the three gaps between them make 60 ms.
    ASSERT_EQ(client.samples.size(), 4u);
    EXPECT_NEAR(client.samples[3].time - client.samples[0].time, 60'000, 20);
    // Here 16 counts make one unit, where the first chip has 32.
    EXPECT_EQ(client.samples[0].axes.auxiliary, 1u << 16);

    second.set(212, std::uint8_t{1});
    second.set(213, std::uint32_t{520});
    serve(main, 60'000);
    EXPECT_EQ(latest(client), (Field{73.7f, -0.4f, -2.1f}));
  });
}

}  // namespace
