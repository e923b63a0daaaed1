#include <cmath>

#include "tests/camfirm/drivers/Algorithm/3A/ExposureTest.h"

namespace {

using FaceMeteringTest = ExposureTest;

// The exposure aims at the ratio of target to brightness.
TEST_F(FaceMeteringTest, ADarkFaceAsksForMoreLightUntilItIsGone) {
  _FE_3A_Stats_Tq11& header = stats->header;
  header.tileRegionWidth = header.tileRegionHeight = 512;
  header.scaleX = header.scaleY = 1 << 15;
  SetAllTiles(50);
  for (std::uint32_t row = 6; row < 10; ++row)
    for (std::uint32_t column = 6; column < 10; ++column) SetTile(16 * row + column, 15);
  stats->histogram[50] = 240'000;
  stats->histogram[15] = 16'000;
  meta.ae.luxMean = 1000;
  ae->SetMeteringMode(kMeteringFaces);
  ae->convergence.firstFrame = false;

  const auto wantedGain = [&](std::uint32_t faces) {
    sCIspFDProcDescr found = {};
    found.faceCount = faces;
    sCIspFDProcFaceDescr face = {};
    face.rect = {384, 384, 256, 256};
    ae->SetFaceData(&found, &face, nullptr);
    for (int i = 0; i < 200; ++i) Measure();
    return static_cast<double>(ae->target.inputTargetBrightness) / ae->metering.curSceneBrightnessEstimate;
  };
  const double scene = wantedGain(0);
  const double withFace = wantedGain(1);
  EXPECT_NEAR(ae->face.fdAEBlock->debug.faceMean, 60, 2);
  EXPECT_GT(withFace, scene * 1.2);
  EXPECT_LT(withFace, 225.0 / 60);
  EXPECT_NEAR(wantedGain(0), scene, scene / 20);
}

TEST(ThumbnailTest, FindsAShiftOfLessThanAPixel) {
  const auto level = [](double x, double y) { return 8000 + 3000 * std::sin(x / 2.5) + 3000 * std::cos(y / 2); };
  AE::ThumbnailImage previous;
  std::uint16_t current[AE::kThumbnailRows][AE::kThumbnailColumns][4] = {};
  for (int y = 0; y < AE::kThumbnailRows; ++y) {
    for (int x = 0; x < AE::kThumbnailColumns; ++x) {
      previous[y][x] = level(x, y);
      current[y][x][AE::Thumbnail::kLumaComponent] = level(x - 0.6, y + 0.3);
    }
  }
  const AE::Displacement shift = computeLKOF(previous, {current[0][0], 4});
  EXPECT_NEAR(shift.x, 0.6, 0.05);
  EXPECT_NEAR(shift.y, -0.3, 0.05);
}

}  // namespace
