#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/VisionTypes.h"

class CISPVisionResDrv;

namespace algoctl {

struct Drivers;

// The vision pipe scales in two stages: its front end by powers of two, and its resizer by what is left.
struct VisionScaling {
  eVisionDrvPreDownSize DownSize() const { return shiftX || shiftY ? VISION_DOWNSIZE_BAYER : VISION_DOWNSIZE_OFF; }
  // Programs the second stage. `input` is the size before the first.
  void WriteTo(CISPVisionResDrv& resizer, sRectSize input, sRectSize output) const;

  std::uint8_t shiftX = 0;
  std::uint8_t shiftY = 0;
  bool halveWidth = false;  // before the shifts, for a line that is too long for the front end
  sBTRect crop;             // what the resizer takes, after the first stage
};

// For the largest centred part of a raw image that has the output's aspect ratio. With `force` both shifts are at
// least 1.
VisionScaling RawScalingOf(sRectSize input, sRectSize output, bool force);
// For a crop of a processed picture.
VisionScaling DepthScalingOf(sRectSize input, const sBTRect& crop, sRectSize output);

// Has the vision pipe scale a crop of a processed picture. Its input size is set apart.
void PictureScale(const Drivers& drv, sRectSize input, const sBTRect& crop, sRectSize output);

}  // namespace algoctl
