/*
 * Moves lattices of phase pixels into the coordinates of a cropped or binned read-out, treating x
 * and y alike and independently, and gathers the cropped grids that still hold samples into a new
 * layout.
 */
#include "camfirm/filters/PDAF/FocusLayout.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace PDAF {
namespace {

int StepsIn(int distance, int step) { return Quotient(std::max(distance, 0) + step - 1, step); }

// With origin 3, step 8 and 10 samples, the range [10, 50) keeps 11, 19, 27, 35 and 43: the count
// becomes 5 and the origin 1.
void AxisCrop(std::int32_t& origin, std::int32_t& count, int step, int low, int high) {
  const int first = origin + step * StepsIn(low - origin, step);
  const int end = std::min(origin + (count - 1) * step + 1, high);
  count = StepsIn(end - first, step);
  origin = first - low;
}

void AxisBin(std::int32_t& origin, std::int32_t& step, int factor) {
  if (factor < 2) return;
  // The remainder keeps the origin's parity, and with it the colour: at factor 2, 13 becomes 1 + 2
  // * 3 = 7.
  origin = origin % 2 + 2 * (origin / (2 * factor));
  step /= factor;
}

}  // namespace

Grid Grid::Crop(const Grid& grid, int left, int top, int right, int bottom) {
  Grid result = grid;
  AxisCrop(result.x, result.countX, result.stepX, left, right);
  AxisCrop(result.y, result.countY, result.stepY, top, bottom);
  return result;
}

Grid Grid::Bin(const Grid& grid, int binX, int binY) {
  Grid result = grid;
  AxisBin(result.x, result.stepX, binX);
  AxisBin(result.y, result.stepY, binY);
  return result;
}

void FocusLayout::Crop(const FocusLayout& source, int left, int top, int right, int bottom, FocusLayout& out) {
  out = {};
  for (int i = 0; i < std::min(source.count, kEntriesMax); ++i) {
    const Grid grid = Grid::Crop(source.entries[i].grid, left, top, right, bottom);
    if (grid.countX != 0 && grid.countY != 0) out.entries[out.count++] = {source.entries[i].type, grid};
  }
}

}  // namespace PDAF
