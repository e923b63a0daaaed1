#pragma once

#include <cstdint>
#include <span>

namespace ic {

// Converts a table of defect pixels to an image that is binned 2 x 2: both coordinates are halved, defects that fall
// into one pixel become one, and the table is sorted by row and column. An entry has its column in bits 0-12 and its
// row in bits 13-23; the other bits are dropped. Returns the number of entries that remain at the start of the table.
std::size_t DefectsBin(std::span<std::uint32_t> table);

}  // namespace ic
