/*
 * Runs the inertial driver, its accelerometer and its gyroscope against a model of the chip. A
 * test sets what the model feels or which chip it claims to be, sets properties on the service
 * rows, and lets the run loop serve for a while. It then compares the delivered samples, the
 * chip's registers, the counters or the log with what the settings call for. Samples arrive while
 * serve() runs, so the order of setting, serving and clearing decides which samples a check sees.
 * Intervals and times are in microseconds, and expected values are mostly written as raw counts
 * times the worth of one count.
 */
#include "sensfirm/Vnx/imu/BMI262.h"

#include "sensfirm/Vnx/systick/Systick.h"
#include "tests/sensfirm/Vnx/imu/ImuTest.h"

namespace {

class BMI262Test : public ImuTest {
 protected:
  // Indexes into imu().registers, through which a test sees what the driver wrote and can change
  // the chip's state without the driver knowing.
  enum Register : std::uint8_t { kInterrupt = 21, kWatermark = 22, kMode = 23, kAccelRange = 25, kDecimation = 28 };
  // One g in the fixed point of the samples, with 16 fractional bits. At 8 g a single count is
  // therefore worth 65,536 / 4,096 = 16.
  static constexpr std::int32_t kOne = 0x10000;
  static constexpr std::int16_t kGravity = 4096;  // counts at 8 g
};

TEST_F(BMI262Test, KnowsItsChips) {
  struct {
    std::uint8_t manufacturer, chip;
    VnxStatus status;
    // Searched for within the first logged line, so a fragment of the message is enough.
    const char* log;
  } const cases[] = {
      {0xe4, 8, VNX_ST_OK, "BMI262::probe -- Found device with ID: 0x8, Manufacture ID: 0xe4, Revision ID: 0x21"},
      {0xe4, 12, VNX_ST_OK, "BMI282::probe -- Found device with ID: 0xc,"},
      {0xe4, 9, VNX_ST_NO_DEVICE, "BMI262::probe -- Probe error=e00002c0, ID=0x9"},
      {0x00, 8, VNX_ST_NO_DEVICE, "ID=0x8"},
  };
  for (const auto& c : cases)
    runWithRunLoop([&](RunLoop& runLoop) {
      // The identity has to be in the registers before start(), whose first step is the probe.
      imu().registers[0] = c.manufacturer;
      imu().registers[1] = c.chip;
      imu().registers[2] = 0x21;
      static InertialServices services;
      EXPECT_EQ(services.start(&runLoop), c.status);
      ASSERT_FALSE(logged.empty());
      EXPECT_NE(logged[0].find(c.log), std::string::npos) << logged[0];
      if (c.status == VNX_ST_OK) return;
      // start() returned at the failed probe and has started no row, so START is sent by hand
      // here: the accelerometer must refuse as well when no chip was found.
      EXPECT_EQ(Vnx_service_internal_command(&services.accelRow, VNX_COMMAND_START, &runLoop), VNX_ST_NO_DEVICE);
    });
}

TEST_F(BMI262Test, DeliversBatchesWithTheTimeOfEachSample) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient client(&services.gyroRow);
    const std::uint64_t start = microseconds();
    set(services.gyroRow, SensorProperty::kBatchInterval, {40'000}, &client);
    set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &client);
    // The low bits hold the frames to a batch: 40,000 / 10,000 = 4.
    EXPECT_EQ(imu().registers[kWatermark], 0x40 | 4);
    EXPECT_EQ(get(services.gyroRow, SensorProperty::kBatchPeriod)[0], 40'000u);

    imu().feels = {.temperature = 512, .accel = {}, .gyro = {100, -100, 0}};
    // Stops just short of the batch interval, so a sample that arrives by now was not held back.
    serve(runLoop, 39'000);
    EXPECT_TRUE(client.samples.empty());
    serve(runLoop, 300'000);
    const auto times = client.times(VNX_REPORT_GYRO);
    expectEvenlySpaced(times, 10'000);
    EXPECT_GT(times.front(), start + 40'000);  // the gyroscope takes its time to settle
    EXPECT_LE(times.back(), microseconds());
    // The newest sample can be one batch of 40,000 plus one sample interval of 10,000 old.
    EXPECT_GT(times.back(), microseconds() - 50'000);
    const AxisSample& sample = client.samples[0].axes;
    // One gyroscope count is worth 3,997, so 100 counts give 399,700. The tolerance of 2,000 is
    // about half a count.
    EXPECT_NEAR(sample.x, 100 * 3'997, 2'000);  // plus noise
    EXPECT_NEAR(sample.y, -100 * 3'997, 2'000);
    // The temperature travels with the sample, in whole degrees above 16 fractional bits: a raw
    // 512 must arrive as 26.
    EXPECT_EQ(sample.auxiliary, 26u << 16);

    set(services.gyroRow, SensorProperty::kSampleInterval, {0}, &client);
    client.samples.clear();
    // With its only client gone the gyroscope has to fall silent, and the chip's mode and
    // interrupt registers must both be cleared.
    serve(runLoop, 100'000);
    EXPECT_TRUE(client.samples.empty());
    EXPECT_EQ(imu().registers[kMode], 0);
    EXPECT_EQ(imu().registers[kInterrupt], 0);
  });
}

TEST_F(BMI262Test, FiltersTheAccelerometerAndKeepsAnUnfilteredCopy) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient fast(&services.accelRow), slow(&services.accelRow);
    imu().feels = {.temperature = 0, .accel = {0, 0, kGravity}, .gyro = {}};
    set(services.accelRow, SensorProperty::kSampleInterval, {1'250}, &fast);
    set(services.accelRow, SensorProperty::kSampleInterval, {20'000}, &slow);
    serve(runLoop, 200'000);
    const auto filtered = fast.times(VNX_REPORT_ACCEL);
    const auto unfiltered = fast.times(VNX_REPORT_UNFILTERED_ACCEL);
    // The first eight samples reach the client only unfiltered, which at 1,250 apart is the first
    // 10,000 microseconds. Apart from those, both reports must have the same number of samples.
    EXPECT_EQ(unfiltered.size(), filtered.size() + 8);
    expectEvenlySpaced(unfiltered, 1'250);
    // The slow client gets one in sixteen of the samples that the fast one causes (20,000 /
    // 1,250), still evenly spaced.
    expectEvenlySpaced(slow.times(VNX_REPORT_UNFILTERED_ACCEL), 20'000);
    // Sixteen is one count at this range, so the first sample may be off by little more than that.
    EXPECT_NEAR(fast.samples[0].axes.z, kOne, 20);
    EXPECT_NEAR(fast.samples.back().axes.z, kOne, 100);
  });
}

TEST_F(BMI262Test, BothSensorsShareTheFasterRate) {
  for (const std::uint8_t chip : {kBMI262, kBMI282})
    runWithServices(chip, [=](InertialServices& services, RunLoop& runLoop) {
      FakeClient accel(&services.accelRow), gyro(&services.gyroRow);
      set(services.accelRow, SensorProperty::kFastSampling, {0});
      set(services.accelRow, SensorProperty::kSampleInterval, {10'000}, &accel);
      // The accelerometer alone runs the chip at 10,000. The low bits of the mode change with the
      // rate: 3 here, and 2 once the gyroscope asks for 5,000.
      EXPECT_EQ(imu().registers[kMode], 0x10 | 3);
      set(services.gyroRow, SensorProperty::kSampleInterval, {5'000}, &gyro);
      const bool decimates = chip == kBMI282;
      // Both sensors now run at 5,000, though the accelerometer's client still wants 10,000. The
      // BMI282 gets an extra mode bit for this and its test result shows the factor 10,000 / 5,000
      // = 2. The BMI262 does without, yet the client must see the same spacing on either chip.
      EXPECT_EQ(imu().registers[kMode], 0x20 | 2 | (decimates ? 0x40 : 0));
      serve(runLoop, 200'000);
      expectEvenlySpaced(accel.times(VNX_REPORT_ACCEL), 10'000);
      expectEvenlySpaced(gyro.times(VNX_REPORT_GYRO), 5'000);
      EXPECT_EQ(get(services.accelRow, SensorProperty::kTestResult, 3),
                (decimates ? std::vector<std::uint32_t>{2, 2, 0} : std::vector<std::uint32_t>{1, 0, 0}));

      set(services.gyroRow, SensorProperty::kSampleInterval, {0}, &gyro);
      // When the faster sensor stops, the chip must return to the slower rate instead of staying
      // at 5,000.
      EXPECT_EQ(imu().registers[kMode], 0x10 | 3);
      EXPECT_EQ(get(services.accelRow, SensorProperty::kSampleInterval)[0], 10'000u);
      EXPECT_EQ(get(services.gyroRow, SensorProperty::kSampleInterval)[0], 0u);
    });
}

TEST_F(BMI262Test, SamplesKeepTheirUnitWhenTheRangeChanges) {
  runWithServices(kBMI282, [](InertialServices& services, RunLoop& runLoop) {
    constexpr std::uint32_t kRange = 6, kRanges = 54, kBandwidth = 4, kBandwidths = 55;
    FakeClient accel(&services.accelRow), gyro(&services.gyroRow);
    EXPECT_EQ(get(services.accelRow, kRanges, 4), (std::vector<std::uint32_t>{4, 8, 16, 32}));
    // A range between two supported ones is rounded up: 12 becomes 16, the next of 4, 8, 16 and
    // 32.
    EXPECT_EQ(set(services.accelRow, kRange, {12}), VNX_ST_OK);
    EXPECT_EQ(get(services.accelRow, kRange)[0], 16u);
    EXPECT_EQ(set(services.gyroRow, kRange, {250}), VNX_ST_OK);
    EXPECT_EQ(get(services.gyroRow, kRange)[0], 250u);
    // get() shrinks its result to the length that the service reports, so the size shows that all
    // six words were filled.
    EXPECT_EQ(get(services.accelRow, kBandwidths, 6).size(), 6u);
    EXPECT_EQ(set(services.accelRow, kBandwidth, {50}), VNX_ST_OK);
    EXPECT_EQ(get(services.accelRow, kBandwidth)[0], 50u);

    // Half the counts at twice the range are still one g: 2,048 counts at 16 g. Likewise 800
    // counts at a gyroscope range of 250 equal 100 counts at 2,000.
    imu().feels = {.temperature = 0, .accel = {kGravity / 2, 0, 0}, .gyro = {800, 0, 0}};
    set(services.accelRow, SensorProperty::kSampleInterval, {10'000}, &accel);
    set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &gyro);
    serve(runLoop, 200'000);
    ASSERT_FALSE(accel.samples.empty() || gyro.samples.empty());
    EXPECT_NEAR(accel.samples.back().axes.x, kOne, 100);
    EXPECT_NEAR(gyro.samples.back().axes.x, 100 * 3'997, 300);

    // Some wait in the chip meanwhile.
    set(services.accelRow, SensorProperty::kBatchInterval, {100'000}, &accel);
    set(services.gyroRow, SensorProperty::kBatchInterval, {100'000}, &gyro);
    accel.samples.clear();
    gyro.samples.clear();
    // Less than half a batch, so about four samples of each sensor are still waiting, measured in
    // the old range, when the ranges change below.
    serve(runLoop, 45'000);
    set(services.accelRow, kRange, {32});
    set(services.gyroRow, kRange, {2'000});
    // The same motion in counts of the new ranges: 1,024 at 32 g is one g again. If waiting
    // samples were converted with the new range, 2,048 counts would come out as two g.
    imu().feels = {.temperature = 0, .accel = {kGravity / 4, 0, 0}, .gyro = {100, 0, 0}};
    // Together with the 45,000 before, this passes the batch interval of 100,000, so samples from
    // both sides of the change are delivered.
    serve(runLoop, 60'000);
    expectEvenlySpaced(accel.times(VNX_REPORT_ACCEL), 10'000);
    expectEvenlySpaced(gyro.times(VNX_REPORT_GYRO), 10'000);
    for (const FakeClient::Sample& sample : accel.samples) EXPECT_NEAR(sample.axes.x, kOne, 100);
    // At the range of 2,000 one count is worth 3,997, so the tolerance is wider than the 300 that
    // was enough at 250.
    for (const FakeClient::Sample& sample : gyro.samples) EXPECT_NEAR(sample.axes.x, 100 * 3'997, 4'000);
  });
}

TEST_F(BMI262Test, CountsFramesThatAreNotWhatTheyShouldBe) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient gyro(&services.gyroRow);
    // Spoils the marker of the frames, so that the driver has to count them as invalid instead of
    // taking them for samples.
    imu().marker = 0x7f;
    set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &gyro);
    // Ends midway between two frames: nine are due by 90,000 and the tenth at 100,000, so a small
    // drift does not alter the count.
    serve(runLoop, 95'000);
    EXPECT_EQ(counters["Invalid_Packet_Count"](), 9u);
    EXPECT_EQ(counters["Mismatch_ODR_Packet_Count"](), 0u);
    // Changes the rate bits in the chip without the driver's knowledge. The next frame then
    // disagrees with the rate that the driver set, and must be counted once as a mismatch.
    imu().registers[kMode] |= 7;
    serve(runLoop, 10'000);
    EXPECT_EQ(counters["Mismatch_ODR_Packet_Count"](), 1u);
  });
}

TEST_F(BMI262Test, ASilentBusMakesThePropertiesFail) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop&) {
    host().chip.buses.spiSequencer.stuck = true;
    FakeClient client(&services.accelRow);
    const std::uint32_t range = 16;
    // Key 6 is the range. The caller must get the timeout back as a status, and not wait forever
    // on a sequencer that does not finish.
    EXPECT_EQ(Vnx_service_set_property(&services.accelRow, 6, &range, sizeof range), VNX_ST_TIMED_OUT);
  });
}

TEST_F(BMI262Test, EveryRevisionMeasuresInTheSameUnit) {
  struct {
    std::uint8_t chip, revision;
    // A different range changes the counts for one g: at 13 g it is 4,096 * 8 / 13 = 2,521. Scaled
    // back that gives 2,521 * 16 * 13 / 8 = 65,546, within 100 of kOne.
    std::uint32_t range;  // g, in place of the 8 that the calibration is for
    std::int16_t gravity;
  } const cases[] = {{kBMI262, 1, 8, 4096}, {kBMI262, 16, 13, 2521}, {kBMI262, 33, 8, 4096}, {kBMI282, 16, 8, 4096}};
  for (const auto& c : cases) {
    const auto measure = [&](InertialServices& services, RunLoop& runLoop) {
      constexpr std::uint32_t kRange = 6;
      FakeClient client(&services.accelRow);
      EXPECT_EQ(get(services.accelRow, kRange)[0], c.range);
      imu().feels = {.temperature = 0, .accel = {0, 0, c.gravity}, .gyro = {}};
      set(services.accelRow, SensorProperty::kSampleInterval, {10'000}, &client);
      serve(runLoop, 100'000);
      ASSERT_FALSE(client.samples.empty());
      EXPECT_NEAR(client.samples.back().axes.z, kOne, 100) << int{c.revision};
    };
    runWithServices(c.chip, measure, c.revision);
  }
}

TEST_F(BMI262Test, StartsAnewAfterItsBusFailed) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient client(&services.gyroRow);
    set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &client);
    host().chip.buses.spiSequencer.stuck = true;
    set(services.gyroRow, SensorProperty::kSampleInterval, {0}, &client);
    host().chip.buses.spiSequencer.stuck = false;
    set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &client);
    serve(runLoop, 200'000);
    EXPECT_GT(client.samples.size(), 10u);
  });
}

TEST_F(BMI262Test, AClientMayLeaveWhileItGetsABatch) {
  // The object serves as the callback's context and also as the client's identity, so leave() can
  // cancel the interval that the test set under the same pointer.
  struct Client {
    static void leave(void* self, VnxServiceRow* gyro, const VnxPacketHeader*, std::uint32_t, const void*,
                      std::uint32_t, std::uint32_t) {
      ++static_cast<Client*>(self)->samples;
      set(*gyro, SensorProperty::kSampleInterval, {0}, self);
    }
    int samples = 0;
  };
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    Client client;
    Vnx_service_register_data_callback(&services.gyroRow, Client::leave, &client, &client);
    set(services.gyroRow, SensorProperty::kBatchInterval, {40'000}, &client);
    // A batch holds 40,000 / 10,000 = 4 frames, but the client leaves at the first. The others
    // must not reach it, so each round adds exactly one sample. The second round shows that
    // leaving from within the callback did not keep the sensor from starting again.
    for (const int expected : {1, 2}) {
      set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &client);
      serve(runLoop, 200'000);
      EXPECT_EQ(client.samples, expected);
    }
  });
}

TEST_F(BMI262Test, AHostMayAskForAnyLevelOfNoise) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    constexpr std::uint32_t kConstant = 0;
    FakeClient client(&services.accelRow);
    set(services.accelRow, SensorProperty::kSampleInterval, {10'000}, &client);
    EXPECT_EQ(set(services.accelRow, SensorProperty::kTestMode, {SensorController::kNoise, kConstant, 0xffffffff}),
              VNX_ST_OK);
    serve(runLoop, 100'000);
    ASSERT_FALSE(client.samples.empty());
    // The largest request is accepted and comes out as 1,048,575, just below 16 g. The constant
    // kind of noise makes an exact comparison possible.
    EXPECT_EQ(client.samples[0].axes.x, 16 * kOne - 1);
  });
}

TEST_F(BMI262Test, ALockedGyroscopeSaysSo) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop&) {
    Systick systick;
    EXPECT_EQ(set(services.gyroRow, SensorProperty::kTestLock, {1}), VNX_ST_OK);
    // Drops what was logged up to here, so that the single line expected below comes from the
    // refused interval.
    logged.clear();
    EXPECT_EQ(set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}), VNX_ST_NOT_READY);
    ASSERT_EQ(logged.size(), 1u);
    // The first 21 characters end with the colon after AssertMacros. The rest of the message is
    // left open.
    EXPECT_EQ(logged[0].substr(0, 21), "Gyro:91 AssertMacros:");
  });
}

TEST_F(BMI262Test, ASensorMayJoinAtTheRateThatTheChipHas) {
  // The gyroscope asks for the rate at which the chip already runs for the accelerometer. It must
  // be switched on even though the rate itself does not change.
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient accel(&services.accelRow), gyro(&services.gyroRow);
    set(services.accelRow, SensorProperty::kSampleInterval, {20'000}, &accel);
    set(services.gyroRow, SensorProperty::kSampleInterval, {20'000}, &gyro);
    serve(runLoop, 200'000);
    expectEvenlySpaced(gyro.times(VNX_REPORT_GYRO), 20'000);
  });
}

TEST_F(BMI262Test, NoFrameStaysBehindWhenABatchChanges) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    constexpr std::uint32_t kInterval = 1'250;
    constexpr std::int16_t kTurn = 1'000;
    FakeClient client(&services.gyroRow);
    set(services.gyroRow, SensorProperty::kSampleInterval, {kInterval}, &client);
    // Shifts the moment of the change in steps of 5 through one whole sample interval, 250 rounds
    // in all, so that it falls before, during and after the arrival of a frame.
    for (std::uint32_t moment = 0; moment < kInterval; moment += 5) {
      set(services.gyroRow, SensorProperty::kBatchInterval, {10'000}, &client);
      serve(runLoop, 50'000 + moment);
      set(services.gyroRow, SensorProperty::kBatchInterval, {0}, &client);
      // Marks the frames of this quiet stretch with zero. If one stayed behind in the chip, later
      // deliveries would lag by a frame, and the first sample after the turn would read 0 and not
      // 1,000 * 3,997.
      imu().feels.gyro[0] = 0;
      serve(runLoop, 50'000);
      client.samples.clear();
      imu().feels.gyro[0] = kTurn;
      serve(runLoop, 2 * kInterval);
      ASSERT_FALSE(client.samples.empty());
      EXPECT_NEAR(client.samples[0].axes.x, kTurn * 3'997, 2'000) << moment;
    }
  });
}

TEST_F(BMI262Test, SamplesKeepTheirTimesWhenTheRateChanges) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    constexpr std::int16_t kTurn = 1'000;
    FakeClient slow(&services.gyroRow), fast(&services.gyroRow);
    for (FakeClient* client : {&slow, &fast})
      set(services.gyroRow, SensorProperty::kBatchInterval, {1'000'000}, client);
    set(services.gyroRow, SensorProperty::kSampleInterval, {20'000}, &slow);
    serve(runLoop, 500'000);
    imu().feels.gyro[0] = kTurn;
    const std::uint64_t turned = microseconds();
    serve(runLoop, 200'000);
    set(services.gyroRow, SensorProperty::kSampleInterval, {2'500}, &fast);
    serve(runLoop, 500'000);
    ASSERT_FALSE(slow.samples.empty());
    for (const FakeClient::Sample& sample : slow.samples)
      EXPECT_EQ(sample.time > turned, sample.axes.x > kTurn * 2'000);
  });
}

TEST_F(BMI262Test, ASensorSleepsBetweenItsSamplesWhateverItsBatch) {
  runWithServices(kBMI282, [](InertialServices& services, RunLoop&) {
    int client = 0;
    set(services.accelRow, SensorProperty::kSampleInterval, {20'000}, &client);
    set(services.gyroRow, SensorProperty::kSampleInterval, {20'000}, &client);
    EXPECT_EQ(imu().registers[kMode], 0x80 | 0x20);
    set(services.gyroRow, SensorProperty::kBatchInterval, {40'000}, &client);
    EXPECT_EQ(imu().registers[kMode], 0x80 | 0x20);
  });
}

TEST_F(BMI262Test, TheFilterForgetsWhatWasBeforeAPause) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient client(&services.accelRow);
    imu().feels = {.temperature = 0, .accel = {0, 0, kGravity}, .gyro = {}};
    set(services.accelRow, SensorProperty::kSampleInterval, {20'000}, &client);
    serve(runLoop, 200'000);
    set(services.accelRow, SensorProperty::kSampleInterval, {0}, &client);
    client.samples.clear();
    // Gravity flips during the pause. A filter that kept its state would start near +1 g and pass
    // through values far from -1 g, beyond the tolerance of a twentieth of a g.
    imu().feels.accel[2] = -kGravity;
    set(services.accelRow, SensorProperty::kSampleInterval, {20'000}, &client);
    serve(runLoop, 200'000);
    for (const FakeClient::Sample& sample : client.samples) EXPECT_NEAR(sample.axes.z, -kOne, kOne / 20);
  });
}

TEST_F(BMI262Test, TheChipsOwnValuesAreDitheredToo) {
  runWithServices(kBMI262, [](InertialServices& services, RunLoop& runLoop) {
    FakeClient client(&services.gyroRow);
    imu().feels.gyro[0] = 800;
    set(services.gyroRow, SensorProperty::kUncalibrated, {1});
    set(services.gyroRow, SensorProperty::kSampleInterval, {10'000}, &client);
    serve(runLoop, 200'000);
    ASSERT_FALSE(client.samples.empty());
    const auto exact = [](const FakeClient::Sample& sample) { return sample.axes.x == 800; };
    EXPECT_FALSE(std::ranges::all_of(client.samples, exact));
  });
}

}  // namespace
