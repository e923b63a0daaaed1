/*
 * Finds where an update's samples lie in the planes, and copies rows of their values for the
 * correlation. A fixed table says which rows of phase pixels cross a row of cells. From it and a
 * window's geometry, a row's place is calculated as a record index for AFE planes and as a byte
 * offset for FPC planes. The constructor places the first rows once, and later ones are reached by
 * a fixed step. The static functions use the same arithmetic to tell which bytes are read, so the
 * two must change together.
 */
#include "camfirm/filters/PDAF/PixelEngine/PhasePlanes.h"

#include <algorithm>

#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/Arithmetic.h"

namespace PDAF::PixelEngine {
namespace {

constexpr PatternRows::Row kSingles = {false, 1}, kPairs = {false, 2}, kVertical = {true, 1};
constexpr PatternRows kPatterns[kPixelPatterns + 1] = {{1, {kSingles}, 2},
                                                       {2, {kSingles, kVertical}, 4},
                                                       {1, {kPairs}, 2},
                                                       {2, {kVertical, kSingles}, 4},
                                                       {3, {kVertical, kVertical, kPairs}, 4},
                                                       {}};

// An end beyond the size is cut off, and an empty or reversed range gives 0: from 10 to 50 with a
// size of 40 gives 30. The limit of 32767 keeps a row, even of pairs, below 65536 samples.
int Extent(std::uint32_t first, std::uint32_t end, std::uint32_t size) {
  end = std::min(end, size);
  return first < end ? Saturate<std::int16_t>(end - first) : 0;
}
int ColumnsOf(const Geometry::AFE& part) { return Extent(part.firstColumn, part.endColumn, part.columns); }
int RowsOf(const Geometry::AFE& part) { return Extent(part.firstRow, part.endRow, part.rows); }

std::uint64_t AfeRecordIndex(const PatternRows& pattern, const Geometry::AFE& part, int cellRow, int patternRow) {
  std::uint64_t perCell = 0, before = 0;
  for (int row = 0; row < pattern.count; ++row) {
    if (row == patternRow) before = perCell;
    perCell += pattern.rows[row].samplesPerCell;
  }
  // The plane holds the whole window, so the rows and columns before the update are counted in.
  // With 100 columns, a first row of 0 and a first column of 10, the pairs in cell row 1 of the
  // three-row pattern start at (1 * 4 + 2) * 100 + 10 * 2 = 620.
  return ((part.firstRow + cellRow) * perCell + before) * part.columns +
         std::uint64_t{part.firstColumn} * pattern.rows[patternRow].samplesPerCell;
}

// The two row lengths alternate, except in the pattern of three rows. There both vertical rows have the first, and the
// row of pairs has twice as many records left of the update.
std::uint64_t FpcByteOffset(const PatternRows& pattern, const Geometry::AFE& part, int cellRow, int patternRow) {
  const std::uint64_t first = part.fpcRowBytes[0], second = part.fpcRowBytes[1];
  if (pattern.count < 3) {
    const std::uint64_t row = cellRow * pattern.count + patternRow;
    return part.fpcOffset + row / 2 * (first + second) + row % 2 * first;
  }
  const std::uint64_t cellRowBytes = 2 * first + second;
  // The offset includes the update's left margin once, which is enough for vertical rows; the
  // pairs need it twice. With rows of 400 and 800 bytes and an offset of 1640, the margin is 40
  // and the pairs start at 1640 + 800 + 40 = 2480.
  const std::uint64_t left =
      pattern.rows[patternRow].vertical ? 0 : Remainder<std::uint64_t>(part.fpcOffset, cellRowBytes);
  return part.fpcOffset + cellRow * cellRowBytes + patternRow * first + left;
}

std::uintptr_t Address(const void* memory) { return reinterpret_cast<std::uintptr_t>(memory); }

// Calculates the update's part of a plane, given where a row of it starts.
PlanePart PartOf(const Context& context, int window, std::uint64_t recordBytes, auto rowStart) {
  const Geometry::AFE& part = context.geometry.afe[window];
  const PatternRows& pattern = RowsOfPattern(context.geometry.pattern);
  if (pattern.count == 0 || !ColumnsOf(part) || !RowsOf(part)) return {};
  PlanePart bytes = {rowStart(pattern, part, 0, 0)};
  for (int row = 0; row < pattern.count; ++row)
    bytes.end =
        std::max<std::uint64_t>(bytes.end, rowStart(pattern, part, RowsOf(part) - 1, row) +
                                               recordBytes * ColumnsOf(part) * pattern.rows[row].samplesPerCell);
  return bytes;
}

// Of each cell's pair, takes the first sample if the parity is 0, the second if it is 1, and the other of the next
// cell.
template <int kParity>
void EveryOtherCopy(const PhasePlanes::Run& run, int cell, int count, FpcRecord* values) {
  if (!run.fpc) {
    for (int i = 0; i < count; ++i) values[i] = run.ValuesAt(2 * (cell + i) + (kParity + i) % 2);
    return;
  }
  // Moves each record as one 32-bit word. Parity 0 takes the words 0, 3, 4, 7 and parity 1 takes
  // 1, 2, 5, 6, so each cell gives one and the kinds alternate. An odd count leaves one cell for
  // after the loop.
  const auto* const from = reinterpret_cast<const std::uint32_t*>(run.fpc + 2 * cell);
  auto* const __restrict to = reinterpret_cast<std::uint32_t*>(values);  // The planes lie elsewhere.
  for (int i = 0; i < count / 2; ++i) {
    to[2 * i] = from[4 * i + kParity];
    to[2 * i + 1] = from[4 * i + 3 - kParity];
  }
  if (count % 2) to[count - 1] = from[2 * (count - 1) + kParity];
}

}  // namespace

const PatternRows& RowsOfPattern(std::uint32_t pattern) {
  return kPatterns[std::min<std::uint32_t>(pattern, kPixelPatterns)];
}

PhasePlanes::PhasePlanes(const Context& context, Planes fpc, Planes afe)
    : geometry_(context.geometry), pattern_(RowsOfPattern(geometry_.pattern)), hasFpc_(HasFpcPlane(context.inputKind)) {
  for (int window = 0; window < kInputWindows; ++window) {
    const Geometry::AFE& part = geometry_.afe[window];
    // A skipped window keeps 0 columns and rows while its row pairs stay unset, so callers must
    // check the extent before they ask for a run.
    if (!afe[window] || (hasFpc_ && !fpc[window]) || !ColumnsOf(part) || !RowsOf(part)) continue;
    columns_[window] = ColumnsOf(part);
    rows_[window] = RowsOf(part);
    for (int row = 0; row < pattern_.count; ++row) {
      const auto firstRun = [&](int cellRow) { return RunOf(part, fpc[window], afe[window], cellRow, row); };
      // The third row serves to find the step and may lie beyond the update; nothing is read from
      // it here. Without an FPC plane both addresses are 0, so the step is 0 and the pointer stays
      // null.
      const Run first = firstRun(0), third = firstRun(2);
      rowPairs_[window][row] = {{first, firstRun(1)}, third.afe - first.afe, Address(third.fpc) - Address(first.fpc)};
    }
  }
}

PhasePlanes::Run PhasePlanes::RunOf(const Geometry::AFE& part, const void* fpc, const void* afe, int cellRow,
                                    int patternRow) const {
  const bool vertical = pattern_.rows[patternRow].vertical;
  const int verticalRow = pattern_.count == 3 ? patternRow : cellRow;
  return {
      static_cast<const std::uint16_t*>(afe) + AfeWords(hasFpc_) * AfeRecordIndex(pattern_, part, cellRow, patternRow),
      hasFpc_ ? reinterpret_cast<const FpcRecord*>(Address(fpc) + FpcByteOffset(pattern_, part, cellRow, patternRow))
              : nullptr,
      vertical ? kV0 + ((part.verticalKind ^ verticalRow) & 1) : part.horizontalKind & 1, vertical ? 0 : 1};
}

void PhasePlanes::ValuesGet(bool vertical, int row, int first, int end, FpcRecord* values) const {
  const int patternRow = CorrelatedRow(vertical, row);
  if (patternRow == pattern_.count) return;
  const bool pairs = pattern_.rows[patternRow].samplesPerCell == 2;
  for (int window = 0, begin = 0; window < kInputWindows; begin += columns_[window++]) {
    // Columns count on across the windows. With 20 in the first, a request for 10 to 30 takes its
    // cells 10 to 19, then cells 0 to 9 of the second. The parity below comes from this common
    // column, so the alternation goes on across the seam.
    const int start = std::max(first, begin), last = std::min(end, begin + columns_[window]);
    if (row >= rows_[window] || start >= last) continue;
    const Run run = RunAt(window, row, patternRow);
    if (pairs)
      (start % 2 ? EveryOtherCopy<1> : EveryOtherCopy<0>)(run, start - begin, last - start, values + (start - first));
    else
      for (int cell = start; cell < last; ++cell) values[cell - first] = run.ValuesAt(cell - begin);
  }
}

int PhasePlanes::FirstParity(bool vertical) const {
  const Geometry::AFE& part = geometry_.afe[columns_[0] ? 0 : 1];
  return (vertical ? part.verticalKind : part.horizontalKind) & 1;
}

// The two vertical rows of the three-row pattern take turns with the cell row, so that the kinds
// alternate down a column there too.
int PhasePlanes::CorrelatedRow(bool vertical, int row) const {
  const auto takesPart = [&](int patternRow) {
    return pattern_.rows[patternRow].vertical == vertical &&
           !(vertical && pattern_.count == 3 && patternRow != row % 2);
  };
  int patternRow = 0;
  while (patternRow < pattern_.count && !takesPart(patternRow)) ++patternRow;
  return patternRow;
}

PlanePart PhasePlanes::AfePart(const Context& context, int window) {
  const std::uint64_t recordBytes = 2 * AfeWords(HasFpcPlane(context.inputKind));
  return PartOf(context, window, recordBytes, [=](const auto&... row) { return recordBytes * AfeRecordIndex(row...); });
}

PlanePart PhasePlanes::FpcPart(const Context& context, int window) {
  return PartOf(context, window, sizeof(FpcRecord), FpcByteOffset);
}

}  // namespace PDAF::PixelEngine
