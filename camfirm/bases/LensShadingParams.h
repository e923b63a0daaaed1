#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// Settings of lens shading that its filter and algorithm control both take.

enum eALSCOpMode : std::uint32_t { ALSC_MODE_DEFAULT = 0 };
enum eCIspALSMethod : std::uint32_t { ALS_METHOD_DEFAULT = 1 };
enum eLSMode : std::uint32_t { LS_MODE_FULL = 0, LS_MODE_NORMALISED = 1 };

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
