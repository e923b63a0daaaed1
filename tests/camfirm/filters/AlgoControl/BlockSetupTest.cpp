/*
 * Checks what the filter writes into the engine's blocks, and two helpers for defect tables and
 * radial gains. Most tests change the channel record or a frame's metadata, let `process` take a
 * frame through its whole job, and read the value back from a driver or a shadow register. State
 * carries over from one `process` to the next, and several tests depend on that.
 */
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/Tq11/CISPGOCDrvTq11.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/setup/RadialGains.h"
#include "camfirm/filters/AlgoControl/setup/StaticDefects.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

using namespace algoctl;

namespace {

class BlockSetupTest : public AlgoControlTest {
 protected:
  // Reads the table back from the block, not from the channel record, so a change that was never
  // loaded does not show.
  std::uint16_t gammaAt(std::size_t index) {
    Curve curve{};
    ch().drv.clrProcDrv->GammaMemAccess(curve.data(), 0, 0, curve.size(), false);
    return curve[index];
  }
  std::uint32_t shadowRegister(std::uint32_t offset) { return g->pins[0].client.RegConfigGet()->Register(offset); }
};

TEST_F(BlockSetupTest, TheProxiesSwitchComponentsAndSetTheirRegions) {
  run([&] {
    constexpr int kRawNoiseFilter = 4, kOutputConversion = 7, kHistogram = 12;
    constexpr std::uint32_t kOutputConversionControl = 0x4'0698;
    CAlgoControlBayerProc raw("Bayer", nullptr, 1, ALGOCONTROL_MAPPING_SHARED);
    CAlgoControlNoiClrProc colour("NoiClr", nullptr, 1, ALGOCONTROL_MAPPING_SHARED);
    raw.InitHandle(0, &g->algo, nullptr);
    colour.InitHandle(0, &g->algo, nullptr);
    EXPECT_EQ(shadowRegister(kOutputConversionControl) & 1, 0u);  // The colour matrix acts from the start.

    for (const bool on : {false, true}) {
      raw.ComponentEnable(0, kRawNoiseFilter, on, true);
      raw.ComponentEnable(0, 20, !on, true);  // An unknown number means the black level.
      colour.ComponentEnable(0, kOutputConversion, on, true);
      EXPECT_EQ(ch().raw.rnfEnable, on);
      EXPECT_EQ(ch().raw.blcDefaultFlag, !on);
      // Bit 0 works the other way round: it is set while the conversion is off.
      EXPECT_EQ(shadowRegister(kOutputConversionControl) & 1, !on);
    }

    const sBTRect region = {16, 32, 640, 400};
    sBTRect programmed{};
    colour.ComponentRegionSet(0, kHistogram, &region, true);
    ch().drv.clrProcDrv->HistRegionGet(&programmed);
    EXPECT_EQ(programmed, region);
  });
}

TEST_F(BlockSetupTest, WhiteBalanceGainsFollowTheirModeAndTheShadingScale) {
  run([&] {
    std::uint32_t window[64] = {};
    CISPGOCDrvTq11 block("WBG", nullptr, window);
    // The new block writes into a local array, so the channel's own driver must be put back before
    // the two go out of scope.
    CISPGOCDrv* const own = std::exchange(ch().drv.wbgDrv, &block);
    using Gains = std::array<std::uint16_t, 4>;
    const auto programmed = [&](Gains measured, std::uint32_t scale) {  // green, red, blue, green
      process([&](sMetaData& meta) {
        std::ranges::copy(measured, meta.awb.calibratedGains);
        meta.lscGainSaved = scale;
      });
      Gains gains;
      block.GainGet(gains.data());
      return gains;
    };
    auto& manual = ch().paramManual;

    // A scale of 8192 means one, so 12288 multiplies by 1.5: 4100 becomes 6150 and 7000 becomes
    // 10500. The two gains of each pair also change places on their way to the block.
    EXPECT_EQ(programmed({7000, 4100, 4200, 9000}, 12288), (Gains{6150, 10500, 13500, 6300}));
    // Twice 35000 is 70000, more than 16 bits hold, so all four products are halved: 4100 × 2 / 2
    // stays 4100.
    EXPECT_EQ(programmed({35000, 4100, 4200, 9000}, 16384), (Gains{4100, 35000, 9000, 4200})) << "shifted by one";
    manual.manualMode[ManualFields::kWhiteBalance] = 1;
    EXPECT_EQ(programmed({1, 2, 3, 4}, 8192), (Gains{4100, 35000, 9000, 4200})) << "locked";
    manual.manualMode[ManualFields::kWhiteBalance] = ManualFields::kByHand;
    manual.wbGainManual = {5000, 4096, 4097, 6000};
    EXPECT_EQ(programmed({1, 2, 3, 4}, 8192), (Gains{4096, 5000, 6000, 4097}));
    ch().drv.wbgDrv = own;
  });
}

TEST_F(BlockSetupTest, TheToneCurveIsLoadedWhenItChanges) {
  run([&] {
    ch().drv.clrProcDrv->GammaBypass(false);
    process();
    const std::uint16_t standard = ch().colour.gammaTable[64];
    EXPECT_EQ(gammaAt(64), standard);

    ch().colour.gammaTable[64] = 20000;
    process();
    // The new entry is only in the record; without the flag the block keeps its old table.
    EXPECT_EQ(gammaAt(64), standard);
    ch().colour.toneCurveUpdated = true;
    process();
    EXPECT_EQ(gammaAt(64), 20000);

    ch().paramManual.gtcManual[64] = 12344;
    ch().paramManual.manualMode[ManualFields::kToneCurve] = ManualFields::kByHand;
    process();
    EXPECT_EQ(gammaAt(64), 12344);
  });
}

TEST_F(BlockSetupTest, AGreyFrameGetsNoChroma) {
  run([&] {
    using Matrix = std::array<std::int16_t, 9>;
    Matrix matrix;
    process([](sMetaData& meta) { meta.frameType = kFrameTypeMonochrome; });
    ch().drv.clrProcDrv->CSCCoefficientsGet(matrix.data());
    // The brightness row is 0.299, 0.587 and 0.114 times 4096, cut to whole numbers; the six
    // chroma entries are zero.
    EXPECT_EQ(matrix, (Matrix{1224, 2404, 466}));
    process();
    ch().drv.clrProcDrv->CSCCoefficientsGet(matrix.data());
    EXPECT_EQ(matrix, sCLRProcColorRangeSetting().coefficient);
  });
}

TEST_F(BlockSetupTest, OutputSizesReachTheScalers) {
  constexpr std::uint32_t kMainOutputSize = 0x4'C008, kAuxOutputSize = 0x5'8008;
  run([&] {
    EXPECT_EQ(g->algo.OutputSizeSet(0, 1920, 1080, 8, 1920, 1080, kOutVideo), 0);
    EXPECT_EQ(g->algo.OutputSizeSet(0, 1000, 500, 8, 1000, 500, kOutAux), 0);
    EXPECT_EQ(g->algo.OutputStreamEnable(0, kOutAux, true, 0), 0);
    EXPECT_NE(g->algo.OutputSizeSet(0, 64, 48, 0, 64, 48, eBackEndOutput{3}), 0);
    process([](sMetaData& meta) { meta.scalerCrop[0] = meta.scalerCrop[1] = {0, 0, 3840, 2160}; });
    // The 8 extra lines count in the height, 1080 + 8 = 1088, which sits in the upper half of the
    // register.
    EXPECT_EQ(shadowRegister(kMainOutputSize), 1088u << 16 | 1920);
    EXPECT_EQ(shadowRegister(kAuxOutputSize), 500u << 16 | 1000) << "this output has no extra lines";
  });
}

TEST_F(BlockSetupTest, PyramidLevelsHalveTheOutput) {
  run([&] {
    const auto level = [&](std::uint16_t scale) {
      sPyrVioOutputConfigInfo info;
      return g->algo.PYRVIOOutputConfig(0, &info, scale) == 0 ? Numbers{info.width, info.height} : Numbers{};
    };
    g->algo.OutputSizeSet(0, 1920, 1080, 0, 1920, 1080, kOutVideo);
    // The scale is in 1024ths: 1920 × 1024 / 4096 = 480. For 3072 the weaker reduction is taken, a
    // half and not a third or a quarter.
    EXPECT_EQ(level(4096), (Numbers{480, 270}));
    EXPECT_EQ(level(3072), (Numbers{960, 540}));
    g->algo.OutputSizeSet(0, 3840, 2880, 0, 3840, 2880, kOutVideo);
    EXPECT_EQ(level(1024), (Numbers{3840, 2880}));
    EXPECT_EQ(level(2048), (Numbers{960, 720})) << "too wide for the auxiliary scaler";
    g->algo.OutputStreamEnable(0, kOutVideo, false, 0);
    EXPECT_EQ(level(2048), Numbers{});
  });
}

TEST(StaticDefectsTest, AWindowKeepsItsDefectsAndMovesTheMarker) {
  using Entries = std::vector<std::uint32_t>;
  // The row has only 11 bits, so 2100 is stored as 52; the marker in the table tells that rows
  // from 2048 on follow.
  const auto at = [](std::uint32_t column, std::uint32_t row) { return row % 2048 << 13 | column; };
  const Entries table = {at(5, 7), at(300, 200), at(90, 2040), kDefectRowMarker, at(120, 2100), at(3000, 2900)};
  const auto cropped = [&](sBTRect window) {
    Entries out(table.size());
    out.resize(StaticDefectsCrop(table, window, out.data()));
    return out;
  };
  EXPECT_EQ(cropped({0, 0, 4000, 3000}), table);
  // The window takes columns 100 to 2999, so columns 90 and 3000 fall out. Row 2100 becomes 2000,
  // below 2048, and no marker is needed.
  EXPECT_EQ(cropped({100, 100, 2900, 2900}), (Entries{at(200, 100), at(20, 2000)}));
  // One more column lets the last defect in, at row 2800, and the marker goes right before it.
  EXPECT_EQ(cropped({100, 100, 2901, 2900}), (Entries{at(200, 100), at(20, 2000), kDefectRowMarker, at(2900, 2800)}));
}

TEST(RadialGainsTest, StepsOfTheDiagonalBecomeStepsOfPixels) {
  Curve gains, resampled;
  for (std::size_t i = 0; i < gains.size(); ++i) gains[i] = 4096 + 55 * i;
  RadialGainsResample(gains, {4000, 3000}, 4, resampled);
  EXPECT_EQ(resampled[0], 4096);
  // Steps of 2^4 = 16 put entry 10 at radius 160, which is 4 of the 10 pixels from 156 to 166, and
  // 55 × 4 / 10 = 22.
  EXPECT_EQ(resampled[10], gains[16] + 22);  // radius 160, between 156 and 166
}

}  // namespace
