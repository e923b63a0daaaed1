#include "camfirm/drivers/FE/CPDPDrvTq11.h"

#include <memory>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "tests/camfirm/IspTest.h"

namespace {

using CPDPDrvTq11Test = EngineTest;

TEST_F(CPDPDrvTq11Test, LoadsMovedGridsTablesAndTheBlackLevel) {
  constexpr std::uint64_t kBase = 0x2'4000'0000;
  machine.bus.attach(kBase, 0x200, recorder);
  write(kBase + 0x88, 0xE000'E000);
  const auto params = std::make_unique<PDAF::ISP::PDP>();
  params->windowB[1] = 0x0010'1FFE;
  params->gainTables[2][288] = 0x1234;
  firmware([&] {
    const auto driver = std::make_unique<CPDPDrvTq11>("PDP", nullptr, kBase, kBase);
    driver->PDPSetParams(*params, 4, 0);
    driver->PDPSetBlackLevel(64);
  });
  EXPECT_EQ(read(kBase + 0x88), 0xE010'E002u);
  EXPECT_EQ(read(kBase + 0x24), 0x1'FFC0u);
  EXPECT_EQ(read(kBase + 0x28), 0x40u);
  const Recorder::Writes writes = recorder.take();
  const auto third = std::ranges::find(writes, Recorder::Writes::value_type(0x34, 2048));
  ASSERT_NE(third, writes.end());
  EXPECT_EQ(third[289], Recorder::Writes::value_type(0x38, 0x1234));
}

TEST_F(CPDPDrvTq11Test, LoadsTheGainsAgainOnlyWhenTheHardwareMayHoldOthers) {
  createEngine();
  firmware([this] {
    constexpr std::uint64_t kBlock = kIspRegisterBase + 0x1'C094;  // of the first statistics unit
    const auto params = std::make_unique<PDAF::ISP::PDP>();
    const auto driver = std::make_unique<CPDPDrvTq11>("PDP", nullptr, kBlock, kBlock);
    const auto loads = [&] {
      const std::uint64_t before = machine.writes;
      driver->PDPSetParams(*params, 0, 0);
      return machine.writes - before > std::size(params->gainTables) * std::size(params->gainTables[0]);
    };
    EXPECT_TRUE(loads());
    EXPECT_FALSE(loads());
    params->gainTables[3][288] = 1;
    EXPECT_TRUE(loads());

    CIspHWRegConfigTq11 image("image", nullptr, 0, false);
    CIspHWRegConfigTq11::Bank(0).CopySectionFrom(&image, IspSection::Stats0FrontEnd, kCopyWhole);
    EXPECT_TRUE(loads());
    board->SaveHWRegConfigs();
    board->LoadHWRegConfigs();
    EXPECT_TRUE(loads());
    EXPECT_FALSE(loads());
  });
}

}  // namespace
