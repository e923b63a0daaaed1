#include "camfirm/drivers/FOCUS/SoftLanding.h"

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/sAFMetaData.h"
#include "tests/camfirm/IspTimeTest.h"

namespace {

// Its infinity chart was nearer than the hyperfocal distance.
struct Lens : CAutoFocusDevice {
  Lens() : CAutoFocusDevice("Focus", nullptr, nullptr, 0x0e) {
    sensitivity_ = 4;
    dacCurrent_ = 0.1f;
    infinityChartDistance_ = 2004;
    FocusLimitsSet(100, 740);
  }
  using CAutoFocusDevice::MoveToPosition;
  int MoveToPosition(std::uint16_t) override { return 0; }
  std::uint32_t GetNominalEFL() const override { return 4 << 16; }
  void GetHyperFocalObjectDistance(int, float* blur, int*) override { *blur = 0.004f; }
};

using SoftLandingTest = IspTimeTest;

TEST_F(SoftLandingTest, AHyperfocalPositionBeforeThatOfTheChartHasANegativeOffset) {
  Lens lens;
  sAFMetaData af = {};
  FocusDefaultsFill(lens, LC_APS_MODE_OFF, af);
  EXPECT_FLOAT_EQ(af.afSensitivity, 1);
  EXPECT_NEAR(af.defaultFocus[0], -4, 0.01);
}

TEST_F(SoftLandingTest, ALensThatDoesNotGetToItsTargetIsGivenUp) {
  Lens lens;
  sSoftLanding move;
  move.Begin(lens, 0xffff);
  move.PrepareToMove(lens, {}, false);
  int steps = 0;
  while (steps < 1000 && move.StepsOn(lens.PositionGet())) {
    move.GetNextMove(lens, {});
    ++steps;
  }
  EXPECT_GT(steps, 10);
  EXPECT_LT(steps, 1000);
}

}  // namespace
