#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"

#include <array>
#include <functional>
#include <tuple>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "tests/camfirm/IspTest.h"

namespace {

constexpr std::uint32_t kUnit0 = 0x1C000, kUnit1 = 0x28000;

using CFEStatsDrvTq11Test = IspTest;

TEST_F(CFEStatsDrvTq11Test, ResumeRestoresBothUnitsInBothBanksWithoutADriver) {
  inTask([] { CFEStatsDrvTq11 driver("Stats", nullptr, 0, 0); });
  for (auto& bank : isp.banks) bank.word(kUnit0 + 0x4388) = bank.word(0x781C0 + 0x28) = 0;

  ASSERT_NE(CFEStatsDrv::resumeFunc, nullptr);
  CFEStatsDrv::resumeFunc();
  for (auto& bank : isp.banks) {
    for (std::uint32_t unit : {kUnit0, kUnit1}) EXPECT_EQ(bank.word(unit + 0x4388), 0xC350001Eu);
    for (std::uint32_t auxiliary : {0x781C0, 0x78290}) EXPECT_EQ(bank.word(auxiliary + 0x28), 0x30402u);
  }
}

TEST_F(CFEStatsDrvTq11Test, FocusSumsOfAWindowComeInTheOrderOfTheirRecord) {
  inTask([&] {
    CFEStatsDrvTq11 driver("Stats", nullptr, 2, 0);  // Pipe 2 has the upper copy as its bank 0.
    for (std::uint32_t offset = 0x5000; offset < 0x60C0; offset += 4) isp.banks[1].word(kUnit0 + offset) = offset;

    _AF_Stat_Elem_Tq10 wide;
    driver.AFStatsGet(&wide, 3);
    EXPECT_EQ(wide.base[3], 0x5200u + 96 + 4);
    EXPECT_EQ(wide.base[23], 0x5D84u + 24);
    EXPECT_EQ(wide.base[25], 0u);
    EXPECT_EQ(wide.extC[4], 0x5F14u + 84);

    _AF_Stat_Elem_8Bit_Tq10 narrow;
    driver.AFStatsGet_8Bit(&narrow, 3);
    EXPECT_EQ(narrow.base[9], 0x5C80u + 12);
    EXPECT_EQ(narrow.base[15], 0x5E84u + 24);
    EXPECT_EQ(narrow.extB[5], 0x5800u + 96 + 20);
  });
}

TEST_F(CFEStatsDrvTq11Test, ColourOffsetsKeepTheirSignAndSize) {
  inTask([] {
    CFEStatsDrvTq11 driver("Stats", nullptr, 0, 0);
    constexpr std::array<std::int32_t, 3> kBefore = {-40'000, -7483, 0}, kAfter = {1, -1, 40'000};
    driver.CCMOffsetSet(kBefore.data(), kAfter.data());
    std::array<std::int32_t, 3> before, after;
    driver.CCMOffsetGet(before.data(), after.data());
    EXPECT_EQ(std::tuple(before, after), std::tuple(kBefore, kAfter));
  });
}

// Two cameras share a unit. Whatever happens to it, a camera's next frame is measured as that camera has been set up.
TEST_F(EngineTest, StatisticsUnitShowsTheCameraThatMeasures) {
  constexpr std::uint32_t kWindowStart = 0x443C, kGain = 0x274 + 0x14, kGammaTable = 5;
  createEngine();
  firmware([&] {
    CFEStatsDrvTq11 wide("Wide", nullptr, 0, 0), infrared("Infrared", nullptr, 3, 0);
    const auto setUp = [](CFEStatsDrvTq11& driver, std::uint16_t value) {
      driver.AWBAEWindowCongfig(0, value, 0, 640, 480);
      driver.BLCDrvGet()->GainSet(COLOR_GR, value);
      driver.SetCSCGamma(&value, 1);
    };
    const auto shown = [&](std::uint32_t bank) {
      return std::array{isp.banks[bank].word(kUnit0 + kWindowStart), isp.banks[bank].word(kUnit0 + kGain),
                        isp.banks[bank].table(kGammaTable)[0]};
    };
    constexpr std::array<std::uint32_t, 3> kWide = {4, 4, 4}, kLater = {12, 12, 12};
    setUp(wide, 4);
    wide.ImageShow();
    setUp(infrared, 8);  // for a later start
    wide.ImageShow();
    EXPECT_EQ(shown(0), kWide);

    CIspHWRegConfigTq11 job("Job", nullptr, 0, false);
    const std::function<void()> interruptions[] = {
        [&] { infrared.ImageShow(); }, CFEStatsDrvTq11::Resume,
        [&] { CIspHWRegConfigTq11::Bank(0).CopySectionFrom(&job, IspSection::Stats0FrontEnd, kCopyWhole); }};
    for (const auto& interrupt : interruptions) {
      interrupt();
      EXPECT_NE(shown(0), kWide);
      wide.ImageShow();
      EXPECT_EQ(shown(0), kWide);
    }

    setUp(wide, 12);
    for (eRegisterBankSelection bank : {REGISTER_BANK_0, REGISTER_BANK_1}) {
      wide.RegisterBankSelect(bank);
      wide.ImageShow();
      EXPECT_EQ(shown(bank), kLater);
    }
  });
}

}  // namespace
