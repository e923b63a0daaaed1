#include "camfirm/filters/AlgoControl/setup/StaticDefects.h"

#include <algorithm>

namespace algoctl {

// The kept entries are sorted with their full rows, which makes their numeric order the order by row and column.
std::uint32_t StaticDefectsCrop(std::span<const std::uint32_t> table, const sBTRect& window, std::uint32_t* out) {
  constexpr std::uint32_t kColumnBits = 13, kColumnMask = (1 << kColumnBits) - 1, kRowsBeforeMarker = 2048;
  std::uint32_t* end = out;
  std::uint32_t firstRow = 0;
  for (const std::uint32_t word : table) {
    const std::uint32_t entry = word & kDefectRowMarker;
    if (entry == kDefectRowMarker) {
      firstRow = kRowsBeforeMarker;
      continue;
    }
    const std::uint32_t column = entry & kColumnMask, row = firstRow + (entry >> kColumnBits);
    if (column >= window.x && column - window.x < window.width && row >= window.y && row - window.y < window.height)
      *end++ = (row - window.y) << kColumnBits | (column - window.x);
  }
  std::make_heap(out, end);
  std::sort_heap(out, end);

  std::uint32_t* lower = std::lower_bound(out, end, kRowsBeforeMarker << kColumnBits);
  if (lower == end) return end - out;
  for (std::uint32_t* entry = end; entry != lower; --entry) *entry = entry[-1] & kDefectRowMarker;
  *lower = kDefectRowMarker;
  return end - out + 1;
}

}  // namespace algoctl
