#pragma once

#include <algorithm>
#include <initializer_list>
#include <span>
#include <type_traits>

#include "camfirm/bases/ImageSensorRecords.h"

namespace SensorFamily {

struct PixelPosition {
  int column = 0, row = 0;
};

// The rows and columns that a mode reads, and what it drops of them after binning.
struct ReadOutWindow {
  std::uint16_t xStart, xEnd, yStart, yEnd, digitalCropX = 0, digitalCropY = 0;
};

// How a mode makes its picture of the pixel array: it reads a window, bins that, and crops the result.
struct ModeGeometry {
  PixelPosition windowStart;
  const sCImageSensorConfig& mode;
  PixelPosition digitalCrop;
};

}  // namespace SensorFamily

// These make one table of modes from another. They set a field in the first rows, and in all.
template <typename Field>
constexpr void ColumnSet(std::span<sCImageSensorConfig> modes, Field sCImageSensorConfig::*field,
                         std::initializer_list<std::type_identity_t<Field>> values) {
  for (std::size_t row = 0; const Field value : values) modes[row++].*field = value;
}
template <typename Field>
constexpr void ColumnFill(std::span<sCImageSensorConfig> modes, Field sCImageSensorConfig::*field,
                          std::type_identity_t<Field> value) {
  for (sCImageSensorConfig& mode : modes) mode.*field = value;
}
