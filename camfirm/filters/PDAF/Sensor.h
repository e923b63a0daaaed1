#pragma once

#include <cstdint>

namespace PDAF {

struct SensorDescr;
struct SensorUnit;

// A sensor's phase-detection pixels in one of its configurations, copied by value between filters.
struct Sensor {
  const SensorDescr* descr = nullptr;  // null without such pixels
  const SensorUnit* unit = nullptr;    // its calibration; the sensor's driver owns it
  std::int32_t x = 0;                  // what the configuration reads out, in pixels of the full array
  std::int32_t y = 0;
  std::int32_t width = 0;
  std::int32_t height = 0;
  std::int32_t binX = 0;
  std::int32_t binY = 0;
  std::int32_t photoConfig = 0;
};
static_assert(sizeof(Sensor) == 48);

}  // namespace PDAF
