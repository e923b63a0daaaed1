#include "camfirm/filters/Algorithm/FingerOcclusionDetection/Occlusion.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"

namespace fod {
namespace {

constexpr int kCells = kGridSide * kGridSide;

// The source pixels that one cell covers along one axis.
struct Cover {
  Cover(float origin, float size, int cell, int pixels)
      : from(origin + cell * size),
        to(from + size),
        first(static_cast<int>(from)),
        last(std::min(static_cast<int>(to), pixels - 1)) {}
  float Overlap(int pixel) const {
    constexpr float kNegligible = 0.00001f;
    const float overlap = pixel < from ? pixel + 1 - from : std::min(1.0f, to - pixel);
    return overlap < kNegligible ? 0 : overlap;
  }

  float from, to;
  int first, last;
};

float Distance(const Grids& a, int cellA, const Grids& b, int cellB) {
  float largest = 0;
  for (int colour = 0; colour < kColours; ++colour)
    largest = std::max(largest, std::abs(a[colour][cellA] - b[colour][cellB]));
  return largest;
}

void Normalise(Grids& grids) {
  for (int colour = 0; colour < kColours; ++colour)
    for (int cell = 0; cell < kCells; ++cell) grids[colour][cell] *= 4 / (grids[kColours][cell] * 3 / 65536 + 1);
}

// Returns the mean.
float MeanRemove(Grid& grid) {
  const float mean = std::accumulate(grid.begin(), grid.end(), 0.0f) / kCells;
  for (float& value : grid) value -= mean;
  return mean;
}

}  // namespace

bool Resize2(std::span<const float> source, int columns, int rows, Area area, Grid& grid) {
  for (float* edge : {&area.left, &area.top, &area.right, &area.bottom}) *edge = Clamp(*edge, 0, 1);
  const float width = (area.right - area.left) / kGridSide * columns,
              height = (area.bottom - area.top) / kGridSide * rows;
  if (!(width >= 1 && height >= 1) || source.size() < static_cast<std::size_t>(columns) * rows) return false;

  for (int cell = 0; cell < kCells; ++cell) {
    const Cover across(area.left * columns, width, cell % kGridSide, columns);
    const Cover down(area.top * rows, height, cell / kGridSide, rows);
    float sum = 0;
    for (int row = down.first; row <= down.last; ++row)
      for (int column = across.first; column <= across.last; ++column)
        sum += source[row * columns + column] * across.Overlap(column) * down.Overlap(row);
    grid[cell] = sum / (width * height);
  }
  return true;
}

float LogEncoded(float level) {
  return 22465.6520106863f * std::log2(std::max((level + 10000) / 65536, 0.0015f)) + 60933;
}

std::int32_t OcclusionDetection(Grids& wide, Grids& tele) {
  constexpr float kMeanGapWeight = 0.4f;
  Normalise(wide);
  Normalise(tele);
  for (int cell = kCells - 1; cell >= kGridSide; --cell) {
    const int above = cell - kGridSide;
    if (Distance(wide, cell, tele, above) >= Distance(wide, cell, tele, cell)) continue;
    for (int colour = 0; colour < kColours; ++colour) tele[colour][cell] = tele[colour][above];
  }

  float meanGap = 0;
  for (int colour = 0; colour < kColours; ++colour)
    meanGap = std::max(meanGap, std::abs(MeanRemove(wide[colour]) - MeanRemove(tele[colour])));
  float sum = 0;
  for (int cell = 0; cell < kCells; ++cell) sum += std::trunc(Distance(wide, cell, tele, cell));
  return Saturate<std::int32_t>(std::max(sum / kCells, kMeanGapWeight * meanGap));
}

float Probability(std::int32_t difference) {
  const float share = difference / 16000.0f;
  return Clamp(share >= 0.6f ? 0.4887f * share + 0.533f : 2.183f * share - 0.4836f, 0, 1);
}

}  // namespace fod
