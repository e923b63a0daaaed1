#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/setup/VisionScaling.h"
#include "camfirm/service/CProcWindowService.h"
#include "tests/camfirm/filters/AlgoControl/AlgoControlTest.h"

using namespace algoctl;

namespace {

using AlgoVisionTest = AlgoControlTest;

TEST(VisionScaling, TheFrontEndTakesThePowersOfTwo) {
  const auto parts = [](const VisionScaling& s) { return std::tuple(+s.shiftX, +s.shiftY, s.halveWidth, s.crop); };
  EXPECT_EQ(parts(RawScalingOf({4032, 3024}, {216, 256}, false)), std::tuple(1, 1, false, sBTRect{370, 0, 1275, 1512}));
  EXPECT_EQ(parts(RawScalingOf({4224, 3168}, {128, 96}, false)), std::tuple(2, 3, true, sBTRect{0, 0, 528, 396}));
  EXPECT_EQ(parts(RawScalingOf({640, 480}, {320, 240}, true)), std::tuple(1, 1, false, sBTRect{0, 0, 320, 240}));
  EXPECT_EQ(parts(DepthScalingOf({4032, 3024}, {8, 8, 4000, 3000}, {672, 480})),
            std::tuple(1, 1, false, sBTRect{4, 4, 2000, 1500}));
}

TEST_F(AlgoVisionTest, TheTeleCameraFeedsDepthFromTheVisionPipe) {
  run([&] {
    CProcWindowService windows("Windows", nullptr, kChannels, 4);
    g->algo.PropertyWrite(1, 5120, 1);
    process([](sMetaData& meta) { meta.scalerCrop[kOutVideo] = {16, 12, 4000, 3000}; }, 1);
    EXPECT_TRUE(ch(1).frame.dmaEnableCurrent[kDmaVisionImage]);
    EXPECT_TRUE(ch(1).frame.processingDestMask[kVideo] & kDestVisionPipe);
    EXPECT_EQ(*windows.ProcWindowOutputSizeGet(1, PROC_SIZE_VISION_PIPE0, 0), (sRectSize{640, 480}));

    ch(1).out.besOutHeight[kOutVideo] = 18;
    process({}, 1);
    EXPECT_EQ(ch(1).vision.visOutHeight[0], 360u) << "for a wide picture";
  });
}

TEST_F(AlgoVisionTest, DepthFromTheScalerEndsIfThePictureIsTooSmall) {
  run([&] {
    g->algo.OutputStreamEnable(0, OUTPUT_MAIN, false, 0);
    g->algo.OutputStreamEnable(0, OUTPUT_SCL1, true, 0);
    g->algo.PropertyWrite(0, 5120, 1);
    const auto edit = [](sMetaData& meta) { meta.scalerCrop[kOutAux] = {0, 0, 800, 600}; };
    process(edit);
    EXPECT_TRUE(ch().frame.dmaEnableCurrent[kDmaDepthFromScaler]);
    size = {800, 600};
    process(edit);
    EXPECT_FALSE(ch().frame.dmaEnableCurrent[kDmaDepthFromScaler] || ch().vision.pdeEnPreview);
  });
}

// The rear cameras show depth one window of the scene. A zoomed camera may not see all of it.
TEST_F(AlgoVisionTest, DepthTakesNoMoreThanThePictureHas) {
  run([&] {
    CProcWindowService windows("Windows", nullptr, kChannels, 4);
    g->algo.OutputStreamEnable(0, OUTPUT_MAIN, false, 0);
    g->algo.OutputStreamEnable(0, OUTPUT_SCL1, true, 0);
    g->algo.PropertyWrite(0, 5120, 1);
    size = {2016, 1512};
    const auto cropFor = [&](const sBTRect& window) {
      process([&](sMetaData& meta) {
        meta.scalerCrop[kOutAux] = {0, 0, 2016, 1512};
        meta.visionRect = window;
      });
      return *windows.ProcWindowAbsoluteCropGet(0, PROC_CROP_VISION, nextFrame - 1);
    };
    EXPECT_EQ(cropFor({200, 100, 1600, 1200}), (sBTRect{200, 100, 1600, 1200}));
    EXPECT_EQ(cropFor({500, 100, 1600, 1200}), (sBTRect{416, 100, 1600, 1200}));
    EXPECT_EQ(cropFor({0, 0, 4032, 3024}), (sBTRect{0, 0, 2016, 1512}));
  });
}

// If the host wants that without a video output, the main scaler quarters the window for the vision pipe.
TEST_F(AlgoVisionTest, KeyPointsBesideDepthAreReportedWhereTheyAre) {
  run([&] {
    CProcWindowService windows("Windows", nullptr, kChannels, 4);
    g->algo.OutputStreamEnable(0, OUTPUT_MAIN, false, 0);
    g->algo.OutputStreamEnable(0, OUTPUT_SCL1, true, 0);
    g->algo.PropertyWrite(0, 5120, 1);
    g->algo.PropertyWrite(0, kPropertyDepthFromScaler, 0);
    size = {4000, 3000};
    constexpr sBTRect kWindow = {400, 300, 3200, 2400};
    process([&](sMetaData& meta) {
      meta.prevMS = 0;
      meta.scalerCrop[kOutAux] = {0, 0, 4000, 3000};
      meta.visionRect = kWindow;
    });
    EXPECT_TRUE(ch().frame.dmaEnableCurrent[kDmaVisionImage]);
    const std::uint32_t frame = nextFrame - 1;
    const auto [width, height] = *windows.ProcWindowOutputSizeGet(0, PROC_SIZE_KEYPOINT, frame);
    sBTRect seen = {0, 0, width, height};
    windows.MapAbsoluteRect(0, PROC_DOMAIN_KEYPOINT, PROC_DOMAIN_FES, &seen, &seen, frame, false);
    EXPECT_EQ(seen, kWindow);
  });
}

// That camera leads for a moment whenever it is started first.
TEST_F(AlgoVisionTest, TheWideCamerasDepthImageFitsThePairThatItIsFor) {
  run([&] {
    g->algo.PropertyWrite(0, 5120, 1);
    for (const bool leads : {true, false}) {
      process([&](sMetaData& meta) {
        meta.prevMS = leads;
        meta.scalerCrop[kOutVideo] = meta.visionRect = {16, 12, 4000, 3000};
      });
      EXPECT_EQ(ch().vision.visOutWidth[0], leads ? 1152u : 672u);
    }
  });
}

// The wide camera is the destination of the first pair, and the source of the second.
TEST_F(AlgoVisionTest, ThePairsDriversGiveTheLensModelAndCorrectTheDepthPicture) {
  run([&] {
    const auto record = std::make_unique<sDistortionCalData>();
    record->version = sDistortionCalData::kPolynomialVersion;
    record->polynomial.efl = 4;
    record->polynomial.radius = 3.5;
    record->polynomial.dis_oc_x = 0.02;
    record->polynomial.baseInverseCoef[1] = -0.5;
    record->polynomial.baseCoef[1] = 0.5;
    record->polynomial.pixSize_um = 1.25;
    record->polynomial.pixelScale = 0.75;
    sExtBaseCalData pose = {};
    pose.version = sExtBaseCalData::kCameraPairsVersion;
    pose.cameraPairs.setPresent[0] = 1;

    CDistMultiDrv all("All", nullptr);
    CDistDrv pair("Pair", &all, LENS_PAIR_TELE_WIDE);
    all.drivers[LENS_PAIR_TELE_WIDE] = &pair;
    CDistMultiDrv::ms_distMultiDrv = &all;
    for (const std::uint32_t lens : {DIST_LENS_SOURCE, DIST_LENS_DESTINATION}) {
      pair.SetCalibrationData(lens, record.get(), &pose);
      pair.SetSensorSize(lens, 4032, 3024);
    }
    stop();
    ch().gdc.gdcStrength = {-1, -1};
    start();
    const sGdcCfg& lens = ch().gdc.gdcCfg;
    EXPECT_FLOAT_EQ(lens.centreX, 0.02f);
    EXPECT_EQ(lens.model[0].polynomial[1][1], 0.5);
    EXPECT_FLOAT_EQ(lens.pitch, 1.25f);
    EXPECT_FLOAT_EQ(lens.weight, 4000 / 996.0f);
    EXPECT_EQ(ch().gdc.gdcStrength[kVideo], 0.75f);
    EXPECT_EQ(ch().vision.pdeDistortionScale, 3.5f);

    g->algo.OutputStreamEnable(0, OUTPUT_MAIN, false, 0);
    g->algo.OutputStreamEnable(0, OUTPUT_SCL1, true, 0);
    g->algo.PropertyWrite(0, 5120, 1);
    ch().vision.visMasterChannel = true;
    process([](sMetaData& meta) {
      meta.prevMS = 0;
      meta.scalerCrop[kOutAux] = meta.visionRect = {16, 12, 4000, 3000};
      meta.lensCal.movedDistortionCentre[0] = 2032;
      meta.lensCal.movedDistortionCentre[1] = 1512;
    });
    EXPECT_EQ(g->algo.distDrv, &pair);
    EXPECT_TRUE(ch().vision.pdeGdcTableValid && ch().frame.dmaEnableCurrent[kDmaWarpMesh]);
    EXPECT_GT(ch().vision.pdeGdcTable.displacement[150], 0);
    g->algo.distDrv = nullptr;
    CDistMultiDrv::ms_distMultiDrv = nullptr;
  });
}

TEST_F(AlgoVisionTest, FaceDetectionRunsOnceItsSizeIsTheConfiguredOne) {
  run([&] {
    auto& faces = ch().faces;
    const auto runs = [&] {
      process([](sMetaData& meta) {
        meta.fdRequestValid = 1;
        meta.fdRect = {0, 0, 4000, 3000};
        meta.fdRequestSize = {320, 240};
      });
      return faces.fdRanThisFrame;
    };
    faces.fdEnable = true;
    EXPECT_FALSE(runs());
    faces.fdPreInit = {faces.fdMapSize[0], faces.fdMapSize[1], 7};
    faces.fdPreInitPending = true;
    EXPECT_TRUE(runs());
    g->algo.FDSuspend(true);
    EXPECT_FALSE(runs());
  });
}

}  // namespace
