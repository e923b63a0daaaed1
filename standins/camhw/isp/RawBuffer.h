#pragma once

#include "standins/camhw/scene/Optics.h"

namespace camhw {

// What a raw buffer holds in place of the frame's pixels.
struct RawBuffer {
  RawGrid grid;
  std::uint32_t width, height;  // of the frame in pixels; 0 if they are not known
  // Of the phase pixels: their disparity, and the mean level of their texture on a 16-bit scale, or 0 without texture.
  float disparity, textureLevel;
  float blockDisparity;  // in a part of the sensor that sees something at another distance
  Region block;
  // What focus measures, and the part of the field of view that the frame shows.
  Frame::Steps steps;
  Region view;
};

}  // namespace camhw
