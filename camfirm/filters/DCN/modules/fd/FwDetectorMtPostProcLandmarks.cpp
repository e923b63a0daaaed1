// Reads the landmark network's output: where the landmarks are, what covers the face, and how its box fits them better.

#include <algorithm>
#include <limits>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorGeometry.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorMtPostProc.h"
#include "camfirm/filters/DIDuv/cvsrc/BmMath.h"

using fwdetector::kLogSource;
using namespace AttentionNetworks;

namespace {

constexpr std::uint32_t kGrid = FwDetectorMtPostProcState::kGrid;
constexpr std::uint32_t kWindow = 12;  // The middle of the grid shows the face without the crop's margin.
constexpr std::uint32_t kMargin = (kGrid - kWindow) / 2;
static_assert(kWindow * kWindow == kOcclusionCells && kLandmarks == kDetectorLandmarks);

// The centre of a grid cell as a fraction of the grid.
constexpr float Center(std::uint32_t cell) { return (2 * cell + 1) / (2.0f * kGrid); }

// Turns fractions of the upright face into those of the crop as the face lies in the image, and back.
Point FromUpright(Point p, eCIspFwDetectorFaceOrientation orientation) {
  switch (orientation) {
    case kFaceTurnedPositive:
      return {p.y, 1 - p.x};
    case kFaceTurnedNegative:
      return {1 - p.y, p.x};
    case kFaceUpsideDown:
      return {1 - p.x, 1 - p.y};
    default:
      return p;
  }
}
Point ToUpright(Point p, eCIspFwDetectorFaceOrientation orientation) {
  if (orientation == kFaceTurnedPositive) return FromUpright(p, kFaceTurnedNegative);
  if (orientation == kFaceTurnedNegative) return FromUpright(p, kFaceTurnedPositive);
  return FromUpright(p, orientation);
}

// The same for pixels, which turn about the image's origin.
Point PixelToUpright(Point p, eCIspFwDetectorFaceOrientation orientation) {
  switch (orientation) {
    case kFaceTurnedPositive:
      return {-p.y, p.x};
    case kFaceTurnedNegative:
      return {p.y, -p.x};
    case kFaceUpsideDown:
      return {-p.x, -p.y};
    default:
      return p;
  }
}
sFwDetectorBox BoxToUpright(const sFwDetectorBox& box, eCIspFwDetectorFaceOrientation orientation) {
  const Point a = PixelToUpright({box.x, box.y}, orientation);
  const Point b = PixelToUpright({box.x + box.width, box.y + box.height}, orientation);
  const bool isTurned = orientation == kFaceTurnedPositive || orientation == kFaceTurnedNegative;
  return {std::min(a.x, b.x), std::min(a.y, b.y), isTurned ? box.height : box.width, isTurned ? box.width : box.height};
}
sFwDetectorBox BoxFromUpright(const sFwDetectorBox& box, eCIspFwDetectorFaceOrientation orientation) {
  if (orientation == kFaceTurnedPositive) return BoxToUpright(box, kFaceTurnedNegative);
  if (orientation == kFaceTurnedNegative) return BoxToUpright(box, kFaceTurnedPositive);
  return BoxToUpright(box, orientation);
}

// The sum of all landmark planes, without the one that is skipped.
void fwDetectorSumLandmarks(const FwDetectorMtPostProcState& state, std::uint32_t skipped, FwDetectorBuffer& sums) {
  for (std::uint32_t row = 0; row < kGrid; ++row) {
    for (std::uint32_t column = 0; column < kGrid; ++column) {
      float sum = 0;
      for (std::uint32_t plane = 0; plane < kLandmarkPlanes; ++plane)
        if (plane != skipped) sum += std::max(state.heat[row][column * kLandmarkPlanes + plane], 0.0f);
      sums.Row(row)[column] = sum;
    }
  }
}

// Clears a plane where the mask is below the threshold.
void fwDetectorFilterOuterOcclusion(float threshold, const FwDetectorBuffer& mask, std::uint32_t plane,
                                    FwDetectorMtPostProcState& state) {
  for (std::uint32_t row = 0; row < kGrid; ++row)
    for (std::uint32_t column = 0; column < kGrid; ++column)
      if (mask.Row(row)[column] < threshold) state.heat[row][column * kLandmarkPlanes + plane] = 0;
}

struct Window {
  float At(std::uint32_t row, std::uint32_t column) const { return first[row * rowFloats + column * columnFloats]; }

  const float* first;
  std::uint32_t rowFloats;
  std::uint32_t columnFloats;
};

// Turns the window into the image as the face lies in it.
void fwDetectorCopyOcclusionWindow(const Window& window, eCIspFwDetectorFaceOrientation orientation,
                                   float (&map)[kOcclusionCells]) {
  constexpr std::uint32_t kLast = kWindow - 1;
  if (orientation < kFaceUpright || orientation > kFaceUpsideDown) return;
  for (std::uint32_t i = 0; i < kWindow; ++i) {
    for (std::uint32_t j = 0; j < kWindow; ++j) {
      map[i * kWindow + j] = orientation == kFaceUpright          ? window.At(i, j)
                             : orientation == kFaceTurnedPositive ? window.At(j, kLast - i)
                             : orientation == kFaceTurnedNegative ? window.At(kLast - j, i)
                                                                  : window.At(kLast - i, kLast - j);
    }
  }
}

// The mean along the line between two points, and at two points beside it.
template <typename Sample>
float fwDetectorSegmentScore(Sample sample, Point p, Point q) {
  const Point d = {q.x - p.x, q.y - p.y}, aside = {-d.y / 2, d.x / 2};
  float sum = 0;
  for (const float t : {0.0f, 1 / 3.0f, 2 / 3.0f, 1.0f}) sum += sample(p.x + t * d.x, p.y + t * d.y);
  for (const float t : {0.33f, 0.66f}) sum += sample(p.x + t * d.x + aside.x, p.y + t * d.y + aside.y);
  return sum / 6;
}

}  // namespace

bool fwDetectorMetaBufferViews(const FwDetectorMetaBuffer& buffer, const FwDetectorTensorShape* shapes,
                               std::uint32_t count, FwDetectorBuffer (&views)[FwDetectorAdPreProcParams::kOutputsMax]) {
  std::ranges::fill(views, FwDetectorBuffer{});
  for (std::uint32_t i = 0; i < std::min<std::uint32_t>(count, std::size(views)); ++i) {
    const FwDetectorTensorShape& shape = shapes[i];
    const std::uint64_t rows = std::uint64_t{shape.rows} * shape.channels;
    if (rows == 0 || shape.cols == 0) {
      FFW_ERROR("Buffer has 0 size!\n");
      return false;
    }
    const std::uint64_t rowBytes =
        (std::uint64_t{shape.cols} * bmElementBytes(eBmElementType{shape.format}) + 63) / 64 * 64;
    if (rowBytes > std::numeric_limits<std::uint32_t>::max()) {
      FFW_ERROR("Detected overflow in row bytes for attention network output!\n");
      return false;
    }
    const std::uint32_t offset = buffer.offsets[i];
    if (offset > buffer.size || rows > (buffer.size - offset) / std::max<std::uint64_t>(rowBytes, 1)) {
      FFW_ERROR("Detected overflow of attention network output!\n");
      return false;
    }
    views[i] = {buffer.data ? reinterpret_cast<void*>(buffer.data + offset) : nullptr,
                static_cast<std::uint32_t>(rows),
                shape.cols,
                static_cast<std::uint32_t>(rowBytes),
                std::min(shape.format, kFwDetectorFormatUnknown),
                shape.scale,
                shape.offset};
  }
  return true;
}

FwDetectorOcclusion occlusionFlag(const void* map, std::uint32_t cellStride, std::uint32_t rowStride, std::uint32_t n,
                                  const sFwDetectorLandmark (&landmarks)[kDetectorLandmarks], float threshold) {
  const auto sample = [&](float u, float v) { return fwDetectorSampleBilinear(map, cellStride, rowStride, n, u, v); };
  const auto at = [&](std::uint32_t index) { return Point{landmarks[index].x, landmarks[index].y}; };
  const float cell = 1.0f / n;
  const Point nose = at(4), left = at(5), right = at(6);
  float mouth = 0;
  for (const float t : {0.0f, 1 / 3.0f, 2 / 3.0f, 1.0f})
    mouth += sample(left.x + t * (right.x - left.x), left.y + t * (right.y - left.y)) / 4;
  const float aboutNose = (sample(nose.x - cell, nose.y) + sample(nose.x, nose.y) + sample(nose.x + cell, nose.y) +
                           sample(nose.x, nose.y - cell)) /
                          4;
  FwDetectorOcclusion result = {
      0,
      {fwDetectorSegmentScore(sample, at(2), at(0)), fwDetectorSegmentScore(sample, at(1), at(3)), aboutNose, mouth}};
  for (std::uint32_t region = 0; region < std::size(result.scores); ++region)
    result.bits |= std::uint32_t{result.scores[region] > threshold} << region;
  return result;
}

bool FwDetectorMtPostProc::postProcessLO(const Views& views, std::uint32_t count, sFwDetectorFaceHead& face,
                                         sCIspFwDetectorADResults& results) {
  if (count != 1) {
    FFW_ERROR("Unexpected number of LO buffers provided(%u)!\n", count);
    return false;
  }
  if (!views[0].data) {
    results.occluded = 0;
    return true;
  }
  if (!(config_.landmarkLogits.high > config_.landmarkLogits.low)) {
    FFW_ERROR("Landmark/occlusion disabled in FwDetectorMtPostProc!\n");
    return false;
  }

  heatRead(views[0]);
  landmarksFind(results.landmarks);
  outerOcclusionRemove();
  const Window window = {&state_->heat[kMargin][kMargin * kLandmarkPlanes + kOcclusionPlane], kGrid * kLandmarkPlanes,
                         kLandmarkPlanes};
  const FwDetectorOcclusion occlusion =
      occlusionFlag(window.first, window.columnFloats * sizeof(float), window.rowFloats * sizeof(float), kWindow,
                    results.landmarks, config_.occlusionThreshold);
  results.occluded = occlusion.bits != 0;
  results.occlusionBits = occlusion.bits;
  std::ranges::copy(occlusion.scores, results.regionScores);

  const eCIspFwDetectorFaceOrientation orientation = face.orientation;
  const sFwDetectorCropBox& crop = results.crop;
  for (sFwDetectorLandmark& landmark : results.landmarks) {
    const Point point = FromUpright({landmark.x, landmark.y}, orientation);
    landmark.x = point.x * crop.width + crop.x;
    landmark.y = point.y * crop.height + crop.y;
    if (orientation != kFaceUpright) landmark.score = 0;
  }
  if (boxRegress(results.landmarks, face)) {
    occlusionResample(crop, face);
    fwDetectorCopyOcclusionWindow({&state_->mask[kMargin][kMargin], kGrid, 1}, orientation, results.occlusionMap);
  } else {
    fwDetectorCopyOcclusionWindow(window, orientation, results.occlusionMap);
  }
  return true;
}

// Quantised outputs have one plane after the other.
void FwDetectorMtPostProc::heatRead(const FwDetectorBuffer& view) {
  const float step = (config_.landmarkLogits.high - config_.landmarkLogits.low) / 255;
  for (std::uint32_t row = 0; row < kGrid; ++row) {
    for (std::uint32_t i = 0; i < kGrid * kLandmarkPlanes; ++i) {
      const std::uint32_t column = i / kLandmarkPlanes, plane = i % kLandmarkPlanes;
      const float logit =
          HasFloatOutputs() ? view.Row(row)[i] : step * view.Row<const std::int8_t>(plane * kGrid + row)[column];
      state_->heat[row][i] = fwDetectorSigmoid(logit);
    }
  }
}

// A landmark is the centroid of the heat within two cells of its maximum.
void FwDetectorMtPostProc::landmarksFind(Landmarks& landmarks) const {
  constexpr std::uint32_t kReach = 2;
  constexpr float kNoHeat = 1e-7f;
  for (std::uint32_t plane = 0; plane < kDetectorLandmarks; ++plane) {
    const auto heat = [&](std::uint32_t row, std::uint32_t column) {
      return state_->heat[row][column * kLandmarkPlanes + plane];
    };
    std::uint32_t peakRow = 0, peakColumn = 0;
    for (std::uint32_t row = 0; row < kGrid; ++row)
      for (std::uint32_t column = 0; column < kGrid; ++column)
        if (heat(row, column) > heat(peakRow, peakColumn)) peakRow = row, peakColumn = column;

    const auto first = [&](std::uint32_t peak) { return std::max(peak, kReach) - kReach; };
    const auto last = [&](std::uint32_t peak) { return std::min(peak + kReach, kGrid - 1); };
    float weight = 0, x = 0, y = 0;
    for (std::uint32_t row = first(peakRow); row <= last(peakRow); ++row) {
      for (std::uint32_t column = first(peakColumn); column <= last(peakColumn); ++column) {
        weight += heat(row, column);
        x += heat(row, column) * Center(column);
        y += heat(row, column) * Center(row);
      }
    }
    landmarks[plane] = weight < kNoHeat ? sFwDetectorLandmark{} : sFwDetectorLandmark{x / weight, y / weight, 1};
  }
}

// What covers the picture away from the landmarks does not cover the face. The landmarks' neighbourhood is closed by a
// dilation and an erosion.
void FwDetectorMtPostProc::outerOcclusionRemove() {
  constexpr float kThreshold = 0.2f;
  FwDetectorBuffer mask = FwDetectorBuffer::OfFloats(state_->mask[0], kGrid, kGrid);
  FwDetectorBuffer dilated = FwDetectorBuffer::OfFloats(state_->dilated[0], kGrid, kGrid);
  fwDetectorSumLandmarks(*state_, kOcclusionPlane, mask);
  fwDetectorDilateBox3x3(mask, dilated);
  fwDetectorErodeBox3x3(dilated, mask);
  fwDetectorFilterOuterOcclusion(kThreshold, mask, kOcclusionPlane, *state_);
}

// The regression knows upright faces only.
bool FwDetectorMtPostProc::boxRegress(const Landmarks& landmarks, sFwDetectorFaceHead& face) const {
  const eCIspFwDetectorFaceOrientation orientation = face.orientation;
  if (!config_.regressesBox || orientation < kFaceUpright || orientation > kFaceUpsideDown) return false;
  Point points[kDetectorLandmarks];
  std::ranges::transform(landmarks, points, [&](const auto& point) {
    return PixelToUpright({point.x, point.y}, orientation);
  });
  sFwDetectorBox box = BoxToUpright(face.box, orientation);
  if (!fwDetectorFaceBBoxRegress(&points[0].x, sizeof points, face.score, config_.boxRegressionThreshold, box.x, box.y,
                                 box.width, box.height))
    return false;
  box = BoxFromUpright(box, orientation);
  if (!(box.width > 0 && box.height > 0 && box.x < config_.imageWidth - 1.0f && box.y < config_.imageHeight - 1.0f &&
        box.x + box.width - 1 >= 0 && box.y + box.height - 1 >= 0))
    return false;
  face.box = box;
  return true;
}

void FwDetectorMtPostProc::occlusionResample(const sFwDetectorCropBox& crop, const sFwDetectorFaceHead& face) {
  const sFwDetectorCropBox wanted = CropOf(face.box);
  const auto inCrop = [&](int x, int y) {
    return ToUpright({static_cast<float>(x - crop.x) / crop.width, static_cast<float>(y - crop.y) / crop.height},
                     face.orientation);
  };
  const Point a = inCrop(wanted.x, wanted.y), b = inCrop(wanted.x + wanted.width, wanted.y + wanted.height);
  const auto [left, right] = std::minmax(a.x, b.x);
  const auto [top, bottom] = std::minmax(a.y, b.y);
  for (std::uint32_t row = 0; row < kGrid; ++row) {
    for (std::uint32_t column = 0; column < kGrid; ++column) {
      state_->mask[row][column] = fwDetectorSampleBilinear(
          &state_->heat[0][kOcclusionPlane], kLandmarkPlanes * sizeof(float), sizeof state_->heat[0], kGrid,
          left + Center(column) * (right - left), top + Center(row) * (bottom - top));
    }
  }
}
