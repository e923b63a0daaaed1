/*
 * Pulls a camera's chroma histogram toward the white that the skin colour of detected faces
 * implies. GetfdWindowRGB and GetfdTileRGB_fdProbApproach gather mean colours;
 * UpdateFDTileProbTable must follow them, as it selects from their results.
 * ModifyColorHistogramFD_fdProbApproach then averages the chroma points of those colours, maps the
 * skin colour to a white point, spreads that into a histogram and adds it to the camera's. It
 * reads state.points, which must by then match the selected colours. The caller's fdAWBMetaData
 * carries probabilities, smoothed points and strength from frame to frame, while skin_, white_ and
 * whiteHistogram_ link the steps within one call.
 */
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFEFDAssist.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Lookup.h"

using namespace awb;

namespace {

using State = fdAWBMetaData;

// How the true white is distributed round the one that skin implies, by bins.
constexpr int kWhiteRows = 17, kWhiteColumns = 5;
// The weight of a table entry by the offset of the skin colour from it, by bins.
constexpr int kSkinRows = 11, kSkinColumns = 7;
// clang-format off
constexpr std::uint16_t fdWhiteChistDist[kWhiteRows][kWhiteColumns] = {
    {0, 2, 16, 10, 0},
    {0, 10, 56, 25, 0},
    {0, 38, 124, 98, 2},
    {0, 75, 371, 181, 10},
    {3, 107, 1111, 177, 9},
    {6, 259, 1519, 610, 8},
    {7, 345, 2657, 697, 5},
    {1, 991, 2660, 1135, 17},
    {8, 745, 3482, 809, 14},
    {8, 508, 3819, 291, 4},
    {9, 639, 2168, 497, 4},
    {4, 364, 1688, 237, 1},
    {1, 402, 593, 118, 3},
    {2, 112, 421, 37, 1},
    {0, 57, 155, 2, 0},
    {2, 41, 34, 5, 0},
    {0, 0, 4, 12, 0},
};
constexpr std::uint16_t fdSkinChistDist[kSkinRows][kSkinColumns] = {
    {0, 0, 0, 0, 0, 0, 0},
    {0, 0, 0, 23, 7, 0, 0},
    {0, 0, 3, 135, 46, 0, 0},
    {0, 0, 21, 209, 135, 1, 0},
    {0, 4, 178, 475, 243, 3, 0},
    {0, 8, 274, 477, 279, 3, 0},
    {0, 6, 291, 440, 238, 1, 0},
    {0, 3, 181, 195, 91, 0, 0},
    {0, 1, 64, 33, 13, 0, 0},
    {0, 0, 12, 3, 1, 0, 0},
    {0, 0, 0, 0, 0, 0, 0},
};
// clang-format on

constexpr struct {
  std::uint32_t smallFaceRatio = 4;  // A face this much smaller than the main one is ignored.
  // A tile fully covered by one face nets 40 - 8 = 32 a frame: from 0 it reads 40, 72, 104, 136,
  // 168 and 200, so it passes the threshold in the sixth frame. From 255 it takes eight frames
  // without a face to drop to 191.
  std::uint32_t probabilityGain = 40;
  std::uint8_t probabilityDecay = 8;
  std::uint8_t probabilityThreshold = 192;
  float smoothing = 0.25f;         // The weight of a new point.
  // Going from 0 to full strength takes 32 frames, so the white balance drifts rather than jumps
  // when a face appears.
  float strengthStep = 1.0f / 32;  // For each frame.
  // The curves list {input, output} pairs: a skin point 3 bins from the mean counts half as much
  // as one at 1.5.
  ThreePointCurve pointByDistance = {{{1.5f, 1}, {3, 0.5f}, {6, 0.01f}}};
  ThreePointCurve entryByDistance = {{{1.5f, 1}, {4, 0.01f}, {6, 0.00001f}}};
  ThreePointCurve strengthByCount = {{{3, 0.25f}, {8, 0.7f}, {16, 1}}};
  ThreePointCurve strengthBySpread = {{{0.5f, 1}, {5, 0.5f}, {8, 0.1f}}};
  ThreePointCurve strengthByDistance = {{{0.5f, 1}, {1, 0.85f}, {5, 0.1f}}};
  ThreePointCurve strengthByOverlap = {{{0.3f, 0.5f}, {0.5f, 0.7f}, {1, 1}}};
} fdAssistedWPConfigDefault;
constexpr const auto& kConfig = fdAssistedWPConfigDefault;

constexpr float kFarAway = 1000;  // Bins

float Length(float dx, float dy) { return std::sqrt(dx * dx + dy * dy); }

// The inner 80 % of a face along one axis, in tiles.
struct TileSpan {
  // `scale` is a 16.16 factor from face coordinates to the pixels of `origin` and `extent`. Edges
  // are clamped to the tile region, so a face outside it ends up with from == to: `first` and
  // `end` still name a valid tile, but its coverage is 0.
  TileSpan(std::uint64_t start, std::uint64_t length, std::uint64_t scale, std::int64_t origin, std::int64_t extent) {
    const auto inTiles = [&](std::uint64_t edge) {
      const std::int64_t pixel = Clamp<std::int64_t>(static_cast<std::int64_t>(edge * scale >> 16) - origin, 0, extent);
      return Quotient<float>(State::kGridSide * pixel, extent);
    };
    // Drops a tenth at either end: a face from 100 with length 200 keeps 120 to 280.
    const std::uint64_t inner = start + length * 20 / 200;
    from = inTiles(inner);
    to = inTiles(inner + length * 80 / 100);
    first = std::min(static_cast<std::uint32_t>(from), State::kGridSide - 1);
    end = std::min(static_cast<std::uint32_t>(to) + 1, State::kGridSide);
  }
  // The fraction of a tile inside the span, for tiles from `first` up to `end`. A span from 2.25
  // to 4.5 covers 0.75 of tile 2, all of tile 3 and 0.5 of tile 4.
  float Coverage(std::uint32_t tile) const { return std::min<float>(tile + 1, to) - (tile == first ? from : tile); }

  float from, to;
  std::uint32_t first, end;
};

void FaceMark(State& state, const sBTRect& face, const FrameStatistics& statistics) {
  const sBTRect& region = statistics.tileRegion;
  const TileSpan across(face.x, face.width, statistics.scaleX, region.x, region.width);
  const TileSpan down(face.y, face.height, statistics.scaleY, region.y, region.height);
  for (std::uint32_t row = down.first; row < down.end; ++row) {
    for (std::uint32_t column = across.first; column < across.end; ++column) {
      std::uint8_t& probability = state.tileProbability[row * State::kGridSide + column];
      const float coverage = down.Coverage(row) * across.Coverage(column);
      // Overlapping faces add up, hence the saturation. A tile covered by only a fifth gains 8,
      // which the next decay takes away again.
      probability = Saturate<std::uint8_t>(probability + Rounded(coverage * kConfig.probabilityGain));
    }
  }
}

// Points far from the plain mean count less. There must be at least two.
void SkinPointsAverage(State& state) {
  const std::span<const Point> points(state.points.data(), state.count);
  const float n = state.count;
  Point mean;
  for (const Point point : points) mean = {mean.x + point.x, mean.y + point.y};
  mean = {mean.x / n, mean.y / n};

  Point sum;
  float weights = 0, distances = 0, squares = 0;
  for (const Point point : points) {
    const float distance = Length(point.x - mean.x, point.y - mean.y);
    const float weight = kConfig.pointByDistance.At(distance);
    sum = {sum.x + weight * point.x, sum.y + weight * point.y};
    weights += weight;
    distances += distance;
    // These sums give the sample standard deviation of the distances without a second pass: for 1,
    // 2 and 3 it is sqrt((14 - 36 / 3) / 2) = 1.
    squares += distance * distance;
  }
  // Rounding can make the variance of equal distances negative.
  state.spread = state.count == 2 ? 0 : std::sqrt(std::max(squares - distances * distances / n, 0.0f) / (n - 1));
  state.weightedSkin = {sum.x / weights, sum.y / weights};
}

}  // namespace

// Windows without pixels are skipped and the rest packed to the front, so an index here does not
// identify a window.
void CAWBAFEFDAssist::GetfdWindowRGB(State& state, const FrameStatistics& statistics) {
  state.windowCount = 0;
  for (const std::uint32_t window : FrameStatistics::kFaceWindows) {
    if (statistics.Has(window) && statistics.windows[window].N[kMainFilter] != 0)
      state.windowColours[state.windowCount++] = MeanOf(statistics.windows[window], kMainFilter);
  }
}

// Every tile is rewritten, with black where there are no statistics, so that no colour of an
// earlier frame survives.
void CAWBAFEFDAssist::GetfdTileRGB_fdProbApproach(State& state, std::span<const _TILE_Stat_Elem> tiles) {
  for (std::size_t i = 0; i < State::kTiles; ++i) {
    const bool filled = i < tiles.size() && tiles[i].N[kMainFilter] != 0;
    state.tileColours[i] = filled ? MeanOf(tiles[i], kMainFilter) : Rgb{};
  }
}

void CAWBAFEFDAssist::UpdateFDTileProbTable(State& state, const FrameStatistics& statistics) {
  // The decay comes before the marking and stops at 0; a plain subtraction would wrap round to a
  // high probability.
  for (std::uint8_t& probability : state.tileProbability)
    probability -= std::min(probability, kConfig.probabilityDecay);

  // Without a main face nothing is added, but tiles stay selected until they have decayed to the
  // threshold. This bridges short gaps in the detection.
  if (const sBTRect* main = state.MainFace()) {
    ++state.faceFrames;
    const auto area = [](const sBTRect& face) { return std::uint64_t{face.width} * face.height; };
    // With a main face of 200 x 200, a face of 100 x 100 is still ignored, as its area must exceed
    // 40000 / 4.
    for (const sBTRect& face : std::span(state.faces).first(std::min(state.description.faceCount, State::kFacesMax)))
      if (area(face) > area(*main) / kConfig.smallFaceRatio) FaceMark(state, face, statistics);
  } else {
    state.faceFrames = 0;
  }

  std::copy_n(state.windowColours.begin(), state.windowCount, state.colours.begin());
  state.count = state.windowCount;
  for (std::size_t i = 0; i < State::kTiles; ++i)
    if (state.tileProbability[i] > kConfig.probabilityThreshold) state.colours[state.count++] = state.tileColours[i];
}

// The tile probabilities stay. With histogramModified cleared, the next estimate starts from its
// own values instead of being mixed with the zeros set here.
void fdAWBMetaData::SkinForget(eStatus reason) {
  histogramModified = false;
  faceFrames = 0;
  strength = appliedStrength = spread = smallestDistance = overlap = 0;
  smoothedSkin = smoothedWhite = {};
  status = reason;
}

void CAWBAFEFDAssist::MapSkinColorToWhite_weighted(State& state, const SkinToWhiteTable& table) {
  constexpr int kReachX = kSkinColumns / 2, kReachY = kSkinRows / 2;
  state.smallestDistance = kFarAway;
  float weights = 0;
  std::uint32_t sumX = 0, sumY = 0;
  for (const auto& entry : table) {
    const float dx = (Rounded(skin_.x * 256) - entry.skinX) / 256.0f,
                dy = (Rounded(skin_.y * 256) - entry.skinY) / 256.0f;
    state.smallestDistance = std::min(state.smallestDistance, Length(dx, dy));
    // Keeps the position strictly inside the weight table, so that the interpolation has
    // neighbours on all sides. The table's border is zero, so entries fade out rather than drop
    // out at the limit.
    if (!(std::abs(dx) < kReachX && std::abs(dy) < kReachY)) continue;
    // An entry equal to the skin colour falls on row 5, column 3 and weighs 477; with dx = -1 it
    // weighs 274.
    const float weight = BilinearAt(reinterpret_cast<const std::uint16_t*>(fdSkinChistDist), kSkinColumns, kSkinRows,
                                    dx + kReachX, dy + kReachY);
    weights += weight;
    sumX = Saturate<std::uint32_t>(sumX + weight * entry.whiteX);
    sumY = Saturate<std::uint32_t>(sumY + weight * entry.whiteY);
  }
  status_ = weights > 0 ? kFound : kNoEntryNear;
  white_ = status_ == kFound ? Point{sumX / weights / 256, sumY / weights / 256} : Point{};
}

// The fallback for a skin colour with no entry near it: all entries take part, and the closest
// dominate because the weight falls from 1 at 1.5 bins to 0.01 at 4. It leaves status_ as it was,
// so kNoEntryNear remains visible.
void CAWBAFEFDAssist::MapSkinColorToWhite_probWeighted(State& state, const SkinToWhiteTable& table) {
  state.smallestDistance = kFarAway;
  float weights = 0;
  Point sum;
  for (const auto& entry : table) {
    const float distance = Length(skin_.x - (entry.skinX >> 8), skin_.y - (entry.skinY >> 8));
    state.smallestDistance = std::min(state.smallestDistance, distance);
    const float weight = kConfig.entryByDistance.At(distance);
    weights += weight;
    sum = {sum.x + weight * entry.whiteX / 256, sum.y + weight * entry.whiteY / 256};
  }
  white_ = {sum.x / weights, sum.y / weights};
}

// Resamples the distribution, with a border of zeros, at the centres of the bins round the white point.
void CAWBAFEFDAssist::calculateWhiteColorHist() {
  const auto padded = [](int column, int row) -> float {
    const bool inside = column >= 1 && column <= kWhiteColumns && row >= 1 && row <= kWhiteRows;
    return inside ? fdWhiteChistDist[row - 1][column - 1] : 0;
  };
  const auto inRange = [](float position) { return position >= -0.5f && position < kSide - 0.5f; };
  whiteHistogram_.fill(0);
  for (int row = 0; row <= kWhiteRows; ++row) {
    for (int column = 0; column <= kWhiteColumns; ++column) {
      // Padded column 3 and row 9, the middle of the distribution, fall on the white point itself.
      const float x = white_.x + (column - kWhiteColumns / 2 - 1), y = white_.y + (row - kWhiteRows / 2 - 1);
      if (!inRange(x) || !inRange(y)) continue;
      // Bin centres lie at half positions. With x = 15.25 the bin is 15 and its centre 15.5, so
      // the value is taken a quarter of the way to the next column.
      const int binX = std::min(Rounded(x), kSide - 1), binY = std::min(Rounded(y), kSide - 1);
      whiteHistogram_[binY * kSide + binX] =
          Saturate<std::uint32_t>(Bilinear(padded(column, row), padded(column + 1, row), padded(column, row + 1),
                                           padded(column + 1, row + 1), binX + 0.5f - x, binY + 0.5f - y));
    }
  }
}

void CAWBAFEFDAssist::StrengthUpdate(State& state, const Histogram& histogram) const {
  state.cameraSum = state.faceWhiteSum = state.overlapSum = 0;
  for (int i = 0; i < kBins; ++i) {
    state.cameraSum += histogram[i];
    state.faceWhiteSum += whiteHistogram_[i];
    // Counts the camera's pixels in bins that the face's white also reaches; little overlap lowers
    // the strength.
    if (whiteHistogram_[i] != 0) state.overlapSum += histogram[i];
  }
  state.overlap = static_cast<float>(state.overlapSum) / std::max(state.cameraSum, 1u);
  state.countFactor = kConfig.strengthByCount.At(state.count);
  state.spreadFactor = kConfig.strengthBySpread.At(state.spread);
  state.distanceFactor = kConfig.strengthByDistance.At(state.smallestDistance);
  state.overlapFactor = kConfig.strengthByOverlap.At(state.overlap);
  // The ratio of the sums brings both histograms to the same total, and the four factors then
  // reduce it. The result may exceed 1; only the filtered strength is clamped.
  state.rawStrength = Quotient<float>(state.cameraSum, state.faceWhiteSum) * state.countFactor * state.spreadFactor *
                      state.distanceFactor * state.overlapFactor;

  const float gap = state.rawStrength - state.strength;
  // A gap of up to one step is left alone, which prevents hunting round the goal. From 0.5 toward
  // 0.9 the next value is 0.53125. Without a face the strength is frozen.
  if (state.faceFrames != 0 && std::abs(gap) > kConfig.strengthStep)
    state.strength += std::copysign(kConfig.strengthStep, gap);
  state.strength = Clamp(state.strength, 0, 1);
}

void CAWBAFEFDAssist::ModifyColorHistogramFD_fdProbApproach(State& state, const SkinToWhiteTable& table,
                                                            Histogram& histogram, bool flashChanged) {
  // The spread divides by the count less one, so a single point cannot be used.
  if (state.count < 2) return state.SkinForget(State::kNotModified);

  // After a flash change or a frame without modification, the old points describe another light or
  // nothing, so the new ones are taken unfiltered.
  const bool smooth = !flashChanged && state.histogramModified;
  SkinPointsAverage(state);
  state.smoothedSkin = smooth ? Mix(state.smoothedSkin, state.weightedSkin, kConfig.smoothing) : state.weightedSkin;
  skin_ = state.smoothedSkin;

  MapSkinColorToWhite_weighted(state, table);
  // An x of exactly 0 is how the first mapping reports that it found no entry.
  if (white_.x == 0) MapSkinColorToWhite_probWeighted(state, table);
  state.rawWhite = white_;
  if (!smooth)
    state.smoothedWhite = state.rawWhite;
  else if (state.faceFrames != 0)
    state.smoothedWhite = Mix(state.smoothedWhite, state.rawWhite, kConfig.smoothing);
  white_ = state.smoothedWhite;

  calculateWhiteColorHist();
  // Must run before the addition below, since it measures the camera's own histogram.
  StrengthUpdate(state, histogram);
  if (state.strength > 0) {
    for (int i = 0; i < kBins; ++i)
      histogram[i] = Saturate<std::uint32_t>(state.strength * whiteHistogram_[i] + histogram[i]);
  }
  state.histogramModified = true;
  state.status = State::kModified;
  state.appliedStrength = state.strength;
}
