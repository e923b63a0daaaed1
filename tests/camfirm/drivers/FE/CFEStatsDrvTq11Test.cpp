#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"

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

}  // namespace
