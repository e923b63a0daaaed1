// Describes to the pixel engine where a crop lies in the planes of the two input windows.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/PDAF/PixelEngine/PhasePlanes.h"
#include "camfirm/filters/PDAF/Rects.h"
#include "camfirm/filters/PDAF/Update.h"

namespace PDAF {
namespace {

using Part = PixelEngine::Geometry::AFE;

// Two windows overlap, and each serves the crop on its side of the overlap's middle.
void CropSplit(const Grid& grid, const Rect& crop, const Rect* regions, Rect (&parts)[2]) {
  // This is already the result when a window is empty. It also stays the second part when the
  // first window's side holds nothing of the crop.
  for (int i = 0; i < 2; ++i) parts[i] = Intersection(crop, regions[i]);
  if (IsEmpty(regions[0]) || IsEmpty(regions[1])) return;
  // The first window has to be the left one. If it ends at 1000 and the second begins at 900, the
  // middle is 950; a grid from 0 in steps of 16 moves the split to 944, so that no cell is cut.
  const int middle = (regions[1].x + Right(regions[0])) / 2;
  const int split = grid.x + Quotient(middle - grid.x, grid.stepX) * grid.stepX;
  parts[0] = Intersection(crop, {regions[0].x, regions[0].y, split - regions[0].x, regions[0].h});
  if (parts[0] == crop)
    parts[1] = {};
  else if (!IsEmpty(parts[0]))
    parts[1] = {Right(parts[0]), crop.y, Right(crop) - Right(parts[0]), crop.h};
}

// `out` must be another object than `layout`. StreamLocate relies on the sorting to bring the
// entries of one row together.
void SortedCrop(const FocusLayout& layout, const Rect& area, FocusLayout& out) {
  FocusLayout::Crop(layout, area.x, area.y, Right(area), Bottom(area), out);
  FocusLayout::Sort(out);
}

std::int32_t FirstKind(const FocusLayout& layout, bool horizontal) {
  for (const auto& entry : layout.Used())
    if (IsHorizontal(entry.type) == horizontal) return entry.type;
  return Part::kAbsent;
}

// A stream whose rows change their length more than once cannot be described, and leaves the fields at 0.
void StreamLocate(const SensorDescr& descr, const Rect& stream, const Rect& area, Part& part) {
  constexpr int kRecordBytes = sizeof(PixelEngine::FpcRecord);
  FocusLayout all, piece;
  SortedCrop(descr.focusLayout, stream, all);
  // Adds up the bytes of each row, whose entries share one y, and notes a length only when it
  // differs from the row before. Rows of 40, 40 and 24 bytes leave {40, 24}.
  int lengths[2] = {}, count = 0;
  for (int i = 0, length = 0; i < all.count; ++i) {
    length += kRecordBytes * all.entries[i].grid.countX;
    if (i + 1 < all.count && all.entries[i + 1].grid.y == all.entries[i].grid.y) continue;
    if (count == 0 || lengths[count - 1] != length) {
      // A third run of equal lengths ends the attempt, even if it returns to the first length.
      if (count == 2) return;
      lengths[count++] = length;
    }
    length = 0;
  }

  int columns, rowsAbove, rows;
  SortedCrop(all, {0, 0, stream.w, area.y - stream.y}, piece);
  FocusLayout::GetCombinedCount(piece, columns, rowsAbove);
  // The offset first passes all records in the rows above the area, then those to its left in one
  // row. With 2 rows of 100 above and 10 to the left, it is 210 records. The sum has to be taken
  // before `piece` is reused.
  for (const auto& entry : piece.Used()) part.fpcOffset += kRecordBytes * entry.grid.countX * entry.grid.countY;
  SortedCrop(all, {0, area.y - stream.y, area.x - stream.x, area.h}, piece);
  FocusLayout::GetCombinedCount(piece, columns, rows);
  part.fpcOffset += kRecordBytes * columns;

  // In the pattern of three rows the lengths don't alternate, and every cell begins with a short one.
  const int first = count == 2 && descr.pixelPattern != kPattern2x1HVC ? rowsAbove % 2 : 0;
  // The first length belongs to the row where the area starts. After 3 rows above, alternating
  // lengths begin with the second one. If all rows are alike, both fields get the same length.
  part.fpcRowBytes[0] = lengths[first];
  part.fpcRowBytes[1] = lengths[count == 2 ? 1 - first : 0];
}

}  // namespace

void GetPixelEngineInputGeometryForCrop(const SensorDescr& descr, std::uint32_t inputKind, std::uint32_t value,
                                        const Rect& crop, const Rect* regions, const Rect* streams, Part* out) {
  const Grid& grid = descr.focusGrid;
  Rect areas[2];
  CropSplit(grid, crop, regions, areas);
  for (int i = 0; i < 2; ++i) {
    const Rect &area = areas[i], &region = regions[i];
    // A window that serves nothing of the crop leaves its part in this state. StreamLocate adds to
    // the offset, so it needs the zero too.
    Part& part = out[i] = {};
    if (IsEmpty(area)) continue;
    // Everything here is counted in grid cells from the window's corner, and the ends are
    // exclusive.
    part.columns = Quotient(region.w, grid.stepX);
    part.rows = Quotient(region.h, grid.stepY);
    part.firstColumn = Quotient(area.x - region.x, grid.stepX);
    part.firstRow = Quotient(area.y - region.y, grid.stepY);
    part.endColumn = Quotient(Right(area) - region.x, grid.stepX);
    part.endRow = Quotient(Bottom(area) - region.y, grid.stepY);
    FocusLayout layout;
    // The kinds come from the area itself, so a kind that lies elsewhere in the window is reported
    // as absent.
    SortedCrop(descr.focusLayout, area, layout);
    part.horizontalKind = FirstKind(layout, true);
    part.verticalKind = FirstKind(layout, false);
    part.verticalMode = value;
    // `streams` is read only for inputs with this plane.
    if (PixelEngine::HasFpcPlane(inputKind)) StreamLocate(descr, streams[i], area, part);
  }
}

}  // namespace PDAF
