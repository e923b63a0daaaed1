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
  // A second exposure of the same grid follows the frame's lines. It collected this part of the light; 0: there is
  // none.
  float secondLight;
};

inline void dim(RawGrid& grid, float light) {
  for (RawGrid::Cell& cell : grid.cells)
    for (std::uint16_t& component : cell) component = static_cast<std::uint16_t>(std::min(component * light, 65535.0f));
}

}  // namespace camhw
