#include <gtest/gtest.h>

#include <memory>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/PDE/ProbingPatternDetection.h"
#include "camfirm/drivers/PDE/RegsUpdateImpl.h"
#include "camfirm/drivers/PDE/Svd.h"
#include "tests/camfirm/NativeHeap.h"
#include "tests/camfirm/drivers/PDE/ModuleCalibration.h"

namespace {

using namespace MathLibs;
using DSIFixedPoint::Format;

// The engine's geometry, read back from its registers.
struct Engine {
  double field(std::uint32_t offset, unsigned width, int fraction) const {
    const auto top = static_cast<std::int32_t>(regs->At()[offset] << (32 - width));
    return std::ldexp(top, static_cast<int>(width) - 32 - fraction);
  }

  // A column in the rectified frame.
  double rectified(std::uint32_t matrix, std::uint32_t lastRow, Point pixel) const {
    return (field(matrix, 26, 24) * pixel.x + field(matrix + 4, 26, 24) * pixel.y + field(matrix + 8, 27, 14)) /
           (field(lastRow, 31, 34) * pixel.x + field(lastRow + 4, 31, 34) * pixel.y + field(lastRow + 8, 24, 22));
  }
  double disparity(Point first, Point second) const {
    const Point a = {first.x + field(0x1600c, 20, 8), first.y + field(0x16010, 20, 8)};
    const Point b = {second.x + 0.5 + field(0x16004, 20, 8), second.y + 0.5 + field(0x16008, 20, 8)};
    return field(0x16020, 21, 10) +
           field(0x16014, 24, 20) * (rectified(0x16040, 0x1604c, b) - rectified(0x16058, 0x16070, a));
  }

  // Where an RGS unit puts a pixel of that disparity.
  Point moved(std::uint32_t area, Point pixel, double disparity) const {
    const auto row = [&](std::uint32_t at, Format slope, Format offset) {
      return field(area + at, slope.width, slope.fraction) * pixel.x +
             field(area + at + 4, slope.width, slope.fraction) * pixel.y +
             field(area + at + 8, offset.width, offset.fraction);
    };
    const double scale = row(0xb0, {31, 34}, {24, 22});
    const double inverseDepth =
        (field(area + 0xc4, 25, 30) * disparity + field(area + 0xc8, 28, 25)) * disparity + field(area + 0xcc, 23, 12);
    return {row(0x98, {26, 24}, {25, 12}) / scale + inverseDepth * field(area + 0xdc, 26, 23),
            row(0xa4, {26, 24}, {25, 12}) / scale + inverseDepth * field(area + 0xe0, 26, 23)};
  }

  DSIFixedPoint::tolvinRegs_t* regs;
};

struct RegsUpdateTest : testing::Test {
  int build(
      DepthCfgPreset preset, const std::function<void()>& change = [] {}) {
    config = *RegsUpdate::GetDepthConfigPreset(preset);
    p->inputBits = 14;
    p->inputStride = 2240;
    change();
    return p->CreateRegistersList(calibration, config);
  }
  std::uint32_t word(std::uint32_t offset) const { return p->regs->At()[offset]; }
  void expectWords(const std::map<std::uint32_t, std::uint32_t>& words) const {
    for (const auto& [offset, value] : words) EXPECT_EQ(word(offset), value) << std::hex << offset;
  }

  sCIspCmdChTolvinCalibration calibration = moduleCalibration();
  PCEDepthConfig config;
  std::unique_ptr<RegsUpdateImpl> p = std::make_unique<RegsUpdateImpl>();
};

TEST_F(RegsUpdateTest, StructuredLightGetsItsSizesRangesAndDepthLine) {
  ASSERT_EQ(build(PRESET_NEAR, [&] { config.nearDepth = 170; }), 0);
  expectWords({{0xb0, 1312 << 16 | 1104},
               {0xc4, 1056 << 16 | 976},
               {0x74, 9},
               {0x1000, 0x20000001},
               {0x101c, 163840},
               {0x90b8, 527 << 16 | 443},
               {0x90d0, 412 << 16 | 12},
               {0x90d8, 0x1e00e2},
               {0x90cc, 0xf2c},
               {0x900c, 32},
               {0x9198, 160},
               {0xa098, 0x400000},
               {0xa0e0, 0x400000},
               {0x10054, 66584512},
               {0x19084, 62914496},
               {0x19008, 655 << 16 | 551},
               {0x1e084, 132 << 16 | 1952},
               {0x16020, (60 + 82) * 1024}});
  EXPECT_EQ(p->disparityOffset, 82);
  EXPECT_NEAR(p->s2dScale, 0.0035 / 84, 1e-15);
}

TEST_F(RegsUpdateTest, ThePredictedMatchIsWhereTheGeometryPutsIt) {
  ASSERT_EQ(build(PRESET_BASE), 0);
  // At the principal point, 200 mm away, the dot comes from 1000 * 30 / 200 pixels left of the projector's centre.
  const double x = (SignExtend<31>(word(0xa078)) * 550.0 + SignExtend<31>(word(0xa07c)) * 660.0) / (1 << 19) +
                   SignExtend<22>(word(0xa080)) / 256.0;
  EXPECT_NEAR(x + p->predOffsetX, 554 + 56 - 150, 0.01);

  const Point seen = RegsUpdate_ApplyHomographyBetweenCams(500, kAxisZ, p->cam[0], p->cam[2], {100, 200});
  const Point back = RegsUpdate_ApplyHomographyBetweenCams(500, kAxisZ, p->cam[2], p->cam[0], seen);
  EXPECT_NEAR(back.x, 100, 1e-6);
  EXPECT_NEAR(back.y, 200, 1e-6);
}

// Without distortion, for points all over the IR image.
TEST_F(RegsUpdateTest, APointHasOneDisparityInBothMapsAndLandsWhereTheOutputsCameraSeesIt) {
  for (sTolvinIntrinsics* lens : {&calibration.ir, &calibration.proj, &calibration.rgb})
    std::ranges::copy(lens->undistortedRadii, lens->distortedRadii);
  calibration.refOrigin[0] = calibration.refToCamTranslation[0] = -30;
  for (const DepthCfgPreset preset : {PRESET_NEAR, PRESET_RGB_VIEW_NEAR, PRESET_STEREO_IR}) {
    const bool resized = preset == PRESET_NEAR;
    ASSERT_EQ(build(preset,
                    [&] {
                      config.resizeOutput = resized;
                      config.outWidth = config.targetWidthF = 480;
                      config.outHeight = config.targetHeightF = 640;
                    }),
              0);
    const Engine engine{p->regs};
    for (const double distance : {250.0, 1000.0}) {
      for (const Point ir : {Point{100, 100}, {550, 660}, {1000, 1200}}) {
        const Vector3 point = Vector3{{ir.x - 550, ir.y - 660, 1000}} * (distance / 1000);
        const Point first = RegsUpdate_projectToCamera(p->cam[0], point);
        const Point second = config.directPair ? RegsUpdate_projectToCamera(p->cam[1], point)
                                               : RegsUpdate_ApplyHomographyBetweenCams(
                                                     p->refPlaneDist, p->refPlaneNormal, p->cam[3], p->cam[1],
                                                     RegsUpdate_projectToCamera(p->cam[2], point));
        const Point offset = {0.0 + p->predOffsetX, 0.0 + p->predOffsetY};
        EXPECT_NEAR(engine.disparity(first, {second.x - offset.x, second.y - offset.y}), 10 + 24000 / distance, 0.02);

        // The units take the disparity of their own pair of cameras.
        const double own = (1 / distance - (config.directPair ? 0 : 1 / p->refPlaneDist)) / p->dxToDispScale;
        Point place = RegsUpdate_projectToCamera(p->rgsPair[config.skipFirstRgs].A, point);
        for (const std::uint32_t area : {0x17000, 0x19000})
          if (word(area) & 1) place = engine.moved(area, place, own + p->disparityOffset);
        const Point seen = RegsUpdate_projectToCamera(p->outCam, point);
        EXPECT_NEAR(place.x, resized ? seen.x * 480 / 552 : seen.x, 0.05);
        EXPECT_NEAR(place.y, resized ? seen.y * 640 / 656 : seen.y, 0.05);
      }
    }
  }
}

TEST_F(RegsUpdateTest, AComputationDoesNotDependOnTheOneBefore) {
  ASSERT_EQ(build(PRESET_NEAR), 0);
  const std::vector first(std::begin(p->regs->words), std::end(p->regs->words));
  for (std::uint8_t id = 0; id < kDepthCfgPresets; ++id) ASSERT_EQ(build(DepthCfgPreset{id}), 0) << int{id};
  ASSERT_EQ(build(PRESET_NEAR), 0);
  for (const std::uint32_t offset :
       {0x1000, 0x1800, 0x2000, 0x90a0, 0x90a4, 0xa078, 0x10200, 0x16040, 0x17000, 0x19000, 0x19098, 0x1b024})
    EXPECT_EQ(word(offset), first[offset / 4]) << std::hex << offset;
}

TEST_F(RegsUpdateTest, RefusesWhatTheEngineCannotDo) {
  EXPECT_EQ(build(PRESET_BASE, [&] { config.rgMode = 15; }), -101);
  EXPECT_EQ(build(PRESET_BASE, [&] { p->inputBits = 11; }), -1);
  EXPECT_EQ(build(PRESET_BASE,
                  [&] { config.resizeOutput = config.cropGiven = 1, config.cropX1 = 499, config.cropY1 = 1311; }),
            -100);
  EXPECT_EQ(RegsUpdate::GetDepthConfigPreset(18), nullptr);
}

TEST_F(RegsUpdateTest, TheRearPairsMapIsScaledToTheRequest) {
  build(PRESET_REAR_4_3,
        [&] { config.targetWidthF = config.targetWidth = 480, config.targetHeightF = config.targetHeight = 360; });
  expectWords(
      {{0x19098, 0x1800000}, {0x190a0, 21504}, {0x19214, 0x30000}, {0x19008, 0x16701df}, {0x1903c, 120 << 16 | 160}});
  build(PRESET_REAR_16_9,
        [&] { config.targetWidthF = config.targetWidth = 640, config.targetHeightF = config.targetHeight = 360; });
  expectWords({{0x19098, 0x2000000}, {0x190ac, 7 * 4096}, {0x90b8, 0xb3013f}, {0x10e0, 4096}, {0x1120, 2304}});
}

TEST(SvdTest, TheFactorsGiveTheMatrixBack) {
  for (const int n : {1, 2, 5, 9}) {
    double a[81], original[81], u[81], s[9], w[81];
    for (int i = 0; i < n * n; ++i) a[i] = original[i] = std::sin(i * i + 4.0);
    ASSERT_EQ(svd_os(n, a, u, s, w), 0);
    EXPECT_TRUE(std::is_sorted(s, s + n, std::greater()) && s[n - 1] >= 0);
    for (int i = 0; i < n * n; ++i) {
      double product = 0, gram = 0;
      for (int k = 0; k < n; ++k)
        product += u[i % n + k * n] * s[k] * w[k + i / n * n], gram += u[k + i % n * n] * u[k + i / n * n];
      EXPECT_NEAR(product, original[i], 1e-12);
      EXPECT_NEAR(gram, i % n == i / n, 1e-12);
    }
  }
  double bad[4] = {NAN, 1, 2, 3}, u[4], s[2], w[4];
  EXPECT_NE(svd_os(2, bad, u, s, w), 0);
  EXPECT_EQ(svd_os(10, bad, u, s, w), -99);
}

TEST(ProbingPatternTest, FindsOnlyTheExpectedCodeWord) {
  using Detector = ProbingPatternDetection;
  const std::uint32_t expected = Detector::CodeWord(1, 5);
  std::vector<std::uint8_t> database;
  const auto put = [&](std::uint32_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) database.push_back(value >> 8 * i);
  };
  put(2, 4), put(expected << 10 | Detector::CodeWord(0, 0), 4), put(1, 1), put(2, 4), put(1, 1), put(1080, 2);
  const auto column = [](int spot) { return 200 + 12 * (spot % 10); };
  const auto row = [](int spot) { return 20 + 12 * (spot / 10); };
  for (int spot = 0; spot < 1080; ++spot) put(32 * column(spot), 2), put(32 * row(spot), 2), put(0, 2);

  // Shifts of 0.
  std::vector<std::uint16_t> ir(400 * 1312), dx(200 * 200, 72 * 32 + 16), dy(200 * 200, 16);
  const sCIspCmdChTolvinCalibration calibration = moduleCalibration();
  Detector detector;
  const auto detect = [&](std::uint32_t lit) {
    std::ranges::fill(ir, 2000);
    for (int spot = 0; spot < 1080; ++spot)
      if (lit >> (9 - spot % 10) & 1) ir[row(spot) * 400 + column(spot)] = 60000;
    return detector.detect({ir.data(), 400, 1312, 800}, nullptr, 2, 0, 1, {dx.data(), 200, 200, 400},
                           {dy.data(), 200, 200, 400}, {});
  };
  EXPECT_FALSE(detector.setSpotDB(database.data(), database.size() - 1));
  EXPECT_EQ(detect(expected), Detector::kNotReady);
  ASSERT_TRUE(detector.setSpotDB(database.data(), database.size()));
  ASSERT_TRUE(detector.setPceCalib(&calibration, sizeof calibration));
  EXPECT_EQ(detect(expected), Detector::kFound);
  EXPECT_EQ(detect(Detector::CodeWord(1, 20)), Detector::kMismatch);
  EXPECT_EQ(detect(0), Detector::kMismatch);
}

}  // namespace
