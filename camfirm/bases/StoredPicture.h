#pragma once

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"

// The size in which a stored frame is developed: that of the preview with which it was recorded, or that of its part of
// a still.
inline sRectSize StoredPictureSize(const sCIspMetaDataSharedInput& input, const sCIspMetaDataSharedOutput& output) {
  if (!output.window.width || !output.window.height) return {output.width, output.height};
  return {std::min(input.outputCrop.width, input.crop.width), std::min(input.outputCrop.height, input.crop.height)};
}
