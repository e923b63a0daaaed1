#include "standins/camhost/AttentionNetworks.h"

#include <algorithm>

#include "interproc/AttentionNetworks.h"

namespace camhost {
namespace {

// An upright face in a normalised image.
class CroppedFace {
 public:
  explicit CroppedFace(std::span<const std::uint8_t> image) : image_(image) {
    using AttentionNetworks::kImageSide;
    const auto [darkest, brightest] = std::ranges::minmax(image_.first(AttentionNetworks::kImageBytes));
    bright_ = (darkest + brightest + 1) / 2;
    for (std::uint32_t y = 0; y < kImageSide; ++y) {
      for (std::uint32_t x = 0; x < kImageSide; ++x) {
        if (image_[y * kImageSide + x] < bright_) continue;
        left_ = std::min<float>(left_, x);
        top_ = std::min<float>(top_, y);
        right_ = std::max<float>(right_, x + 1);
        bottom_ = std::max<float>(bottom_, y + 1);
      }
    }
  }
  // Both take pixels.
  bool covered(float x, float y) const {
    return x >= left_ && x < right_ && y >= top_ && y < bottom_ &&
           image_[static_cast<std::uint32_t>(y) * AttentionNetworks::kImageSide + static_cast<std::uint32_t>(x)] <
               bright_;
  }
  AttentionNetworks::Point landmark(std::uint32_t index) const {
    const AttentionNetworks::Point place = AttentionNetworks::kFaceLandmarks[index];
    return {left_ + place.x * (right_ - left_), top_ + place.y * (bottom_ - top_)};
  }

 private:
  std::span<const std::uint8_t> image_;
  int bright_;
  float left_ = AttentionNetworks::kImageSide, top_ = left_, right_ = 0, bottom_ = 0;
};

}  // namespace

void judgeAttention(const NeuralEngine::Buffers& buffers, const sOzulMessage&) {
  using namespace AttentionNetworks;
  constexpr std::uint32_t kEyeCorners = 4;
  const CroppedFace face(buffers[0]);
  bool seesEyes = true;
  for (std::uint32_t i = 0; i < kEyeCorners; ++i) {
    const Point corner = face.landmark(i);
    seesEyes = seesEyes && !face.covered(corner.x, corner.y);
  }
  std::ranges::fill(buffers[1], 0);
  EncodeAnswer(kIsAttentive, seesEyes, buffers[1].data());
  EncodeAnswer(kHasGlasses, false, buffers[1].data());
}

void findLandmarks(const NeuralEngine::Buffers& buffers, const sOzulMessage&) {
  using namespace AttentionNetworks;
  constexpr float kCell = kImageSide / kLandmarkGrid;
  const CroppedFace face(buffers[0]);
  std::ranges::fill(buffers[1], static_cast<std::uint8_t>(kNo));
  for (std::uint32_t i = 0; i < kLandmarks; ++i) {
    const Point point = face.landmark(i);
    EncodeLandmark(i, {point.x / kImageSide, point.y / kImageSide}, buffers[1].data());
  }
  for (std::uint32_t row = 0; row < kLandmarkGrid; ++row)
    for (std::uint32_t column = 0; column < kLandmarkGrid; ++column)
      if (face.covered((column + 0.5f) * kCell, (row + 0.5f) * kCell))
        buffers[1][(kOcclusionPlane * kLandmarkGrid + row) * kOutputStride + column] = kYes;
}

void findObjects(const NeuralEngine::Buffers& buffers, const sOzulMessage&) {
  using namespace AttentionNetworks;
  constexpr std::uint8_t kDarkest = 12, kBrightest = 24;
  constexpr std::uint32_t kCell = kImageSide / kObjectGrid;
  std::ranges::fill(buffers[1], 0);
  for (std::uint32_t row = 0; row < kObjectGrid; ++row) {
    for (std::uint32_t column = 0; column < kObjectGrid; ++column) {
      const std::uint8_t sample = buffers[0][(row * kImageSide + column) * kCell];
      buffers[1][row * kOutputStride + column] =
          static_cast<std::uint8_t>(sample >= kDarkest && sample < kBrightest ? kYes : kNo);
    }
  }
}

}  // namespace camhost
