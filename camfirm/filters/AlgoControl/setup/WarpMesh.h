#pragma once

#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/AlgoControl/Routing.h"

class CISPBESProcDrv;

namespace algoctl {

struct Frame;

constexpr std::uint32_t kWarpFeedsScaler = 1 << 2, kWarpOff = 1 << 13;  // bits of the main scaler's control word
constexpr float kGdcStrengthWithDepth = 0.5f;                           // of the super-wide camera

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

// The same for a region of the frame's back-end input.
sGdcMetaInfo GdcGeometryOf(const Frame& frame, const sBTRect& region, sRectSize size, bool still);
// Compares the crop, the region and the output size.
bool IsSameGeometry(const sGdcMetaInfo& a, const sGdcMetaInfo& b);

void MainScalerSourceSet(CISPBESProcDrv& drv, CIspHWRegConfigTq11& image, InputSelect source, std::uint32_t warpBits);

// Notes what the main scaler warps for this frame. A change asks for a new mesh, and a new strength of correction.
void UpdateGDCMetaInfo(const Frame& frame, const sBTRect& region, sRectSize size);

}  // namespace algoctl
