/*
 * Runs the focus position controllers against a simulated lens on a spring, alone and through
 * CApsModelDrv, and checks where the lens or the output ends up. Where a lens takes part, a
 * controller computes its drive first and the lens is stepped afterwards, so the drive acts one
 * period late. The other tests feed fixed targets and positions and compare gains, plant
 * parameters or outputs with worked values. Driver calibrations come from calibrationWith, whose
 * version numbers decide which controllers get created.
 */
#include <gmock/gmock.h>

#include "camfirm/common/util/FilterDesign.h"
#include "camfirm/drivers/FOCUS/aps/CApsModelDrv.h"
#include "camfirm/drivers/FOCUS/aps/FixedControllers.h"
#include "camfirm/drivers/FOCUS/aps/InnerLoopControllers.h"
#include "camfirm/drivers/FOCUS/aps/ScheduledControllers.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "tests/camfirm/LogCapture.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

using testing::HasSubstr;

// A lens on its spring. The drive reaches it one period after the controller has computed it.
class Lens {
 public:
  Lens(float hertz, float Q) { C2dReso2ndOrderModel(hertz, 0.5f / Q, kApsPeriod, &m_); }

  void step(float drive) {
    // Position and velocity both depend on the old state, so the new position waits in a local
    // until the velocity is computed. The drive passed in is stored last and enters the equations
    // on the following call.
    const float next = m_.A11 * position + m_.A12 * velocity_ + m_.B1 * (drive_ + disturbance);
    velocity_ = m_.A21 * position + m_.A22 * velocity_ + m_.B2 * (drive_ + disturbance);
    position = next;
    drive_ = drive;
  }

  float position = 0;
  float disturbance = 0;

 private:
  sStateSpace2nd m_;
  float velocity_ = 0, drive_ = 0;
};

sApsCalData calibrationWith(std::int32_t closedLoop, std::int32_t innerLoop = 23, std::int32_t openLoop = 23) {
  sApsCalData c;
  c.controllerVersion = closedLoop;
  c.controllerVersionIL = innerLoop;
  c.controllerVersionIDOL = openLoop;
  c.afResFrequency = 75;
  c.afResFrequencyQ = 0.8f;
  c.afResFrequencyHTemp = 72;
  c.afResFrequencyQHTemp = 3;
  // An open-loop version other than the default 23 also switches on the viscoelastic data below,
  // which is the same for low and high temperature.
  c.viscoElasticValid2 = c.apsAuxFlag = openLoop != 23;
  c.viscoElasticLowTempTau1 = c.viscoElasticHighTempTau1 = 0.002f;
  c.viscoElasticLowTempTau2 = c.viscoElasticHighTempTau2 = 0.03f;
  c.viscoElasticLowTempRho1 = c.viscoElasticHighTempRho1 = 1.5f;
  c.viscoElasticLowTempRho2 = c.viscoElasticHighTempRho2 = 0.2f;
  c.viscoElasticLowTemp = c.viscoElasticHighTemp = 30;
  return c;
}

TEST(ApsControllersTest, EveryClosedLoopTakesItsLensToTheTargetAgainstADisturbance) {
  const struct {
    int version;
    float hertz, Q;
  } kCases[] = {{3, 75, 20},  {4, 75, 20},    {5, 85, 20},    {6, 75, 20},    {7, 85, 20},   {8, 62, 20},
                {11, 93, 20}, {12, 68, 0.9f}, {13, 97, 0.6f}, {14, 75, 0.6f}, {15, 75, 0.8f}};
  for (const auto& c : kCases) {
    CApsModelDrv driver("ApsModel", nullptr);
    sApsCalData calibration = calibrationWith(c.version);
    // The frequency is the one lens property copied into the calibration. Its Q stays at 0.8
    // there, while the simulated lens may ring with a Q of 20.
    calibration.afResFrequency = c.hertz;
    driver.SetCalibrationData(&calibration);
    Lens lens(c.hertz, c.Q);
    // The disturbance adds 2'000 to whatever the controller commands, and the loop must cancel it
    // to end within 25 of the target.
    lens.disturbance = 2'000;
    for (int i = 0; i < 400; ++i) {
      int command = 0;
      driver.Step(25'600, static_cast<int>(lens.position), &command, nullptr);
      lens.step(static_cast<float>(command));
    }
    EXPECT_NEAR(lens.position, 25'600, 25) << c.version;
  }
}

TEST(ApsControllersTest, TheOutputComesFromTheStateBeforeTheStep) {
  CApsControllerPositionStabilizationv04 plain;
  // The first call returns 0 although the error is 1, because that error has only just entered the
  // state; the second call shows its effect. After a reset the sequence starts again at 0.
  EXPECT_EQ(plain.run(1, 0), 0);
  EXPECT_FLOAT_EQ(plain.run(1, 0), 0.63446466f);
  plain.reset();
  EXPECT_EQ(plain.run(1, 0), 0);

  CApsControllerPositionStabilization85HzNotch150_190 notch;
  notch.init(100);
  EXPECT_NEAR(notch.run(100, 100), 100 - 29.685, 0.05);
}

TEST(ApsControllersTest, GainsAreInterpolatedAndHeldInsideTheSchedule) {
  const float kCases[][2] = {{40, 479.7973f}, {62, 382.7782f}, {100, 168.8127f}};  // Hz, integral gain
  for (const auto& [hertz, gain] : kCases) {
    CApsControllerPositionStabilizationSELVO controller("");
    controller.setF0(hertz);
    // This call merely loads the error of 1'000 into the state. The next one returns what a single
    // step has made of it.
    controller.run(1'000, 0);
    EXPECT_NEAR(controller.run(1'000, 0), gain, 0.01) << hertz;
  }
}

TEST(ApsControllersTest, FeedForwardMovesARingingLensWithoutOvershoot) {
  const CNVMAPSControllerParam module{.low = {}, .F0 = 70, .Q = 15, .high = {}};
  CApsControllerPositionStabilizationSELVO selvo("");
  selvo.setNVMParameters(&module);
  selvo.setF0(module.F0);
  selvo.setControlArch(static_cast<APSControlArchTypes>(0x10 | APS_ARCH_FEED_FORWARD_ONLY));
  CApsControllerIDOL idol;
  const idolModel_t plant{.F0 = module.F0, .damping = 0.5f / module.Q};
  idol.setPlantModel(&plant);

  // With Q = 15 the damping ratio is 0.5 / 15 = 0.033, so a plain step to 100 would swing to about
  // 190. Both controllers must shape the drive well enough to stay below 100.5.
  Lens first(module.F0, module.Q), second = first;
  for (int i = 0; i < 40; ++i) {
    float drive;
    EXPECT_EQ(selvo.run(100, first.position, &drive), 0);
    first.step(drive);
    // The position argument stays 0, so this controller works without seeing its lens.
    second.step(idol.run(100, 0));
    EXPECT_LT(std::max(first.position, second.position), 100.5f);
  }
  EXPECT_NEAR(first.position, 100, 0.1);
  EXPECT_NEAR(second.position, 100, 0.1);
}

TEST(ApsControllersTest, TheObserverOpposesWhatTheCommandDoesNotExplain) {
  CApsControllerPositionStabilizationTURVO controller(aps::kTurvoJqx);
  const idolModel_t plant{70, 0.2f, 2, 1.4f, 0.58f, 0.15f, 0.97f};
  controller.setPlantModel(&plant);
  controller.setControlArch(APS_ARCH_OBSERVER);
  // The feed-forward starts at 1 so that the 0 expected below proves it was written. The position
  // is held at 50, and the command has to settle at -50 to oppose all of it.
  float command = 0, feedForward = 1;
  for (int i = 0; i < 400; ++i) command = controller.run(50, 50, &feedForward);
  EXPECT_NEAR(command, -50, 0.1);
  EXPECT_EQ(feedForward, 0);
  EXPECT_EQ(controller.getILGain(0), 6.5f);
}

TEST(ApsControllersTest, ThePlantFollowsTheTemperatureAndTheLensPosition) {
  const idolTempCo_t laws{.Q = {0, 0, 0.01f}, .k1 = {0, 0.0001f, -0.01f}, .k2 = {0, 0.0002f, -0.016f}};
  CApsIDOLModel model(laws, laws);
  const CNVMAPSControllerParam module{.low = {0.002f, 0.0245f, 1, 0.5f, 30},
                                      .high = {0.002f, 0.0245f, 2, 0.5f, 30},
                                      .highF0 = 72,
                                      .highQ = 2,
                                      .P1 = 100,
                                      .P2 = 300,
                                      .idolEnable = 1,
                                      .hasHighModel = 1};
  model.setNVMParameters(&module);
  // The laws are polynomials in the degrees above 30 with the linear term last. At 50 °C, k1 is
  // scaled by 1 + 0.0001 * 400 - 0.01 * 20 = 0.84. At 90 °C the laws are held at 70 °C, so the
  // gain ratio is 1 + 0.01 * 40 = 1.4 and not 1.6.
  const struct {
    float celsius, target, k1, gainRatio;
  } kCases[] = {{30, 0, 0.8f, 1},
                {30, 400, 2, 1},
                {50, 200, 1.2f * 0.84f, 1.2f},
                {90, 100, 0.8f * 0.76f, 1.4f}};  // k2's parabola turns at 70 °C.
  for (const auto& c : kCases) {
    idolModel_t plant;
    model.setTemperature(c.celsius);
    model.useTemperature(c.target, &plant);
    EXPECT_NEAR(plant.k1, c.k1, 1e-5) << c.celsius;
    EXPECT_NEAR(plant.gainRatio, c.gainRatio, 1e-5) << c.celsius;
    // The Q of 2 gives a damping of 0.5 / 2 = 0.25, and the gain ratio scales Q, so it divides the
    // damping.
    EXPECT_NEAR(plant.damping, 0.25 / c.gainRatio, 1e-5);
    EXPECT_NEAR(plant.a2, 0.96, 1e-5);
  }
}

TEST(ApsModelDrvTest, ACalibrationFillsTheThreeSlots) {
  CApsModelDrv driver("ApsModel", nullptr);
  const sApsCalData calibration = calibrationWith(15, 21, 20);
  driver.SetCalibrationData(&calibration);
  EXPECT_EQ(driver.SelectedControllerVer(), 15u);
  EXPECT_FALSE(driver.QueryUseWithInnerLoop());
  sInnerLoopParams innerLoop;
  driver.QueryInnerLoopParam(&innerLoop);
  EXPECT_FLOAT_EQ(innerLoop.gain, 5.875f);

  driver.SetControlArch(APS_ARCH_PASS_THROUGH);
  driver.SelectController(eAbsolutePositionSystemController{21});
  EXPECT_TRUE(driver.QueryUseWithInnerLoop() && driver.QueryFFWDEnabled());
  // The command starts at 1 so that the expected 0 shows a write; the target 123 must arrive
  // unchanged in the feed-forward.
  int command = 1, feedForward = 0;
  driver.Step(123, 0, &command, &feedForward);
  EXPECT_EQ(std::pair(command, feedForward), std::pair(0, 123));

  driver.SetTemperature(35);
  driver.SetTemperature(39);
  // The factor is worked out for five degrees: 1 + 0.059858 - 0.001275 = 1.058583, which makes the
  // gain about 6.219.
  EXPECT_NEAR(driver.ModifyControllerForTemperture(50), 5.875 * (1 + 0.0119716 * 5 - 5.1e-5 * 25), 1e-3);
  float drive = 0;
  for (int i = 0; i < 400; ++i) drive = driver.StepIDOL(1'000);
  EXPECT_NEAR(drive, 1'000, 1);
}

TEST(ApsModelDrvTest, AnUnknownVersionLeavesNothingSelected) {
  LogCapture log;
  CApsModelDrv driver("ApsModel", nullptr);
  // A supported version goes first, so the later calibrations also have to drop a controller that
  // was already in place.
  for (const sApsCalData& calibration : {calibrationWith(4), calibrationWith(1, 2), calibrationWith(-5)})
    driver.SetCalibrationData(&calibration);
  EXPECT_THAT(log.take(), HasSubstr("ApsModel: CreateController: Unsupported controller version 1"));
  int command = 7;
  driver.Step(1, 2, &command, nullptr);
  // Without a controller, Step must leave the caller's variable as it was.
  EXPECT_EQ(command, 7);
  EXPECT_THAT(log.take(), HasSubstr("ApsModel: Step: Controller not selected."));
}

}  // namespace
