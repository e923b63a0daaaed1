#pragma once

#include <cstdint>

namespace PDAF {

// A regular lattice of phase pixels: sample (i, j) lies at (x + i * stepX, y + j * stepY).
// UNBUILT: Interp2D and SnapRect
struct Grid {
  // Keeps the samples in [left, right) x [top, bottom), with positions relative to (left, top).
  static Grid Crop(const Grid& grid, int left, int top, int right, int bottom);
  // The grid on a binned read-out. Each sample keeps its colour, so pairs of pixels are the unit that is divided.
  static Grid Bin(const Grid& grid, int binX, int binY);

  std::int32_t x = 0;
  std::int32_t y = 0;
  std::int32_t countX = 0;
  std::int32_t countY = 0;
  std::int32_t stepX = 0;
  std::int32_t stepY = 0;
};

// Where a sensor's phase pixels lie.
// UNBUILT: Sort and GetCombinedCount
struct FocusLayout {
  static constexpr std::int32_t kEntriesMax = 16;

  struct Entry {
    std::int32_t type = 0;  // H0, H1, V0 or V1.
    Grid grid;
  };

  // Crops every grid and drops those that miss the rectangle. `out` must not be `source`.
  static void Crop(const FocusLayout& source, int left, int top, int right, int bottom, FocusLayout& out);

  std::int32_t count = 0;
  Entry entries[kEntriesMax];
};

}  // namespace PDAF
