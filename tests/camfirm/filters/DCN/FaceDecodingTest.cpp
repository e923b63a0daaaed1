#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>
#include <tuple>
#include <vector>

#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include "camfirm/filters/DCN/modules/fd/FaceModel.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorGeometry.h"
#include "camfirm/filters/DCN/modules/fd/MatrixKernels.h"

namespace {

float Sample(std::size_t i, std::size_t j) { return std::sin(i * 1.7f + j * 0.37f); }

TEST(MatrixKernelsTest, AgreeWithPlainLoops) {
  for (const auto [m, n, k] : {std::array{7, 15, 7}, {56, 250, 128}, {31, 648, 302}}) {
    std::vector<float> a(m * k), packedA(m * k), b(k * n), c(m * n, 1), x(k), y(m);
    for (int i = 0; i < k; ++i) {
      x[i] = Sample(i, 0);
      for (int row = 0; row < m; ++row) a[row * k + i] = packedA.at(SdotPackedIndex(m, k, row, i)) = Sample(row, i);
      for (int column = 0; column < n; ++column) b.at(SgemmPackedIndex(k, n, i, column)) = Sample(i, column);
    }
    blaslite_lstm_sgemm_arm64(m, n, k, b.data(), a.data(), c.data());
    blaslite_lstm_sdot_arm64(k, m, 1, packedA.data(), x.data(), y.data());
    for (int row = 0; row < m; ++row) {
      for (int column = 0; column < n; ++column) {
        double sum = 0;
        for (int i = 0; i < k; ++i) sum += a[row * k + i] * Sample(i, column);
        ASSERT_NEAR(c[row * n + column], sum + 1, 1e-4);
        if (column == 0) {
          ASSERT_NEAR(y[row], sum, 1e-4);
        }
      }
    }
  }
}

TEST(FaceGeometryTest, IntersectsABoxWithADisc) {
  EXPECT_NEAR(fwDetectorRectCircleIntersectArea(-5, -5, 20, 20, 1, 2, 3), 9 * M_PI, 1e-4);
  EXPECT_NEAR(fwDetectorRectCircleIntersectArea(1, 2, 3, 3, 1, 2, 3), 9 * M_PI / 4, 1e-4);
  EXPECT_NEAR(fwDetectorRectCircleIntersectArea(5, -5, 3, 20, 1, 2, 3), 0, 1e-4);
}

TEST(FaceSmoothingTest, AnglesPassThroughTheWrap) {
  FwDetectorDblExpTemporalDegreeAngleFilter filter;
  EXPECT_EQ(filter.filter(170), 170);
  EXPECT_EQ(filter.filter(-170), -180);
  EXPECT_EQ(filter.filter(-170), -170);
}

class FacePostProcTest : public testing::Test {
 protected:
  FacePostProcTest() { postProc.start(FaceModel::kConfig, {}, *state, false, {}, 2); }
  const sCIspFwDetectorFDResults& process(std::initializer_list<FaceNetwork::Face> faces, std::uint64_t time = 0,
                                          eCIspFwDetectorFdSensitivity sensitivity = kFdSensitivityNormal) {
    FaceModel::Tensor output{};
    for (const auto& face : faces) FaceNetwork::Encode(face, output.data());
    EXPECT_TRUE(postProc.process(FaceModel::OutputView(output.data()), time, sensitivity, results));
    return results;
  }

  std::unique_ptr<FwDetectorFdPostProcState> state = std::make_unique<FwDetectorFdPostProcState>();
  FwDetectorFdPostProc postProc;
  sCIspFwDetectorFDResults results{};
};

TEST_F(FacePostProcTest, PassesTheStoredTest) {
  postProc.process(FaceModel::OutputView(FaceModel::kTestOutput.data()), 0, kFdSensitivityNormal, results);
  EXPECT_EQ(compareFDResult(results, FaceModel::kTestResults), 0);
}

TEST_F(FacePostProcTest, DecodesThePoseAndCorrectsTheDistance) {
  postProc.setOnlineCustomization({0, 0x200, 0, 2, 10, {}});
  const auto& face = process({{20, 30, 40, 50, 4, {25, -40}, 0, -1, 500}}).faces[0];
  EXPECT_NEAR(face.pose[0], 25, 0.1);
  EXPECT_NEAR(face.pose[1], -40, 0.1);
  EXPECT_NEAR(face.angle, -90, 0.1);
  EXPECT_EQ(face.orientation, kFaceTurnedNegative);
  EXPECT_NEAR(face.distance, 1010, 0.5);
}

TEST(FaceBoxTest, LandmarksThatCoincideGiveNoBox) {
  for (const float place : {0.1f, 123.4f, 1311.7f}) {
    std::array<float, 14> landmarks;
    landmarks.fill(place);
    float x = 1, y = 2, width = 3, height = 4;
    EXPECT_FALSE(fwDetectorFaceBBoxRegress(landmarks.data(), sizeof landmarks, 0.1f, 0.6f, x, y, width, height));
    EXPECT_EQ(std::tuple(x, y, width, height), std::tuple(1, 2, 3, 4));
  }
}

TEST_F(FacePostProcTest, MergesNeighboursAndSelectsWithinTheFieldOfView) {
  postProc.setFov({100, 400, 200});
  process({{0, 0, 40, 40, 5}, {48, 0, 40, 40, 4}, {0, 48, 40, 40, 3}});
  EXPECT_EQ(std::pair(results.faceCount, results.acceptedCount), std::pair(2u, 1u));
  EXPECT_EQ(std::pair(results.faces[0].selected, results.faces[1].selected),
            (std::pair<std::uint8_t, std::uint8_t>(0, 1)));
}

TEST_F(FacePostProcTest, AWeakFaceNeedsHighSensitivity) {
  EXPECT_EQ(process({{20, 30, 40, 50, 0}}).faceCount, 0u);
  EXPECT_EQ(process({{20, 30, 40, 50, 0}}, 0, kFdSensitivityHigh).acceptedCount, 1u);
  EXPECT_EQ(results.metaData.selectThreshold, 0.35f);
}

TEST_F(FacePostProcTest, ATrackLastsATenthOfASecondAndCanBeResumed) {
  const FaceNetwork::Face face{20, 30, 40, 50};
  EXPECT_TRUE(process({face}, 1000).faces[0].newTrack);
  const auto checkpoint = process({face}, 601'000).metaData.checkpoint;
  EXPECT_FALSE(results.faces[0].newTrack);
  EXPECT_TRUE(process({face}, 1'201'001).faces[0].newTrack);
  postProc.resumeFromCheckpoint(checkpoint);
  EXPECT_FALSE(process({face}, 601'000).faces[0].newTrack);
}

}  // namespace
