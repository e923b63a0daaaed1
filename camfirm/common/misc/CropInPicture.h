#pragma once

#include "camfirm/common/misc/Rectangles.h"

// Returns the crop of an image in the pixels of the larger picture of which the image shows `part`.
constexpr sBTRect CropInPicture(const sBTRect& crop, const sRectSize& image, const sBTRect& part) {
  if (image.width == 0 || image.height == 0) return crop;
  return {part.x + part.width * crop.x / image.width, part.y + part.height * crop.y / image.height,
          crop.width * part.width / image.width, crop.height * part.height / image.height};
}

// Tells whether a crop is still the front-end scaler's whole picture, with which each output begins. A second output
// that is made from the main one then shows all of that.
constexpr bool IsWholePicture(const sBTRect& crop, const sRectSize& scaler) {
  return crop == sBTRect{0, 0, scaler.width, scaler.height};
}
