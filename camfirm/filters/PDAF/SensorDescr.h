#pragma once

#include <cstdint>

#include "camfirm/filters/PDAF/FocusLayout.h"
#include "camfirm/filters/PDAF/Sensor.h"

namespace PDAF {

// The module's code, the sensor and its pattern of phase pixels.
enum SensorID : std::uint32_t {
  QFX_IMX343_1x1HVC,
  ZVJ_IMX353_2x1HHC,
  QWJ_VD56G0_1x1HV,
  XKQ_IMX403_1x1HVD,
  GXD_IMX405_2x1HHC,
  ZVJ_IMX353_2x1HHC_Tq10,
  KJQ_IMX503_1x1HVD,
  JQV_IMX714_2x1HVC,
};

// What the firmware knows about the phase pixels of one sensor model.
// UNBUILT: the models of distance and gain, the rest of the tuning, and the descriptors themselves
struct SensorDescr {
  static const SensorDescr* Get(SensorID) { return nullptr; }  // UNBUILT: the table of descriptors

  std::int32_t sizeX = 0;  // Of the whole pixel array.
  std::int32_t sizeY = 0;
  FocusLayout focusLayout;
  Grid focusGrid;               // Covers all sites of phase pixels.
  std::int32_t patternAux = 0;  // Phase pixels in each cell of that grid.
  struct {
    struct {
      Vector2 maxSize;  // 0: no limit.
      std::int32_t margin = 0;
    } roiLimits[2];  // The second is for the extraction's alternative mode.
  } tuning;
};

}  // namespace PDAF
