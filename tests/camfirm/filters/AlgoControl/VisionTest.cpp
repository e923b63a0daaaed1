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
