#include "camfirm/controller/target/Tq8/DutyCycles.h"

#include <algorithm>
#include <bit>

namespace dsc {
namespace {

using Rows = std::array<sDSCDutyCycle, kDutyCycleRows>;

// The steps take turns, so that no frame at 240 frames per second carries many of them.
constexpr Rows k240FramesPerSecond = {{
    {5, 1, 4},   {6, 1, 4},   {7, 1, 8},   {8, 2, 16},  {3, 4, 16},   {12, 8, 16}, {9, 1, 8},   {10, 1, 8},
    {11, 1, 16}, {13, 4, 16}, {14, 8, 16}, {15, 2, 16}, {16, 16, 16}, {17, 1, 4},  {18, 1, 16}, {19, 1, 16},
    {20, 1, 8},  {21, 1, 8},  {22, 1, 8},  {23, 1, 8},  {24, 1, 8},   {25, 1, 8},
}};

constexpr Rows EveryFrame() {
  Rows rows = {{{5, 1, 1}, {6, 1, 1}, {7, 1, 1}, {8, 1, 1}, {3, 1, 1}}};
  for (std::uint32_t row = 5, block = 9; row < kDutyCycleRows; ++row, ++block) rows[row] = {block, 1, 1};
  return rows;
}

// Every step runs as often per second as it does at 240 frames per second, and keeps its turn within the shorter cycle.
constexpr Rows ForFrameRate(std::uint32_t framesPerSecond) {
  Rows rows = k240FramesPerSecond;
  for (sDSCDutyCycle& row : rows) {
    row.period = std::max(row.period * framesPerSecond / 240, 1u);
    row.on = 1u << static_cast<std::uint32_t>(std::countr_zero(row.on)) % row.period;
  }
  return rows;
}

}  // namespace

constinit const std::array<DutyCycleTable, 7> kDutyCycles = {{
    {0, EveryFrame()},
    {1, k240FramesPerSecond},
    {6, k240FramesPerSecond},
    {2, ForFrameRate(60)},
    {3, ForFrameRate(120)},
    {4, ForFrameRate(60)},
    {5, ForFrameRate(120)},
}};

}  // namespace dsc
