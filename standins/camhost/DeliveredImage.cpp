/*
 * Looks up samples of a delivered image and converts the whole of it to RGB.
 */
#include "standins/camhost/DeliveredImage.h"

#include <algorithm>
#include <cmath>

namespace camhost {

std::uint8_t DeliveredImage::sample(Component component, unsigned x, unsigned y) const {
  if (component == kLuma) return luma[y * width + x];
  // A chroma row serves two luma rows and is also width bytes long: at x 5, y 3 and width 640, Cr
  // is byte 640 + 4 + 1 = 645.
  return chroma[y / 2 * width + x / 2 * 2 + (component == kRedChroma)];
}

// The conversion of BT.601.
camhw::RgbPicture DeliveredImage::toRgb() const {
  camhw::RgbPicture picture{width, height, {}};
  for (unsigned y = 0; y < height; ++y) {
    for (unsigned x = 0; x < width; ++x) {
      const double grey = sample(kLuma, x, y);
      const double cb = sample(kBlueChroma, x, y) - 128.0, cr = sample(kRedChroma, x, y) - 128.0;
      for (const double value : {grey + 1.402 * cr, grey - 0.344136 * cb - 0.714136 * cr, grey + 1.772 * cb})
        picture.samples.push_back(std::lround(std::clamp(value, 0.0, 255.0)));
    }
  }
  return picture;
}

}  // namespace camhost
