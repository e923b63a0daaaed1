#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include "camfirm/filters/DCN/modules/fd/AttentionModel.h"
#include "camfirm/filters/DCN/modules/fd/FaceModel.h"

namespace {

using namespace AttentionModel;
using namespace AttentionNetworks;

constexpr SysPlatformId kPlatform = 2;

sCIspFwDetectorFace FaceAt(sFwDetectorBox box, eCIspFwDetectorFaceOrientation orientation = kFaceUpright) {
  sCIspFwDetectorFace face = {};
  face.selected = 1;
  face.box = box;
  face.score = 1;
  face.orientation = orientation;
  face.distance = 300;
  return face;
}

class AttentionPostProcTest : public testing::Test {
 protected:
  AttentionPostProcTest() { start(kPlatform); }

  void start(SysPlatformId platform) {
    ASSERT_TRUE(bench->postProc.start(kPostProcConfig, kPreProcConfig.params, {}, bench->state, platform));
  }
  sCIspFwDetectorADResults judge(sCIspFwDetectorFace& face, std::uint8_t* landmarks = nullptr,
                                 std::uint32_t flags = 0) {
    sCIspFwDetectorADResults results = {};
    EXPECT_TRUE(bench->postProc.process({0, kAttentionBytes, {}, 1},
                                        {reinterpret_cast<std::uint64_t>(landmarks), kLandmarkBytes, {}, 1}, flags, 0,
                                        face, results));
    return results;
  }

  struct Bench {
    FwDetectorMtPostProc postProc;
    FwDetectorMtPostProcState state;
  };
  std::unique_ptr<Bench> bench = std::make_unique<Bench>();
};

// A spot of the crop goes through the rotation to the landmark network's input. The landmark that is found there must
// come back to the spot, and so must what covers the face.
TEST_F(AttentionPostProcTest, ResultsReturnToTheImageFromEveryOrientation) {
  constexpr std::uint32_t kColumn = 60, kRow = 68;  // In the middle of a cell, and within the occlusion map.
  constexpr float kCropSide = 399;
  FwDetectorMtPreProc preProc;
  ASSERT_TRUE(preProc.start(kPreProcConfig, kPlatform));
  std::vector<std::uint16_t> crop(kImageBytes), upright(kImageBytes);
  crop[kRow * kImageSide + kColumn] = 1;
  const auto view = [](std::vector<std::uint16_t>& image) {
    return FwDetectorBuffer{image.data(), kImageSide, kImageSide, 2 * kImageSide, kFwDetectorFormatU16};
  };

  for (const auto orientation : {kFaceUpright, kFaceTurnedPositive, kFaceTurnedNegative, kFaceUpsideDown}) {
    SCOPED_TRACE(orientation);
    preProc.rotateUpright(view(crop), orientation, view(upright));
    const std::size_t spot = std::ranges::find(upright, 1) - upright.begin();
    const std::uint32_t x = spot % kImageSide, y = spot / kImageSide;
    std::vector<std::uint8_t> output(kLandmarkBytes, static_cast<std::uint8_t>(kNo));
    for (std::uint32_t i = 0; i < kLandmarks; ++i)
      EncodeLandmark(i, {(x + 0.5f) / kImageSide, (y + 0.5f) / kImageSide}, output.data());
    output[(kOcclusionPlane * kLandmarkGrid + y / 8) * kOutputStride + x / 8] = kYes;

    sCIspFwDetectorFace face = FaceAt({350, 450, 300, 300}, orientation);
    const sCIspFwDetectorADResults results = judge(face, output.data());
    EXPECT_NEAR(results.landmarks[0].x, results.crop.x + kCropSide * kColumn / kImageSide, 4);
    EXPECT_NEAR(results.landmarks[0].y, results.crop.y + kCropSide * kRow / kImageSide, 4);
    EXPECT_EQ(results.landmarks[0].score, orientation == kFaceUpright);
    const auto* covered = std::ranges::max_element(results.occlusionMap);
    EXPECT_EQ(covered - results.occlusionMap, (kRow / 8 - 2) * 12 + kColumn / 8 - 2);
  }
}

TEST_F(AttentionPostProcTest, DistanceAndPoseDecideWithoutNetworks) {
  constexpr struct {
    SysPlatformId platform;
    std::uint32_t flags;
    float distance, pose0, pose1;
    eCIspFwDetectorFaceOrientation orientation;
    std::uint32_t status;
  } kCases[] = {
      {2, 0, 200, 0, 0, kFaceUpright, 0},
      {2, 0, 199, 0, 0, kFaceUpright, kVukTooClose},
      {2, kScoreRetry, 240, 0, 0, kFaceUpright, kVukTooClose},
      {2, 0, 650, 0, 0, kFaceUpright, 0},
      {6, 0, 650, 0, 0, kFaceUpright, kVukTooFar},
      {2, 0, 300, -50, 0, kFaceUpright, 0},
      {2, kScoreRetry, 300, -50, 0, kFaceUpright, kVukPoseOutOfRange},
      {6, 0, 300, -50, 0, kFaceUpright, kVukPoseOutOfRange},
      {2, 0, 300, 0, 26, kFaceUpright, kVukPoseOutOfRange},
      {2, 0, 300, 0, 0, kFaceUpsideDown, kVukPoseOutOfRange},
      {6, 0, 300, 0, 0, kFaceUpsideDown, 0},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(&row - kCases);
    start(row.platform);
    sCIspFwDetectorFace face = FaceAt({350, 450, 300, 300}, row.orientation);
    face.distance = row.distance;
    face.pose[0] = row.pose0;
    face.pose[1] = row.pose1;
    const sCIspFwDetectorADResults results = judge(face, nullptr, row.flags);
    EXPECT_EQ(results.attentionStatus, row.status);
    EXPECT_EQ(results.engaged != 0, row.status == 0);
  }
}

TEST_F(AttentionPostProcTest, PassesTheStoredTest) {
  FwDetectorMtPreProc preProc;
  ASSERT_TRUE(preProc.start(kPreProcConfig, kPlatform));
  std::uint64_t sum = 0, squares = 0;
  for (const std::uint64_t sample : kTest.crop) sum += sample / 4, squares += sample / 4 * (sample / 4);
  float mean, stddev;
  FwDetectorMtPreProc::computeMeanStddev(kImageBytes, sum, squares, mean, stddev);
  const FwDetectorAdPreProcGocCfg normalisation = preProc.generateGocParam(mean, stddev, kFwDetectorFormatU8);
  EXPECT_TRUE(
      std::ranges::equal(kTest.crop, kTest.image, {}, [&](auto sample) { return normalisation.Apply(sample); }));

  sCIspFwDetectorFace face = FaceModel::kTestResults.faces[0];
  face.score = 1;
  sCIspFwDetectorADResults results = {};
  const auto output = [](const auto& bytes) {
    return FwDetectorMetaBuffer{reinterpret_cast<std::uint64_t>(bytes), sizeof bytes, {}, 1};
  };
  ASSERT_TRUE(
      bench->postProc.process(output(kTest.attentionOutput), output(kTest.landmarkOutput), 0, 0, face, results));
  EXPECT_EQ(compareADResult(results, kTest.results, kVukSilent), 0);
}

TEST(AttentionPreProcTest, CropsAndNormalises) {
  FwDetectorMtPreProc preProc;
  ASSERT_TRUE(preProc.start(kPreProcConfig, kPlatform));
  FwDetectorCropResizeCfg crop;
  FwDetectorAdPreProcMmsCfg mms;
  bool fullRes;
  ASSERT_TRUE(preProc.generateCropResizeMmsCfgs({0, 400, 200, 200}, fullRes, crop, mms));
  EXPECT_TRUE(fullRes);
  EXPECT_EQ(crop.source[0], 0u);
  EXPECT_NEAR(crop.source[1], 8 * (500 - 133), 1);
  EXPECT_NEAR(crop.step[0], 65536 * 233 / 128, 2);  // The image's edge cuts off 33 columns.
  EXPECT_NEAR(crop.step[1], 65536 * 266 / 128, 2);
  ASSERT_TRUE(preProc.generateCropResizeMmsCfgs({300, 400, 500, 500}, fullRes, crop, mms));
  EXPECT_FALSE(fullRes);
  EXPECT_NEAR(crop.step[0], 65536 * (665 * 216 / 1104.0) / 128, 2);
  EXPECT_FALSE(preProc.generateCropResizeMmsCfgs({2000, 400, 200, 200}, fullRes, crop, mms));
  EXPECT_FALSE(preProc.generateCropResizeMmsCfgs({NAN, 400, 200, 200}, fullRes, crop, mms));

  float mean, stddev;
  FwDetectorMtPreProc::computeMeanStddev(1000, 500'000, 260'000'000, mean, stddev);
  EXPECT_FLOAT_EQ(mean, 2000);
  EXPECT_NEAR(stddev, 405.2, 0.1);
  const FwDetectorAdPreProcGocCfg normalisation = preProc.generateGocParam(mean, stddev, kFwDetectorFormatU8);
  EXPECT_EQ(normalisation.Apply(2000), 85);
  EXPECT_NEAR(normalisation.Apply(2810), 85 + 68, 1);
  EXPECT_EQ(normalisation.Apply(0), 0);
  EXPECT_EQ(normalisation.Apply(16383), 255);
}

TEST(UxFeedbackTest, FollowsTheDistanceAndForgetsIt) {
  constexpr std::uint64_t kMs = 6000;
  const auto feedback = std::make_unique<FwDetectorUxFeedbackProc>();
  ASSERT_TRUE(feedback->start(kUxFeedbackConfig, false, kPlatform));
  std::vector<std::uint16_t> map(kDepthBytes / 2);
  const FwDetectorBuffer depth = {map.data(), kDepthRows, kDepthColumns, kDepthStride, kFwDetectorFormatU16};
  const sCIspFwDetectorFace face = FaceAt({350, 450, 300, 300});
  const auto step = [&](std::uint16_t distance, std::uint64_t depthTime, std::uint64_t now,
                        eFwDetectorFpdStatus fpd = kFpdUnknown) {
    std::ranges::fill(map, distance << 3);
    sCIspFwDetectorADResults results = {};
    results.faceCount = results.engaged = 1;
    feedback->process(depth, depthTime, now, fpd, face, {}, results);
    return std::tuple(results.uxMetaData.distance, results.attentionStatus, results.uxStatus, results.engaged != 0);
  };
  const std::uint64_t t = 1000 * kMs;
  EXPECT_EQ(step(300, t, t), std::tuple(300.0f, 0u, 0u, true));
  EXPECT_EQ(step(200, t + 33 * kMs, t + 33 * kMs), std::tuple(250.0f, 0u, 0u, true));  // Smoothed.
  EXPECT_EQ(step(0, t + 66 * kMs, t + 66 * kMs), std::tuple(0.0f, kVukDepthObstructed, 64u, false));
  EXPECT_EQ(step(300, t + 66 * kMs, t + 200 * kMs), std::tuple(-1.0f, kVukDepthObstructed, 64u, false));  // Too old.
  EXPECT_EQ(step(300, t + 66 * kMs, t + 600 * kMs), std::tuple(-1.0f, 0u, 0u, true));
  EXPECT_EQ(step(180, t + 700 * kMs, t + 700 * kMs), std::tuple(180.0f, 0u, 2u, true));
  EXPECT_EQ(step(180, t + 700 * kMs, t + 700 * kMs, kFpdFailed), std::tuple(180.0f, kVukDepthFailed, 64u, false));
}

TEST(ObjectDetectionTest, TheScoreIsSmoothedButNotAcrossAGap) {
  FwDetectorOdPostProc postProc;
  ASSERT_TRUE(postProc.start(kObjectPostProcConfig, false, kPlatform));
  std::vector<std::uint8_t> output(kObjectBytes);
  const FwDetectorBuffer view = {output.data(), kObjectGrid, kObjectGrid, kOutputStride, kFwDetectorFormatS8};
  const auto score = [&](std::int8_t sample, std::uint64_t time) {
    std::ranges::fill(output, static_cast<std::uint8_t>(sample));
    sCIspFwDetectorOdResults results = {};
    postProc.process(view, time, results);
    EXPECT_EQ(results.found != 0, results.score >= 0.249581f);
    return results.score;
  };
  EXPECT_EQ(score(kYes, 1000), 1);
  EXPECT_EQ(score(kNo, 2000), 0.5f);
  EXPECT_EQ(score(kNo, 700'000), 0);
}

}  // namespace
