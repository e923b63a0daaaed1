#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/service/CROIService.h"
#include "camfirm/service/OverlayCanvas.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

class OverlayTest : public ServiceTest {
 protected:
  static constexpr int kWidth = 640, kHeight = 480, kStride = 704;

  OverlayTest() {
    const void* addresses[] = {luma.data(), chroma.data()};
    const unsigned long sizes[] = {luma.size(), chroma.size()};
    const unsigned long strides[] = {kStride, kStride};
    image.Assign(0, 2, addresses, sizes, strides);
  }

  int y(int column, int row) const { return luma[row * kStride + column]; }
  bool isBlank() const { return std::ranges::count(luma, 0) == std::ssize(luma); }

  std::vector<std::uint8_t> luma = std::vector<std::uint8_t>(kStride * kHeight);
  std::vector<std::uint8_t> chroma = std::vector<std::uint8_t>(kStride * kHeight / 2);
  CBuffer image{nullptr, false};
};

TEST_F(OverlayTest, RecentRegionsGetABorderAndALabel) {
  firmware([this] {
    CROIService& roi = *CROIService::instance;
    _sROIInfoNode node{.timeCode = IspTimeCodeGet(), .count = 2, .channel = 1};
    node.regions[0] = {.id = 7, .rect = {0.25f, 0.25f, 0.5f, 0.25f}, .labelRect = {0.125f, 0.125f}, .colour = 6};
    node.regions[1] = {.rect = {0.75f, 0.75f, 0.125f, 0.125f}, .score = -201, .colour = 6};
    roi.AddROI(ROI_FACES, &node);
    const auto draw = [&](std::uint32_t filter = 0) {
      roi.DrawLatestRect(ROI_FACES, &image, kWidth, kHeight, 1, filter, 3, 0, 0);
    };
    draw();
    roi.displayControl.enable = 1 << ROI_FACES;
    draw(5);
    EXPECT_TRUE(isBlank());

    KS_delay(0, 500);
    draw();
    EXPECT_EQ(std::tuple(y(161, 130), y(162, 130), y(164, 130), y(165, 130)), std::tuple(0, 67, 67, 0));
    EXPECT_EQ(std::tuple(y(484, 242), y(485, 242), y(484, 243)), std::tuple(67, 0, 0));
    EXPECT_EQ(std::tuple(chroma[60 * kStride + 200], chroma[60 * kStride + 201]), std::tuple(111, 178));
    EXPECT_EQ(std::tuple(y(80, 46), y(80, 47), y(80, 60), y(80, 61)), std::tuple(0, 67, 67, 0));  // the stem of the F
    EXPECT_EQ(std::tuple(y(103, 47), y(104, 47)), std::tuple(0, 67));                             // the 7
    EXPECT_EQ(y(484, 362), 0);

    std::ranges::fill(luma, 0);
    KS_delay(0, 700);
    draw();
    EXPECT_TRUE(isBlank());
  });
}

TEST_F(OverlayTest, SaliencyMapLiesInItsCorner) {
  firmware([this] {
    CROIService& roi = *CROIService::instance;
    sROISaliencyNode node{.timeCode = IspTimeCodeGet(), .width = 32, .height = 18, .stride = 40, .valid = true};
    node.samples[17 * 40 + 31] = 128;
    roi.SaliencySetNode(0, node);
    roi.displayControl = {.saliency = true,
                          .saliencyMargin = 8,
                          .saliencyCorner = sROIDisplayControl::kBottomRight,
                          .saliencyAspect = -16};
    roi.DisplayAll(0, &image, kWidth, kHeight, 0, 0, 0, 0);
    EXPECT_TRUE(isBlank());  // the image is narrower than 16:9
    roi.displayControl.saliencyAspect = 16;
    roi.DisplayAll(0, &image, kWidth, kHeight, 0, 0, 0, 0);
    EXPECT_EQ(std::tuple(y(439, 364), y(440, 363), y(440, 364), y(631, 471), y(632, 471)),
              std::tuple(0, 0, 29, 190, 0));
  });
}

TEST_F(OverlayTest, PackedImagesAndEdges) {
  image.planes = 1;
  image.size[0] = 100 * kStride;  // less than the caller claims
  const overlay::Canvas canvas(image, 320, 200);
  canvas.Rectangle({0, 0, 0, 0.5f}, {1, 2, 3}, 0, 0);
  canvas.Rectangle({1, 0, 0.5f, 0.5f}, {1, 2, 3}, 0, 0);
  EXPECT_TRUE(isBlank());
  canvas.Rectangle({0.5f, 0, 0.9f, 0.9f}, {1, 2, 3}, 0, -1);
  EXPECT_EQ(std::tuple(y(636, 0), y(637, 0), y(638, 0), y(639, 0), y(640, 0)), std::tuple(1, 2, 1, 3, 0));
  EXPECT_EQ(std::tuple(y(320, 99), y(320, 100)), std::tuple(1, 0));
}

}  // namespace
