#pragma once

#include <array>
#include <cstdint>
#include <span>

// Compares what the wide and the tele camera see of the same area.
//
// Each camera's thumbnail is reduced to 4 x 4 cells of logarithmic colour. The cells are normalised by their luma, and
// the tele camera's may move by a row to allow for parallax. The result is the mean difference between the two grids
// once their means are taken out, or a part of the difference of those means if that is more.
namespace fod {

inline constexpr int kGridSide = 4;
inline constexpr int kColours = 3;
inline constexpr int kPlanes = kColours + 1;  // The last one is luma.
using Grid = std::array<float, kGridSide * kGridSide>;
using Grids = std::array<Grid, kPlanes>;

// A rectangle in fractions of an image.
struct Area {
  float left = 0;
  float top = 0;
  float right = 1;
  float bottom = 1;
};

// Averages the part of `area` that lies within the source down to a grid. Returns false, and leaves the grid alone, if
// a cell would be smaller than a source pixel.
bool Resize2(std::span<const float> source, int columns, int rows, Area area, Grid& grid);

// Encodes a 16-bit linear level on a logarithmic scale of about the same range.
float LogEncoded(float level);

// Returns the difference in encoded levels. The grids are used as work areas.
std::int32_t OcclusionDetection(Grids& wide, Grids& tele);

// The probability, from 0 to 1, that a difference comes from a covered lens.
float Probability(std::int32_t difference);

}  // namespace fod
