#include "camfirm/drivers/Algorithm/3A/TileMetering.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Q8Curve.h"

namespace AE {
namespace {

constexpr std::uint32_t kQuadrant = kWeightGridSize / 2;

// The lower right quadrant; the others mirror it.
constexpr std::uint16_t kDefaultWeights[kQuadrant][kQuadrant] = {
    {103, 100, 95, 88, 80, 71, 61, 51}, {100, 98, 93, 86, 78, 69, 59, 50}, {95, 93, 88, 82, 74, 65, 56, 47},
    {88, 86, 82, 76, 69, 61, 52, 44},   {80, 78, 74, 69, 62, 55, 47, 40},  {71, 69, 65, 61, 55, 48, 42, 35},
    {61, 59, 56, 52, 47, 42, 36, 30},   {51, 50, 47, 44, 40, 35, 30, 25}};

constexpr std::uint32_t kOuterZones = 8;
constexpr std::uint32_t kRing = 9;
constexpr std::uint32_t kCentre = 10;

// Each cell covers 2 x 2 tiles; 0 is no zone.
// clang-format off
constexpr std::uint8_t kZones[8][8] = {
    {0, 0, 0,  3,  3, 0, 0, 0},
    {0, 2, 2,  3,  3, 4, 4, 0},
    {0, 2, 2,  9,  9, 4, 4, 0},
    {1, 1, 9, 10, 10, 9, 5, 5},
    {1, 1, 9, 10, 10, 9, 5, 5},
    {0, 8, 8,  9,  9, 6, 6, 0},
    {0, 8, 8,  7,  7, 6, 6, 0},
    {0, 0, 0,  7,  7, 0, 0, 0}};
// clang-format on

// How much a weighted tile of each level counts in a prediction, 8.8.
constexpr std::uint16_t kLevels[] = {0, 318, 359, 386, 416, 448, 493, 622, 659, 688, 713, 741, 773, 802};
constexpr std::uint16_t kEmphasis[] = {256, 257, 261, 268, 285, 324, 433, 1020, 1148, 1210, 1244, 1263, 1273, 1278};

std::uint32_t ZoneOf(std::uint32_t row, std::uint32_t column) {
  return column < kWeightGridSize ? kZones[row / 2][column / 2] : 0;
}

// The tiles from the darkest to the brightest.
class SortedTiles {
 public:
  SortedTiles(TileGrid grid, const TileMatrix& values) : values_(values) {
    std::uint32_t count = 0;
    grid.ForEach([&](auto row, auto column) { cells_[count++] = row * kTileColumnsMax + column; });
    std::sort(cells_, cells_ + count,
              [this](auto a, auto b) { return std::pair(At(values_, a), a) < std::pair(At(values_, b), b); });
  }

  std::uint32_t Value(std::uint32_t rank) const { return At(values_, cells_[rank]); }
  std::uint32_t& CellIn(TileMatrix& matrix, std::uint32_t rank) const { return At(matrix, cells_[rank]); }

 private:
  template <typename Matrix>
  static auto At(Matrix& matrix, std::uint16_t cell) -> decltype(matrix[0][0]) {
    return matrix[cell / kTileColumnsMax][cell % kTileColumnsMax];
  }

  const TileMatrix& values_;
  std::uint16_t cells_[kTilesMax];
};

// Half of a Gaussian that narrows with the zoom, integrated over each tile. Its sum matches the default weights.
std::array<float, kQuadrant> GaussianProfile(float zoom) {
  const float width = 8.9f / zoom;
  std::array<float, kQuadrant> profile;
  for (std::uint32_t i = 0; i < kQuadrant; ++i) profile[i] = std::erf((i + 1) / width) - std::erf(i / width);
  const float sum = std::accumulate(profile.begin(), profile.end(), 0.f);
  for (float& value : profile) value = value * 63.94788f / sum;
  return profile;
}

}  // namespace

std::uint32_t LumaWeights::Brightness(std::uint32_t r, std::uint32_t g, std::uint32_t b, std::uint32_t pixels) const {
  const auto scaled = [&](std::uint32_t sum) { return std::min(sum * sumScale >> 13, std::uint64_t{pixels} << 8); };
  return Saturate<std::uint32_t>(Quotient((scaled(r) * red + scaled(g) * green + scaled(b) * blue) >> 10, pixels));
}

void RankTiles(TileGrid grid, const TileMatrix& values, TileMatrix& ranks) {
  const SortedTiles sorted(grid, values);
  for (std::uint32_t rank = 0; rank < grid.numTiles(); ++rank) sorted.CellIn(ranks, rank) = rank;
}

Averages AveragesOf(TileGrid grid, const TileMatrix& values) {
  const std::uint32_t count = grid.numTiles();
  if (count == 0) return {};
  const SortedTiles sorted(grid, values);
  const std::uint32_t kept = std::max(count - std::min(grid.numTilesX, grid.numTilesY), 1u);
  std::uint64_t sum = 0;
  for (std::uint32_t rank = 0; rank < kept; ++rank) sum += sorted.Value(rank);
  const auto percentile = [&](std::uint32_t percent) {
    return static_cast<float>(sorted.Value(percent * (count - 1) / 100));
  };
  return {static_cast<float>(sum) / static_cast<float>(kept), percentile(25), percentile(75)};
}

void MakeCentreWeights(float zoomY, float zoomX, CentreWeights& weights) {
  const bool isZoomed = zoomY != 1 || zoomX != 1;
  const auto down = GaussianProfile(zoomY), across = GaussianProfile(zoomX);
  for (std::uint32_t row = 0; row < kQuadrant; ++row) {
    for (std::uint32_t column = 0; column < kQuadrant; ++column) {
      std::uint16_t weight = kDefaultWeights[row][column];
      if (isZoomed) weight = Saturate<std::uint16_t>(0.5f * down[row] * across[column] + 0.5f * weight + 0.5f);
      for (const std::uint32_t y : {kQuadrant + row, kQuadrant - 1 - row})
        weights[y][kQuadrant + column] = weights[y][kQuadrant - 1 - column] = weight;
    }
  }
}

SceneResult WeightZones(TileGrid grid, const TileMatrix& values, const sCAESceneDynamicMeteringParams& params,
                        TileMatrix& weights) {
  std::uint32_t sums[kCentre + 1] = {}, counts[kCentre + 1] = {}, total = 0;
  grid.ForEach([&](auto row, auto column) {
    sums[ZoneOf(row, column)] += values[row][column];
    ++counts[ZoneOf(row, column)];
    total += values[row][column];
  });

  const std::uint32_t centre = Quotient(sums[kRing] + sums[kCentre], counts[kRing] + counts[kCentre]);
  const std::uint32_t bright = std::min(255u, centre + Quotient(centre, params.brightThresholdDiv));
  const std::uint32_t dark = centre - Quotient(centre, params.darkThresholdDiv);
  const float headroom = 2 * bright >= 256 ? 1 : static_cast<float>(256 - 2 * bright);

  std::uint32_t zoneWeights[kCentre + 1] = {}, brightZones = 0;
  std::uint64_t centreWeight = params.centreWeight;
  for (std::uint32_t zone = 1; zone <= kOuterZones; ++zone) {
    const std::uint32_t mean = Quotient(sums[zone], counts[zone]);
    if (mean > bright) {
      brightZones |= 1u << (zone - 1);
      const float distance = mean > 254 ? 256 - static_cast<float>(mean) : 1;
      zoneWeights[zone] = Scaled(params.brightZoneWeight, std::max(0.5f, distance / headroom));
    } else if (mean < dark) {
      zoneWeights[zone] = DifferenceOrZero(params.darkZoneWeightBase, mean / 2);
      centreWeight = DifferenceOrZero(centreWeight, params.darkZoneCentrePenalty);
    } else {
      zoneWeights[zone] = params.normalZoneWeight;
    }
  }
  zoneWeights[kCentre] = std::max<std::uint32_t>(centreWeight, params.normalZoneWeight);
  zoneWeights[kRing] = DifferenceOrZero(zoneWeights[kCentre], params.ringPenalty);

  grid.ForEach([&](auto row, auto column) {
    if (const std::uint32_t zone = ZoneOf(row, column)) weights[row][column] = zoneWeights[zone];
  });
  return {centre, brightZones, Quotient(total, grid.numTiles()), params.brightZoneWeight, 0};
}

std::uint32_t PredictBrightness(TileGrid grid, const TileMatrix& values, const CentreWeights& weights,
                                std::uint32_t factor) {
  std::uint32_t sum = 0;
  grid.WeightedPart().ForEach([&](auto row, auto column) {
    const std::uint32_t level = (values[row][column] * factor >> 8) * weights[row][column] >> 6;
    sum += OnQ8Curve(kLevels, kEmphasis, static_cast<std::uint16_t>(level)) * level >> 8;
  });
  return sum >> 8;
}

}  // namespace AE
