#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// Settings of lens shading that its filter and algorithm control both take.

// Which of the four reference tables adaptive lens shading interpolates: all, the outer two or the inner two.
enum eALSCOpMode : std::uint32_t { ALSC_MODE_DEFAULT = 0, ALSC_MODE_OUTER_PAIR = 1, ALSC_MODE_INNER_PAIR = 2 };
// Adaptation follows the colour temperature, or picks one of the host's candidate corrections.
enum eCIspALSMethod : std::uint32_t { ALS_METHOD_DEFAULT = 1, ALS_METHOD_CANDIDATES = 2 };
enum eALSCCCTFilter : std::uint32_t { ALSC_CCT_FILTER_NONE = 0, ALSC_CCT_FILTER_RECURSIVE = 1 };
enum eALSTestPattern : std::uint32_t { ALS_TEST_PATTERN_OFF = 0, ALS_TEST_PATTERN_HALF = 1 };
enum eLSMode : std::uint32_t { LS_MODE_FULL = 0, LS_MODE_NORMALISED = 1 };
enum eLSModulationMode : std::uint32_t { LS_MODULATION_TUNED = 0, LS_MODULATION_BUILT_IN = 1 };

// How the strength of the correction falls with the scene's brightness. Weights are 8.8.
struct sLSCModulationTable {
  static constexpr std::uint32_t kPointsMax = 3;

  std::uint32_t count;
  std::uint32_t filterWeight;            // of the new brightness against the filtered one
  std::uint32_t brightness[kPointsMax];  // descending
  std::uint32_t weight[kPointsMax];
};

// A further limit on that strength, by the light level.
struct sLSCLuxModulationTable {
  static constexpr std::uint32_t kPointsMax = 3;

  std::uint32_t count;
  float lux[kPointsMax];  // ascending
  float factor[kPointsMax];
};

// The part of the sensor for which a shading profile is made.
struct sLSParamsCropped {
  std::uint32_t width = 0;  // These four are the read-out window, in unbinned pixels.
  std::uint32_t height = 0;
  std::uint32_t x = 0;
  std::uint32_t y = 0;
  std::uint16_t shiftX = 0;  // of the binning
  std::uint16_t shiftY = 0;
  std::uint16_t imageWidth = 0;  // of the front end's image
  std::uint16_t imageHeight = 0;
  sBTRect imageWindow = {};
  sBTRect sensorWindow = {};  // in binned pixels
  std::uint16_t unused = 0;
  std::uint16_t sensorWidth = 0;
  std::uint16_t sensorHeight = 0;
  bool halfScale = false;
  bool binned = false;
};
static_assert(sizeof(sLSParamsCropped) == 64);
