#pragma once

#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"

// What the drivers of a vision unit share, whether they write its registers or an image of them.

// Two bits each.
enum eVisionDrvPreInputPixType : std::uint32_t { VISION_PIXELS_BAYER = 0, VISION_PIXELS_MONO = 2 };
enum eVisionDrvPreDownSize : std::uint32_t {
  VISION_DOWNSIZE_OFF = 0,
  VISION_DOWNSIZE_BAYER = 1,  // each quad becomes one luma pixel
  VISION_DOWNSIZE_MONO = 2,
};

struct sVisionDrvIOConfig {
  std::uint16_t width;
  std::uint16_t height;
  std::uint32_t inputSelect;  // the input mode, two bits
  eFEPixelFormat pixelFormat = FE_RAW8;
  eFEPixelPackType packing = FE_PACKED;
};
