#pragma once

#include "camfirm/bases/ImageSensorRecords.h"

namespace SensorFamily {

struct PixelPosition {
  int column = 0, row = 0;
};

// How a mode makes its picture of the pixel array: it reads a window, bins that, and crops the result.
struct ModeGeometry {
  PixelPosition windowStart;
  const sCImageSensorConfig& mode;
  PixelPosition digitalCrop;
};

}  // namespace SensorFamily
