#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

struct _sROIInfoNode;
struct sCAEFDExposureState;

struct sCIspFDRect {
  std::int32_t x;
  std::int32_t y;
  std::uint32_t width;
  std::uint32_t height;
};

// The estimators that work on the statistics' thumbnail.
namespace AE {

constexpr int kThumbnailRows = 24;
constexpr int kThumbnailColumns = 32;
using ThumbnailImage = std::uint16_t[kThumbnailRows][kThumbnailColumns];

// The luma of a thumbnail with interleaved components. Its scale is 64 times that of the tiles.
struct Thumbnail {
  static constexpr std::uint32_t kLumaComponent = 3;

  // The bytes that At() reaches.
  static constexpr std::uint64_t Bytes(std::uint64_t stride) {
    return ((kThumbnailRows * kThumbnailColumns - 1) * stride + kLumaComponent + 1) * sizeof(std::uint16_t);
  }
  std::uint16_t At(int row, int column) const {
    return samples[(row * kThumbnailColumns + column) * stride + kLumaComponent];
  }

  const std::uint16_t* samples = nullptr;  // Null if the frame has none.
  std::uint32_t stride = 0;                // Samples from one pixel to the next.
};

// Where a thumbnail lies in the sensor's frame.
struct ThumbnailGeometry {
  sCIspFDRect window = {};   // In pixels of the statistics.
  std::uint32_t scaleX = 0;  // From the cropped sensor frame to the statistics, 16.16.
  std::uint32_t scaleY = 0;
  std::uint8_t channel = 0;
  bool sensorCropOnly = false;  // The statistics see the frame before the front end's own crop.
};

struct BodyEstimate {
  std::int32_t average = 0;  // On the tiles' scale.
  float weight = 0;          // 0 unless the body is a dark silhouette.
};

// In thumbnail pixels per frame.
struct Displacement {
  float x = 0;
  float y = 0;
};

}  // namespace AE

AE::BodyEstimate estimateBodyAve(AE::Thumbnail thumbnail, const _sROIInfoNode& node,
                                 const AE::ThumbnailGeometry& geometry);

// Converts fractions of the body detector's image to fractions of the thumbnail. Gives zeros without the service that
// knows the frame's geometry.
sFloatRect MapBodyRectToThunmbnail(const AE::ThumbnailGeometry& geometry, std::uint32_t frame, const sFloatRect& rect);

// Estimates the motion since the last call, and keeps the thumbnail for the next. Returns false without a thumbnail.
bool computeMotionParameters(AE::Thumbnail thumbnail, sCAEFDExposureState& state, AE::Displacement& motion);

// Returns no displacement along an axis on which the image is flat.
AE::Displacement computeLKOF(const AE::ThumbnailImage& previous, AE::Thumbnail current);
