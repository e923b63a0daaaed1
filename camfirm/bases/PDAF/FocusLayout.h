#pragma once

#include <cstdint>
#include <span>

namespace PDAF {

// A regular lattice of phase pixels: sample (i, j) lies at (x + i * stepX, y + j * stepY).
struct Grid {
  // Keeps the samples in [left, right) x [top, bottom), with positions relative to (left, top).
  static Grid Crop(const Grid& grid, int left, int top, int right, int bottom);
  // The grid on a binned read-out. Each sample keeps its colour, so pairs of pixels are the unit that is divided.
  static Grid Bin(const Grid& grid, int binX, int binY);
  // Shrinks the rectangle to whole cells of the grid. Returns true if nothing is left.
  static bool SnapRect(const Grid& grid, int& left, int& top, int& right, int& bottom);
  // Resamples a row-major map bilinearly, and holds it level outside `from`, which needs two samples on each axis.
  static void Interp2D(const Grid& from, const Grid& to, const std::int16_t* in, std::int16_t* out);

  std::int32_t x = 0;
  std::int32_t y = 0;
  std::int32_t countX = 0;
  std::int32_t countY = 0;
  std::int32_t stepX = 0;
  std::int32_t stepY = 0;
};

// Where a sensor's phase pixels lie.
struct FocusLayout {
  static constexpr std::int32_t kEntriesMax = 16;

  struct Entry {
    std::int32_t type = 0;  // H0, H1, V0 or V1.
    Grid grid;
  };

  // Crops every grid and drops those that miss the rectangle. `out` must not be `source`.
  static void Crop(const FocusLayout& source, int left, int top, int right, int bottom, FocusLayout& out);
  // Orders the grids by y and then x, so that those of one row of the pattern follow each other.
  static void Sort(FocusLayout& layout);
  // Counts the samples in the first row of a sorted layout, and its rows.
  static void GetCombinedCount(const FocusLayout& layout, int& columns, int& rows);

  std::span<Entry> Used() { return {entries, static_cast<std::size_t>(count)}; }
  std::span<const Entry> Used() const { return {entries, static_cast<std::size_t>(count)}; }

  std::int32_t count = 0;
  Entry entries[kEntriesMax];
};

// The distance at which a lens position focuses. It depends on the lens's attitude, because gravity moves the lens.
struct FocusDistanceModel {
  static constexpr std::int16_t kInfinity = 32767;

  struct Point {
    std::int16_t angle = 0;  // degrees between gravity and the lens's axis
    std::int16_t gain = 0;   // scales the inverse distance
    std::int16_t infinityPosition = 0;
  };

  // Returns 0 without a model, and a negative distance for a position beyond infinity.
  std::int16_t PositionToDistance(std::int16_t angle, std::int16_t position) const;

  std::uint32_t count = 0;  // 0, or at least 2
  Point points[5];          // by ascending angle
};

}  // namespace PDAF
