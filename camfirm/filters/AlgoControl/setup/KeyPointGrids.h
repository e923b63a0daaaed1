#pragma once

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/AlgoControl/params/VisionParams.h"

namespace algoctl {

// Two grids divide the key-point image. Each of the five by five blocks has its own threshold. Of the key points in one
// cell, only the strongest is listed.
struct KeyPointGrids {
  static constexpr std::uint32_t kBorder = 4;

  KeyPointGrids(const Topic<VisionFields>& vision, sRectSize image)
      : block{Steps(image.width, kBorder, kKeypointGrid), Steps(image.height, kBorder, kKeypointGrid)},
        cells{Steps(image.width, vision.keyPointMargin[0], vision.keyPointConfig.stepX),
              Steps(image.height, vision.keyPointMargin[1], vision.keyPointConfig.stepY)} {}

  sRectSize block;  // pixels
  sRectSize cells;  // a count; 0 if the host has set no step

 private:
  static std::uint32_t Steps(std::uint32_t length, std::uint32_t margin, std::uint32_t step) {
    return length > 2 * margin ? Quotient(length - 2 * margin, step) : 0;
  }
};

}  // namespace algoctl
