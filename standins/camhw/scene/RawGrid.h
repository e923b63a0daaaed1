#pragma once

#include <array>
#include <cstdint>

namespace camhw {

enum Color { kRed, kGreen, kBlue };

// A picture of 160 x 120 cells with three linear components, whatever the sensor's size.
template <typename Component>
struct Grid {
  static constexpr int kColumns = 160;
  static constexpr int kRows = 120;
  using Cell = std::array<Component, 3>;

  Cell& at(int column, int row) { return cells[row * kColumns + column]; }
  const Cell& at(int column, int row) const { return cells[row * kColumns + column]; }

  std::array<Cell, kColumns * kRows> cells;
};

// A frame as a sensor delivers it: 65535 is full scale, and there is no black level. It is stored at the start of a raw
// buffer.
using RawGrid = Grid<std::uint16_t>;
static_assert(sizeof(RawGrid) == 115'200);

// A part of the picture in fractions of its width and height.
struct Region {
  double x = 0;
  double y = 0;
  double width = 1;
  double height = 1;

  bool operator==(const Region&) const = default;
};

}  // namespace camhw
