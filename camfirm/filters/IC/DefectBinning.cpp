#include "camfirm/filters/IC/DefectBinning.h"

#include <algorithm>

namespace ic {

std::size_t DefectsBin(std::span<std::uint32_t> table) {
  constexpr std::uint32_t kColumnBits = 13, kColumnMask = 0x1fff, kRowMask = 0x7ff;
  for (std::uint32_t& entry : table) {
    const std::uint32_t column = entry & kColumnMask, row = entry >> kColumnBits & kRowMask;
    entry = row / 2 << kColumnBits | column / 2;
  }
  // The heap sort needs neither recursion nor memory.
  std::make_heap(table.begin(), table.end());
  std::sort_heap(table.begin(), table.end());
  return std::unique(table.begin(), table.end()) - table.begin();
}

}  // namespace ic
