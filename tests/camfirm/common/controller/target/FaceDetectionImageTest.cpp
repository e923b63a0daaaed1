/*
 * Checks the arithmetic that picks the size of the face detection image, fits the crop to it and
 * derives the pixel pitch, with plain numbers and no framework.
 */
#include "camfirm/common/controller/target/FaceDetectionImage.h"

#include <gtest/gtest.h>

#include "camfirm/common/controller/target/ChannelConfiguration.h"
#include "camfirm/common/controller/target/ChannelOutputs.h"

namespace {

constexpr std::uint32_t kPitch1 = 4;

TEST(FaceDetectionImageTest, SuitsTheHardwareForAnyCrop) {
  for (std::uint32_t width = 2; width <= 4224; width += 62) {
    for (std::uint32_t height = 2; height <= 3176; height += 94) {
      for (const std::uint32_t pitch : {1u, 4u, 8u, 16u, 64u}) {
        const sRectSize image = FaceDetectionImageSize({0, 0, width, height}, pitch);
        // The number of pixels must divide by 32, the shorter side has at least 128, and 640 x 480
        // is the most.
        ASSERT_EQ(image.width * image.height % 32, 0u) << width << 'x' << height;
        ASSERT_GE(std::min(image.width, image.height), 128u) << width << 'x' << height;
        ASSERT_LE(image.width, 640u) << width << 'x' << height;
        ASSERT_LE(image.height, 480u) << width << 'x' << height;
      }
    }
  }
}

TEST(FaceDetectionImageTest, KeepsTheAspect) {
  EXPECT_EQ(FaceDetectionImageSize({0, 0, 4000, 3000}, kPitch1), (sRectSize{640, 480}));
  EXPECT_EQ(FaceDetectionImageSize({0, 0, 3840, 1920}, kPitch1), (sRectSize{640, 320}));
  // A square is bounded by the height limit of 480 and not by the width of 640.
  EXPECT_EQ(FaceDetectionImageSize({0, 0, 2000, 2000}, kPitch1), (sRectSize{480, 480}));
  EXPECT_EQ(FaceDetectionImageSize({0, 0, 2000, 1500}, 2 * kPitch1), (sRectSize{320, 240}));
}

TEST(FaceDetectionImageTest, CropGrowsToTheImagesAspectInsideItsInput) {
  const sBTRect wide = Widened({100, 300, 1000, 100}, {640, 320});
  EXPECT_EQ(wide, (sBTRect{100, 100, 1000, 500}));
  // The width grows to 800 around column 60, which would begin at -340; the origin stops at 0.
  const sBTRect tall = Widened({10, 0, 100, 400}, {640, 320});
  EXPECT_EQ(tall, (sBTRect{0, 0, 800, 400}));
  EXPECT_EQ(MovedInside({900, 0, 800, 400}, 1000, 300), (sBTRect{200, 0, 800, 300}));
}

TEST(FaceDetectionImageTest, PitchFollowsBinningAndScaling) {
  sDSCConfiguration configuration;
  sDSCFrontEndScaler fes;
  EXPECT_EQ(PixelPitch(configuration, fes), kPitch1);
  configuration.binningPattern = 2;
  EXPECT_EQ(PixelPitch(configuration, fes), 4 * kPitch1);
  configuration.hdr = true;
  fes.sideBySideShift = 1;
  EXPECT_EQ(PixelPitch(configuration, fes), 4 * kPitch1);
  fes.cropActive = true;
  fes.crop.width = 3000;
  fes.width = 1000;
  // Binning gives a factor of 4, and scaling 3000 down to 1000 another 3.
  EXPECT_EQ(PixelPitch(configuration, fes), 12 * kPitch1);
}

}  // namespace
