/*
 * Drives the focus and stabiliser drivers against the simulated chips of Bench and checks both the
 * bus words they send and the heights the lens reaches. Each body runs inside the booted firmware
 * through run(), which removes the CRoot instance at the end. A typical test builds a Bench,
 * calibrates its driver, commands a move, runs the lens model with the decoded current and reads
 * the height back. Heights and targets cross the driver interface as integers in 1/256 µm. In the
 * recorded streams a word is the bus address, a colon and the bytes in hex, with a question mark
 * for a read.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <memory>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/bases/COisDevice.h"
#include "camfirm/drivers/FOCUS/FocusProbes.h"
#include "camfirm/drivers/FOCUS/aps/CApsModelDrv.h"
#include "camfirm/drivers/FOCUS/lens/EndStopClamp.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "standins/camhw/board/LensModel.h"
#include "tests/camfirm/BootedTest.h"
#include "tests/camfirm/drivers/FOCUS/SensingFocusBench.h"

namespace {

using namespace sensing;
using testing::HasSubstr;

class SensingFocusTest : public BootedTest {
 protected:
  void run(const std::function<void()>& body) {
    boot();
    firmware([&] {
      body();
      delete CRoot::Instance();  // with the top-level driver, which the delays have created
    });
  }

  // The sequence loads the calibration, resets and wakes the driver, then gives it gravity and
  // temperature. The 25 degrees equal the reference temperature in calibrationOf, so the sensor
  // starts without drift.
  static void calibrate(Bench& bench, const sApsCalData& calibration) {
    bench.focus->APSCalibrationDataSet(&calibration);
    bench.focus->Reset();
    bench.focus->Standby(false);
    bench.focus->UpdateZGravity(1, false);
    bench.focus->ActuatorTemperatureSet(25);
  }
  static int stepsToPark(Bench& bench) {
    calibrate(bench, calibrationOf(bench.lens));
    int steps = 0;
    // An open-loop move comes before each parking step, as from a loop that has not stopped. The
    // bound of 10 ends the count if standby is never reached.
    for (; steps < 10 && bench.focus->StateGet() != DEVICE_STANDBY; ++steps) {
      int drive = 0;
      std::uint32_t delay = 0;
      bench.focus->APSMoveToPositionOL(200 * 256, &drive);
      bench.focus->InfinityToStandby(&delay);
    }
    return steps;
  }
  static double sensed(Bench& bench) {
    int z = 0;
    bench.focus->APSDeltaGetPosition(&z, 0, 0, 0, CAutoFocusDevice::kApsRead);
    // The driver reports 1/256 µm; the tests compare in µm.
    return z / 256.0;
  }
};

TEST_F(SensingFocusTest, EachChipIsFoundMovedAndParkedWithItsOwnWords) {
  // Position 64 stands for 64 * 8 = 512 on an 11-bit scale. A chip with its middle at 1024 gets
  // 0x0200; one with signed codes gets 512 - 1024 = -512, which is 0x600 in the low 11 bits.
  static const struct {
    Chip chip;
    std::string move, park;
  } cases[] = {
      {kAD5840, "0e:0a0268 0e:0d071c ", "0e:0a0368 0e:0d0000 "},
      {kAD5841, "0e:060600 ", "0e:060000 "},
      {kAD5842, "1c:061600 ", "1c:061000 "},
      {kAD5843, "3c:0f039f 3c:061600 ", "3c:061000 "},
      {kAD5844, "1c:12039f 1c:061600 ", "1c:061000 "},
      {kROHM64305, "0c:030200 ", "0c:030400 0c:3e0000 "},
      {kROHM64303, "0c:030200 ", "0c:030400 "},
      {kROHM64293, "0c:d11a ", "0c:d180 0c:5180 "},
  };
  run([] {
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << std::hex << c.chip.id);
      Bench bench(c.chip);
      // A failed assertion returns from this lambda alone, so run() still cleans up.
      ASSERT_TRUE(bench.focus);
      EXPECT_EQ(bench.focus->IDGet(), c.chip.id);
      bench.focus->Reset();
      bench.focus->Standby(false);
      // Dropping the traffic of reset and wake-up leaves just the move to compare.
      bench.take();
      bench.focus->MoveToPosition(64);
      EXPECT_EQ(bench.take(), c.move);
      bench.focus->Standby(true);
      EXPECT_EQ(bench.take(), c.park);
    }
    // The first step into standby leaves the ringing control set for small steps.
    Bench bench(kAD5840);
    std::uint32_t delay = 0;
    bench.focus->MoveToPosition(64);
    bench.take();
    bench.focus->InfinityToStandby(&delay);
    EXPECT_EQ(bench.take(), "0e:0a0268 0e:0d0000 ");
  });
}

TEST_F(SensingFocusTest, TheClosedLoopSettlesWithinAMicrometreAgainstGravity) {
  run([] {
    for (const Chip& chip : kSensing) {
      Bench bench(chip);
      const sApsCalData calibration = calibrationOf(bench.lens);
      calibrate(bench, calibration);
      // The position loop lives outside the focus driver and is built from the same calibration.
      // The test carries the values between the two.
      CApsModelDrv controller("ApsModel", nullptr);
      controller.SetCalibrationData(&calibration);
      // The driver was told a gravity of 1 in calibrate(), so the loop itself must make up for the
      // difference.
      bench.lens.gravityZ = -0.5;
      for (int ms = 0; ms < 600; ++ms) {
        int command = 0, drive = 0;
        controller.Step(250 * 256, static_cast<int>(sensed(bench) * 256), &command, nullptr);
        // The lens runs for 1 ms on the current set in the previous round, before the new command
        // is written. The loop must therefore stay stable with that delay.
        bench.lens.run(bench.milliamperes(), 0.001);
        bench.focus->APSMoveToPosition(command, &drive);
      }
      EXPECT_NEAR(bench.lens.height, 250, 1) << std::hex << chip.id;
    }
  });
}

TEST_F(SensingFocusTest, ALoopThatStillRunsDoesNotKeepTheLensFromParking) {
  run([] {
    for (const Chip& chip : kSensing) {
      SCOPED_TRACE(testing::Message() << std::hex << chip.id);
      Bench bench(chip);
      EXPECT_LE(stepsToPark(bench), 2);
      EXPECT_EQ(bench.milliamperes(), 0);
    }
  });
}

TEST_F(SensingFocusTest, TheOpenLoopReachesItsTargetAndTheSensorFollowsTemperatureAndRecalibration) {
  run([] {
    for (const Chip& chip : kSensing) {
      SCOPED_TRACE(testing::Message() << std::hex << chip.id);
      Bench bench(chip);
      // The sag has to change before calibrationOf reads the lens, or the driver would compensate
      // for a different one.
      bench.lens.halfSag = 43;
      calibrate(bench, calibrationOf(bench.lens));
      // The assignment inside the call gives the model and the driver the same gravity.
      bench.focus->UpdateZGravity(bench.lens.gravityZ = 0.25, false);
      int drive = 0;
      bench.focus->APSMoveToPositionOL(200 * 256, &drive);
      for (int ms = 0; ms < 1000; ++ms) bench.lens.run(bench.milliamperes(), 0.001);
      EXPECT_NEAR(bench.lens.height, 200, 0.5);
      EXPECT_NEAR(sensed(bench), 200, 0.6);

      bench.focus->ActuatorTemperatureSet(35);
      // Ten degrees at 2 counts each are 20 counts, which lower the sensed height by 5 µm. The
      // lens itself has not moved, as the model is not run again.
      EXPECT_NEAR(sensed(bench), 195, 0.6);

      // The end stop now reads 40 counts higher than at the factory.
      std::int16_t before = 0, after = 0;
      bench.focus->APSGetRawActuatorValue(&before);
      bench.focus->SetRecalibratedApsRawOffsetValue(-760, 760, 25, -500, 0, 0, true);
      bench.focus->APSGetRawActuatorValue(&after);
      // Recalibrating changes how a reading is converted into a height, not the raw reading.
      EXPECT_EQ(after, before);
      EXPECT_NEAR(sensed(bench), 190, 0.6);
    }
  });
}

TEST_F(SensingFocusTest, ABlankCalibrationDrivesNoCurrent) {
  run([] {
    for (const Chip& chip : kSensing) {
      SCOPED_TRACE(testing::Message() << std::hex << chip.id);
      Bench bench(chip);
      // With zeros for slopes and sensitivities, neither kind of move may turn a target into a
      // current.
      calibrate(bench, {});
      int drive = 0;
      sensed(bench);
      bench.focus->APSMoveToPosition(200 * 256, &drive);
      EXPECT_EQ(bench.milliamperes(), 0);
      bench.focus->APSMoveToPositionOL(200 * 256, &drive);
      EXPECT_EQ(bench.milliamperes(), 0);
      int high = 0, low = 0;
      bench.focus->APSGetGCOLLinearEnds(&high, &low);
      EXPECT_LE(low, high);
      EXPECT_EQ(bench.focus->Info(), 0);
    }
  });
}

TEST_F(SensingFocusTest, AFarTargetDoesNotWrapToTheOtherEnd) {
  run([] {
    for (const Chip& chip : kSensing) {
      Bench bench(chip);
      calibrate(bench, calibrationOf(bench.lens));
      int drive = 0;
      // At 2.5 µm per mA this asks for 5'200 mA, or 46'280 codes at 8.9 codes per mA. In 16 bits
      // that would become -19'256 and push the other way; the code must stop at 1023 instead.
      bench.focus->APSMoveToPosition(13'000 * 256, &drive);
      EXPECT_NEAR(bench.milliamperes() * chip.codesPerMa, 1023, 0.1) << std::hex << chip.id;
      // The driver reports the drive it could really give: 1023 / 8.9 * 2.5 is about 287 µm.
      EXPECT_NEAR(drive / 256.0, 1023 / chip.codesPerMa * 2.5, 0.1);
    }
  });
}

TEST_F(SensingFocusTest, TheStabiliserLimitsItsCodesAndDecodesItsHallSensors) {
  sOisCalData c;
  c.calFlags = sOisCalData::PRESENT;
  c.focusActuatorId = 0x20;
  // That is 4 codes per µm for the coils, in 1/256, and 1/8 µm per Hall count, in 1/65536. The
  // second axis is turned by 90 degrees, so x and y do not mix.
  c.micronsToB[0] = c.micronsToB[1] = 4 * 256;
  c.hToMicrons[0] = c.hToMicrons[1] = 65536 / 8;
  c.radiansFromXtoB[1] = c.radiansFromXtoH[1] = std::numbers::pi_v<float> / 2;
  c.signHx[0] = c.signHx[1] = 1;
  run([&c] {
    // The three bytes hold two 11-bit codes: the bits 10, the top three bits of x and of y, then
    // both low bytes. For x = 784 (0x310) and y = -40 (0x7d8) this gives 9f 10 d8.
    const struct {
      Chip chip;
      int limit;
      std::string stream;
    } cases[] = {{kAD5841, 682, "0f:97aad8 "},
                 {kAD5842, 784, "1d:9f10d8 "},
                 {kAD5843, 784, "3d:9f10d8 "},
                 {kAD5844, 784, "1d:9f10d8 "}};
    for (const auto& [chip, limit, stream] : cases) {
      SCOPED_TRACE(testing::Message() << std::hex << chip.id);
      Bench bench(chip);
      bench.ois().OisCalibrationDataSet(&c);
      bench.take();
      int x = 0, y = 0;
      // 400 µm would need 1'600 codes and is cut to the limit. The y target gives -40.16 codes and
      // goes out as -40.
      bench.ois().OisMoveToPosition(400 * 256, -10 * 256 - 10, &x, &y);
      EXPECT_EQ(bench.take(), stream);
      // The reported x is what the limit allows: 784 codes / 4 = 196 µm, or 784 * 64 in 1/256 µm.
      EXPECT_NEAR(x, limit * 64, 1);
      EXPECT_TRUE(bench.ois().OisGetActuatorIsSaturated());

      std::ranges::copy(std::array{0x05, 0x0f, 0x60}, bench.hall);  // 80 and -160
      bench.ois().OisGetPosition(&x, &y, true);
      EXPECT_NEAR(x, 10 * 256, 1);
      EXPECT_NEAR(y, -20 * 256, 1);
    }
  });
}

TEST_F(SensingFocusTest, AClosedInnerLoopGetsTargetsAndCannotBeDisabled) {
  run([] {
    Bench bench(kAD5844);
    CAutoFocusDevice& focus = *bench.focus;
    EXPECT_THAT(bench.take(), HasSubstr("1c:471e30 1c:48bec7 1c:49c0e0 1c:000000 1c:420000 1c:430005 1c:540006 "));
    // Closing is refused with 1 until the loop has been enabled. Once it is closed, disabling is
    // refused in turn.
    EXPECT_EQ(focus.ApsInnerLoopClose(true), 1);
    EXPECT_EQ(focus.ApsInnerLoopEnable(true), 0);
    EXPECT_EQ(focus.ApsInnerLoopClose(true), 0);
    EXPECT_EQ(focus.ApsInnerLoopEnable(false), 1);
    // The repeated target puts no second word on the bus: -3 appears once as 07fd, its 11-bit
    // form, and then 1 as 0001.
    focus.ApsSetRawActuatorValue(-3);
    focus.ApsSetRawActuatorValue(-3);
    focus.ApsSetRawActuatorValue(1);
    EXPECT_EQ(bench.take(), "1c:550027 1c:56?2 1c:55?2 1c:55002f 1c:56d7fd 1c:061000 1c:0907fd 1c:12029f 1c:090001 ");
  });
}

TEST_F(SensingFocusTest, TheTwoSensorModelAveragesItsChannelsAndExtrapolatesItsTables) {
  run([] {
    sApsCalData c;
    c.APS_West_C[0] = 180 * 64;
    c.APS_West_C[1] = 16384 / 4;
    c.APS_East_C[0] = 190 * 64;
    c.APS_East_C[1] = -16384 / 4;
    // The West channel alone gets these 800 counts. At 1/4 µm per count they raise it by 200 µm
    // and the mean of both channels by 100.
    c.chi_W = 100;
    c.b_adc_W = 8 * 256;  // together they add 800 counts
    for (const Chip& chip : {kAD5842, kROHM64303}) {
      Bench bench(chip);
      calibrate(bench, c);
      for (const double height : {60.0, 600.0}) {
        int z = 0;
        bench.lens.height = height;
        bench.focus->APSGetPosition(&z, 0, 0, 0, true);
        // The tables start at 180 and 190 µm for the two channels, so their mean lies 5 µm above
        // the West line. The sensor offset adds the other 100.
        EXPECT_NEAR(z / 256.0, height + 5 + 100, 0.05) << std::hex << chip.id;
      }
    }
  });
}

TEST_F(SensingFocusTest, TheFirstDampedMoveTakesTheLensToBeAtRest) {
  run([] {
    int reached = 0, z = 0;
    double current[2];
    for (const bool damped : {false, true}) {
      // A new bench for each kind of move keeps the first from leaving a history for the second.
      Bench bench(kAD5842);
      calibrate(bench, calibrationOf(bench.lens));
      bench.focus->APSDeltaGetPosition(&z, 0, 0, 0, CAutoFocusDevice::kApsRead);
      ASSERT_GT(z, 0);
      if (damped)
        bench.focus->APSMoveToPositionVelOL(z + 20 * 256, &reached);
      else
        bench.focus->APSMoveToPositionOL(z + 20 * 256, &reached);
      current[damped] = bench.milliamperes();
    }
    // Two moves that drive nothing would also be equal, so the current must differ from 0.
    EXPECT_NE(current[0], 0);
    EXPECT_EQ(current[1], current[0]);
  });
}

TEST_F(SensingFocusTest, AnActuatorWithoutASensorBlendsItsTwoModelsByGravity) {
  run([] {
    sApsCalData c = calibrationOf({});
    c.apsBlockCoefB[0] = 160;
    c.apsBlockCoefB[1] = 2.5;
    c.apsBlockCoefA[0] = -64;
    c.apsBlockCoefA[1] = 0.4f;
    c.apsBlockHalf[1] = 380;
    Bench bench(kROHM64293);
    calibrate(bench, c);
    bench.focus->UpdateZGravity(0, false);
    bench.focus->NativeFocusLimitsSet(100, 900);
    bench.take();
    int reached = 0;
    // Both moves have the same target, and a single word is expected for the two. From the rest at
    // 130 µm, 20 mA at 2.5 µm per mA cover the 50 µm to 180.
    bench.focus->APSMoveToPositionOL(180 * 256, &reached);
    bench.focus->APSMoveToPositionOL(180 * 256, &reached);
    EXPECT_EQ(bench.take(), "0c:d2aa ");  // 20 mA above the blended rest at 130 µm
    EXPECT_NEAR(reached / 256.0, 180, 0.3);
  });
}

TEST_F(SensingFocusTest, HeightsAndObjectDistancesFollowTheThinLensEquation) {
  run([] {
    sApsCalData c = calibrationOf({});
    c.EFL = c.aps_EFL = 4 << 16;
    c.cameraBuild = 0x20;
    for (int i = 0; i < 5; ++i) {
      c.chartDistance[i] = 400 * (i + 1);
      // The lens extends by f² / (d - f). With f = 4 mm that is 16'000 µm·mm over d - 4, so the
      // chart at 400 mm is sharp near 50 + 40.4 µm.
      c.chartZEstimate[i] = 50 + 16'000 / (c.chartDistance[i] - 4);  // infinity is sharp at 50 µm
    }
    for (const Chip& chip : kSensing) {
      SCOPED_TRACE(testing::Message() << std::hex << chip.id);
      Bench bench(chip);
      calibrate(bench, c);
      CAutoFocusDevice& focus = *bench.focus;
      focus.SetEFLTemperatureCoe(0);
      // The distance goes in as a reciprocal, 2^24 divided by centimetres, and comes back below as
      // centimetres times 256.
      const int z = focus.APSGetPositionFromObjectDistance((1 << 24) / 50);  // 50 cm
      EXPECT_NEAR(z / 256.0, 50 + 16'000.0 / 496, 0.05);
      EXPECT_NEAR(focus.APSGetObjectDistance(focus.APSGetOpticalFocusPosition(z)) / 256.0, 50, 0.1);
    }
  });
}

TEST_F(SensingFocusTest, EachModelOfTheTwoSensorsTakesItsOwnFocalLength) {
  run([] {
    sApsCalData c;
    c.cameraVersion = 12;
    c.apsSingleModulePFL = 4.04f;
    c.apsPflChartDistance = 404;
    c.singleModulePFL = 4.242f;
    c.pflChartDistance = 424.2f;
    Bench bench(kAD5842);
    calibrate(bench, c);
    bench.focus->SetEFLTemperatureCoe(0);
    // The calibration holds image distances at a chart distance, from which the focal length
    // follows: 1 / 4.04 + 1 / 404 = 1 / 4.0. Likewise 4.242 at 424.2 gives 4.2.
    EXPECT_NEAR(bench.focus->ApsGetEFL() / 65536.0, 4.0, 0.001);
    EXPECT_NEAR(bench.focus->GetNominalEFL() / 65536.0, 4.2, 0.001);

    c.cameraVersion = 13;
    c.cameraBuild = 0x41;
    c.aps_PFL_T = 25;
    // This camera version takes the value directly, scaled by 65536. Its reference of 25 degrees
    // matches the temperature set by calibrate().
    c.apsFocalLengthQ16 = 4.05f * 65536;
    calibrate(bench, c);
    EXPECT_NEAR(bench.focus->APSGetOpticalFocusPosition(0) / 65536.0, 4.05, 0.001);
  });
}

TEST_F(SensingFocusTest, TheClampLearnsEachStopOnce) {
  run([] {
    Focus::EndStopClamp clamp({});
    // The target is held for 100 calls with the lens stuck at the stop, and the last output is
    // returned.
    const auto hold = [&clamp](int target, int stop) {
      int output = 0;
      for (int i = 0; i < 100; ++i) output = clamp.Compute(target * 256, stop * 256);
      return output / 256.0;
    };
    // Before the clamp is rearmed, a target beyond the stop passes through unchanged.
    EXPECT_EQ(hold(500, 380), 500);
    clamp.ModeSet(Focus::EndStopClamp::REARM);
    // A learned stop limits the output to 10 µm inside it: -20 gives -10, and 380 gives 370. The
    // later stop at 300 changes nothing, because the upper one is already learned.
    EXPECT_NEAR(hold(-60, -20), -10, 0.2);
    EXPECT_NEAR(hold(440, 380), 370, 0.2);
    EXPECT_NEAR(hold(440, 300), 370, 0.2);
  });
}

}  // namespace
