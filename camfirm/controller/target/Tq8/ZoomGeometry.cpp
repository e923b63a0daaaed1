#include "camfirm/controller/target/Tq8/ZoomGeometry.h"

#include <algorithm>
#include <optional>

#include "camfirm/common/math/Arithmetic.h"

namespace dsc {
namespace {

using std::max;
using std::min;
using std::uint32_t;

constexpr uint32_t k1x = kZoom1x;
constexpr uint32_t kPerMille = 1000;
constexpr sRectSize kMinWorkBox = {1088, 832};
constexpr float kScalerHeadroom = 1.05f;

// One direction of a rectangle.
struct Span {
  uint32_t start;
  uint32_t length;
};
Span Horizontal(const sBTRect& rect) { return {rect.x, rect.width}; }
Span Vertical(const sBTRect& rect) { return {rect.y, rect.height}; }
sBTRect Rect(Span x, Span y) { return {x.start, y.start, x.length, y.length}; }

uint32_t Even(uint32_t value) { return RoundDown(value, 2); }
uint32_t Less(uint32_t value, uint32_t amount) { return value > amount ? value - amount : 0; }
uint32_t Round(float value) { return RoundAway<uint32_t>(value); }
float Ratio(uint32_t a, uint32_t b) { return Quotient(static_cast<float>(a), static_cast<float>(b)); }
float Times(float factor, uint32_t value) { return factor * static_cast<float>(value); }
uint32_t Over(uint32_t value, uint32_t zoom) { return Quotient(value * k1x, zoom); }

uint32_t Zoomed(uint32_t length, uint32_t zoom, uint32_t unit, uint32_t least) {
  return max(RoundDown(Over(length, zoom), unit), least);
}
Span Centred(Span in, uint32_t length) { return {in.start + Less(in.length, length) / 2, length}; }

class BoundingBox {
 public:
  void Add(bool wanted, const sBTRect& rect) {
    if (wanted)
      box_ = box_ ? Rect(Join(Horizontal(*box_), Horizontal(rect)), Join(Vertical(*box_), Vertical(rect))) : rect;
  }
  sBTRect Or(const sBTRect& fallback) const { return box_.value_or(fallback); }

 private:
  static Span Join(Span a, Span b) {
    const uint32_t start = min(a.start, b.start);
    return {start, max(a.start + a.length, b.start + b.length) - start};
  }
  std::optional<sBTRect> box_;
};

Span Grown(Span span, uint32_t least) {
  return span.length >= least ? span : Span{Less(span.start, (least - span.length) / 2), least};
}

// The aligned span around `inner` within `length`; all of it if `inner` starts in the first unit or `unit` is 0.
Span Aligned(Span inner, uint32_t unit, uint32_t length) {
  if (unit == 0 || inner.start < unit) return {0, length};
  const uint32_t start = RoundDown(inner.start, unit);
  return {start, min(RoundUp(inner.start + inner.length - start, unit), Less(length, start))};
}

sBTRect AlignmentAround(const sDSCChannelInfo& info, const sBTRect& inner, const sBTRect& sensor) {
  const sCropOption& option = info.zoom.option;
  const bool vertically = option.fesAlign && info.lensShading.mode == 0;
  return Rect(Aligned(Horizontal(inner), option.fesAlign ? option.fesAlignX : 0, sensor.width),
              Aligned(Vertical(inner), vertically ? option.fesAlignY : 0, sensor.height));
}

// The sensor crops symmetrically, or not at all if `unit` is 0.
Span SensorSpan(uint32_t start, uint32_t limit, uint32_t unit, uint32_t whole) {
  const uint32_t margin = unit ? RoundDown(min(start, limit), unit) : 0;
  return {margin, Less(whole, 2 * margin)};
}

void MoveBack(sBTRect& rect, uint32_t x, uint32_t y) {
  rect.x = Less(rect.x, x);
  rect.y = Less(rect.y, y);
}

// The front-end scaler may get half of the sensor's columns, and crops before and after it are then in halved columns.
sBTRect InSensorColumns(const sDSCChannelInfo& info, const sBTRect& rect) {
  const std::uint8_t shift = info.fes.sideBySideShift;
  return {rect.x << shift, rect.y, rect.width << shift, rect.height};
}
sBTRect InScalerColumns(const sDSCChannelInfo& info, const sBTRect& rect) {
  const std::uint8_t shift = info.fes.sideBySideShift;
  return {rect.x >> shift, rect.y, rect.width >> shift, rect.height};
}

sBTRect RawFrame(const sDSCChannelInfo& info) {
  return {0, 0, info.configuration.rawWidth, info.configuration.rawHeight};
}

// One direction of the cascade. The first scaler makes an image that serves the wider of the two outputs, and each
// output is a centred part of it. The main output's buffers take the whole image, so it is no larger than they are. Nor
// is it larger than the first scaler's crop, unless the main output is.
struct CascadeAxis {
  uint32_t crop0, size0;            // the first scaler's crop and the main output's size
  uint32_t reference0, reference1;  // the crops at 1x
  uint32_t size1;
  uint32_t second0Max;  // how much larger than the main output its buffers are
  uint32_t unit;
  bool mainEnabled;

  struct Result {
    uint32_t intermediate;
    Span window0, crop1;
  };

  Result Solve(uint32_t& zoom0, uint32_t& zoom1) const {
    const uint32_t first = Over(reference0, crop0);
    const uint32_t second0 = mainEnabled ? max(min(Over(zoom0, first), second0Max), k1x) : k1x;
    const uint32_t second1 = max(Over(zoom1, first), k1x);
    const uint32_t middle = mainEnabled ? min(RoundDown(second0 * size0 / k1x, unit), max(crop0, size0)) : crop0;
    const uint32_t window = mainEnabled ? min(Zoomed(middle, second0, 2, size0), middle) : middle;
    const uint32_t reference = Round(Times(Ratio(reference0, size0), Over(reference1, first)) * Ratio(middle, crop0));
    zoom0 = second0 * first / k1x;
    zoom1 = second1 * first / k1x;
    // The reference and the crop are kept inside the intermediate image, which is all that the second scaler can read.
    return {middle, Centred({0, middle}, window),
            Centred({0, middle}, min(Zoomed(min(reference, middle), second1, unit, size1), middle))};
  }
};

struct RequestScale {
  explicit RequestScale(const sDSCRequestFrame& frame)
      : x(Ratio(frame.domain.width, frame.width)), y(Ratio(frame.domain.height, frame.height)) {}
  float x, y;  // sensor pixels for one pixel of a request
};

uint32_t Unscaled(uint32_t length, float scale) { return Round(Quotient(static_cast<float>(length), scale)); }
uint32_t SizeUnit(const sDSCChannelInfo& info) { return info.fes.sideBySide ? 4 : 2; }
sRectSize MinScalerSize(const sDSCChannelInfo& info) {
  return {kMinFESSize.width << info.fes.sideBySide, kMinFESSize.height << info.fes.sideBySide};
}

// Enlarges a size to the minimum, and keeps its aspect.
sRectSize AtLeast(sRectSize size, sRectSize least, uint32_t unit) {
  const bool narrow = size.width < least.width, low = size.height < least.height;
  if (!narrow && !low) return size;
  if (size.width == 0 || size.height == 0) return {max(size.width, least.width), max(size.height, least.height)};
  const float aspect = Ratio(size.width, size.height);
  const bool byHeight = narrow && low ? Ratio(least.width, size.width) <= Ratio(least.height, size.height) : low;
  if (byHeight) return {RoundUp(Round(Times(aspect, least.height)), unit), least.height};
  return {least.width, RoundUp(Unscaled(least.width, aspect), unit)};
}

Span ResizedInside(Span span, uint32_t length, uint32_t whole) {
  length = min(length, whole);
  return {min(Less(span.start + span.length / 2, length / 2), whole - length), length};
}

}  // namespace

ZoomShares ZoomSplit(const sMaxZoomFactor& limits, uint32_t common, uint32_t main, uint32_t scl1) {
  ZoomShares shares;
  shares.fes = {min<uint32_t>(common, limits.fesHorizontal), min<uint32_t>(common, limits.fesVertical)};
  for (uint32_t i = 0; i < 2; ++i) {
    const uint32_t zoom = min<uint32_t>(i == OUTPUT_MAIN ? main : scl1, limits.output[i]);
    shares.bes[i] = {min<uint32_t>(Over(zoom, shares.fes.x), limits.besHorizontal[i]),
                     min<uint32_t>(Over(zoom, shares.fes.y), limits.besVertical[i])};
  }
  return shares;
}

sBTRect BackEndCrop(const sDSCChannelInfo& info, uint32_t index, Zoom2D zoom, uint32_t widthUnit, bool withinScaler) {
  const sDSCOutput& output = info.output[index];
  sBTRect reference = output.crop1x;
  if (withinScaler) {
    reference.width = min<uint32_t>(reference.width, info.fes.width);
    reference.height = min<uint32_t>(reference.height, info.fes.height);
  }
  const uint32_t width = min(Zoomed(reference.width, zoom.x, widthUnit, output.width), reference.width);
  const uint32_t height = min(Zoomed(reference.height, zoom.y, 2, output.height), reference.height);
  return Rect(Centred(Horizontal(reference), width), Centred(Vertical(reference), height));
}

void CascadeCrops(const sDSCChannelInfo& info, Zoom2D (&zoom)[2], sDSCCrops* crops) {
  const sDSCOutput &main = info.output[OUTPUT_MAIN], &scl1 = info.output[OUTPUT_SCL1];
  const Zoom2D wider = scl1.configured ? Zoom2D{min(zoom[0].x, zoom[1].x), min(zoom[0].y, zoom[1].y)} : zoom[0];
  const sBTRect crop = BackEndCrop(info, OUTPUT_MAIN, wider, 4, info.fes.cropActive);
  // The image stands in the middle of a buffer, which ends with the padding rows below the output.
  const uint32_t rows = min(main.bufferHeight, main.height + 2 * main.paddingRows);
  const uint32_t room = min(Over(main.bufferWidth, main.width), Over(rows, main.height));
  // The host crops the second output in the main output's picture. A crop as long as the front-end scaler's picture is
  // not the host's, and means the whole, even if the main output is larger.
  const sRectSize picture = info.fes.WholeSize();
  const auto inMain = [](uint32_t length, uint32_t whole, uint32_t size) {
    return length == whole ? max(length, size) : length;
  };
  const sRectSize second = {inMain(scl1.crop1x.width, picture.width, main.width),
                            inMain(scl1.crop1x.height, picture.height, main.height)};
  const auto x =
      CascadeAxis{crop.width, main.width, main.crop1x.width, second.width, scl1.width, room, 4, main.configured}.Solve(
          zoom[0].x, zoom[1].x);
  const auto y =
      CascadeAxis{crop.height, main.height, main.crop1x.height, second.height, scl1.height, room, 2, main.configured}
          .Solve(zoom[0].y, zoom[1].y);
  crops->bes[0] = crop;
  crops->size[0] = {x.intermediate, y.intermediate};
  crops->window[0] = Rect(x.window0, y.window0);
  crops->bes[1] = Rect(x.crop1, y.crop1);
  crops->size[1] = {scl1.width, scl1.height};
  crops->window[1] = {0, 0, scl1.width, scl1.height};
}

void FrontEndZoom(const sDSCChannelInfo& info, Zoom2D zoom, const SensorCropRules& rules, sDSCCrops* crops) {
  const sCropOption& option = info.zoom.option;
  const sBTRect& whole = info.fes.crop1x;
  sBTRect fes = Rect(Centred(Horizontal(whole), Zoomed(whole.width, zoom.x, 2, info.fes.width)),
                     Centred(Vertical(whole), Zoomed(whole.height, zoom.y, 2, info.fes.height)));
  fes = InSensorColumns(info, fes);
  sBTRect sensor = RawFrame(info);
  if (option.enable && fes.y >= option.sensorAlignY) {
    const auto margin = [](Span span, uint32_t length) {
      return min(span.start, Less(length, span.start + span.length));
    };
    sensor = Rect(SensorSpan(margin(Horizontal(fes), sensor.width), rules.maxX, option.sensorAlignX, sensor.width),
                  SensorSpan(margin(Vertical(fes), sensor.height), rules.maxY, option.sensorAlignY, sensor.height));
    sensor.height = RoundUp(sensor.height, 4);
    if (rules.keep) sensor = info.zoom.sensorCrop;
  }
  MoveBack(fes, sensor.x, sensor.y);
  const sBTRect align = AlignmentAround(info, fes, sensor);
  MoveBack(fes, align.x, align.y);
  fes.width = min(fes.width, Less(align.width, fes.x));
  fes.height = min(fes.height, Less(align.height, fes.y));
  crops->sensor = sensor;
  crops->fesAlign = align;
  crops->fes = InScalerColumns(info, fes);
  crops->ycc = info.ycc.crop;
}

void FrontEndEnclose(const sDSCChannelInfo& info, bool cascade, bool at1x, const SensorCropRules& rules,
                     sDSCCrops* crops) {
  const sCropOption& option = info.zoom.option;
  const bool used[2] = {cascade || info.output[OUTPUT_MAIN].configured,
                        !cascade && info.output[OUTPUT_SCL1].configured};
  BoundingBox scalers, all;
  for (uint32_t i = 0; i < 2; ++i) scalers.Add(used[i], crops->bes[i]);
  all.Add(true, scalers.Or(InScalerColumns(info, RawFrame(info))));
  all.Add(info.ycc.configured, info.ycc.crop);
  all.Add(at1x, InScalerColumns(info, RawFrame(info)));
  sBTRect box = InSensorColumns(info, all.Or({}));
  box = Rect(Grown(Horizontal(box), kMinWorkBox.width), Grown(Vertical(box), kMinWorkBox.height));

  Span x = Horizontal(RawFrame(info)), y = Vertical(RawFrame(info));
  if (option.enable && box.x >= option.sensorAlignX) {
    x = SensorSpan(box.x, rules.maxX, option.sensorAlignX, x.length);
    x.length = max(x.length, box.width);
    if (rules.keep) x = Horizontal(info.zoom.sensorCrop);
  }
  if (option.enable && box.y >= option.sensorAlignY) {
    y = SensorSpan(box.y, rules.maxY, option.sensorAlignY, y.length);
    y.length = RoundUp(max(y.length, box.height), 4);
    if (rules.keep) y = Vertical(info.zoom.sensorCrop);
  }
  crops->sensor = Rect(x, y);
  MoveBack(box, x.start, y.start);
  const sBTRect align = crops->fesAlign = AlignmentAround(info, box, crops->sensor);
  crops->fes = InScalerColumns(info, {0, 0, align.width, align.height});

  const sBTRect cut = InScalerColumns(info, {x.start + align.x, y.start + align.y, 0, 0});
  for (uint32_t i = 0; i < 2; ++i)
    if (used[i]) MoveBack(crops->bes[i], cut.x, cut.y);
  crops->ycc = info.ycc.crop;
  MoveBack(crops->ycc, cut.x, cut.y);
  if (info.ycc.compressed) {
    crops->ycc.x = RoundDown(crops->ycc.x, kYCCCropUnit.width);
    crops->ycc.y = RoundDown(crops->ycc.y, kYCCCropUnit.height);
  }
}

void ResidualsSet(uint32_t zoom, const ZoomShares& shares, sDSCCrops* crops) {
  const std::uint64_t wanted = std::uint64_t{zoom} * k1x * k1x;
  for (uint32_t i = 0; i < 2; ++i)
    crops->residual[i] =
        static_cast<std::uint16_t>(max(Quotient(wanted, std::uint64_t{shares.bes[i].x} * shares.fes.x),
                                       Quotient(wanted, std::uint64_t{shares.bes[i].y} * shares.fes.y)));
}

sBTRect OutputWindow(const sDSCOutput& output, uint32_t residual, bool shrinks) {
  if (!shrinks || residual <= k1x) return {output.originX, output.originY, output.width, output.height};
  const auto part = [=](uint32_t whole) {
    return Centred({0, whole}, Clamp(RoundUp(QuotientUp(whole * k1x, residual), 2), 2u, whole));
  };
  return Rect(part(output.width), part(output.height));
}

bool HasCropRequest(const sDSCChannelInfo& info) {
  return info.output[OUTPUT_MAIN].request.requested || info.output[OUTPUT_SCL1].request.requested ||
         info.ycc.request.requested;
}

ScalerFit FitScaler(const sDSCChannelInfo& info) {
  BoundingBox requests;
  for (const sDSCCropRequest& request :
       {info.output[OUTPUT_MAIN].request, info.output[OUTPUT_SCL1].request, info.ycc.request})
    requests.Add(request.requested, request.area);
  const sBTRect wanted = requests.Or({});

  const RequestScale scale(info.requestFrame);
  const auto onSensor = [](Span span, uint32_t origin, float factor) {
    return Span{max(Even(origin + Round(Times(factor, span.start))), origin), Even(Round(Times(factor, span.length)))};
  };
  const sBTRect& domain = info.requestFrame.domain;
  BoundingBox covered;
  covered.Add(true,
              Rect(onSensor(Horizontal(wanted), domain.x, scale.x), onSensor(Vertical(wanted), domain.y, scale.y)));
  covered.Add(info.output[OUTPUT_CAPTURE].cropSet, info.output[OUTPUT_CAPTURE].crop);
  covered.Add(info.ycc.captureCropSet, info.ycc.captureCrop);
  const sBTRect crop = covered.Or({});

  const uint32_t unit = SizeUnit(info);
  const sRectSize needed = {RoundUp(max(wanted.width, Unscaled(crop.width, scale.x)), unit),
                            RoundUp(max(wanted.height, Unscaled(crop.height, scale.y)), unit)};
  const sRectSize size = AtLeast(needed, MinScalerSize(info), unit);
  if (size == needed) return {size, crop};
  const sBTRect& sensor = info.configuration.sensor;
  return {size,
          Rect(ResizedInside(Horizontal(crop), Even(Saturate<uint32_t>(Times(scale.x, size.width))),
                             sensor.width >> info.fes.sideBySideShift),
               ResizedInside(Vertical(crop), Even(Saturate<uint32_t>(Times(scale.y, size.height))), sensor.height))};
}

sBTRect RequestInScaler(const sDSCChannelInfo& info, const sBTRect& request, sRectSize unit) {
  const RequestScale scale(info.requestFrame);
  const auto origin = [](uint32_t domain, float offset, Span crop, uint32_t output) {
    const auto inCrop = static_cast<float>(Less(domain + Saturate<uint32_t>(offset), crop.start));
    return Saturate<uint32_t>(Quotient(inCrop, Ratio(crop.length, output)));
  };
  const sBTRect& domain = info.requestFrame.domain;
  return {RoundDown(origin(domain.x, Times(scale.x, request.x), Horizontal(info.fes.crop), info.fes.width), unit.width),
          RoundDown(origin(domain.y, Times(scale.y, request.y), Vertical(info.fes.crop), info.fes.height), unit.height),
          request.width, request.height};
}

sRectSize MaxScalerSize(const sDSCChannelInfo& info) {
  const RequestScale scale(info.requestFrame);
  const auto most = [](uint32_t length, float factor) {
    return uint32_t{RoundAway<std::uint16_t>(Quotient(static_cast<float>(length), factor) * kScalerHeadroom)};
  };
  const sBTRect& sensor = info.configuration.sensor;
  sRectSize size = {most(sensor.width >> info.fes.sideBySideShift, scale.x), most(sensor.height, scale.y)};
  if (const sRectSize least = MinScalerSize(info); size.width < least.width || size.height < least.height) size = least;
  return {RoundUp(size.width, SizeUnit(info)), RoundUp(size.height, SizeUnit(info))};
}

sBTRect OnSensor(const sDSCChannelInfo& info, const sBTRect& rect) {
  const sDSCFrontEndScaler& fes = info.fes;
  return {(fes.crop.x + Quotient(fes.crop.width * rect.x, fes.width)) << fes.sideBySideShift,
          fes.crop.y + Quotient(fes.crop.height * rect.y, fes.height),
          Quotient(rect.width * fes.crop.width, fes.width) << fes.sideBySideShift,
          Quotient(rect.height * fes.crop.height, fes.height)};
}

sBTRect InWholeFrame(const sDSCChannelInfo& info, const sBTRect& rect) {
  sBTRect whole = OnSensor(info, rect);
  whole.x += info.zoom.sensorCrop.x + info.fes.align.x;
  whole.y += info.zoom.sensorCrop.y + info.fes.align.y;
  return whole;
}

sBTRect PartOf(const sBTRect& whole, const sCIspRectNormalized& window) {
  return {whole.x + whole.width * window.x / kPerMille, whole.y + whole.height * window.y / kPerMille,
          whole.width * window.width / kPerMille, whole.height * window.height / kPerMille};
}

}  // namespace dsc
