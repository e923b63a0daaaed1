#pragma once

#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/common/misc/Rectangles.h"

namespace algoctl {

struct Frame;

// The sensor's `crop` becomes the scaler's `input`, whose `region` becomes the `output`.
inline sGdcMetaInfo GdcGeometry(const sBTRect& crop, const sBTRect& region, sRectSize input, sRectSize output,
                                sRectSize sensor) {
  sGdcMetaInfo g;
  g.cropX = crop.x;
  g.cropY = crop.y;
  g.cropW = crop.width;
  g.cropH = crop.height;
  g.regionX = region.x;
  g.regionY = region.y;
  g.regionW = region.width;
  g.regionH = region.height;
  g.inW = input.width;
  g.inH = input.height;
  g.outW = output.width;
  g.outH = output.height;
  g.sensorW = sensor.width;
  g.sensorH = sensor.height;
  return g;
}

// Notes what the main scaler warps for this frame. A change asks for a new mesh, and a new strength of correction.
void UpdateGDCMetaInfo(const Frame& frame, const sBTRect& region, sRectSize size);

}  // namespace algoctl
