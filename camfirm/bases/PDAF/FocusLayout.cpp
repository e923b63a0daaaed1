#include "camfirm/bases/PDAF/FocusLayout.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace PDAF {
namespace {

int StepsIn(int distance, int step) { return Quotient(std::max(distance, 0) + step - 1, step); }

void AxisCrop(std::int32_t& origin, std::int32_t& count, int step, int low, int high) {
  const int first = origin + step * StepsIn(low - origin, step);
  const int end = std::min(origin + (count - 1) * step + 1, high);
  count = StepsIn(end - first, step);
  origin = first - low;
}

void AxisBin(std::int32_t& origin, std::int32_t& step, int factor) {
  if (factor < 2) return;
  origin = origin % 2 + 2 * (origin / (2 * factor));
  step /= factor;
}

void AxisSnap(int origin, int count, int step, int& low, int& high) {
  low = origin + step * StepsIn(low - origin, step);
  const int limit = std::min(origin + (count - 2) * step + 1, high - step + 1);
  high = low + step * StepsIn(limit - low, step);
}

// The cell that holds a position, and how far into it the position lies.
struct Cell {
  int index;
  int offset;
};

Cell CellOf(int position, int origin, int count, int step) {
  const int distance = std::max(position - origin, 0);
  const int index = Quotient(distance, step);
  return index > count - 2 ? Cell{count - 2, step} : Cell{index, distance - index * step};
}

int Blend(int from, int to, int offset, int step) { return Quotient((step - offset) * from + offset * to, step); }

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

bool Grid::SnapRect(const Grid& grid, int& left, int& top, int& right, int& bottom) {
  AxisSnap(grid.x, grid.countX, grid.stepX, left, right);
  AxisSnap(grid.y, grid.countY, grid.stepY, top, bottom);
  return right <= left || bottom <= top;
}

void Grid::Interp2D(const Grid& from, const Grid& to, const std::int16_t* in, std::int16_t* out) {
  for (int row = 0; row < to.countY; ++row) {
    const Cell y = CellOf(to.y + row * to.stepY, from.y, from.countY, from.stepY);
    for (int column = 0; column < to.countX; ++column) {
      const Cell x = CellOf(to.x + column * to.stepX, from.x, from.countX, from.stepX);
      const std::int16_t* above = in + y.index * from.countX + x.index;
      const std::int16_t* below = above + from.countX;
      *out++ = Blend(Blend(above[0], above[1], x.offset, from.stepX), Blend(below[0], below[1], x.offset, from.stepX),
                     y.offset, from.stepY);
    }
  }
}

void FocusLayout::Sort(FocusLayout& layout) {
  std::ranges::sort(layout.Used(), [](const Entry& a, const Entry& b) {
    return a.grid.y != b.grid.y ? a.grid.y < b.grid.y : a.grid.x < b.grid.x;
  });
}

void FocusLayout::GetCombinedCount(const FocusLayout& layout, int& columns, int& rows) {
  columns = rows = 0;
  for (int i = 0; i < layout.count; ++i) {
    const Grid& grid = layout.entries[i].grid;
    if (i == 0 || grid.y != layout.entries[i - 1].grid.y) rows += grid.countY;
    if (grid.y == layout.entries[0].grid.y) columns += grid.countX;
  }
}

std::int16_t FocusDistanceModel::PositionToDistance(std::int16_t angle, std::int16_t position) const {
  constexpr int kOne = 256;
  if (count < 2) return 0;
  std::uint32_t next = 1;
  while (next + 1 < count && points[next].angle <= angle) ++next;
  const Point &from = points[next - 1], &to = points[next];
  const int t = from.angle == to.angle ? kOne : Clamp((angle - from.angle) * kOne / (to.angle - from.angle), 0, kOne);
  const int infinity = ((kOne - t) * from.infinityPosition + t * to.infinityPosition) >> 8;
  if (position == infinity) return kInfinity;
  const int gain = ((kOne - t) * from.gain + t * to.gain) >> 8;
  return Saturate<std::int16_t>(Quotient(1 << 24, gain * (position - infinity)));
}

}  // namespace PDAF
