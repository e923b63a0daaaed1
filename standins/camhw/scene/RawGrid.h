#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <memory>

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

// A frame as a sensor delivers it: 65535 is full scale, and there is no black level.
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

// A part of a part.
constexpr Region within(const Region& outer, const Region& inner) {
  return {outer.x + inner.x * outer.width, outer.y + inner.y * outer.height, inner.width * outer.width,
          inner.height * outer.height};
}

// That part of a picture as a whole one, interpolated. What lies outside the picture is black.
template <typename Component>
std::unique_ptr<Grid<Component>> partOf(const Grid<Component>& grid, const Region& part) {
  struct Place {
    Place(double position, int cells)
        : isInside(position > -1 && position < cells),
          first(isInside ? std::max(static_cast<int>(std::floor(position)), 0) : 0),
          second(std::min(first + 1, cells - 1)),
          weight(static_cast<float>(std::clamp(position - first, 0.0, 1.0))) {}
    bool isInside;
    int first, second;
    float weight;  // of the second cell
  };
  using Whole = Grid<Component>;
  auto result = std::make_unique<Whole>();
  for (int column = 0; column < Whole::kColumns; ++column) {
    const Place x(part.x * Whole::kColumns + (column + 0.5) * part.width - 0.5, Whole::kColumns);
    for (int row = 0; row < Whole::kRows; ++row) {
      const Place y(part.y * Whole::kRows + (row + 0.5) * part.height - 0.5, Whole::kRows);
      if (!x.isInside || !y.isInside) continue;
      const auto across = [&](int line, std::size_t i) {
        return std::lerp(static_cast<float>(grid.at(x.first, line)[i]), static_cast<float>(grid.at(x.second, line)[i]),
                         x.weight);
      };
      for (std::size_t i = 0; i < 3; ++i)
        result->at(column, row)[i] =
            static_cast<Component>(std::lerp(across(y.first, i), across(y.second, i), y.weight));
    }
  }
  return result;
}

}  // namespace camhw
