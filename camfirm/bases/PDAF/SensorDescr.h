#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/FocusLayout.h"
#include "camfirm/bases/PDAF/FocusTuning.h"
#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/bases/PDAF/SensorUnit.h"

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

// How the phase pixels of one cell of the focus grid are arranged.
enum PixelPattern : std::int32_t {
  kPattern1x1H,    // single shielded pixels, horizontal only
  kPattern1x1HVC,  // single shielded pixels of both directions
  kPattern2x1HHC,  // horizontal pairs under one lens
  kPattern1x1HVD,  // the denser variant of kPattern1x1HVC
  kPattern2x1HVC,  // pairs of both directions
  kPixelPatterns,
};

// Returns the pixels that one phase site is wide, and 0 for an unknown pattern.
constexpr int SiteWidth(std::uint32_t pattern) {
  return pattern >= kPixelPatterns ? 0 : pattern == kPattern2x1HHC || pattern == kPattern2x1HVC ? 2 : 1;
}

// How the gain of one kind of phase pixel changes across the gain nodes.
struct FocusModel {
  using Map = std::int16_t[kGainNodes * kGainNodes];

  Map oisX = {};  // for each unit of the stabiliser's shift, 16 fractional bits
  Map oisY = {};
  Map distanceGain = {};         // for each unit of inverse distance
  std::int16_t refDistance = 0;  // at which the calibration holds; 0: no correction
};

// What the firmware knows about the phase pixels of one sensor model.
struct SensorDescr {
  enum eParam { kPhaseOffset, kPhaseGain, kDefocusGain, kDefocusScale, kParams };

  static const SensorDescr* Get(SensorID id);  // null for an unknown identifier
  void log(std::size_t channel) const;

  // The pixels between the nodes of the gain maps, and of the crosstalk maps.
  Vector2 GainSpacing() const { return {(sizeX + 15) / 16, (sizeY + 15) / 16}; }
  Vector2 CrosstalkSpacing() const { return {(sizeX + 7) / 8, (sizeY + 7) / 8}; }

  SensorID id = {};
  std::int32_t sizeX = 0;  // Of the whole pixel array.
  std::int32_t sizeY = 0;
  FocusLayout focusLayout;
  Grid focusGrid;               // Covers all sites of phase pixels.
  std::int32_t patternAux = 0;  // Phase pixels in each cell of that grid.
  PixelPattern pixelPattern = {};
  FocusDistanceModel distanceModels[5];  // By the actuator's run mode.
  FocusModel focusModel[kPixelKinds];
  float params[kParams] = {};
  FocusTuning tuning;
};

}  // namespace PDAF
