#pragma once

#include <cstdint>

#include "camfirm/common/controller/target/sDSCChannelInfo.h"

// What a zoom factor comes to, from the sensor to the outputs. Each crop refers to the result of the stage before it.
struct sDSCCrops {
  sBTRect sensor;
  sBTRect fesAlign;
  sBTRect fes;
  sBTRect bes[2];
  sBTRect ycc;
  sRectSize size[2];  // what each back-end scaler produces; only a zoom by output fills in this and the next
  sBTRect window[2];  // the part of that which goes out
  std::uint16_t residual[2] = {kZoom1x, kZoom1x};  // what is left to zoom, by output
};

// The arithmetic of digital zoom. Factors are in 1/1024, and all divisions truncate and give 0 for a divisor of 0.
namespace dsc {

inline constexpr sRectSize kMinFESSize = {544, 416};  // twice as much side by side
inline constexpr sRectSize kYCCCropUnit = {32, 8};    // of the origin, where the YCC output wants alignment

struct Zoom2D {
  std::uint32_t x = kZoom1x;
  std::uint32_t y = kZoom1x;
};

// The share of a zoom that each scaler takes.
struct ZoomShares {
  Zoom2D fes;
  Zoom2D bes[2];
};

// What limits the crops in front of the front-end scaler.
struct SensorCropRules {
  std::uint16_t maxX = 0xffff;
  std::uint16_t maxY = 0xffff;
  bool keep = false;  // the sensor's crop must stay as it is
};

// The front-end scaler zooms as far as `common` and its limits allow, and the back-end scalers do the rest.
ZoomShares ZoomSplit(const sMaxZoomFactor& limits, std::uint32_t common, std::uint32_t main, std::uint32_t scl1);
// The centred crop of a back-end scaler, which is never smaller than its output unless the whole picture is.
sBTRect BackEndCrop(const sDSCChannelInfo& info, std::uint32_t output, Zoom2D zoom, std::uint32_t widthUnit,
                    bool withinScaler);
// Both back-end scalers when the second reads the first one's result. `zoom` returns the factors achieved.
void CascadeCrops(const sDSCChannelInfo& info, Zoom2D (&zoom)[2], sDSCCrops* crops);
// The crops up to the front-end scaler when that scaler zooms.
void FrontEndZoom(const sDSCChannelInfo& info, Zoom2D zoom, const SensorCropRules& rules, sDSCCrops* crops);
// The same when it does not: they enclose the back-end crops in `crops`, which are then moved to the new origin. At
// zoom 1 they enclose the whole frame, whose pixels the host's next crop counts.
void FrontEndEnclose(const sDSCChannelInfo& info, bool cascade, bool at1x, const SensorCropRules& rules,
                     sDSCCrops* crops);
void ResidualsSet(std::uint32_t zoom, const ZoomShares& shares, sDSCCrops* crops);
// The centred part of an output that remains after the residual zoom.
sBTRect OutputWindow(const sDSCOutput& output, std::uint32_t residual, bool shrinks);

// The size and the crop of the front-end scaler that just cover the crops which the host has asked for.
struct ScalerFit {
  sRectSize size;
  sBTRect crop;
};
bool HasCropRequest(const sDSCChannelInfo& info);
ScalerFit FitScaler(const sDSCChannelInfo& info);
// A requested crop in the coordinates of the front-end scaler's output; its origin is a multiple of `unit`.
sBTRect RequestInScaler(const sDSCChannelInfo& info, const sBTRect& request, sRectSize unit);
sRectSize MaxScalerSize(const sDSCChannelInfo& info);

// Where a rectangle of the front-end scaler's output lies in the scaler's input frame, in sensor pixels.
sBTRect OnSensor(const sDSCChannelInfo& info, const sBTRect& rect);
// The same in the sensor's whole frame, whose pixels the statistics count.
sBTRect InWholeFrame(const sDSCChannelInfo& info, const sBTRect& rect);
// The part of `whole` that a window in thousandths names.
sBTRect PartOf(const sBTRect& whole, const sCIspRectNormalized& window);

}  // namespace dsc
