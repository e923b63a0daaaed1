/*
 * Tests the lens-control driver against simulated hardware: a stabiliser modelled as one resonance
 * per axis, or a focus lens on a sensing bench. run() boots the kernel and calls the test body
 * inside a task, with a service, semaphores and a sensor stub that live just for that call, and
 * start() builds a driver on them. sample() then moves model and driver on together, a millisecond
 * at a time, so that each drive shapes the next reading. Positions handed to the driver are in
 * 1/256 um. The last test needs neither kernel nor driver.
 */
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"

#include <vector>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/common/util/FilterDesign.h"
#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/filters/LensController/DynamicVoltage.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/sMotionDataMeta.h"
#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/drivers/FOCUS/SensingFocusBench.h"

namespace {

struct Module : CImageSensorDummy {
  Module() : CImageSensorDummy("sensor", nullptr) {}
  std::uint32_t GetProjectID() const override { return 23; }
  float SensorTemperatureReadGet() override { return 25; }
  int ApsCalDataGet(sApsCalData* data) override { return *data = aps, 0; }
  int OisCalDataGet(sOisCalData* data) override {
    *data = {};
    data->controllerVersion = 10;
    data->controllerVersionIL = OIS_CONTROLLER_NONE;
    data->wexolXResFreq = data->wexolYResFreq = 75;
    data->wexolXResQ = data->wexolYResQ = 6;
    return 0;
  }

  sApsCalData aps;
};

// A stabiliser without a bus, whose lens moves on by a millisecond with each reading.
struct Stabiliser : COisDevice {
  // The plant resonates at 72 Hz with a quality of 6 (damping 0.5 / 6), while Module reports 75
  // Hz, so the controller has to cope with a lens slightly off its design.
  Stabiliser() : COisDevice("ois", nullptr, nullptr, 0) { C2dReso2ndOrderModel(72, 0.5f / 6, 0.001f, &m); }
  void Advance() {
    for (int i : {0, 1}) {
      // The velocity row also needs the position from before this step; reading position[i] there
      // would mix two instants.
      const float before = position[i];
      position[i] = m.A11 * before + m.A12 * velocity[i] + m.B1 * drive[i];
      velocity[i] = m.A21 * before + m.A22 * velocity[i] + m.B2 * drive[i];
    }
  }
  void OisTriggerPositionRead() override { ++triggers, Advance(); }
  void OisGetPosition(int* x, int* y, bool) override { *x = position[0], *y = position[1]; }
  void OisGetLastPositionWoFudge(int* x, int* y) override { OisGetPosition(x, y, false); }
  void OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t*, std::int16_t*) override {
    // A call that does not ask for a fresh reading must leave the lens where it is, or one sample
    // would count as two steps.
    if (read) Advance();
    *x = *y = overheated ? 0 : 1;
  }
  bool GetThermalShutdownStatus(sAFTSDDetectionVar*) override { return overheated; }
  // The drive is taken unclamped and reported as achieved in full, in line with
  // OisGetActuatorIsSaturated() returning false.
  void OisMoveToPosition(int x, int y, int* achievedX, int* achievedY) override {
    *achievedX = drive[0] = x;
    *achievedY = drive[1] = y;
  }
  // Advance() does not enforce these stops, so a test that sees the lens halt at 40000 sees the
  // driver's own limit at work.
  void OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool, std::uint8_t) override {
    *maxX = *maxY = 40000;
    *minX = *minY = -40000;
  }
  // The divisors differ to keep the axes apart: a raw value of 1024 is reached at a drive of 30 *
  // 1024 = 30720 in x, but at 40 * 1024 = 40960 in y.
  void OisGetRawActuatorValue(std::int16_t* x, std::int16_t* y) override { *x = drive[0] / 30, *y = drive[1] / 40; }
  int MoveToPosition(std::uint16_t) override { return 0; }
  void OisStandby() override {}
  void OisTemperatureGet(std::uint16_t*) override {}
  void OisCalibrationDataGet(sOisCalData* data) override { *data = calibration; }
  void OisCalibrationDataSet(const sOisCalData* data) override { calibration = *data; }
  void OisPositionConstrained(int&, int&) override {}
  void OisGetLastDriveValue(int*, int*) override {}
  void OisSetRawActuatorValue(std::int16_t, std::int16_t) override {}
  bool OisGetActuatorIsSaturated() override { return false; }
  std::uint16_t OisGetMeanWexolCurrent() override { return 0; }

  sStateSpace2nd m;
  sOisCalData calibration;
  float position[2] = {}, velocity[2] = {};
  int drive[2] = {}, triggers = 0;
  bool overheated = false;
};

class LensDriverTest : public BootedTest {
 protected:
  // The inner block ends the service, the semaphores and the sensor before the root object is
  // deleted. module and semaphores are not reset afterwards, so they are valid only while body
  // runs, and a driver must be gone when body returns. The tests hold theirs in a local declared
  // after the device, so that it is destroyed before the device.
  void run(const std::function<void()>& body) {
    boot();
    inTask([&] {
      {
        CLensService service("lens", nullptr, 64, 2);
        CPooledSemaphore first, second;
        Module sensor;
        module = &sensor;
        semaphores = {first, second};
        body();
      }
      delete CRoot::Instance();  // with the top-level driver, which the time codes have created
    });
  }
  // focus and ois may be the same object, as with Stabiliser; the focus tests pass null for ois.
  // module and semaphores come from the enclosing run(), so this has to be called from its body.
  std::unique_ptr<CLensCtrlDrv> start(CAutoFocusDevice* focus, COisDevice* ois) {
    std::unique_ptr<CLensCtrlDrv> driver(
        new CLensCtrlDrv("LensDrv0", nullptr, focus, ois, module, nullptr, semaphores, 0, 1000, nullptr));
    driver->Start(false);
    driver->TemperatureReadout();
    return driver;
  }
  // One round is a timer event, which triggers the stabiliser's read, and then the event that
  // reports the read as done. The delay comes first, so that successive samples also differ in
  // time.
  static void sample(CLensCtrlDrv& driver, int count = 1) {
    for (int i = 0; i < count; ++i) {
      KS_delay(0, 1);
      driver.TimerEvent();
      driver.I2CEvent();
    }
  }
  // No timer event here: the lens runs for 1 ms under the present coil current, the position is
  // read straight from the device, and I2CEvent() lets the driver act on it. z only satisfies the
  // signature.
  static void sample(CLensCtrlDrv& driver, sensing::Bench& bench, int count) {
    for (int i = 0, z; i < count; ++i) {
      bench.lens.run(bench.milliamperes(), 0.001);
      bench.focus->APSDeltaGetPosition(&z, 0, 0, 0, CAutoFocusDevice::kApsRead | CAutoFocusDevice::kApsEvaluation);
      driver.I2CEvent();
    }
  }

  // The factory's calibration of a sensor that has moved by 12 um since.
  static sApsCalData movedSensor(sensing::Bench& bench) {
    constexpr int kLinearTop = 360;
    sApsCalData calibration = sensing::calibrationOf(bench.lens);
    // Turns a height into a DAC code: the distance from neutral over um per mA gives the current,
    // and codes per mA the code. The neutral height gives 0, and heights on either side of it give
    // codes of opposite sign.
    const auto code = [&lens = bench.lens](double height) {
      return static_cast<std::int16_t>((height - lens.neutral) / lens.micrometresPerMa * sensing::kAD5844.codesPerMa);
    };
    calibration.Bottom_endStop_DAC = code(bench.lens.bottomStop);
    calibration.Top_endStop_DAC = code(bench.lens.topStop);
    calibration.linear_Bottom_Delta_DAC = code(0);
    calibration.linear_Top_Delta_DAC = code(kLinearTop);
    calibration.linear_zLaser_TopLin = kLinearTop * 256;
    // Moved last, so that the values above still describe the sensor where it was.
    bench.lens.heightAtZeroReading += 12;
    return calibration;
  }

  Module* module = nullptr;
  CLensCtrlDrv::Semaphores semaphores = {};
};

TEST_F(LensDriverTest, TheStabiliserCancelsAShakeAndCentresWhenTheMotionStops) {
  run([&] {
    Stabiliser device;
    const auto driver = start(&device, &device);
    driver->OisModeSet(LC_OIS_MODE_STILL);
    double shake = 0, left = 0;
    // 345 ms is just over one period of the 3 Hz shake. The last prediction, made at 340 ms for
    // 348 ms, is about 0.0027 rad or 2770 position units, so the centring checked at the end has a
    // real distance to cover.
    for (int ms = 0; ms < 345; ++ms) {
      const auto angleAt = [](int time) { return 0.01 * std::sin(2 * std::numbers::pi * 3 * time / 1000); };
      if (ms % 5 == 0) {
        // Motion arrives every 5 ms and is predicted 8 ms ahead; the first attitude is level. It
        // is a quaternion about one axis, hence the half angles below.
        const double predicted = ms == 0 ? 0 : angleAt(ms + 8);
        const sMotionDataMeta motion = {.sampleTime = 1000u * (ms + 1),
                                        .kind = sMotionDataMeta::kParsed,
                                        .predictedAttitude = {std::cos(predicted / 2), std::sin(predicted / 2)}};
        driver->MotionDataProcess(&motion, false, true);
      }
      sample(*driver);
      const double imageShift = 3960 * 256 * angleAt(ms);
      shake += std::fabs(imageShift);
      // Cancelling takes an equal and opposite shift. At the peak of 0.01 rad the image moves by
      // 3960 * 256 * 0.01, about 10138 units, and a lens at -10138 would leave 0.
      left += std::fabs(imageShift + device.position[0]);
    }
    EXPECT_LT(left, shake / 5);
    _sLenPositionXY newest;
    ASSERT_EQ(CLensService::instance->GetLatestLenXY(0, &newest), 0);
    EXPECT_NEAR(newest.x, device.position[0] / 256, 0.01);
    sample(*driver, 90);
    EXPECT_NEAR(device.position[0], 0, 50);
  });
}

TEST_F(LensDriverTest, ALostReadAndAThermalShutdownEndInTheirFallBacks) {
  run([&] {
    Stabiliser device;
    const auto driver = start(&device, &device);
    driver->OisModeSet(LC_OIS_MODE_POSITION);
    driver->OisModeSwitchExit();
    // Timer events without I2CEvent() are a read that never completes. Two triggers in 101 events
    // show that the driver neither triggers on every tick nor waits for ever.
    for (int i = 0; i < 101; ++i) driver->TimerEvent();
    EXPECT_EQ(device.triggers, 2);

    // 90000 lies beyond the device's stop, so the x target has to be cut to 40000.
    driver->OisPositionSet(90000, 5000);
    sample(*driver, 60);
    EXPECT_NEAR(device.position[0], 40000, 100);
    device.overheated = true;
    sample(*driver, 100);
    EXPECT_TRUE(driver->IsInSafeMode());
    // Holding 40000 on a plant of unit gain takes a drive of about 40000, which then loses 1 % per
    // sample: 40000 * 0.99^100 is about 14640. The margin of 400 allows for about two samples of
    // delay.
    EXPECT_NEAR(device.drive[0], 40000 * std::pow(0.99, 100), 400);
    EXPECT_EQ(driver->ApsModeGet(), LC_APS_MODE_GCOL);

    device.overheated = false;
    driver->RecoverFromSafeMode();
    sample(*driver, 80);
    // The target was not sent again, so the one from before the shutdown must have survived it.
    EXPECT_NEAR(device.position[1], 5000, 100);
  });
}

TEST_F(LensDriverTest, AFrameTakesTheSamplesUpToItsTime) {
  run([&] {
    std::vector<std::uint32_t> memory(15000);
    const HostMetaData record(memory.data(), memory.size() * 4);
    record.Header()->sectionCount = kHostMetaSectionCount;
    // Only the two sections that the test reads get an offset.
    record.Header()->offsets[kHostMetaInput] = 400;
    record.Header()->offsets[kHostMetaOisSamples] = 2000;
    Stabiliser device;
    const auto driver = start(&device, &device);
    driver->EnableOisMetaData(true);
    driver->OisModeSet(LC_OIS_MODE_POSITION);
    driver->OisPositionSet(700, -900);
    sample(*driver, 3);
    // Taken after the third sample; the delay in sample() puts the next two later than this.
    const std::uint64_t frameTime = IspTimeCodeGet();
    sample(*driver, 2);
    driver->ProcessFVSync();
    driver->UpdateHostMetaData(record, frameTime);
    const Lens::OisLog& log = *record.Get<Lens::OisLog>();
    EXPECT_EQ(std::tuple(log.version, log.count, log.samples[2].target[1]), std::tuple(4, 3, -900));
    EXPECT_EQ(record.Get<sCIspMetaDataSharedInput>()->oisMode, LC_OIS_MODE_POSITION);
    // log refers into the record's memory, so it shows this second update, which must bring only
    // the two samples left over by the first.
    driver->UpdateHostMetaData(record, IspTimeCodeGet());
    EXPECT_EQ(log.count, 2);
  });
}

TEST_F(LensDriverTest, TheFocusLoopHoldsItsTargetWhenGravityTurns) {
  run([&] {
    sensing::Bench bench(sensing::kAD5843);
    module->aps = sensing::calibrationOf(bench.lens);
    const auto driver = start(bench.focus.get(), nullptr);
    bench.focus->Standby(false);
    driver->ApsModeSet(LC_APS_MODE_CLOSED_LOOP);
    driver->ApsPositionSet(200 * 256);
    // The driver is not restarted between the two directions, so the loop has to absorb the turn
    // from its running state.
    for (const double gravity : {1.0, -1.0}) {
      bench.lens.gravityZ = gravity;
      sample(*driver, bench, 400);
      EXPECT_NEAR(bench.lens.height, 200, 2);
    }
  });
}

TEST_F(LensDriverTest, ASaturatedSensorMakesTheAutomaticModeFallBack) {
  run([&] {
    sensing::Bench bench(sensing::kAD5843);
    module->aps = sensing::calibrationOf(bench.lens);
    // Shifted after the calibration was taken, so that the stored values no longer fit the sensor.
    bench.lens.heightAtZeroReading = 480;
    const auto driver = start(bench.focus.get(), nullptr);
    driver->ApsModeSet(LC_APS_MODE_AUTO);
    EXPECT_EQ(driver->ApsModeGet(), LC_APS_MODE_CLOSED_LOOP);
    sample(*driver, bench, 101);
    sLCApsStartupCalStats stats = {};
    driver->ApsStartupCalStatsGet(&stats);
    EXPECT_TRUE(stats.status & Lens::ApsCalibration::kSaturated);
    // The automatic mode is asked for again because the first request was answered before the
    // calibration had found the saturation.
    driver->ApsModeSet(LC_APS_MODE_AUTO);
    EXPECT_EQ(driver->ApsModeGet(), LC_APS_MODE_GCOL);
  });
}

TEST_F(LensDriverTest, EachStartUpCalibrationFindsHowFarTheSensorHasMoved) {
  run([&] {
    sensing::Bench bench(sensing::kAD5843);
    module->aps = movedSensor(bench);
    const auto driver = start(bench.focus.get(), nullptr);
    bench.focus->Standby(false);
    bench.focus->UpdateZGravity(1, false);
    driver->ApsModeSet(LC_APS_MODE_AUTO);
    // The first one is cut, and begins anew.
    sample(*driver, bench, 140);
    // 140 samples are fewer than the 151 given to a whole run below, so this stops an unfinished
    // calibration, which must not leave current in the coil.
    driver->Stop();
    EXPECT_EQ(bench.milliamperes(), 0);
    driver->Start(false);
    for (int run : {1, 2}) {
      sample(*driver, bench, 151);
      sLCApsStartupCalStats stats = {};
      driver->ApsStartupCalStatsGet(&stats);
      EXPECT_TRUE(stats.calibrated && stats.status == 0) << run;
      driver->ApsPositionSet(200 * 256);
      sample(*driver, bench, 400);
      EXPECT_NEAR(bench.lens.height, 200, 2) << run;
      // Asks for another calibration, which the second pass of the loop then checks. The 2 um
      // allowed above are far less than the 12 um by which the sensor moved, so an uncorrected
      // offset would fail.
      driver->ApsOffsetCorrModeSet(LC_APS_OFFSET_CORR_END_STOP);
    }
  });
}

TEST_F(LensDriverTest, TheRunningEstimateSettlesAtTheSensorsOffset) {
  run([&] {
    sensing::Bench bench(sensing::kAD5844);
    module->aps = movedSensor(bench);
    const auto driver = start(bench.focus.get(), nullptr);
    bench.focus->Standby(false);
    bench.focus->UpdateZGravity(1, false);
    driver->ApsModeSet(LC_APS_MODE_CLOSED_LOOP);
    driver->ApsOffsetCorrModeSet(LC_APS_OFFSET_CORR_ESTIMATE);
    driver->ApsPositionSet(150 * 256);
    // Acceleration equals gravity, which describes a device at rest.
    const sMotionDataMeta rest = {.kind = sMotionDataMeta::kParsed, .gravity = {0, 0, 1}, .acceleration = {0, 0, 1}};
    driver->MotionDataProcess(&rest, true, false);
    sample(*driver, bench, 1500);
    sLCApsStartupCalStats stats = {};
    driver->ApsStartupCalStatsGet(&stats);
    EXPECT_TRUE(stats.calibrated && stats.status == 0);
    EXPECT_NEAR(bench.lens.height, 150, 2);
  });
}

TEST_F(LensDriverTest, TheFactoryCalibrationsFindTheStabilisersResonanceAndStops) {
  run([&] {
    Stabiliser device;
    const auto driver = start(&device, &device);
    device.ApsAvailableSet(true);
    sLCVkfIdentCalibration plant;
    driver->VkfIdentCalibration(&plant);
    EXPECT_NEAR(plant.measured[1].frequency / 256, 72, 3);
    EXPECT_NEAR(plant.measured[0].quality / 256, 6, 1.5);
    EXPECT_NEAR(plant.measured[0].gain / 256, 1.02, 0.02);
    sLCVkfEndStopCalibration stops;
    driver->VkfEndStopCalibration(&stops);
    // Index 0 is the positive x stop and index 3 the negative y stop; both values correspond to a
    // raw actuator reading of 1024 in size.
    EXPECT_NEAR(stops.stops[0], 30720, 100);
    EXPECT_NEAR(stops.stops[3], -40960, 100);
  });
}

TEST(DynamicVoltage, KeepsToTheSupplysRange) {
  const sDynamicVoltageConfig board = {{{14, 14, 16}, {0.2f, 0.3f}}, {{13, 13, 13}}, 0.1f};
  // The first two calls differ only in the last argument: 0.2 gives 0, the least an unsigned
  // result can be, and 3.2 gives 191.
  EXPECT_EQ(DynamicVoltage(board, {}, {}, 25, 0.2f), 0u);
  EXPECT_EQ(DynamicVoltage(board, {}, {}, 25, 3.2f), 191u);
  EXPECT_EQ(DynamicVoltage(board, {{0, 0, -683}}, {}, 50, 0.2f), 84u);  // 0.1 A through 16.6 ohms, 10 % warmer
}

}  // namespace
