#pragma once

#include <cstdint>

#include "camfirm/bases/PDAFTypes.h"

namespace PDAF {

struct SensorDescr;
struct SensorUnit;

// A sensor's phase-detection pixels in one of its configurations, copied by value between filters.
struct Sensor {
  // Converts a rectangle in units of 1 / `scale` of the read-out area to sensor pixels, clipped to that area. What lies
  // outside it comes back without width and height.
  Rect normalizedConfigToAbsoluteSensor(const Rect& rect, int scale) const;

  const SensorDescr* descr = nullptr;  // null without such pixels
  const SensorUnit* unit = nullptr;    // its calibration, or null until that is decoded; the sensor's driver owns it
  std::int32_t x = 0;                  // what the configuration reads out, in pixels of the full array
  std::int32_t y = 0;
  std::int32_t width = 0;
  std::int32_t height = 0;
  std::int32_t binX = 0;  // 1: no binning
  std::int32_t binY = 0;
  std::int32_t photoConfig = 0;
};
static_assert(sizeof(Sensor) == 48);

}  // namespace PDAF
