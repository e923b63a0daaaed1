#include <map>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/drivers/FE/CDMADrvTq11.h"
#include "camfirm/drivers/FE/CGOCDrvTq11.h"
#include "camfirm/drivers/FE/CLSCDrvTq11.h"
#include "camfirm/drivers/FE/CSensorInterfaceTq11.h"
#include "camfirm/service/CHostMetaDataService.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/Printed.h"

namespace {

using Registers = std::map<std::uint32_t, std::uint32_t>;
constexpr std::uint64_t kBank0 = IspBankAddress(0), kBank1 = IspBankAddress(1);

class FrontEndDriversTest : public IspTest {
 protected:
  void fill(unsigned bank, std::uint32_t block, std::uint32_t bytes) {
    for (std::uint32_t offset = 0; offset < bytes; offset += 4) isp.banks[bank].word(block + offset) = ~0u;
  }
  // The registers of a block that are no longer as `fill` left them.
  Registers changed(unsigned bank, std::uint32_t block, std::uint32_t bytes) {
    Registers registers;
    for (std::uint32_t offset = 0; offset < bytes; offset += 4)
      if (const std::uint32_t value = isp.banks[bank].word(block + offset); value != ~0u) registers[offset] = value;
    return registers;
  }
  static const void* pointer(std::uintptr_t address) { return reinterpret_cast<const void*>(address); }
};

TEST_F(FrontEndDriversTest, TheWriteDmaChangesOnlyItsFieldsInTheSelectedBank) {
  constexpr std::uint32_t kBlock = 0x7'862C;
  fill(1, kBlock, 0x58);
  firmware([] {
    CDMADrvTq11Dst dma("dma", nullptr, kBank0 + kBlock, kBank1 + kBlock);
    dma.RegisterBankSelect(REGISTER_BANK_1);
    dma.Config(4224, 3176, DMA_RAW12, FE_PACKED, DMA_COMPAND_BY_FORMAT);
    dma.DMAConfig(pointer(0x1'2000'0040), 0x18C0, 2, 4);
    dma.PixelScaleOffsetConfig(3, 0x100, false);
    dma.RegionSet(1, 2, 0x2003, 4);
    dma.DMACmpConfig(pointer(0x2000'0000), 0x1000, 0x8000, 132);
    dma.CmpEnable(false);
  });
  EXPECT_EQ(changed(1, kBlock, 0x58), (Registers{{0x00, ~1u},
                                                 {0x10, 0xFFF6'02FF},
                                                 {0x14, 0x2000'007F},
                                                 {0x18, 0xC000'18FF},
                                                 {0x1C, 0xE004'E002},
                                                 {0x20, 0xCC68'D080},
                                                 {0x24, 0xFFE3'0100},
                                                 {0x2C, 0xE002'E001},
                                                 {0x30, 0xC004'E003},
                                                 {0x34, ~1u},
                                                 {0x38, 0xC000'0087},
                                                 {0x3C, 0x2000'107F},
                                                 {0x40, 0x2000'907F},
                                                 {0x44, 0x2000'107F},
                                                 {0x54, 0xF000'0000}}));
  EXPECT_EQ(isp.banks[0].word(kBlock + 0x20), 0u);
}

TEST_F(FrontEndDriversTest, AnEnabledDmaDescribesItselfToTheHost) {
  firmware([] {
    CHostMetaDataService service("service", nullptr);
    struct {
      sCIspMetaDataShared header;
      sCIspMetaDataSharedDmaConfig list;
    } record = {};
    record.header.sectionCount = kHostMetaSectionCount;
    record.header.offsets[record.list.kIndex] = sizeof record.header;
    CDMADrvTq11Src dma("in", nullptr, kBank0 + 0x7'80E8, kBank1 + 0x7'80E8);
    dma.Config(640, 480, DMA_RAW10, FE_UNPACKED, DMA_COMPAND_OFF);
    dma.DMAConfigInfoGet(0, {&record, sizeof record});
    EXPECT_EQ(record.list.count, 0u);
    dma.Enable(true);
    for (int i = 0; i < 20; ++i) dma.DMAConfigInfoGet(0, {&record, sizeof record});
    const sHostDmaConfig& entry = record.list.entries[0];
    EXPECT_STREQ(entry.name, "in");
    EXPECT_EQ(
        (std::vector<int>{entry.enabled, entry.pack, entry.pixelFormat, entry.bitsPerPixel, entry.width, entry.height}),
        (std::vector{1, 1, 1, 10, 640, 480}));
    dma.Info(Printed::print);
    EXPECT_NE(Printed::take().find(
                  " in: Width: (0640), Height: (0480), Size: (614400), Format: RAW10 UNPACKED, Nblks (0). \n"),
              std::string::npos);
  });
}

TEST_F(FrontEndDriversTest, GainStageAndShadingProgramTheirWindows) {
  constexpr std::uint32_t kGain = 0x1'C274, kShading = 0x1'CA30, kGrid = 0x7'81DC;
  fill(0, kGain, 0x84);
  firmware([this] {
    CGOCDrvTq11 gain("gain", nullptr, kBank0 + kGain, kBank1 + kGain);
    gain.Enable(true);
    gain.RegionSet(7, 8, 103, 208);
    gain.GainSet(COLOR_B, 4096);
    gain.OffsetsSet(COLOR_R, -64, 5);
    gain.ClipsSet(COLOR_GB, 1, 2);
    sBTRect region;
    gain.RegionGet(&region);
    EXPECT_EQ(region, (sBTRect{4, 8, 96, 200}));
    EXPECT_EQ(gain.GetHighCount(COLOR_GR), 0x3F'FFFFu);

    CLSCDrvTq11 shading("shading", nullptr, kBank0 + kShading, kBank1 + kShading, kBank0 + kGrid, kBank1 + kGrid);
    shading.RegisterBankSelect(REGISTER_BANK_1);
    shading.RegionSet(320, 128, 1024, 512);
    shading.GridIntervalSet(63, 31, 0);
    shading.GridOffsetSet(1 << 15, 0);
    shading.GridSpacingSet(2, 0);
    shading.LSCTableSet(pointer(0x3000'0000), 0x1'0100);
    shading.LSCDMASizeConfig();
    // In x the region spans the grid positions 6 to 16.98, in y 4 to 15.97.
    EXPECT_EQ(isp.banks[1].word(kGrid + 0x18), PairWord(5, 4));
    EXPECT_EQ(isp.banks[1].word(kGrid + 0x1C), PairWord(14, 14));
    EXPECT_EQ(isp.banks[1].word(kGrid + 0x14), 0x100u);
    EXPECT_EQ(isp.banks[1].word(kGrid), 1u);
    shading.Enable(false);
    shading.Enable(true);
    EXPECT_EQ(isp.banks[1].word(kGrid), 0u);
  });
  EXPECT_EQ(changed(0, kGain, 0x84), (Registers{{0x00, ~1u},
                                                {0x0C, 0xE008'E004},
                                                {0x10, 0xE0D0'E064},
                                                {0x1C, 4096},
                                                {0x28, 0xFFFF'FFC0},
                                                {0x38, 0xFFFE'0005},
                                                {0x50, 0xFFFE'0001},
                                                {0x60, 0xFFFF'0002}}));
}

TEST_F(FrontEndDriversTest, ASensorInterfaceFindsItsBlocksFromItsAddress) {
  constexpr std::uint32_t kPort1 = 0x8074, kFep = 0x1'0000;
  fill(1, kPort1, 0x34);
  fill(1, kFep, 0x14C);
  firmware([this] {
    Board::Wiring(1).MIPI = 1;
    CSensorInterfaceTq11 port("port", nullptr, kBank1 + kPort1, kBank0 + kPort1);
    EXPECT_EQ(port.OutputDMAGet()->RegisterBaseGet(), kBank1 + 0x7'8708);
    EXPECT_EQ(port.ThumbOutputDMAGet()->RegisterBaseGet(), kBank1 + 0x7'86D4);
    port.InputDMAGet()->RegisterBankSelect(REGISTER_BANK_1);
    EXPECT_EQ(port.InputDMAGet()->RegisterBaseGet(), kBank0 + 0x7'8130);

    const std::uint16_t first[] = {1}, second[] = {2};
    port.Enable(true, false);
    port.InputSet(SENSOR_INTERFACE_MIPI, 1);
    port.Config(4224, 3176, FE_RAW12);
    port.UpdateBandwidth(150, 250);
    port.Crop(1, 2, 3, 4);
    port.BinConfig(true, 2112, 1588);
    port.ThumbConfig(true, 5, 6, 7, 8, false);
    port.ThumbDownScaleSet(4, 130);
    port.PreClipSet(first, second, 1, 9);

    std::uint32_t low = 0, high = 1;
    isp.top.stampFrame(1);
    port.TimeCodeGet(&low, &high);
    EXPECT_TRUE(low != 0 && high == 0);

    CSensorInterfaceTq11 ofTheNextRevision("none", nullptr, kBank0 + 0x8078, kBank1 + 0x8078);
    EXPECT_EQ(ofTheNextRevision.OutputDMAGet(), nullptr);
  });
  EXPECT_EQ(changed(1, kPort1, 0x34),
            (Registers{{0x00, ~0x10u}, {0x04, 2}, {0x28, 0x302}, {0x2C, 0xFFFF'F2FF}, {0x30, 0xCC68'D080}}));
  EXPECT_EQ(changed(1, kFep, 0x14C), (Registers{{0x00, ~0x11u},
                                                {0x08, 0xC002'C001},
                                                {0x0C, 0xC004'C003},
                                                {0xF8, 0x0634'0840},
                                                {0x110, 0xFFFF'F6FD},
                                                {0x114, 0xC006'C005},
                                                {0x118, 0xC008'C007},
                                                {0x11C, 0xFF82'FF04},
                                                {0x124, 0xFF05'FF09},
                                                {0x128, 0xFFFF'0001},
                                                {0x138, 0xFFFF'0002},
                                                {0x148, 0xFFFF'C009}}));
  EXPECT_TRUE(logged("invalid sensor interface baseAddr"));
}

}  // namespace
