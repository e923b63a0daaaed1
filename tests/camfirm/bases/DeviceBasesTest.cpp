/*
 * Drives the device driver, focus and strobe base classes through minimal subclasses. Actuator
 * records the moves that the base class asks for and supplies a simple rule from inverse distance
 * to position, so the tests see what the base computes around it. Register writes are read back
 * from the hardware addresses, and the watchdog test lets time pass with KS_delay.
 */
#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "hardware/Hw.h"
#include "tests/camfirm/IspTimeTest.h"

namespace {

using DeviceBasesTest = IspTimeTest;

struct Block : CDeviceDriver {
  using CDeviceDriver::CDeviceDriver;
  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }
};

TEST_F(DeviceBasesTest, SettingsGoToTheSelectedBank) {
  const sRegisterSetting table[] = {{4, 0x11}, {8, 0x22}, {12, 0x33}};
  Block block("Block", nullptr, 0x2000, 0x1000);
  EXPECT_TRUE(block.IsUpperBankSelected());
  block.RegisterBankSelect(REGISTER_BANK_1);
  // This selection has no effect: bank 1 with its base 0x1000 stays in use.
  block.RegisterBankSelect(eRegisterBankSelection{2});
  EXPECT_FALSE(block.IsUpperBankSelected());
  // The length is in bytes; four short, it cuts into the third entry, which is then not written at
  // all.
  block.RegisterSettingsLoad(table, sizeof table - 4);
  EXPECT_EQ(HwRead32(0x1004), 0x11u);
  EXPECT_EQ(HwRead32(0x1008), 0x22u);
  EXPECT_EQ(HwRead32(0x100c), 0u);
}

struct Actuator : CAutoFocusDevice {
  Actuator() : CAutoFocusDevice("Focus", nullptr, nullptr, 0x0e) {
    // The ends lie 65536 apart, so mode 6 below maps Z = 20971 to (20971 - 4464) x 255 / 65536 =
    // 64.
    gcolLinearEnds_ = {.high = 70'000, .low = 4464};
    sensitivity_ = 3.0f;
    dacCurrent_ = 0.1f;
    infinityChartDistance_ = 2004;
    infinityNominalDac_ = 164;
    macroNominalDac_ = 700;
    temperatureCoefficient_ = 0.25f;
  }
  using CAutoFocusDevice::MoveToPosition;
  int MoveToPosition(std::uint16_t position) override {
    moves.push_back(position);
    return 0;
  }
  int APSGetPositionFromObjectDistance(int inverse) override { return inverse / 8; }

  std::vector<int> moves;
};

TEST_F(DeviceBasesTest, StepsStopAtBothEnds) {
  Actuator lens;
  lens.PositionSet(65530);
  for (int i = 0; i < 2; ++i) lens.MoveForward();
  lens.PositionSet(15);
  // From 15 the steps lead to 5 and 0. The third one, like the second step forward, has nowhere to
  // go and calls no move.
  for (int i = 0; i < 3; ++i) lens.MoveBackward();
  EXPECT_EQ(lens.moves, (std::vector{65535, 5, 0}));
}

TEST_F(DeviceBasesTest, FocusOptics) {
  Actuator lens;
  lens.FocusLimitsSet(100, 612);
  // Mode 1 uses this range of 32768: (20971 - 1000) x 255 / 32768 = 155. The range is half as wide
  // as that of mode 6, and so is the step in micrometres.
  lens.ClosedLoopFocusSearchLimitsSet(33'768, 1000);
  const struct {
    std::uint32_t mode;
    int position;  // for an object at 100, which the actuator above puts at Z = 20971
    float micrometres;
  } cases[] = {{1, 155, 0.5f}, {6, 64, 1.0f}, {3, 0, 0.5f}, {9, 0, 0.6f}};
  for (const auto& c : cases) {
    int position = -1;
    float micrometres = 0;
    lens.APSGetZLogicalFocusPosFromObjectDist(100 * 256, eLCAbsolutePositionSystemMode{c.mode}, &position);
    lens.GetAFSensitivityUmPerFwDac(eLCAbsolutePositionSystemMode{c.mode}, &micrometres);
    EXPECT_EQ(position, c.position) << c.mode;
    EXPECT_FLOAT_EQ(micrometres, c.micrometres) << c.mode;
  }

  float offset, infinity, macro;
  lens.GetDefaultFocusPositionInfo(4 << 16, 0.02f, 1.5f, &offset, &infinity, &macro);  // the chart's image is at 4.008
  EXPECT_NEAR(offset, 8.0f, 0.01f);
  // 164 is 64 above the lower limit of 100, an eighth of the range of 512, hence 32 of 256; 700
  // lies past the upper limit and is held at 255.
  EXPECT_EQ(infinity, 32);
  EXPECT_EQ(macro, 255);
  // 45 is 20 above 25, and 20 x 0.25 = 5 steps are taken off here and added back below.
  EXPECT_EQ(lens.CorrectForTempTo25(100, 45), 95);
  EXPECT_EQ(lens.CorrectForTempFrom25(95, 45), 100);
  EXPECT_EQ(lens.FocusGravityZOverride(true, 257), 1);
  EXPECT_EQ(lens.FocusGravityZOverride(true, -256), 0);
}

struct Strobe : CStrobeDriver {
  Strobe() : CStrobeDriver("Strobe", nullptr, 0, nullptr, 0x63) {}
  void PowerOff() override {}
  void SetStrobe(std::uint32_t) override {}
  void DurationGet(std::uint32_t*, std::uint32_t*) const override {}
};

TEST_F(DeviceBasesTest, ALockedEmitterIsNeverAllowedAgain) {
  Strobe strobe;
  strobe.AllowOn();
  EXPECT_EQ(strobe.PermissionGet(), CStrobeDriver::ON_ALLOWED);
  strobe.DenyOn();
  EXPECT_EQ(strobe.PermissionGet(), CStrobeDriver::ON_DENIED);
  interrupt([&] { strobe.LockDown(); });
  // DenyOn must not replace the lock by a plain denial, which the AllowOn after it could lift.
  strobe.DenyOn();
  strobe.AllowOn();
  EXPECT_EQ(strobe.PermissionGet(), CStrobeDriver::ON_LOCKED_DOWN);
}

TEST_F(DeviceBasesTest, TheEmittersWatchdogRunsOutUnlessItIsReset) {
  Strobe strobe;
  strobe.SetWDTInterval(100);
  for (int i = 0; i < 2; ++i) {
    // Without this restart the second wait would end 198 after the first start, past the interval
    // of 100.
    strobe.ResetWDTimer();
    KS_delay(0, 99);
    EXPECT_FALSE(strobe.WDTExpired());
  }
  KS_delay(0, 3);
  EXPECT_TRUE(strobe.WDTExpired());
  strobe.SetWDTInterval(0);
  KS_delay(0, 3);
  EXPECT_FALSE(strobe.WDTExpired());
}

TEST_F(DeviceBasesTest, FlashCurrentsAndLimits) {
  Strobe strobe;
  std::uint16_t first, second;
  strobe.StrobeCurrentSet(3, 4);
  // The zero word comes second because it has to lift the override and bring back the currents 3
  // and 4.
  for (const auto& [word, expected] : {std::pair{0x0064'0064u, std::pair{1562, 781}}, {0, {3, 4}}}) {
    strobe.LEDTotalStrobeOverrideSet(1, word);
    strobe.StrobeCurrentGet(&first, &second);
    EXPECT_EQ((std::pair<int, int>{first, second}), expected);
  }
  // 17 is held as 17 x 256 = 4352, and 16 gives nothing lower.
  for (const auto& [percent, limit, expected] : {std::tuple{1, 17, 4352u}, {1, 16, 4352u}, {0, 300, 0x1'0000u}}) {
    strobe.LEDMainFlashCurrentLimitSet(percent, limit);
    EXPECT_EQ(strobe.LEDMainFlashCurrentLimitGet(), expected);
  }
}

}  // namespace
