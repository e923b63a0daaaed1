/*
 * Tests the stabiliser's controller models and the helpers for identifying a lens and scripting
 * its moves, without a kernel task or a driver. Most tests close a loop by hand: the model turns
 * target and measured position into a drive, Plant turns the drive into the next position, and
 * that is fed back in the following round. The identification tests instead record or make up a
 * response and check that its known properties are found again.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "camfirm/common/util/FilterDesign.h"
#include "camfirm/drivers/LensCtrlDrv/AfTestScript.h"
#include "camfirm/drivers/LensCtrlDrv/COisModelDrv.h"
#include "camfirm/drivers/LensCtrlDrv/PlantIdentification.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

// A resonance of unit gain, sampled every millisecond.
struct Plant {
  // Damping is 0.5 / quality, so a quality of 6 gives about 0.083.
  Plant(float frequency, float quality) { C2dReso2ndOrderModel(frequency, 0.5f / quality, 0.001f, &m); }
  void Step(float u) {
    const float before = position;
    position = m.A11 * before + m.A12 * velocity + m.B1 * u;
    velocity = m.A21 * before + m.A22 * velocity + m.B2 * u;
  }

  sStateSpace2nd m;
  float position = 0, velocity = 0;
};

sOisCalData Calibration(int version, float frequency) {
  sOisCalData calibration;
  calibration.controllerVersion = version;
  calibration.controllerVersionIL = OIS_CONTROLLER_NONE;
  calibration.wexolXResFreq = calibration.wexolYResFreq = frequency;
  calibration.wexolXResQ = calibration.wexolYResQ = 6;
  return calibration;
}

TEST(OisModel, EveryControllerSettlesOnAPlantThatIsOffItsDesign) {
  for (int version = 0; version < 26; ++version) {
    for (const float mismatch : {0.85f, 1.15f}) {
      // Versions from 20 on are tried on a well-damped plant of 62 Hz and quality 1.5, the others
      // on one of 75 Hz and quality 6.
      const bool damped = version >= 20;
      const float frequency = damped ? 62 : 75;
      const sOisCalData calibration = Calibration(version, frequency);
      COisModelDrv model("model", nullptr);
      model.SetCalibrationData(&calibration);
      Plant x(frequency * mismatch, damped ? 1.5f : 6), y = x;
      for (int i = 0, driveX, driveY; i < 300; ++i) {
        model.Step(12800, -5120, x.position, y.position, &driveX, &driveY);
        // A constant pull of 2000 on a plant of unit gain would leave the lens 2000 off if the
        // controller did not make up for it, well outside the 256 allowed.
        x.Step(driveX - 2000);  // gravity
        y.Step(driveY);
      }
      EXPECT_NEAR(x.position, 12800, 256) << version << " at " << mismatch;
      EXPECT_NEAR(y.position, -5120, 256) << version << " at " << mismatch;
    }
  }
}

// As in the driver, most of what the coils do not deliver comes off the target.
TEST(OisModel, EveryControllerRecoversFromALensThatWasStuck) {
  constexpr int kStrongest = 20000, kTarget = 12800, kStuckSamples = 100;
  for (int version = 0; version < 26; ++version) {
    const bool damped = version >= 20;
    const sOisCalData calibration = Calibration(version, damped ? 62 : 75);
    COisModelDrv model("model", nullptr);
    model.SetCalibrationData(&calibration);
    Plant lens(damped ? 62 : 75, damped ? 1.5f : 6);
    for (int i = 0, residual = 0, driveX, driveY; i < 500; ++i) {
      model.Step(kTarget - residual, 0, lens.position, 0, &driveX, &driveY);
      const int applied = std::clamp(driveX, -kStrongest, kStrongest);
      // A drive of 30000 is cut to 20000, and 0.9 * 10000 = 9000 then comes off the next target:
      // 12800 - 9000 = 3800. This keeps the demand from running away while the lens is stuck.
      residual = 0.9 * (driveX - applied);
      if (i >= kStuckSamples) lens.Step(applied);
    }
    EXPECT_NEAR(lens.position, kTarget, 256) << version;
  }
}

TEST(OisModel, TheLinearSafeStateEndsExactlyAtItsGoal) {
  const sOisCalData calibration = Calibration(10, 75);
  COisModelDrv model("model", nullptr);
  model.SetCalibrationData(&calibration);
  int x = 0, y = 0, driveX = 0, driveY = 0;
  // The lens is reported at 0 throughout, which builds up a positive drive for the safe state to
  // take down.
  for (int i = 0; i < 3; ++i) model.Step(12800, 12800, 0, 0, &driveX, &driveY);
  ASSERT_GT(driveX, 0);
  model.LoadSafeStateParams({0.9f, sControllerSafeModeParams::kLinear, {5000, 0}, {-300, 40}});
  for (int i = 0; i < 12; ++i) {
    const int before = driveX;
    model.SafeStateStep(&x, &y, &driveX, &driveY);
    // The drive may only fall, and must not pass through zero to the other side.
    EXPECT_TRUE(driveX >= 0 && driveX <= before);
  }
  EXPECT_EQ(std::tuple(driveX, x, y), std::tuple(0, -300, 40));
}

TEST(OisModel, FindsALensThatKeepsJumpingToAHardStop) {
  sOisCalData calibration = Calibration(10, 75);
  calibration.hardStopPX = calibration.hardStopPY = 40000;
  calibration.hardStopNX = calibration.hardStopNY = -40000;
  COisModelDrv model("model", nullptr);
  model.SetCalibrationData(&calibration);
  sLCDynamicEsBuffer margins;
  bool found = false;
  for (int i = 0; i < 600 && !found; ++i) {
    // Swings between 14000 and 42000, so each peak passes the stop at 40000; one swing takes about
    // 52 samples.
    const int x = 28000 + 14000 * std::sin(i * 0.12);
    found = model.EsDetection(28000, 0, 28000, 0, 28000 - x, 0, x, 0, &margins) == ES_OSCILLATION;
  }
  EXPECT_TRUE(found);
  EXPECT_GT(margins.axes[0].positive, 0);
  EXPECT_EQ(margins.axes[0].negative + margins.axes[1].positive, 0);
}

TEST(PlantIdentification, FindsTheResonanceOfAStepResponse) {
  Plant plant(68, 7);
  Lens::StepRecord step;
  step.position[0] = 9000;
  for (int i = 1; i <= step.kSamples; ++i) {
    plant.Step(2500);
    // settled is overwritten each time and ends up as the last position of the record.
    step.settled = step.position[i] = 9000 + plant.position;
  }
  const auto ringing = Lens::RingingOf(step);
  ASSERT_TRUE(ringing);
  EXPECT_NEAR(ringing->frequency, 68, 0.5);
  // The inverse of the plant's own 0.5 / quality, which gives back the 7.
  EXPECT_NEAR(0.5 / ringing->decayDamping, 7, 0.3);
  const auto refined = Lens::ResonanceScan(step, ringing->frequency, 61);
  ASSERT_TRUE(refined);
  EXPECT_NEAR(refined->frequency, 68, 3);
  // An empty record has to yield no result instead of a made-up frequency.
  EXPECT_FALSE(Lens::RingingOf({}));
}

TEST(PlantIdentification, FindsTheEndOfASlope) {
  float data[80];
  // Climbs by 10 per sample to 390 at index 39 and stays flat from there.
  for (int i = 0; i < 80; ++i) data[i] = 10 * std::min(i, 39);
  EXPECT_EQ(Lens::Convolution(data, 1), 50);
}

TEST(AfTestScript, RunsItsCommandsOnceAndSkipsWhatIsNone) {
  constexpr std::string_view kText = "# comment\r\n7\n1 0 -0.5 10\n2 0 0 0 -9999 -9999 120";
  Lens::AfTestScript script;
  // The comment and the lone 7 do not count as commands, and the last line counts though no
  // newline ends it.
  EXPECT_EQ(script.Append(kText), 2);
  script.Start();
  const Lens::ScriptCommand first = script.Next();
  // The script's values are scaled by 256: -0.5 becomes -128 and 10 becomes 2560, while wholeAps
  // below stays at 120.
  EXPECT_EQ(std::tuple(first.type, first.oisY, first.aps), std::tuple(1, -128, 2560));
  EXPECT_EQ(script.Next().wholeAps, 120);
  EXPECT_FALSE(script.IsRunning());
}

}  // namespace
