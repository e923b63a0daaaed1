/*
 * Checks how the filter derives image sizes, crops, grids and tables from a frame's metadata and
 * the channel's settings. The fixture tests change the state behind ch(), send a frame or a still,
 * and read the derived values back from the same state, so each expectation describes the latest
 * frame. The remaining tests call the geometry helpers and read the fixed colour table without
 * running a frame.
 */
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/filters/AlgoControl/FixedTables.h"
#include "camfirm/filters/AlgoControl/MultiScaleLayout.h"
#include "camfirm/filters/AlgoControl/stats/DecimatedAxis.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

using namespace algoctl;

namespace {

using SizesTest = AlgoControlTest;

TEST_F(SizesTest, VideoIsSplitAndScaledAndAStillIsNot) {
  size = {4000, 3000};
  run([&] {
    const auto& sizes = ch().sizes;
    ch().raw.dualRsclSecond = ch().raw.sbsEnable = ch().sizes.fsclOutputSizeSet = true;
    const Edit scaled = [](sMetaData& meta) { meta.fsclOutSize = {1920, 1080}; };
    frame(1, scaled);
    // Each part is half of 4000, and the segment is 64 pixels wider than its part. The RGB size is
    // likewise half of the scaled 1920 x 1080.
    EXPECT_EQ(sizes.rawSegWidth, 2064);
    EXPECT_EQ(sizes.rawPartWidth, 2000);
    EXPECT_EQ(sizes.rgbSize, (Size16{960, 540}));
    EXPECT_EQ(sizes.beInWidth, 1920);
    EXPECT_EQ(ch().ltm.ltmGridActive.region, (sBTRegion{0, 0, 960, 540}));

    still(2, MULTI_PASS_NONE, scaled);
    EXPECT_EQ(sizes.rawSegWidth, 4000);
    // The still ignores the scaled size and halves the full 4000 x 3000.
    EXPECT_EQ(sizes.rgbSize, (Size16{2000, 1500}));
    frame(3, scaled);
    // The still's size in between does not count as a change: video had 960 x 540 before it and
    // has it again.
    EXPECT_FALSE(sizes.rgbSizeChanged);
  });
}

TEST_F(SizesTest, StillThatCoversPartOfItsCropFillsPartOfTheOutput) {
  run([&] {
    auto& out = ch().out;
    out.besOutWidth[kOutStill] = 1000;
    out.besOutFullWidth[kOutStill] = 1100;
    out.besOutHeight[kOutStill] = out.besOutFullHeight[kOutStill] = 750;
    still(1, MULTI_PASS_NONE, [](sMetaData& meta) {
      meta.activeRect = {600, 306, 3000, 2000};
      meta.zoomCrop = sRect16::From({0, 0, 3000, 2000});
      meta.scalerCrop[kOutStill] = {200, 100, 2000, 1500};
    });
    // The scaler crop ends at 2200 and 1600, the active area starts at 600 and 306, so 1600 x 1294
    // pixels of it are covered.
    EXPECT_EQ(ch().sizes.stillCropRect, (sBTRect{0, 0, 1600, 1294}));
    // The scale is 1000 / 2000. The left edge is (600 - 200) / 2 plus half of the 100 spare
    // columns, which is 250. The top is (306 - 100) / 2 = 103, brought down to an even 102.
    EXPECT_EQ(ch().sizes.stillOutValidRect, sRect16::From({250, 102, 800, 647}));
  });
}

TEST_F(SizesTest, ToneMappingOfAZoomedStillIsPlacedWhereThePreviewWas) {
  size = {4032, 1520};
  run([&] {
    ch().raw.dualRsclEnable = true;
    ch().ltm.ltmStillGridAdjust = false;
    still(1, MULTI_PASS_NONE, [](sMetaData& meta) {
      meta.inputRect = {1008, 380, 2016, 760};
      meta.fsclCrop = {0, 0, 1008, 760};
    });
    // The region holds corners, not a size. Columns are divided by 4, since dualRsclEnable halves
    // them once more, and rows by 2: 1008 / 4 = 252, (1008 + 2016) / 4 = 756, (380 + 760) / 2 =
    // 570.
    EXPECT_EQ(ch().ltm.ltmGridActive.region, (sBTRegion{252, 190, 756, 570}));
  });
}

TEST_F(SizesTest, ProcessingModeLimitsTheBlocksAndTheDestinations) {
  run([&] {
    const std::tuple<ProcMode, const char*, std::uint32_t> cases[] = {
        {kProcRawOnly, "raw ", kDestRscl0}, {kProcNone, "", 0}, {kProcFull, "raw bayer rgb ycc scaler ", kDestAll}};
    for (const auto& [mode, blocks, destinations] : cases) {
      ch().frame.camProcMode = mode;
      // The text gathers block names in call order, so it must be emptied before each mode.
      g->algo.blocks.clear();
      frame(1 + mode);
      EXPECT_EQ(g->algo.blocks, blocks);
      EXPECT_EQ(ch().frame.processingDestMask[kVideo], destinations);
      EXPECT_EQ(g->flows[kVideo].setup.pplMode, destinations ? FLOWBASE_PPL_RAW2YUV : FLOWBASE_PPL_NO_ENGINE);
    }
  });
}

TEST_F(SizesTest, StopKeepsTheHostsSettingsAndAResetDoesNot) {
  run([&] {
    ch().pair.msBlendStep = 40;
    ch().frame.camProcMode = kProcNone;
    // The channel holds the only reference to this buffer, so the pool count below reaches 0 only
    // if stopping drops it.
    ch().ltm.ltmBufCurrent = g->results.take();
    stop();
    EXPECT_EQ(ch().pair.msBlendStep, 40u);
    EXPECT_EQ(ch().frame.camProcMode, kProcFull);
    EXPECT_EQ(g->results.inUse(), 0u);
    g->algo.Reset(0);
    EXPECT_EQ(ch().pair.msBlendStep, 17u);
  });
}

TEST_F(SizesTest, StatisticsAreReprogrammedOnlyWhenTheirInputMoves) {
  run([&] {
    const CBufferRef record = g->records.take();
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.inputRect = {8, 4, 2000, 1500};
    // Two of the four calls bring a new position, the first and the third. The final offset is 120
    // plus the 8 of inputRect.
    for (const std::uint32_t x : {100, 100, 120, 120}) {
      meta.activeRect.x = x;
      g->algo.StatDecimationProcess(ch(), 1, meta);
    }
    EXPECT_EQ(g->algo.decimationUpdates, 2);
    EXPECT_EQ(ch().stat[1].cropOffsetX, 128u);
    EXPECT_EQ(ch().stat[0].cropOffsetX, 0u);
  });
}

TEST(DecimatedAxisTest, RegionsAreCroppedDecimatedAndAligned) {
  const DecimatedAxis axis = {.cropOffset = 100, .cropLength = 2000, .inputLength = 2000, .shift = 1};
  // (330 - 100) / 2 = 115 goes down to 112 and (830 - 100) / 2 = 365 to 364, both multiples of 4.
  EXPECT_EQ(axis.Map(330, 500), (Extent{112, 364}));
  EXPECT_EQ(axis.Map(0, 4000), (Extent{0, 1000}));
  // A region before the crop keeps a minimum of 4 pixels, whereas one behind its end becomes
  // empty.
  EXPECT_EQ(axis.Map(0, 50), (Extent{0, 4}));
  EXPECT_EQ(axis.Map(3000, 100).Length(), 0u);

  // 1920 / 60 gives 32 cells. Each is 60 / 2 = 30 pixels wide, cut to 28 as a multiple of 4.
  EXPECT_EQ(axis.Divide(100, 1920, 60, 4), (Cells{0, 32, 28}));
  EXPECT_EQ(axis.Divide(100, 50, 60, 4).Length(), 0u);
  // 800 / 20 gives 40 cells, whose 10 decimated pixels are raised to 16. The resulting 640 pixels
  // have to start at 360 to end at the crop's 1000.
  EXPECT_EQ(axis.Thumbnail(1300, 800, 20, 16), (Cells{360, 40, 16}));
  EXPECT_EQ(axis.GridStep(127), 1u << 26);
  EXPECT_EQ(axis.GridOffset(92, 127), 3u << 14);
}

TEST_F(SizesTest, KeyPointImageIsHalvedWhileThatBringsItCloserToItsTarget) {
  run([&] {
    ch().vision.keyPointConfig = {640, 480};
    EXPECT_EQ(g->algo.GetKeySubsampleFactor({0, 0, 600, 400}, ch()), 0u);
    // The result counts halvings. 1920 / 4 = 480 is 160 away from 640, closer than 960 or 240.
    EXPECT_EQ(g->algo.GetKeySubsampleFactor({0, 0, 1920, 1440}, ch()), 2u);
    EXPECT_EQ(g->algo.GetKeySubsampleFactor({0, 0, 4032, 3024}, ch()), 3u);
  });
}

TEST(MultiScaleLayoutTest, FullHdIsTooSmallForTheLastLevel) {
  const sMsMbnrM$ConfigInfo layout = MultiScaleLayout({1920, 1080}, 5, false, 0);
  EXPECT_EQ(std::to_array(layout.enables), (std::array{true, true, true, true, false}));
  EXPECT_EQ(layout.topLevel, 3);
}

TEST(ToneGridTest, FullFrameHasItsBlocksCentred) {
  const sLTMBlockGeometry blocks = CLTMCoreLTM51::GetLTMBlockSize(4032, 3024);
  EXPECT_EQ(blocks.x.blockSize, 472u);
  EXPECT_EQ(blocks.y.blockSize, 464u);
  // Eight blocks of 472 and two margins of 128 make 4032; six of 464 and two of 120 make 3024.
  EXPECT_EQ(blocks.x.margin, 128u);
  EXPECT_EQ(blocks.y.margin, 120u);
}

TEST(FixedTablesTest, ColoursInRangeStayAndOthersAreBroughtIntoRange) {
  const auto node = [](int i, int j, int k) {
    const int entry = i + 17 * j + 289 * k;
    return std::array<int, 3>{kColourTable[0][entry], kColourTable[1][entry], kColourTable[2][entry]};
  };
  // Index steps are 8192, so index 8 would be 65536 and is held at 65535. Higher indices lie
  // outside the range.
  EXPECT_EQ(node(1, 3, 8), (std::array{8192, 24576, 65535}));
  // This is more than a clamp of the first colour: the second one also drops, from 8192 to 7591.
  EXPECT_EQ(node(9, 1, 0), (std::array{65535, 7591, 0}));
  EXPECT_EQ(node(0, 16, 8), (std::array{328, 65535, 37335}));
  EXPECT_EQ(node(12, 4, 4), (std::array{65535, 32768, 32768}));
}

}  // namespace
