/*
 * Makes the reflectance grids that stand before the cameras, either a built-in chart or one
 * averaged from an sRGB picture, and gives the scene's shake as a sine over time. Reflectances are
 * linear, so encoded samples are decoded before they are averaged.
 */
#include "standins/camhw/scene/Scene.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace camhw {
namespace {

using Cell = Reflectances::Cell;

// Nothing is clipped, so the rectangle must lie within the grid.
void fill(Reflectances& grid, int left, int top, int columns, int rows, const Cell& color) {
  for (int row = top; row < top + rows; ++row) std::fill_n(&grid.at(left, row), columns, color);
}

Cell grey(float reflectance) { return {reflectance, reflectance, reflectance}; }

float linearOf(std::uint8_t encoded) {
  const float value = encoded / 255.0f;
  return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

}  // namespace

std::shared_ptr<const Reflectances> testChart() {
  // High and low lie equally far from mid grey, so a pair of equally wide stripes averages to it.
  constexpr float kHigh = 0.32f, kLow = 2 * kMidGrey - kHigh;
  constexpr Cell kPatches[] = {{kHigh, kLow, kLow},  {kLow, kHigh, kLow},  {kLow, kLow, kHigh},
                               {kLow, kHigh, kHigh}, {kHigh, kLow, kHigh}, {kHigh, kHigh, kLow}};
  constexpr float kSteps[] = {0.015f, 0.04f, 0.09f, 0.16f, 0.28f, 0.495f};
  // Six patches span columns 21 to 138, which leaves 21 free on either side.
  constexpr int kLeft = 21, kPitch = 20, kSide = 18;

  auto chart = std::make_shared<Reflectances>();
  chart->cells.fill(grey(kMidGrey));
  for (int i = 0; i < 6; ++i) {
    fill(*chart, kLeft + i * kPitch, 10, kSide, kSide, kPatches[i]);
    fill(*chart, kLeft + i * kPitch, 92, kSide, kSide, grey(kSteps[i]));
  }
  // The stripes narrow from left to right.
  int column = 50;
  // The pairs take 2 * 30 = 60 columns, from 50 to 109, and so stay in the middle.
  for (const int width : {6, 6, 4, 4, 3, 3, 2, 2}) {
    fill(*chart, column, 40, width, 40, grey(kHigh));
    fill(*chart, column + width, 40, width, 40, grey(kLow));
    column += 2 * width;
  }
  return chart;
}

// Each cell is the mean of the pixels that it covers, or the nearest pixel of a small picture.
std::shared_ptr<const Reflectances> reflectancesOf(const RgbPicture& picture) {
  auto grid = std::make_shared<Reflectances>();
  for (int row = 0; row < Reflectances::kRows; ++row) {
    const std::size_t top = std::size_t{picture.height} * row / Reflectances::kRows;
    // At least one pixel is taken: with a height of 60, row 3 covers 1 to 2 and row 2 would be
    // empty without the maximum. The picture must not be empty.
    const std::size_t bottom = std::max(top + 1, std::size_t{picture.height} * (row + 1) / Reflectances::kRows);
    for (int column = 0; column < Reflectances::kColumns; ++column) {
      const std::size_t left = std::size_t{picture.width} * column / Reflectances::kColumns;
      const std::size_t right = std::max(left + 1, std::size_t{picture.width} * (column + 1) / Reflectances::kColumns);
      const float pixels = (bottom - top) * (right - left);
      for (std::size_t y = top; y < bottom; ++y)
        for (std::size_t x = left; x < right; ++x)
          for (int color = 0; color < 3; ++color)
            grid->at(column, row)[color] += linearOf(picture.samples[3 * (y * picture.width + x) + color]) / pixels;
    }
  }
  return grid;
}

double Scene::yawDegrees(double seconds) const {
  // The yaw is zero at the start and swings to shakeDegrees on both sides.
  return shakeDegrees * std::sin(2 * std::numbers::pi * kShakeHz * seconds);
}

}  // namespace camhw
