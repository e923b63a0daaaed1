/*
 * Checks which register words the DMA manager produces for a port and how they reach a bank. Each
 * test gets a manager inside the firmware, fills a port with fixed values and converts that port's
 * whole section into queued actions. Two tests compare the queued values that fall on the port's
 * registers; the companding test applies the actions to a bank and carries its toggle states from
 * one commit to the next.
 */
#include <map>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRegActionTq11.h"
#include "tests/camfirm/IspTest.h"

namespace {

using Manager = CISPLogicalDMAManagerTq11;
using Words = std::vector<std::uint32_t>;

class LogicalDmaTest : public EngineTest {
 protected:
  void withManager(const std::function<void(Manager&)>& body) {
    createEngine();
    firmware([&] {
      Manager manager("manager", nullptr);
      body(manager);
    });
  }

  // The values that the section's actions write to consecutive registers from the DMA's block on.
  static Words run(Manager& manager, _eISPHWTq11DMAId dma) {
    manager.Actions().Discard();
    manager.Convert2HWActionForSection(kIspDmaMap[dma].section);
    Words values;
    // The number of values found so far is also the cursor: an action counts only if it writes the
    // next word after them, so other ports' actions are skipped and a gap ends the collection.
    for (const _sRegActionPair& action : manager.Actions().Actions())
      if (action.offset == DmaBlockOffset(dma) + 4 * values.size()) values.push_back(action.value);
    return values;
  }

  // The values make masking and packing visible: address 0x1'2345'6785 comes out as 0x2345'6780,
  // stride 0x1045 as 0x1040, and height 8 with width 4000 as 0x8'0FA0 in ports that pack both into
  // one word.
  static CISPLogicalDMATq11& fill(Manager& manager, _eISPHWTq11DMAId id, bool compress = false) {
    CISPLogicalDMATq11& dma = *manager.GetDma(id, compress);
    dma.address = 0x1'2345'6785;
    dma.size = 0x1000;
    dma.stride = 0x1045;
    dma.width = 4000;
    dma.height = 8;
    dma.offsetX = 2;
    dma.offsetY = 4;
    dma.crop = {1, 2, 3, 4};
    dma.format = DMA_RAW10;
    dma.pack = FE_UNPACKED;
    dma.auxWord[0] = 3;
    dma.auxWord[1] = 0x40;
    dma.EnableSet(true);
    return dma;
  }
};

TEST_F(LogicalDmaTest, EachKindOfPortWritesItsRegisters) {
  // Preset ones show which old bits survive: the first word only gains bit 0 and becomes ~0u,
  // while the other two come back as 0x07FF'07FE and 0x01FF'00FE.
  for (const std::uint32_t offset : {0, 4, 8}) isp.banks[0].word(kDmaRawInput2, offset) = 0xFFFF'FFFE;
  withManager([](Manager& manager) {
    const std::pair<_eISPHWTq11DMAId, Words> cases[] = {
        {kDmaRawInput2, {~0u, 0x07FF'07FE, 0x01FF'00FE, 0x1'0102, 0x2345'6780, 0x1040, 0x4'0002, 0x8'0FA0, 0x13'0040}},
        {kDmaHueMapInput, {1, 0, 0, 0x1'0102, 0x2345'6780, 0x1040, 2, 4, 4000, 8, 0x13'0040}},
        {kDmaBesLuma,
         {1, 0, 0, 0, 0x1'0102, 0x2345'6780, 0x1040, 0x4'0002, 0x8'0FA0, 0x13'0040, 0, 0x2'0001, 0x4'0003}},
        {_eISPHWTq11DMAId{202}, {1, 0, 0, 0, 0x1'0102, 0x2345'6780, 0x1040, 2, 4, 4000, 8, 0x13'0040, 0, 1, 3, 2, 4}},
        {kDmaStats0Tiles, {1, 0, 0, 0, 0x2345'6780, 0x400, 0}},
    };
    for (const auto& [id, expected] : cases) {
      fill(manager, id);
      EXPECT_EQ(run(manager, id), expected) << id;
    }
    manager.DisableAllDMABySource(eDataSource::BesInput);
    // A disabled port writes one zero to its first register and nothing after it.
    EXPECT_EQ(run(manager, kDmaBesLuma), Words{0});
    EXPECT_EQ(manager.Actions().Actions().size(), 9u);  // one for each port of the section
  });
}

TEST_F(LogicalDmaTest, ACompressedFrameGetsItsLayoutFromItsSize) {
  withManager([](Manager& manager) {
    CISPLogicalDMATq11& dma = fill(manager, kDmaBesLumaCompressed, true);
    dma.address = 0x1000'0000;
    dma.offsetX = dma.offsetY = 0;
    dma.DMACompTileModeConfig(1);
    const Words words = run(manager, kDmaBesLumaCompressed);
    // The port has 13 words like its uncompressed counterpart, then 9 of layout. The stride that
    // was filled in as 0x1045 must not appear among them.
    ASSERT_EQ(words.size(), 22u);
    EXPECT_EQ(words[6], 0u);  // the stride
    EXPECT_EQ(Words(words.begin() + 13, words.end()),
              (Words{1, 512, 0x1000'0400, 0x1000'A080, 0x1000'0400, 0, 0, 0, 0}));
  });
}

TEST_F(LogicalDmaTest, CompandingControlWordsAlternateFromCommitToCommit) {
  withManager([this](Manager& manager) {
    _sRegActionPair states[CISPRegActionTq11::kToggles];
    for (std::size_t i = 0; i < std::size(states); ++i) states[i] = {kCriticalRegisters[i], 0};
    const _sCmpnDmaParameterCmpn companding = {.selector = 1, .enable = 1, .lineLength = 5, .lines = 0, .table = {}};
    for (const _eISPHWTq11DMAId id : {kDmaMsLevel0Out, kDmaMsLevel1Out})
      fill(manager, id).DMACmpnConfig(&companding, nullptr);
    // Bit 0 stays set and bit 1 flips with each commit, so an unchanged configuration still
    // changes the word: 1, 3, 1. The states live outside the loop because they carry the last
    // value over.
    for (const std::uint32_t expected : {1, 3, 1}) {
      manager.Convert2HWActionForSection(IspSection::MultiScaleAnalysis);
      manager.Actions().Apply(CIspHWRegConfigTq11::Bank(1));
      manager.Actions().TakeCmpnAction(CIspHWRegConfig::pHWBank[1], states);
      EXPECT_EQ(isp.banks[1].word(0x7'C604), expected);
      EXPECT_EQ(isp.banks[1].word(0x7'C648), expected);
      EXPECT_EQ(states[6].value, states[7].value);  // it follows its leader without having been written
    }
    EXPECT_EQ(isp.banks[1].word(0x7'C640), 0x4001u);
    EXPECT_EQ(isp.banks[1].word(0x7'C64C), 5u << 6);
  });
}

}  // namespace
