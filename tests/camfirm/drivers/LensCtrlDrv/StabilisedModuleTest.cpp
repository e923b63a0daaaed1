// The lens-control driver with the real driver of an AD5844, over the bus, and a module that is calibrated to its lens.

#include "camfirm/drivers/FOCUS/FocusProbes.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/sMotionDataMeta.h"
#include "standins/camhw/board/ModuleMemory.h"
#include "standins/camhw/board/StabiliserChip.h"
#include "tests/camfirm/BoardTest.h"

namespace {

using camhw::StabiliserChip;

// A sensor whose calibration is parsed from a simulated module memory. memory is declared before
// parser, so it is filled first and destroyed last.
struct Module : CImageSensorDummy {
  explicit Module(int project) : CImageSensorDummy("sensor", nullptr), memory(camhw::imx353Memory()) {
    // The project number has to be in the memory before the parser is made from it, since
    // GetProjectID() answers with what the parser reads.
    memory.at(0x22).u8({project});
    parser.reset(CNVMParserDualCamera::IsSupported("NVM", nullptr, memory.bytes, 0x353));
  }
  std::uint32_t GetProjectID() const override { return parser->GetBuildInfoCameraProject(); }
  float SensorTemperatureReadGet() override { return 30; }
  int ApsCalDataGet(sApsCalData* data) override {
    *data = {};
    return parser->GetAPSCalData(data, APS_CAL_AUTOMATIC);
  }
  int OisCalDataGet(sOisCalData* data) override {
    *data = {};
    return parser->GetOISCalData(data);
  }

  camhw::ModuleMemory memory;
  std::unique_ptr<CNVMParserDualCamera> parser;
};

class StabilisedModuleTest : public BoardTest {
 protected:
  ~StabilisedModuleTest() override { powerOff(); }

  // Everything the driver is given lives in the task's lambda, while the driver itself is a member
  // of the fixture. If no probe yields a device, the assertion leaves the lambda early and body is
  // not called.
  void run(const std::function<void()>& body, int project = 24) {
    powerOn();
    inTask([&] {
      CLensService service("lens", nullptr, 64, 2);
      CPooledSemaphore read, settled;
      readDone = read;
      Module module(project);
      std::unique_ptr<CAutoFocusDevice> device;
      // The first probe that recognises the chip wins; the others are then not called.
      for (const FocusProbe probe : OisProbesGet())
        if (!device) device.reset(probe(configurator->SMBInstanceGet(1), "Focus", nullptr, nullptr, 1));
      ASSERT_TRUE(device);
      // One chip serves both focus and stabiliser, so the driver gets this pointer twice. It is
      // borrowed from device, which stays the owner.
      ois = static_cast<COisDevice*>(device.get());
      driver = std::make_unique<CLensCtrlDrv>("LensDrv1", nullptr, ois, ois, &module, nullptr,
                                              CLensCtrlDrv::Semaphores{read, settled}, 1, 1000, nullptr);
      driver->Start(false);
      ois->Standby(false);
      driver->TemperatureReadout();
      body();
      // Must come before the lambda ends, or the driver would outlive the module, the device and
      // the semaphores it was built with.
      driver.reset();
    });
  }
  // Runs the driver for count samples. The frame syncs come with every 33rd sample, and samples_
  // is kept between calls, so sample(20) followed by sample(13) reaches one.
  void sample(int count = 1) {
    constexpr int kFrameMs = 33;
    for (int i = 0; i < count; ++i) {
      if (++samples_ % kFrameMs == 0) driver->ProcessFVSync(), driver->ProcessRVSync();
      driver->TimerEvent();
      // The event is passed on only if the read completes within a tick. With a silent chip the
      // wait runs out and the driver gets timer events alone, as on a lost read.
      if (KS_waitt(readDone, 1) == RC_GOOD) driver->I2CEvent();
      KS_delay(0, 1);
    }
  }

  StabiliserChip& chip = board.teleLens;
  SemaphoreId readDone = 0;
  COisDevice* ois = nullptr;
  std::unique_ptr<CLensCtrlDrv> driver;

 private:
  int samples_ = 0;
};

TEST_F(StabilisedModuleTest, TheLensGoesWhereItIsSentAlongBothAxes) {
  host.chip.scene.gravityZ = 1;
  run([&] {
    sOisCalData cal;
    ois->OisCalibrationDataGet(&cal);
    EXPECT_NEAR(cal.hardStopPX, 112 * 256, 256);
    EXPECT_NEAR(cal.hardStopNY, -104 * 256, 256);
    driver->OisModeSet(LC_OIS_MODE_POSITION);
    driver->OisPositionSet(60 * 256, -35 * 256);
    sample(150);
    EXPECT_NEAR(chip.shift(0), 60, 0.5);
    EXPECT_NEAR(chip.shift(1), -35, 0.5);
    // -2 * 25600 is -200 * 256, far beyond the stop, so the lens is expected at the negative x
    // stop of -108 and not at the target.
    driver->OisPositionSet(-2 * 25600, 0);
    sample(150);
    EXPECT_NEAR(chip.shift(0), -108, 0.5);
  });
}

TEST_F(StabilisedModuleTest, LessThanAFifthOfAShakeIsLeft) {
  constexpr double kDegree = std::numbers::pi / 180;
  host.chip.scene.shakeDegrees = 0.5;
  run([&] {
    // The simulated yaw in radians, the given number of seconds from now; both the prediction and
    // the check take it from the machine's clock.
    const auto yawAfter = [this](double seconds) {
      return kDegree *
             host.chip.scene.yawDegrees(static_cast<double>(machine.clock.now()) / machine::Clock::kHz + seconds);
    };
    for (const auto mode : {LC_OIS_MODE_STILL, LC_OIS_MODE_VIDEO}) {
      driver->OisModeSet(mode);
      double shaken = 0, left = 0, mean = 0;
      for (int ms = 0; ms < 1200; ++ms) {
        if (ms % 5 == 0) {
          // Half the yaw expected 8 ms ahead, as a quaternion holds the cosine and sine of the
          // half angle.
          const double half = yawAfter(0.008) / 2;
          const sMotionDataMeta motion = {.sampleTime = 1000u * (ms + 1),
                                          .kind = sMotionDataMeta::kParsed,
                                          .predictedAttitude = {std::cos(half), std::sin(half)}};
          driver->MotionDataProcess(&motion, false, true);
        }
        sample();
        // The first 800 ms of each mode are left for settling; the remaining 400 samples are
        // averaged, hence the divisions by 400.
        if (ms < 800) continue;
        // The lens shift in um over the focal length in um is the angle it corrects, with a sign
        // opposite to the yaw when it cancels, so the sum is what remains.
        const double rest = yawAfter(0) + std::atan(chip.shift(0) / (1000 * chip.kFocalLength));
        shaken += std::pow(yawAfter(0), 2) / 400;
        left += rest * rest / 400;
        mean += rest / 400;
      }
      // Subtracting the squared mean leaves the spread alone, so a lens that is steady but off
      // centre is not counted as shake.
      EXPECT_LT(std::sqrt(left - mean * mean), std::sqrt(shaken) / 5) << mode;
    }
  });
}

TEST_F(StabilisedModuleTest, TheFactoryCalibrationsFindTheLens) {
  host.chip.scene.gravityZ = 1;
  run([&] {
    // First, because the focus identification leaves the ringing control off.
    sLCApsVkfIntrCalibration interaction;
    driver->ApsVkfIntrCalibration(&interaction);
    for (int i = 0; i < 5; ++i) {
      const double known = chip.kInteraction[i];
      // 10 % of the known value, plus a small constant so that a coefficient near zero does not
      // get a margin of nothing.
      EXPECT_NEAR(interaction.atHeightN[i], known, 0.1 * std::fabs(known) + 1e-4) << i;
      EXPECT_NEAR(interaction.atHeightM[i], 1.5 * known, 0.1 * std::fabs(known) + 1e-4) << i;
    }

    sLCVkfIdentCalibration shift;
    driver->VkfIdentCalibration(&shift);
    for (const int axis : {0, 1}) {
      EXPECT_NEAR(shift.measured[axis].frequency / 256, chip.kResonanceHz[axis], 2) << axis;
      EXPECT_NEAR(shift.measured[axis].quality / 256, chip.kQuality[axis], 2) << axis;
      EXPECT_NEAR(shift.measured[axis].gain / 256, 1, 0.05) << axis;
    }
    sLCVkfEndStopCalibration stops;
    driver->VkfEndStopCalibration(&stops);
    // The order is positive x, negative x, positive y, negative y. All four differ, so a mixed-up
    // axis or sign would show.
    EXPECT_NEAR(stops.stops[0] / 256.0, 112, 1);
    EXPECT_NEAR(stops.stops[1] / 256.0, -108, 1);
    EXPECT_NEAR(stops.stops[2] / 256.0, 106, 1);
    EXPECT_NEAR(stops.stops[3] / 256.0, -104, 1);

    sLCAfIdentCalibration focus;
    driver->AfIdentCalibration(&focus);
    EXPECT_NEAR(focus.frequency / 256, chip.height().resonanceHz, 2);
    EXPECT_NEAR(focus.gain / 256, 1, 0.05);

    host.chip.scene.gravityZ = 0;  // as without motion samples
    sLCApsFieldCalibration field;
    driver->ApsFieldCalibration(&field);
    EXPECT_EQ(field.flags, 0u);
    EXPECT_NEAR(field.endStopAfter / 256.0, chip.height().bottomStop, 3);
    EXPECT_NEAR(field.restPosition / 256, chip.height().neutral, 3);
  });
}

TEST_F(StabilisedModuleTest, NeitherSilenceNorADeadCoilNorHeatStopsTheLoops) {
  run([&] {
    driver->OisModeSet(LC_OIS_MODE_POSITION);
    driver->OisPositionSet(50 * 256, 0);
    sample(100);
    // The lens is not checked during the 50 samples of silence; what counts is that the loop still
    // reaches a new target once the chip answers again.
    board.bus(1).setAnswering(StabiliserChip::kAddress + 1, false);
    sample(50);
    board.bus(1).setAnswering(StabiliserChip::kAddress + 1, true);
    driver->OisPositionSet(-50 * 256, 0);
    sample(300);
    EXPECT_NEAR(chip.shift(0), -50, 1);

    chip.jammed = true;
    driver->OisPositionSet(50 * 256, 0);
    sample(300);
    // The jammed lens stays near 0 while the target is 50, which drives the actuator into
    // saturation. Once it is free, the same target has to be reached without being sent again.
    EXPECT_NEAR(chip.shift(0), 0, 1);
    EXPECT_TRUE(ois->OisGetActuatorIsSaturated());
    chip.jammed = false;
    sample(300);
    EXPECT_NEAR(chip.shift(0), 50, 1);

    chip.overheated = true;
    sample(20);
    EXPECT_TRUE(driver->IsInSafeMode());
    EXPECT_EQ(driver->ApsModeGet(), LC_APS_MODE_GCOL);
    // Safe mode lets the drive fade, so the lens needs time to drift back to its centre.
    sample(500);
    EXPECT_NEAR(chip.shift(0), 0, 2);
    chip.overheated = false;
    driver->RecoverFromSafeMode();
    // Mode and target are both set afresh after the recovery, so this does not show whether the
    // old ones are kept.
    driver->OisModeSet(LC_OIS_MODE_POSITION);
    driver->OisPositionSet(50 * 256, 0);
    sample(300);
    EXPECT_NEAR(chip.shift(0), 50, 1);
  });
}

// The controllers of project 36 expect the chip's own loop, which settles for 40 samples after a start.
TEST_F(StabilisedModuleTest, TheChipsOwnLoopDampsTheLensForItsController) {
  host.chip.scene.gravityZ = 1;
  run(
      [&] {
        driver->OisModeSet(LC_OIS_MODE_POSITION);
        // The restart comes after the mode is set, so the 200 samples below include the settling
        // of the chip's loop and leave about 160 for the move.
        driver->Stop();
        driver->Start(false);
        driver->OisPositionSet(60 * 256, -35 * 256);
        sample(200);
        EXPECT_NEAR(chip.shift(0), 60, 0.5);
        EXPECT_NEAR(chip.shift(1), -35, 0.5);
      },
      36);
}

// The automatic mode first visits the end stop, and then closes both loops of the focus.
TEST_F(StabilisedModuleTest, TheAutomaticModeClosesTheFocusLoopBehindTheChipsOwn) {
  host.chip.scene.gravityZ = 1;
  run(
      [&] {
        driver->Stop();
        // Chosen while the driver is stopped, so that the automatic mode is already in force when
        // Start() runs.
        driver->ApsModeSet(LC_APS_MODE_AUTO);
        driver->Start(false);
        sample(200);
        sLCApsStartupCalStats stats = {};
        driver->ApsStartupCalStatsGet(&stats);
        EXPECT_TRUE(stats.calibrated && stats.status == 0);
        EXPECT_EQ(driver->ApsModeGet(), LC_APS_MODE_CLOSED_LOOP);
        // The second height lies below the first, so the closed loop is tried in a downward move
        // too.
        for (const int height : {200, 120}) {
          driver->ApsPositionSet(height * 256);
          sample(150);
          EXPECT_NEAR(chip.height().height, height, 1);
        }
      },
      36);
}

}  // namespace
