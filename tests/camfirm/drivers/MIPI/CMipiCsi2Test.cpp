/*
 * Tests a CSI-2 receiver through its registers: settings made by its methods must be found there
 * again after a recovery, and a raised interrupt must reach the callback only for an error.
 */
#include "camfirm/drivers/MIPI/CMipiCsi2.h"

#include "hardware/Hw.h"
#include "tests/camfirm/ffw64_rtxc/ffw/rtxc/InterruptTest.h"

namespace {

constexpr std::uint64_t kBase = 0x2'2BF0'0000;
constexpr int kLine = 20;

class EarlierCsi2Test : public InterruptTest {
 protected:
  CMipiCsi2 receiver{"Csi2", nullptr, kBase, kLine};
};

TEST_F(EarlierCsi2Test, RecoveryKeepsTheConfiguration) {
  receiver.DataLaneCountSet(CSI2_LANES_3);
  receiver.DataFormatSet(FE_RAW16);
  // The low two bits hold the lane count less one. RAW16 is written as 0x2B, the CSI-2 data type
  // of RAW10.
  EXPECT_EQ(HwRead32(kBase + 0x08), 0x2Bu << 2 | 2);
  receiver.DataFormatSet(FE_RAW12);
  receiver.DphyControl(true, CSI2_LANES_3, 0x45, 0);
  receiver.ResolSet(1280, 720);
  receiver.InterruptEnable(CSI2_INT_ALL);
  receiver.InterruptDisable(eCSI2IntSrc{0x30});
  receiver.AllRegRecover();
  const std::pair<std::uint32_t, std::uint32_t> expected[] = {
      {0x00, 1}, {0x04, 7 | 1 << 25 | 5 << 27}, {0x08, 0x2C << 2 | 2}, {0x10, ~0x30u}, {0x2C, 1280 << 16 | 720}};
  for (const auto& [offset, value] : expected) EXPECT_EQ(HwRead32(kBase + offset), value) << offset;
  EXPECT_EQ(receiver.ErrorRecover(), 1);  // the reset bit of a plain register never clears
}

TEST_F(EarlierCsi2Test, OnlyErrorsCallBack) {
  std::vector<std::uint32_t> seen;
  const auto callback = [](void* list, std::uint32_t address, std::uint32_t status) {
    *static_cast<std::vector<std::uint32_t>*>(list) = {address, status};
  };
  receiver.InstallCallback(callback, &seen);
  for (const std::uint32_t status : {0x1000'0004u, 0xF000'0000u}) {
    HwWrite32(kBase + 0x14, status);
    raise(kLine);
  }
  // The callback replaces the list, so a call for the second status would show here. The address
  // is the low 32 bits of kBase + 0x14.
  EXPECT_EQ(seen, (std::vector<std::uint32_t>{0x2BF0'0014, 0x1000'0004}));
  EXPECT_EQ(receiver.ErrorCountGet(), 1u);
}

}  // namespace
