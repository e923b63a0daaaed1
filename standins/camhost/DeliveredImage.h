#pragma once

#include <cstdint>
#include <vector>

#include "standins/camhw/scene/Png.h"

namespace camhost {

// A copy of an image that the firmware has delivered: 8-bit full-range YCbCr 4:2:0 in two planes, without padding.
struct DeliveredImage {
  enum Component { kLuma, kBlueChroma, kRedChroma };

  unsigned width = 640;
  unsigned height = 480;
  std::vector<std::uint8_t> luma;
  std::vector<std::uint8_t> chroma;  // Cb and Cr alternate

  // The position must lie within the image.
  std::uint8_t sample(Component component, unsigned x, unsigned y) const;
  camhw::RgbPicture toRgb() const;
};

}  // namespace camhost
