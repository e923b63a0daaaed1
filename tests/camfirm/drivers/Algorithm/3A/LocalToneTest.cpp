#include <algorithm>
#include <memory>
#include <vector>

#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/drivers/Algorithm/3A/CLTMDrvLTM51.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"
#include "tests/camfirm/IspTest.h"

namespace {

using LocalToneTest = IspTest;
using Entries = std::vector<std::uint16_t>;

constexpr int kColumns = 8, kRows = 6, kSamples = 5;

struct Bench {
  explicit Bench(std::uint16_t width = 4032, std::uint16_t height = 3024) {
    driver.InitParamsSet(width, height, eLTMMode{});
    meta.frameNumber = 10;
    meta.flash.aePhase = PHASE_FINISHED;
    meta.ae.luxMean = 2000;
    meta.ae.exposure = 5000;
    meta.ae.analogGain = meta.ae.sensorDigitalGain = meta.ae.ispGain = meta.ae.rangeGain = 256;
    meta.ae.hdrExposureRatio = 3 * 256;
    scene(3000, 40000);
  }

  // The halves of the image vary around these grey levels.
  void scene(int left, int right) {
    histograms = {};
    for (int pixel = 0; pixel < 32 * 24; ++pixel) {
      const int x = pixel % 32, y = pixel / 32, value = (x < 16 ? left : right) * (8 + x % 4 + 4 * (y % 4)) / 16;
      std::fill_n(&thumbnail[pixel * kSamples], kSamples, value);
      histograms.blocks[y / 4 * kColumns + x / 4][value >> 11] += 1.0f / 16;
      for (auto& global : histograms.global) global[value >> 8] += 1.0f / (32 * 24);
    }
  }

  int frame() {
    ++meta.frameNumber;
    return driver.Process(meta, {thumbnail, kSamples, histograms}, &shading, out);
  }

  // The padding is at row and column -1, and after the grid.
  Entries block(int column, int row, int first = 0, int count = 33) const {
    const auto* entries = out.grid + (row + 1) * out.meta.gridPitch / 2 + (column + 1) * (out.meta.gridCcmOn ? 60 : 33);
    return {entries + first, entries + first + count};
  }

  void expectCurvesRise() const {
    for (int row = -1; row < out.meta.gridRows + 2; ++row) {
      for (int column = -1; column < out.meta.gridCols + 2; ++column) {
        const Entries curve = block(column, row);
        ASSERT_TRUE(std::ranges::is_sorted(curve) && curve.front() == 0 && curve.back() == UINT16_MAX)
            << column << ", " << row << ": " << testing::PrintToString(curve);
      }
    }
    EXPECT_TRUE(std::ranges::is_sorted(out.globalTable));
  }

  CLTMDrvLTM51 driver{"LTM", nullptr};
  sMetaData meta = {};
  std::uint16_t thumbnail[32 * 24 * kSamples];
  ltm::Histograms histograms;
  sLensShadingMeta shading = {};
  sLTMMetaDataBuffer out = {};
};

TEST_F(LocalToneTest, LiftsTheDarkSideMoreThanTheBrightOne) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    ASSERT_EQ(b->frame(), 0);
    EXPECT_TRUE(b->out.meta.firstFrame);
    EXPECT_EQ(b->out.meta.gridPitch, 768u);
    EXPECT_EQ(b->out.meta.exposureRatioFactor, 768);
    EXPECT_GT(b->block(0, 3)[2], b->block(7, 3)[2]);
    EXPECT_GT(b->block(0, 3)[2], 2 * 2048);
    EXPECT_EQ(b->block(-1, -1), b->block(0, 0));
    EXPECT_EQ(b->block(kColumns + 1, kRows + 1), b->block(kColumns - 1, kRows - 1));
    b->frame();
    EXPECT_FALSE(b->out.meta.firstFrame);
  });
}

TEST_F(LocalToneTest, CurvesRiseFromBlackToWhiteInEveryScene) {
  inTask([] {
    for (const auto& [width, height] : {std::pair{4032, 3024}, {160, 120}, {40, 40}})
      for (const auto& [left, right] : {std::pair{0, 0}, {3000, 40000}, {45000, 45000}})
        for (const auto& [lux, ratio] : {std::pair{0, 0}, {50, 256}, {30000, 4000}})
          for (const bool rgbCurve : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << width << " wide, level " << right << ", " << lux << " lux, " << rgbCurve);
            const auto b = std::make_unique<Bench>(width, height);
            b->scene(left, right);
            b->meta.ae.luxMean = lux;
            b->meta.ae.hdrExposureRatio = ratio;
            b->driver.PropertyWrite(LTM_PROPERTY_RGB_TONE_CURVE, rgbCurve);
            b->driver.SetRGBToneCurveState(RGB_TONE_CURVE_STARTED);
            ASSERT_EQ(b->frame(), 0);
            b->expectCurvesRise();
            EXPECT_EQ(b->out.meta.rgbToneCurveValid, rgbCurve);
            EXPECT_TRUE(std::ranges::is_sorted(b->out.rgbToneCurve));
          }
  });
}

TEST_F(LocalToneTest, FramesWithoutThumbnailsKeepTheirTones) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    EXPECT_NE(b->driver.Process(b->meta, {{}, 0, b->histograms}, &b->shading, b->out), 0);
    EXPECT_FALSE(b->out.meta.gridEnable);
  });
}

TEST_F(LocalToneTest, ExposureCompensationShowsInFull) {
  inTask([] {
    const auto curveWith = [](std::uint16_t bias) {
      const auto b = std::make_unique<Bench>();
      b->scene(3000, 20000);
      // The hardware scales all but the colours back to the metered exposure.
      for (std::uint16_t& sample : b->thumbnail) sample = sample * bias / 256;
      b->meta.ltmHistogramScale = 256.0f / bias;
      b->meta.ae.exposureBias = bias;
      EXPECT_EQ(b->frame(), 0);
      b->expectCurvesRise();
      return b->block(0, 3);
    };
    const Entries metered = curveWith(256), darker = curveWith(128), brighter = curveWith(512);
    EXPECT_NEAR(darker[1], metered[2] / 2, 1);
    EXPECT_NEAR(darker[24], 24 * 2048, 1);  // white at the metered exposure is at knot 16
    EXPECT_NEAR(brighter[2], std::min(2 * metered[1], UINT16_MAX), 2);
    EXPECT_EQ(brighter[30], UINT16_MAX);
  });
}

TEST_F(LocalToneTest, TheTemporalFilterMixesInThePreviousCurvesButNotASingleFrames) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    b->frame();
    const int before = b->block(0, 3)[2];
    b->scene(40000, 3000);
    b->meta.ae.bktValid = true;
    b->frame();
    const int target = b->block(0, 3)[2];
    ASSERT_LT(target + 200, before);

    b->meta.ae.bktValid = false;
    for (int again = 0; again < 2; ++again) b->driver.PropertyWrite(LTM_PROPERTY_FREEZE, 1);
    b->frame();
    EXPECT_NEAR(b->block(0, 3)[2], before, 1);
    b->driver.PropertyWrite(LTM_PROPERTY_FREEZE, 0);
    b->frame();
    EXPECT_NEAR(b->block(0, 3)[2], (before + target) / 2, 2);
  });
}

TEST_F(LocalToneTest, FramesToBeMergedHaveOneCurveForAllBlocks) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    ASSERT_EQ(b->frame(), 0);
    ASSERT_NE(b->block(0, 3), b->block(7, 3));
    b->meta.ltmProcModeOut = 2;
    ASSERT_EQ(b->frame(), 0);
    EXPECT_EQ(b->block(0, 3), b->block(7, 3));
    b->expectCurvesRise();
  });
}

TEST_F(LocalToneTest, OnlyTheBlocksNearAFaceGetItsWhitePoint) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    sAWBMetaData& awb = b->meta.awb;
    awb.spatialCcm = true;
    awb.faceAssistStrength = 256;
    awb.ccm[0] = awb.ccm[4] = awb.ccm[8] = 4096;
    std::ranges::fill(awb.gains, 3000);
    std::ranges::fill(awb.calibratedGains, 4096);
    std::ranges::fill(awb.skinGains, 4096);
    awb.skinGains[0] = 5120;
    sCIspFDProcDescr descriptor = {};
    descriptor.faceCount = 1;
    sCIspFDProcFaceDescr face = {};
    face.rect = {200, 150, 900, 900};
    b->driver.SetFaceData(&descriptor, &face);
    ASSERT_EQ(b->frame(), 0);
    EXPECT_EQ(b->out.meta.gridPitch, 1344u);
    b->expectCurvesRise();
    EXPECT_NEAR(b->block(1, 1, 33, 1)[0], 5120, 50);
    EXPECT_LT(b->block(7, 5, 33, 1)[0], 4400);
  });
}

TEST_F(LocalToneTest, InBypassTheRecordHasTheFramesNumberButNoTables) {
  inTask([] {
    const auto b = std::make_unique<Bench>();
    b->frame();
    b->driver.SetMode(LTM_MODE_BYPASS);
    EXPECT_EQ(b->frame(), kFailed);
    EXPECT_FALSE(b->out.meta.gridEnable);
    EXPECT_EQ(b->out.meta.sequence, 12u);
  });
}

TEST(LocalToneColourTest, OnlySaturatedColoursLieOutsideTheGamut) {
  const auto ratioOf = [](std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
    Entries samples;
    for (int pixel = 0; pixel < 32 * 24; ++pixel) samples.insert(samples.end(), {20000, red, green, blue});
    return ltm::gamutBoundaryRatio({samples, 4, {kColumns, kRows}, false, 1, 1});
  };
  EXPECT_EQ(ratioOf(30000, 25000, 20000), 0);
  EXPECT_GE(ratioOf(0, 50000, 0), 9);
}

}  // namespace
