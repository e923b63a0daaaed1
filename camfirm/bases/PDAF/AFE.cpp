// The extraction unit estimates the phase at every site of one window, and writes its estimates to memory.

#include <algorithm>

#include "camfirm/bases/PDAF/PDC.h"
#include "camfirm/bases/PDAF/PDPFields.h"
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/Arithmetic.h"

namespace PDAF::ISP {
namespace {

constexpr RegisterField kHorizontalOn = FieldBit(0), kVerticalOn = FieldBit(1), kPairs = FieldBits(2, 3),
                        kFixedMode = FieldBits(4, 5), kAltMode = FieldBit(6);
constexpr RegisterField kColumn = FieldBits(0, 12), kRow = FieldBits(16, 28), kByte = FieldBits(0, 7),
                        kHalfWord = FieldBits(0, 15);
constexpr int kLineReach = 17, kAltLineReach = 9;  // rows that the vertical filter reads beyond its pixel

void PointSet(std::uint32_t& word, int x, int y) { word = kRow.With(kColumn.With(word, x), y); }

void AxisLimit(int& low, int& high, int limit, int origin, int step) {
  if (limit == 0 || high - low <= limit) return;
  low = origin + Quotient((low + high - limit) / 2 - origin, step) * step;
  high = low + limit;
}

// All coordinates are relative to the read-out's origin.
struct Window {
  int x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  FocusLayout layout;

  int Sites(bool horizontal) const {
    int sites = 0;
    for (const auto& [type, grid] : layout.Used())
      sites += IsHorizontal(type) == horizontal ? grid.countX * grid.countY : 0;
    return sites;
  }
};

// Leaves `window` as it is if no whole cell of the focus grid lies within the limits.
void WindowChoose(const SensorDescr& descr, const AFE::Input& input, const Rect* roi, Vector2 largest, Window& window) {
  int left = input.x + input.marginX, right = input.x + input.width - input.marginX;
  int top = input.y + input.marginY, bottom = input.y + input.height - input.marginY;
  if (roi) {
    left = std::max(left, roi->x);
    top = std::max(top, roi->y);
    if (roi->w >= 1) right = std::min(right, roi->x + roi->w);
    if (roi->h >= 1) bottom = std::min(bottom, roi->y + roi->h);
  }
  const Grid& cells = descr.focusGrid;
  if (Grid::SnapRect(cells, left, top, right, bottom)) return;
  AxisLimit(left, right, largest.x, cells.x, cells.stepX);
  AxisLimit(top, bottom, largest.y, cells.y, cells.stepY);
  FocusLayout::Crop(descr.focusLayout, left, top, right, bottom, window.layout);
  FocusLayout::Sort(window.layout);
  window.x0 = left - input.x;
  window.y0 = top - input.y;
  window.x1 = right - input.x;
  window.y1 = bottom - input.y;
  for (auto& [type, grid] : window.layout.Used()) {
    grid.x += window.x0;
    grid.y += window.y0;
  }
}

void VerticalWindowSet(AFE& afe, const Window& window, int siteWidth) {
  const auto lastRow = [](const Grid& grid) { return grid.y + (grid.countY - 1) * grid.stepY; };
  const Grid *first = nullptr, *last = nullptr;
  for (const auto& [type, grid] : window.layout.Used()) {
    if (IsHorizontal(type) || siteWidth == 0 || (siteWidth == 2 && type != kV1)) continue;
    if (!first) first = &grid;
    if (!last || lastRow(grid) > lastRow(*last)) last = &grid;
  }
  const int none = window.Sites(false) ? -1 : 0;
  PointSet(afe.vWindow0, first ? first->x : none, first ? first->y - kLineReach : none);
  PointSet(afe.vWindow1, last ? last->x + (last->countX - 1) * last->stepX : none,
           last ? lastRow(*last) + kLineReach : none);
  FieldSet(afe.vStep, kColumn, first ? first->stepX : none);
}

void LevelsSet(AFE& afe, const AFE::Input& input) {
  const auto clip = [&](int white) {
    return (std::min<int>(input.level, 4096) * (white - (input.blackLevel >> 4)) + 2048) >> 12;
  };
  FieldSet(afe.clip0, FieldBits(0, 11), 1);
  FieldSet(afe.clip0, FieldBits(16, 27), clip(4092));
  FieldSet(afe.clip1, FieldBits(0, 11), clip(4088));
}

void CoefficientsSet(AFE& afe, const SensorDescr& descr, std::uint32_t strength, int siteWidth) {
  constexpr LinearPoint kScale[] = {{0, 2}, {5, 1.9}, {10, 1.8}, {15, 1.5}};
  constexpr std::uint32_t kPairScale = 29;
  constexpr float kGainUnit = 0.5847953;  // 1 / 1.71
  const float offset = descr.params[SensorDescr::kPhaseOffset];
  const auto offsetTap = [](float value) { return RoundAway<std::int8_t>(64 * -0.25f * value); };
  const std::uint8_t gainTap = RoundAway<std::uint8_t>(64 * descr.params[SensorDescr::kPhaseGain] * kGainUnit);
  for (int i = 0; i < 4; ++i) {
    const int tap = offsetTap(siteWidth != 1 && i < 2 ? offset - 1 : offset);
    FieldSet(afe.coefA[i], kByte, tap);
    FieldSet(afe.coefC[i], kByte, tap);
    FieldSet(afe.coefB[i], kByte, gainTap);
    FieldSet(afe.coefD[i], kByte, gainTap);
  }
  FieldSet(afe.unity, FieldBits(0, 8), 128);
  FieldSet(afe.shift, kByte, 16);
  const float scale = LinearInterp(kScale, std::size(kScale), 1.5f * strength);
  FieldSet(afe.scaleQ4, kByte, siteWidth == 1 ? Saturate<std::uint8_t>(16 * scale + 0.5f) : kPairScale);
}

void NoiseSet(AFE& afe, const std::uint32_t* noiseTable) {
  const std::uint32_t least = std::max(noiseTable[0], 1u);
  FieldSet(afe.norm0, kHalfWord, least < 2 ? 0xFFFF : 65536 / least);
  for (int i = 0; i < kNoiseTableEntries; ++i)
    FieldSet(afe.invNoise[i], kHalfWord, noiseTable[i] <= least ? 0xFFFF : least * 65536 / noiseTable[i]);
}

}  // namespace

void AFE::Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable) {
  const SensorDescr& descr = *sensor.descr;
  const int siteWidth = SiteWidth(descr.pixelPattern);
  const bool unbinned = input.binX == 1 && input.binY == 1;
  Window full, window;
  if (unbinned) WindowChoose(descr, input, nullptr, {}, full);
  if (unbinned && input.extract)
    WindowChoose(descr, input, &input.roi, descr.tuning.RoiLimitFor(input.altMode).maxSize, window);

  FieldSet(control, kHorizontalOn, window.Sites(true) != 0);
  FieldSet(control, kVerticalOn, window.Sites(false) != 0);
  FieldSet(control, kPairs, siteWidth != 1 ? kPairs.Max() : 0);
  FieldSet(control, kFixedMode, 1);
  FieldSet(control, kAltMode, input.altMode != 0);
  const auto aligned = [&](int x) { return input.alignment ? x - x % input.alignment : x; };
  PointSet(window0, aligned(window.x0), window.y0);
  PointSet(window1, aligned(window.x1), window.y1);
  VerticalWindowSet(*this, window, siteWidth);
  LevelsSet(*this, input);
  CoefficientsSet(*this, descr, input.strength, siteWidth);
  NoiseSet(*this, noiseTable);

  StreamLayout& stream = streamLayout = {};
  const std::uint32_t sites = input.streams ? window.Sites(true) + window.Sites(false) : 0;
  stream.size = QuotientUp(sites * input.bytesPerSite, input.granule) * input.granule;
  if (stream.size) {
    stream.lineCode = input.altMode ? kAltLineReach : kLineReach;
    stream.x0 = window.x0;
    stream.y0 = window.y0;
    stream.x1 = window.x1;
    stream.y1 = window.y1;
    stream.stepX = descr.focusGrid.stepX;
    stream.stepY = descr.focusGrid.stepY;
    stream.EntriesSet(window.layout);
  }
  stream.fullX0 = full.x0;
  stream.fullY0 = full.y0;
  stream.fullX1 = full.x1;
  stream.fullY1 = full.y1;
  stream.ReadOutSet({input.x, input.y, input.width, input.height}, input.binX, input.binY);
}

void AFE::GenBypass() {
  control &= ~(kHorizontalOn.Mask() | kVerticalOn.Mask());
  PointSet(window0, 0, 0);
  PointSet(window1, 0, 0);
  streamLayout.size = 0;
}

}  // namespace PDAF::ISP
