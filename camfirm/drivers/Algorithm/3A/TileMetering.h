#pragma once

#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/AEParams.h"
#include "camfirm/drivers/FE/FEStats.h"

// Turns a grid of tile statistics into measures of brightness.
namespace AE {

constexpr std::uint32_t kTileRowsMax = 16;
constexpr std::uint32_t kTileColumnsMax = 32;
constexpr std::uint32_t kTilesMax = kTileRowsMax * kTileColumnsMax;
constexpr std::uint32_t kWeightGridSize = 16;  // Centre weights and zones cover 16 x 16 tiles.

using TileMatrix = std::uint32_t[kTileRowsMax][kTileColumnsMax];
using CentreWeights = std::uint16_t[kWeightGridSize][kWeightGridSize];

// The part of a TileMatrix that is in use.
struct TileGrid {
  std::uint32_t numTilesX;
  std::uint32_t numTilesY;

  std::uint32_t numTiles() const { return numTilesX * numTilesY; }
  bool Fits() const { return numTilesX <= kTileColumnsMax && numTilesY <= kTileRowsMax; }
  // The column of the centre weights that lies under a column of tiles.
  std::uint32_t WeightColumn(std::uint32_t column) const { return column * kWeightGridSize / numTilesX; }
  TileGrid WeightedPart() const { return {numTilesX < kWeightGridSize ? numTilesX : kWeightGridSize, numTilesY}; }

  // Calls visit(row, column) row by row.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (std::uint32_t row = 0; row < numTilesY; ++row)
      for (std::uint32_t column = 0; column < numTilesX; ++column) visit(row, column);
  }

  // Copies the low bits of the tiles without gaps between the rows.
  template <typename T>
  void Pack(const TileMatrix& from, T (&to)[kTilesMax]) const {
    ForEach([&](auto row, auto column) { to[row * numTilesX + column] = static_cast<T>(from[row][column]); });
  }
};

struct Averages {
  float mean;
  float p25;
  float p75;
};

struct SceneResult {
  std::uint32_t centreMean;
  std::uint32_t brightZones;  // Bit i stands for outer zone i + 1.
  std::uint32_t overallMean;
  std::uint32_t brightZoneWeight;
  std::uint32_t reserved;
};

// Weights the colour sums of a tile or window into a brightness: four times its mean 8-bit luma at unity gains.
struct LumaWeights {
  std::uint64_t red;  // 4.12 like the next two.
  std::uint64_t green;
  std::uint64_t blue;
  std::uint64_t sumScale;  // 3.13

  template <typename Element>
  std::uint32_t Brightness(const Element& element) const {
    return Brightness(element.R[0], element.G[0], element.B[0], element.N[0]);
  }
  std::uint32_t Brightness(std::uint32_t r, std::uint32_t g, std::uint32_t b, std::uint32_t pixels) const;
};

// Numbers the tiles from the darkest, 0, to the brightest. Equal tiles keep their order.
void RankTiles(TileGrid grid, const TileMatrix& values, TileMatrix& ranks);

// Returns the quartiles, and the mean without the brightest tiles: as many as the grid's shorter side has.
Averages AveragesOf(TileGrid grid, const TileMatrix& values);

// Makes the centre weights for a crop that is smaller than the statistics region by these factors, from 1 to 4.
void MakeCentreWeights(float zoomY, float zoomX, CentreWeights& weights);

// Weights the zones of the picture by how their brightness compares with the centre's. Tiles outside every zone keep
// their weight.
SceneResult WeightZones(TileGrid grid, const TileMatrix& values, const sCAESceneDynamicMeteringParams& params,
                        TileMatrix& weights);

// Predicts the centre-weighted brightness at `factor` (8.8) times the exposure, with highlights counting up to five
// times.
std::uint32_t PredictBrightness(TileGrid grid, const TileMatrix& values, const CentreWeights& weights,
                                std::uint32_t factor);

}  // namespace AE
