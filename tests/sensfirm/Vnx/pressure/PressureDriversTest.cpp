/*
 * Runs the pressure drivers against models of their chips, from finding the part to delivering
 * samples. The fixture puts two of the chips on their buses, starts one driver at a time and
 * collects its samples in a shared vector, which the tests count, compare and clear. The drivers
 * differ in who starts a measurement: the chip's own timer, the driver, or the bus sequencer.
 * Several tests therefore run the same steps on more than one of them, also with a bus that fails
 * or a measurement that does not end. Times are in microseconds, pressures in kPa.
 */
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/pressure/BMP284_scm.h"
#include "sensfirm/Vnx/pressure/ZPA35xx_scm.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "standins/senshost/SleepyBarometer.h"
#include "tests/sensfirm/Vnx/DriverTest.h"
#include "tests/sensfirm/Vnx/RecordedCounters.h"

namespace {

using SensorProperty::kSampleInterval;

class PressureDriversTest : public DriverTest {
 protected:
  struct Sample {
    std::uint64_t time;
    float pressure;
    float temperature;
  };
  // Static because keep() is a plain callback without the fixture. Its address also identifies the
  // client in the tests' set() calls. Starting a driver does not empty it, so tests that start
  // several clear it before they count.
  static inline std::vector<Sample> samples;
  // 87 Pa are the last coefficient's, which lies in the register of the revision.
  static constexpr double kPressure = 100.740;

  void attachSlaves() override {
    using senshost::Barometer;
    using senshost::SleepyBarometer;
    auto& buses = host().chip.buses;
    // The chip's signal that data is ready triggers sequence 4 of its bus's sequencer. The models
    // are static because the buses go on using them after this function returns.
    static Barometer timed(machine().clock, [&] { buses.i2cSequencers[0].trigger(4); });
    static SleepyBarometer sleepy(machine().clock, [&] { buses.i2cSequencers[1].trigger(4); });
    buses.i2c[0].bus.attach(0x77, timed);
    buses.i2c[1].bus.attach(0x5c, sleepy);
    timed_ = &timed;
    sleepy_ = &sleepy;
  }

  static void keep(void*, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t, const void* data,
                   std::uint32_t length, std::uint32_t) {
    constexpr std::uint32_t kNumber = 2;
    std::int32_t values[2];
    // Two bytes come before the values: 2 + 2 * 4 = 10.
    ASSERT_EQ(header->length, 10u);
    // The values start at an offset that is not a multiple of four behind the header, so they are
    // copied out instead of read in place.
    ASSERT_TRUE(Vnx_read(data, length, &values, sizeof *header + kNumber));
    // Both values have 16 fractional bits, so dividing by 65,536 gives kPa and °C.
    samples.push_back({header->time, values[0] / 65536.0f, values[1] / 65536.0f});
  }

  // Takes the function that yields the service, not the service, so that it is called once the run
  // loop exists.
  void runDriver(VnxService* (*service)(), const std::function<void(RunLoop& main, Driver& pressure)>& body) {
    runWithRunLoop([&](RunLoop& main) { runDriver(service, main, [&](Driver& pressure) { body(main, pressure); }); });
  }
  // For tests that have a run loop already, for instance to prepare the chip before the driver
  // starts.
  static void runDriver(VnxService* (*service)(), RunLoop& main, const std::function<void(Driver& pressure)>& body) {
    Driver pressure("pressure", service());
    pressure.start(main);
    Vnx_service_register_data_callback(&pressure.row, keep, &samples, &samples);
    body(pressure);
  }

  static inline senshost::Barometer* timed_;
  static inline senshost::SleepyBarometer* sleepy_;
};

TEST_F(PressureDriversTest, TheBestPartWins) {
  runWithRunLoop([](RunLoop& main) {
    Driver first("pressure", Services::firstPressure());
    Driver second("pressure", Services::secondPressure());
    Driver third("pressure", Services::thirdPressure());
    for (Driver* driver : {&first, &second, &third}) EXPECT_EQ(driver->find(main), VNX_ST_OK);
    EXPECT_EQ(first.row.score, 100);
    EXPECT_EQ(second.row.score, 110);
    EXPECT_EQ(third.row.score, 101);
    // Changes the chip's identity, after which the same driver must no longer find it.
    timed_->writeRegister(129, 41);
    EXPECT_EQ(first.find(main), VNX_ST_NO_DEVICE);
  });
}

TEST_F(PressureDriversTest, ATimedChipMeasuresAtTheChosenRate) {
  runDriver(Services::firstPressure, [](RunLoop& main, Driver& pressure) {
    pressure.set(kSampleInterval, 100'000, &samples);
    serve(main, 550'000);
    ASSERT_GE(samples.size(), 3u);
    EXPECT_NEAR(samples[0].temperature, 25.08, 0.01);
    EXPECT_NEAR(samples[0].pressure, kPressure, 0.002);
    EXPECT_NEAR(samples[2].time - samples[1].time, 100'000, 20);
    EXPECT_EQ(pressure.get<std::uint32_t>(SensorProperty::kTestData), 100'000u);

    // Sets the first byte to 8 and the remaining ones to zero. With 100 in byte 13 the pressure
    // must drop by 0.1 kPa.
    std::array<std::uint8_t, 80> calibration{8};
    calibration[13] = 100;
    EXPECT_EQ(pressure.set(11, calibration), VNX_ST_OK);
    serve(main, 100'000);
    EXPECT_NEAR(samples.back().pressure, kPressure - 0.1, 0.002);

    // Readings of zero count as no measurement: the one interrupt that falls in the next 100,000
    // must be counted as spurious and yield no sample.
    timed_->pressure = timed_->temperature = 0;
    samples.clear();
    serve(main, 100'000);
    EXPECT_TRUE(samples.empty());
    EXPECT_EQ(counters["Spurious_ints"](), 1u);

    // Valid readings are possible again, so the silence that follows comes from the stopped
    // interval.
    timed_->pressure = 1;
    pressure.set(kSampleInterval, 0, &samples);
    serve(main, 500'000);
    EXPECT_TRUE(samples.empty());
  });
}

TEST_F(PressureDriversTest, ATriggeredChipMeasuresOnceForEachInterval) {
  runDriver(Services::secondPressure, [](RunLoop& main, Driver& pressure) {
    pressure.set(kSampleInterval, 500'000, &samples);
    serve(main, 1'200'000);
    // The first measurement starts at once and not after an interval, so they fall near 0, 500,000
    // and 1,000,000.
    ASSERT_EQ(samples.size(), 3u);
    EXPECT_NEAR(samples[2].time - samples[1].time, 500'000, 200);
    EXPECT_NEAR(samples[2].pressure, kPressure, 0.002);

    pressure.set(kSampleInterval, 40'000, &samples);
    serve(main, 100'000);
    // A new interval also starts with a measurement: three more near 0, 40,000 and 80,000.
    EXPECT_EQ(samples.size(), 6u);
    pressure.set(kSampleInterval, 0, &samples);
    serve(main, 1'000'000);
    EXPECT_EQ(samples.size(), 6u);
  });
}

// Triggered by the sequencer, on a board that has a sequence for it.
VnxService* sequencedPressure() {
  static constexpr SensorWiring::I2CSensor kWiring{
      .address = 0x76, .commandSequence = 0, .streamingSequence = 1, .dataPin = 36, .periodicSequence = 6};
  // The service and its controller are static, so each call returns the same service, and both
  // outlive the driver that uses them.
  static BMP284_scm service(true, BMP284::kSequenced, &_mvk_scm_i2cm1, kWiring);
  static SensorController controller(&service);
  return &service;
}

TEST_F(PressureDriversTest, TheSequencerCanTriggerEachMeasurement) {
  runDriver(sequencedPressure, [](RunLoop& main, Driver& pressure) {
    EXPECT_EQ(pressure.get<std::uint32_t>(87), 3u);
    pressure.set(kSampleInterval, 100'000, &samples);
    serve(main, 1'050'000);
    // Unlike with the driver's own trigger, the first sample takes a full interval to come: ten by
    // 1,000,000, and not eleven.
    ASSERT_EQ(samples.size(), 10u);
    EXPECT_NEAR(samples[9].time - samples[0].time, 900'000, 20);

    samples.clear();
    pressure.set(kSampleInterval, 40'000, &samples);
    serve(main, 1'010'000);
    EXPECT_EQ(samples.size(), 24u);
    pressure.set(kSampleInterval, 0, &samples);
    // Read right after the stop. Then the register is cleared, and it must still be zero after
    // 500,000, which shows that the sequencer no longer writes its trigger there.
    const std::uint8_t mode = host().sensors.barometer.readRegister(244);
    host().sensors.barometer.writeRegister(244, 0);
    serve(main, 500'000);
    EXPECT_EQ(samples.size(), 24u);
    EXPECT_EQ(mode & 3, 1);
    EXPECT_EQ(host().sensors.barometer.readRegister(244), 0);
  });
}

TEST_F(PressureDriversTest, ABusErrorCostsOneSample) {
  for (const auto service : {Services::secondPressure, Services::thirdPressure, sequencedPressure}) {
    // The measurement is due near 500,000. The bus is away for 50,000 from each of these moments,
    // so the gap covers it, begins just after it or follows it.
    for (const std::uint32_t moment : {460'000, 470'000, 505'000, 525'000}) {
      runDriver(service, [&](RunLoop& main, Driver& pressure) {
        pressure.set(kSampleInterval, 500'000, &samples);
        serve(main, moment);
        auto& bus = host().chip.buses.i2c[1].bus;
        // Leaves an empty bus in its place, on which no chip answers, until the old one is put
        // back.
        const machine::I2CBus connected = std::exchange(bus, {});
        serve(main, 50'000);
        bus = connected;
        samples.clear();
        serve(main, 2'100'000);
        // About four measurements fall in 2,100,000, so at least three samples leave room for one
        // loss.
        EXPECT_GE(samples.size(), 3u) << moment;
      });
    }
  }
}

TEST_F(PressureDriversTest, AMeasurementWithoutAnEndIsGivenUp) {
  constexpr std::uint8_t kInterrupt = 240;
  runDriver(Services::secondPressure, [](RunLoop& main, Driver& pressure) {
    auto& chip = host().sensors.barometer;
    const std::uint32_t air = chip.pressure;
    const std::uint32_t warmth = chip.temperature;
    pressure.set(kSampleInterval, 100'000, &samples);
    serve(main, 250'000);
    // Keeps the chip from signalling the end of a measurement.
    chip.writeRegister(kInterrupt, 0);
    // Whatever is measured while the signal is missing carries this offset. It must be dropped
    // once the driver recovers, which the first sample after the clearing shows.
    chip.pressure += 10'000;
    serve(main, 100'000);
    chip.pressure = air;
    samples.clear();
    serve(main, 1'000'000);
    ASSERT_GE(samples.size(), 4u);
    EXPECT_NEAR(samples[0].pressure, kPressure, 0.002);  // and not what was measured before

    // Now the chip signals but has nothing valid to read. Stopping in that state and starting
    // again must bring samples back.
    chip.pressure = chip.temperature = 0;
    serve(main, 100'000);
    chip.pressure = air;
    chip.temperature = warmth;
    pressure.set(kSampleInterval, 0, &samples);
    serve(main, 100'000);
    pressure.set(kSampleInterval, 100'000, &samples);
    samples.clear();
    serve(main, 1'000'000);
    EXPECT_GE(samples.size(), 4u);
  });
}

TEST_F(PressureDriversTest, ATimedChipGetsItsRateOnceTheBusWorksAgain) {
  runDriver(Services::firstPressure, [](RunLoop& main, Driver& pressure) {
    pressure.set(kSampleInterval, 200'000, &samples);
    serve(main, 10'000);
    auto& bus = host().chip.buses.i2c[0].bus;
    // The bus goes away 10,000 after the interval was set, before a first sample at 200,000 is
    // due. The rate must be in force once it is back, without another set().
    const machine::I2CBus connected = std::exchange(bus, {});
    serve(main, 150'000);
    bus = connected;
    serve(main, 1'000'000);
    EXPECT_GE(samples.size(), 3u);
  });
}

TEST_F(PressureDriversTest, TheSuccessorHasCoefficientsOfItsOwn) {
  constexpr std::uint8_t kCoefficients[] = {124, 108, 37, 74,  249, 75,  1,  80, 251, 12, 253,
                                            112, 98,  84, 111, 5,   247, 40, 35, 30,  206};
  runWithRunLoop([&](RunLoop& main) {
    auto& chip = host().sensors.barometer;
    // Fills registers 140 to 160. This and the identity below are written before the driver
    // starts, so that it meets the successor from the beginning.
    for (std::size_t i = 0; i < std::size(kCoefficients); ++i) chip.writeRegister(140 + i, kCoefficients[i]);
    chip.writeRegister(163, 1);
    chip.temperature = 531'250;
    chip.pressure = 430'000;
    runDriver(Services::secondPressure, main, [&](Driver& pressure) {
      pressure.set(kSampleInterval, 500'000, &samples);
      serve(main, 100'000);
      ASSERT_EQ(samples.size(), 1u);
      EXPECT_NEAR(samples[0].temperature, 24.530, 0.001);
      EXPECT_NEAR(samples[0].pressure, 102.880, 0.002);
    });
  });
}

TEST_F(PressureDriversTest, SamplesComeAgainAfterAPowerDown) {
  for (const auto service : {Services::firstPressure, Services::secondPressure, Services::thirdPressure}) {
    runDriver(service, [](RunLoop& main, Driver& pressure) {
      pressure.set(kSampleInterval, 500'000, &samples);
      serve(main, 1'000'000);
      EXPECT_FALSE(samples.empty());
      pressure.set(SensorProperty::kPowerDown, 1);
      // Lets a measurement that is still under way finish before the samples are cleared.
      serve(main, 100'000);
      samples.clear();
      serve(main, 1'500'000);
      EXPECT_TRUE(samples.empty());
      // Setting the interval again is all it takes to wake the chip. Nothing undoes the power down
      // explicitly.
      pressure.set(kSampleInterval, 500'000, &samples);
      serve(main, 1'500'000);
      EXPECT_GE(samples.size(), 2u);
    });
  }
}

TEST_F(PressureDriversTest, ThirdFailureToTriggerStopsTheSystem) {
  runToPanic("K2-Bosch control channel write failures", [] {
    alignas(16) static std::uint8_t stack[4096];
    // Made by hand because the body ends in a panic. It sleeps instead of serving, and the loop
    // does its work meanwhile.
    RunLoop& main = *RunLoop::create("pressure", stack, sizeof stack, kMainPriority);
    Driver pressure("pressure", Services::secondPressure());
    pressure.start(main);
    Vnx_service_register_data_callback(&pressure.row, keep, &samples, &samples);
    pressure.set(kSampleInterval, 500'000, &samples);
    MVK_thread_sleep(100'000);
    EXPECT_EQ(samples.size(), 1u);

    auto& sequencer = host().chip.buses.i2cSequencers[1];
    sequencer.stuck = true;
    // Covers the triggers due near 500,000 and 1,000,000. Two failures must not yet stop the
    // system.
    MVK_thread_sleep(1'200'000);
    sequencer.stuck = false;
    // The trigger near 1,500,000 gets through and gives the second sample.
    MVK_thread_sleep(500'000);
    EXPECT_EQ(samples.size(), 2u);
    sequencer.stuck = true;
    // Long enough for three more triggers, near 2,000,000, 2,500,000 and 3,000,000, and thus for
    // the panic that the test expects.
    MVK_thread_sleep(2'500'000);
  });
}

TEST_F(PressureDriversTest, ASleepyChipIsWokenForEachSample) {
  runDriver(Services::thirdPressure, [](RunLoop& main, Driver& pressure) {
    pressure.set(kSampleInterval, 1'000'000, &samples);
    serve(main, 40'000);
    ASSERT_EQ(samples.size(), 1u);
    EXPECT_NEAR(samples[0].temperature, 23.3, 0.01);
    EXPECT_NEAR(samples[0].pressure, 100, 0.001);
    // Between samples the chip must be asleep again, which is also why the command below cannot be
    // served.
    EXPECT_FALSE(sleepy_->isMeasuring());
    const std::uint8_t identity[] = {15, 0, 1};
    std::uint8_t value;
    std::uint32_t length = 1;
    EXPECT_EQ(Vnx_service_command(&pressure.row, 2, identity, sizeof identity, &value, &length), VNX_ST_NOT_READY);
    serve(main, 2'000'000);
    ASSERT_EQ(samples.size(), 3u);
    EXPECT_NEAR(samples[2].time - samples[1].time, 1'000'000, 3'000);

    // A reading of zero must not become a sample.
    sleepy_->pressure = 0;
    serve(main, 1'000'000);
    EXPECT_EQ(samples.size(), 3u);
    sleepy_->pressure = 64'000;

    std::array<std::int16_t, 20> calibration{6};
    calibration[17] = 1 << 11;  // 0.5 kPa for each °C
    calibration[18] = 1 << 14;
    calibration[19] = 2 << 10;
    EXPECT_EQ(pressure.set(11, calibration), VNX_ST_OK);
    pressure.set(kSampleInterval, 31'250, &samples);
    serve(main, 100'000);
    EXPECT_GE(samples.size(), 5u);
    // The temperature adds 23.3 / 2 = 11.65, so 14.65 kPa in all.
    EXPECT_NEAR(samples.back().pressure, 1 + 2 + 23.3f / 2, 0.01);

    pressure.set(kSampleInterval, 0, &samples);
    serve(main, 10'000);
    EXPECT_FALSE(sleepy_->isMeasuring());
  });
}

// Another client keeps the chip at its rate.
TEST_F(PressureDriversTest, TheHostsBatchesFollowItsInterval) {
  runWithRunLoop([](RunLoop& main) {
    static ZPA35xx_scm service;
    static SensorController controller(&service);
    Driver pressure("pressure", &service);
    pressure.start(main);
    RecordingEndpoint host;
    // The endpoint is known by this address. It is cast before it becomes an untyped client
    // pointer, so that set() passes the same address that was attached.
    auto* const client = static_cast<HostEndpoint*>(&host);
    Vnx_service_internal_command(&pressure.row, VNX_COMMAND_ATTACH_ENDPOINT, client);
    const auto samplesOfBatch = [&] {
      return pressure.get<std::array<std::uint32_t, 5>>(SensorProperty::kBatching).back();
    };
    int other = 0;
    pressure.set(kSampleInterval, 31'250, &other);
    pressure.set(SensorProperty::kBatchInterval, 1'000'000, client);
    pressure.set(kSampleInterval, 31'250, client);
    // 1,000,000 / 31,250 = 32 samples to a batch.
    EXPECT_EQ(samplesOfBatch(), 32u);
    pressure.set(kSampleInterval, 500'000, client);
    // 1,000,000 / 500,000 = 2. Counted at the chip's rate, which the other client keeps at 31,250,
    // it would still be 32.
    EXPECT_EQ(samplesOfBatch(), 2u);
  });
}

}  // namespace
