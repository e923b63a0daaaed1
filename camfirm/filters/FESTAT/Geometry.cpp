/*
 * Converts windows given in input pixels into the regions and cell sizes that the statistics
 * hardware counts, one axis at a time. A window is taken relative to the crop, multiplied by the
 * axis's factor, and then rounded, cut or moved by the rule of its kind, before both axes are
 * joined into corners; ToInput goes the other way. The results depend on the crop, scale, shift
 * and maximum held in the axes, so those must be set before a window is asked for.
 */
#include "camfirm/filters/FESTAT/Geometry.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace festat {
namespace {

using Pixels = std::int64_t;

constexpr Pixels kLeastWindow = 8;  // input pixels
// Must be a power of two, since Down clears the low bits with a mask. Down(7) is 4 and Up(5) is 8.
constexpr Pixels kGrain = 4;        // statistics pixels

constexpr Pixels Down(Pixels value) { return value & ~(kGrain - 1); }
constexpr Pixels Up(Pixels value) { return Down(value + kGrain - 1); }
constexpr Pixels Positive(Pixels value) { return std::max<Pixels>(value, 0); }

Span Horizontal(const sBTRect& rect) { return {rect.x, rect.width}; }
Span Vertical(const sBTRect& rect) { return {rect.y, rect.height}; }

sBTRect RectOf(Span x, Span y) {
  const auto pixels = [](Pixels value) { return Saturate<std::uint32_t>(value); };
  return {pixels(x.start), pixels(y.start), pixels(x.length), pixels(y.length)};
}

// The second corner is exclusive. A negative length counts as 0, so the region comes out empty
// rather than inverted.
sBTRegion Corners(Span x, Span y) {
  const auto pixels = [](Pixels value) { return Saturate<std::uint16_t>(value); };
  return {pixels(x.start), pixels(y.start), pixels(x.start + Positive(x.length)), pixels(y.start + Positive(y.length))};
}

// With a crop of 1000 pixels from 100, a span from 50 to 250 becomes 0 to 150. One wholly before
// the crop becomes its first 8 pixels, and one wholly behind it the last 8. Positive covers a crop
// shorter than 8 pixels, whose upper bound is negative.
Span IntoCrop(const Axis& axis, Span span) {
  const Pixels start = Positive(Clamp<Pixels>(span.start - axis.cropStart, 0, axis.cropLength - kLeastWindow));
  return {start, Clamp<Pixels>(span.End() - axis.cropStart, kLeastWindow, axis.cropLength) - start};
}

// Start and end are scaled separately, so adjoining requests still adjoin afterwards. At half
// scale without a crop, 3 to 8 becomes 1 to 4, where scaling the length of 5 alone would give 2. A
// start beyond the limited end gives a negative length, which the callers treat as 0.
Span RegionSpan(const Axis& axis, Span span) {
  const Pixels start = axis.Scaled(Positive(span.start - axis.cropStart));
  Pixels end = std::max(span.End() - axis.cropStart, kLeastWindow);
  if (axis.cropLength) end = std::min<Pixels>(end, axis.cropLength);
  return {start, axis.Limited(axis.Scaled(Saturate<std::uint16_t>(end))) - start};
}

Span ScaledSpan(const Axis& axis, Span span) { return {axis.Scaled(span.start), axis.Scaled(span.length)}; }

// Without a frame size there is no edge to cut at.
Span CutAt(Pixels edge, Span span) {
  if (edge < kGrain) return span;
  // Leaves room for one grain before the edge: with the edge at 100, a length of 10 from 98
  // becomes 4 from 96.
  const Pixels start = std::min(edge - kGrain, span.start);
  return {start, std::min(span.length, edge - start)};
}

Span AlignedSpan(const Axis& axis, Span span) {
  const Pixels frame = axis.Scaled(axis.Reference());
  const Pixels start = Down(axis.Scaled(span.start));
  // In a frame of 100, a length of 10 from 50 becomes 12 from 48. A start beyond the frame leaves
  // length 0.
  const Pixels length = Positive(std::min(frame - start, Up(axis.Scaled(span.length))));
  return {std::min(start, Down(frame - length)), length};
}

struct FocusMargins {
  Pixels reserve;  // what the length leaves free behind the start
  Pixels before;
  Pixels after;
};
constexpr FocusMargins kFocusMarginsX = {24, 12, 12};
constexpr FocusMargins kFocusMarginsY = {8, 4, 58};

// A window that starts within the reserve keeps its length and is moved back.
Span FocusSpan(const Axis& axis, Span span, const FocusMargins& margins, bool frameKnown) {
  const Pixels frame = axis.Scaled(axis.Reference());
  const Pixels wanted = Down(axis.Scaled(span.start));
  // On the x axis with a frame of 1000, a start of 100 leaves room for 876 pixels. A start of 980
  // gives -4, so a length of 64 is kept whole and the window moves to 924, ending 12 pixels before
  // the edge.
  const Pixels room = frame - wanted - margins.reserve;
  const Pixels length = room < 0 ? Up(axis.Scaled(span.length)) : std::min(room, Up(axis.Scaled(span.length)));
  const Pixels start = std::max(wanted, margins.before);
  // The far limit is applied last, so it wins over the margin before the window. Positive holds a
  // window that is too long for the frame at 0.
  return {frameKnown ? Positive(std::min(start, Down(frame - length - margins.after))) : start, length};
}

sBTRegion WithinMargins(const Geometry& geometry, const sBTRect& request, const FocusMargins& x,
                        const FocusMargins& y) {
  const sBTRect window = geometry.AdjustWindowForPreISPCrop(request);
  const bool frameKnown = geometry.x.Reference() && geometry.y.Reference();
  return Corners(FocusSpan(geometry.x, Horizontal(window), x, frameKnown),
                 FocusSpan(geometry.y, Vertical(window), y, frameKnown));
}

struct Division {
  Span span;
  std::uint32_t cell;
};

Division Divide(const Axis& axis, Span request, std::uint32_t cell, Pixels grain, Pixels least) {
  const Span span = RegionSpan(axis, request);
  // The number of cells comes from input pixels, their size from statistics pixels. If 310
  // statistics pixels are left for 10 cells, a grain of 4 makes each 28 wide and the region 280;
  // the remainder is dropped.
  const Pixels count = Quotient(request.length, cell);
  const Pixels size = std::max(Positive(Quotient(span.length, count)) / grain * grain, least);
  return {{span.start, count * size}, static_cast<std::uint32_t>(size)};
}

Cells CellsOf(const Division& x, const Division& y) { return {Corners(x.span, y.span), {x.cell, y.cell}}; }

// Moves a division back that reaches beyond the input.
Division PulledIn(const Axis& axis, Division division) {
  const Pixels limit = ShiftRight<std::uint32_t>(axis.maximum ? axis.maximum : axis.input, axis.shift);
  if (division.span.End() <= limit) return division;
  // With a limit of 320, a division from 200 to 360 is moved to 160. One longer than the limit is
  // cut to it, with its cell size unchanged.
  const Pixels start = Positive(limit - division.span.length);
  return {{start, limit - start}, division.cell};
}

}  // namespace

std::uint32_t Axis::Factor() const { return ShiftRight(scale, shift); }

std::uint32_t Axis::Unscaled(std::uint32_t pixels) const {
  return static_cast<std::uint32_t>(Quotient(std::uint64_t{pixels} << 16, Factor()));
}

std::uint32_t Axis::Limited(std::uint32_t pixels) const {
  return maximum ? std::min(pixels, ShiftRight<std::uint32_t>(maximum, shift)) : pixels;
}

void Geometry::CropSet(const sBTRect& crop) {
  x.cropStart = crop.x;
  y.cropStart = crop.y;
  x.cropLength = crop.width;
  y.cropLength = crop.height;
}

sBTRect Geometry::AdjustWindowForPreISPCrop(const sBTRect& window) const {
  // A crop with the size of the input counts as none, whatever its origin.
  const bool cropped = x.cropLength && y.cropLength && (x.cropLength != x.input || y.cropLength != y.input);
  return cropped ? RectOf(IntoCrop(x, Horizontal(window)), IntoCrop(y, Vertical(window))) : window;
}

sBTRegion Geometry::Region(const sBTRect& request) const {
  // RegionSpan subtracts the crop's origin itself, so the request must not pass through
  // AdjustWindowForPreISPCrop first.
  return Corners(RegionSpan(x, Horizontal(request)), RegionSpan(y, Vertical(request)));
}

sBTRegion Geometry::AEWindow(const sBTRect& request) const {
  const sBTRect window = AdjustWindowForPreISPCrop(request);
  const auto cut = [](const Axis& axis, Span span) {
    return CutAt(Down(axis.Scaled(axis.Reference())), ScaledSpan(axis, span));
  };
  return Corners(cut(x, Horizontal(window)), cut(y, Vertical(window)));
}

sBTRegion Geometry::AWBWindow(const sBTRect& request) const {
  const sBTRect window = AdjustWindowForPreISPCrop(request);
  return Corners(ScaledSpan(x, Horizontal(window)), ScaledSpan(y, Vertical(window)));
}

sBTRegion Geometry::AlignedAWBWindow(const sBTRect& request) const {
  sBTRect window = AdjustWindowForPreISPCrop(request);
  if (y.cropLength) window.height = std::min(window.height, y.cropLength * 9 / 10);
  return Corners(AlignedSpan(x, Horizontal(window)), AlignedSpan(y, Vertical(window)));
}

sBTRegion Geometry::MovedInWindow(const sBTRect& request) const { return WithinMargins(*this, request, {}, {}); }

sBTRegion Geometry::AFWindow(const sBTRect& request) const {
  return WithinMargins(*this, request, kFocusMarginsX, kFocusMarginsY);
}

sBTRect Geometry::InsideInput(const sBTRect& programmed) const {
  const auto cut = [](const Axis& axis, Span span) {
    return CutAt(Down(ShiftRight(axis.Reference(), axis.shift)), span);
  };
  return RectOf(cut(x, Horizontal(programmed)), cut(y, Vertical(programmed)));
}

sBTRect Geometry::ToInput(const sBTRect& programmed) const {
  // Scaling drops fractions, so a round trip can lose a pixel: at half scale 3 becomes 1 and comes
  // back as 2.
  return {x.cropStart + x.Unscaled(programmed.x), y.cropStart + y.Unscaled(programmed.y), x.Unscaled(programmed.width),
          y.Unscaled(programmed.height)};
}

Cells Geometry::Tiles(const sBTRect& request, sRectSize tile) const {
  return CellsOf(Divide(x, Horizontal(request), tile.width, kGrain, 0),
                 Divide(y, Vertical(request), tile.height, kGrain, 0));
}

Cells Geometry::Thumbnail(const sBTRect& request, sRectSize step) const {
  constexpr Pixels kEven = 2, kLeastStepX = 16, kLeastStepY = 2;
  // The least sizes can make the cells reach past the input, so both divisions are pulled in.
  return CellsOf(PulledIn(x, Divide(x, Horizontal(request), step.width, kEven, kLeastStepX)),
                 PulledIn(y, Divide(y, Vertical(request), step.height, kEven, kLeastStepY)));
}

Cells Geometry::LocalHistogram(const sBTRect& request, sRectSize block) const {
  return CellsOf(Divide(x, Horizontal(request), block.width, 1, 0), Divide(y, Vertical(request), block.height, 1, 0));
}

sBTRegion CentreHalf(const sBTRegion& region) {
  const std::uint32_t width = region.x1 - region.x0, height = region.y1 - region.y0;
  return {region.x0 + width / 4, region.y0 + height / 4, region.x0 + 3 * width / 4, region.y0 + 3 * height / 4};
}

}  // namespace festat
