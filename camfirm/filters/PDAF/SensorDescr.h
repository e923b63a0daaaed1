#pragma once

#include <cstdint>

#include "camfirm/filters/PDAF/FocusLayout.h"
#include "camfirm/filters/PDAF/Sensor.h"

namespace PDAF {

// What the firmware knows about the phase pixels of one sensor model.
// UNBUILT: the identifiers, the models of distance and gain, the tuning, and the descriptors themselves
struct SensorDescr {
  std::int32_t sizeX = 0;  // Of the whole pixel array.
  std::int32_t sizeY = 0;
  FocusLayout focusLayout;
  Grid focusGrid;  // Covers all sites of phase pixels.
};

}  // namespace PDAF
