#include "camfirm/filters/Algorithm/3A/Focus/FocusRegions.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

namespace af {
namespace {

constexpr std::uint32_t kPerMille = 1000;
constexpr std::int32_t kRegionColours[] = {8, 13, 17};
constexpr std::uint32_t kInset = 10;  // pixels

sBTRect Mapped(const RegionFrame& frame, eProcWindowDomain from, eProcWindowDomain to, sBTRect rect) {
  if (const CProcWindowService* windows = CProcWindowService::instance)
    windows->MapAbsoluteRect(frame.channel, from, to, &rect, &rect, frame.meta.frameNumber, false);
  return rect;
}

sRectSize OutputSize(const RegionFrame& frame, eProcWindowSize stage) {
  const CProcWindowService* windows = CProcWindowService::instance;
  return windows ? *windows->ProcWindowOutputSizeGet(frame.channel, stage, frame.meta.frameNumber) : sRectSize{};
}

// Undoes the decimation and scaling of the statistics' input.
sBTRect OnSensor(const RegionFrame& frame, std::int32_t x, std::int32_t y, sFEStatsSize size) {
  const _FE_3A_Stats_Tq11& s = frame.statistics;
  const bool scaled = frame.meta.frontEndStatistics;
  const auto undo = [&](float value, std::uint8_t shift, std::uint32_t scale) {
    const float pixels = std::ldexp(value, shift);
    return static_cast<std::uint32_t>(
        Saturate<std::int32_t>((scaled ? Quotient(pixels, scale / 65536.0f) : pixels) + 0.5f));
  };
  return Mapped(frame, scaled ? PROC_DOMAIN_SENSOR_CROP : PROC_DOMAIN_FES_ALIGN, PROC_DOMAIN_SENSOR,
                {undo(x, s.decimationShiftX, s.scaleX), undo(y, s.decimationShiftY, s.scaleY),
                 undo(size.width, s.decimationShiftX, s.scaleX), undo(size.height, s.decimationShiftY, s.scaleY)});
}

sBTRect WindowOnSensor(const RegionFrame& frame, std::uint32_t window) {
  const _FE_3A_Stats_Tq11& s = frame.statistics;
  return OnSensor(frame, s.afWindowX[window], s.afWindowY[window], s.afWindowSize[window]);
}

sCIspRectNormalized Thousandths(const sBTRect& rect, sRectSize whole, double rounding = 0) {
  const auto of = [&](std::uint32_t value, std::uint32_t size) {
    return Saturate<std::uint16_t>(Quotient<double>(static_cast<std::int32_t>(value) * 1000.0, size) + rounding);
  };
  return {of(rect.x, whole.width), of(rect.y, whole.height), of(rect.width, whole.width),
          of(rect.height, whole.height)};
}

sCIspRectNormalized UnlessEmpty(const sCIspRectNormalized& rect) {
  return rect.width != 0 && rect.height != 0 ? rect : sCIspRectNormalized{};
}

}  // namespace

void FocusRegions::ComputeFocusRoi(const RegionFrame& frame, bool followsPdaf, CAFAFE& driver) {
  const _FE_3A_Stats_Tq11& s = frame.statistics;
  const bool face = s.faceAfWindowIndex != kFEStatsNoWindow && s.faceAfWindowExtent.Word() != 0;
  const std::uint16_t floating = s.floatWindowIndex;
  if (face || (followsPdaf && floating < kWindows && s.floatWindowSize.Word() != 0)) {
    prevFocusRoi_ = face ? OnSensor(frame, s.faceAfWindowOrigin[0], s.faceAfWindowOrigin[1], s.faceAfWindowExtent)
                         : OnSensor(frame, s.afWindowX[floating], s.afWindowY[floating], s.floatWindowSize);
    std::ranges::fill(focusRoiRects_, prevFocusRoi_);
    return;
  }

  // A start resets every weight, so a window also needs a size to count.
  std::uint8_t weights[kWindows];
  driver.GetWindowWeight(weights);
  sBTRegion box = {INT32_MAX, INT32_MAX, 0, 0};
  for (std::uint32_t window = 0; window < kWindows; ++window) {
    if (weights[window] == 0 || s.afWindowSize[window].Word() == 0) continue;
    const sBTRect rect = WindowOnSensor(frame, window);
    box = {std::min(box.x0, rect.x), std::min(box.y0, rect.y), std::max(box.x1, rect.x + rect.width),
           std::max(box.y1, rect.y + rect.height)};
  }
  const sBTRect focused = focusRoiRects_[kFocused] = {box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0};
  if (std::exchange(prevFocusRoi_, focused) != focused) driver.MatrixModeWindowIDReset();
  const std::int32_t chosen = driver.MatrixModeWindowIDGet();
  focusRoiRects_[kChosenWindow] = chosen == CAFAFE::kNoWindow ? sBTRect{} : WindowOnSensor(frame, chosen);
  focusRoiRects_[kSpare] = {};
}

sCIspRectNormalized FocusRegions::InThousandths(const RegionFrame& frame, std::uint32_t region) const {
  return Thousandths(focusRoiRects_[region], OutputSize(frame, PROC_SIZE_SENSOR), 0.5);
}

void FocusRegions::UpdatePyrAFWin(const RegionFrame& frame, bool withPyramid, sCIspMetaDataSharedAF* host) {
  const _FE_3A_Stats_Tq11& s = frame.statistics;
  const sRectSize sensor = OutputSize(frame, PROC_SIZE_SENSOR), pyramid = OutputSize(frame, PROC_SIZE_THUMBNAIL);
  std::uint32_t used = 0;
  for (std::uint32_t window = 0; window < kWindows; ++window) {
    const sBTRect rect = s.afWindowSize[window].Word() != 0 ? WindowOnSensor(frame, window) : sBTRect{};
    if (host) host->windowTable[window] = Thousandths(rect, sensor);
    afWindowTable_[window] = pyramidWindows_[window] = {};
    if (window == s.floatWindowIndex || s.afWindowSize[window].Word() == 0) continue;
    ++used;
    afWindowTable_[window] = UnlessEmpty(Thousandths(rect, sensor));
    if (withPyramid)
      pyramidWindows_[window] =
          UnlessEmpty(Thousandths(Mapped(frame, PROC_DOMAIN_SENSOR, PROC_DOMAIN_THUMBNAIL, rect), pyramid));
  }

  constexpr std::uint32_t kLast = kWindows - 1;
  const bool face = s.faceAfWindowSize.Word() != 0;
  layoutAltRoi_ = face && s.faceAfWindowIndex < kWindows;
  layoutFifteen_ = !face && used == kWindows - 1;
  layoutFullWindow_ = !face && used == kWindows && s.afWindowX[kLast] + s.afWindowSize[kLast].width > s.afWindowX[0] &&
                      s.afWindowY[kLast] + s.afWindowSize[kLast].height > s.afWindowY[0];
}

void FocusRegions::WindowsReport(sAFMetaData& result) const {
  result.topWindowY = kPerMille;
  for (std::uint32_t window = 0; window < kWindows; ++window) {
    if (afWindowTable_[window].width != 0)
      result.topWindowY = std::min<std::uint32_t>(result.topWindowY, afWindowTable_[window].y);
    result.pyrWinX[window] = pyramidWindows_[window].x;
    result.pyrWinY[window] = pyramidWindows_[window].y;
    result.pyrWinW[window] = pyramidWindows_[window].width;
    result.pyrWinH[window] = pyramidWindows_[window].height;
  }
  result.pyrLayoutFlags[0] = layoutFifteen_;
  result.pyrLayoutFlags[1] = layoutAltRoi_;
  result.pyrLayoutFlags[2] = layoutFullWindow_;
}

// An empty region is drawn just inside the one before it, so that every colour shows.
bool RecordFocusRoi(const RegionFrame& frame, const sCIspRectNormalized (&regions)[FocusRegions::kRegions]) {
  const sRectSize sensor = OutputSize(frame, PROC_SIZE_SENSOR), shown = OutputSize(frame, PROC_SIZE_MAIN);
  if (!CROIService::instance || sensor.width == 0 || shown.width == 0 || shown.height == 0) return false;
  const auto pixels = [](std::uint32_t part, std::uint32_t size) { return (part * size + kPerMille / 2) / kPerMille; };
  const float width = shown.width, height = shown.height;

  sROIDisplayNode node = {
      .timeCode = IspTimeStampGet(frame.channel), .frameNumber = frame.meta.frameNumber, .entries = {}};
  sBTRect previous;
  for (std::uint32_t i = 0; i < std::size(regions); ++i) {
    const sCIspRectNormalized& region = regions[i];
    sBTRect rect = Mapped(frame, PROC_DOMAIN_SENSOR, PROC_DOMAIN_MAIN,
                          {pixels(region.x, sensor.width), pixels(region.y, sensor.height),
                           pixels(region.width, sensor.width), pixels(region.height, sensor.height)});
    if (rect.width == 0 || rect.height == 0) {
      if (previous.width <= 2 * kInset || previous.height <= 2 * kInset) continue;
      rect = {previous.x + kInset, previous.y + kInset, previous.width - 2 * kInset, previous.height - 2 * kInset};
    }
    previous = rect;
    node.entries[node.count++] = {{rect.x / width, rect.y / height, rect.width / width, rect.height / height},
                                  kRegionColours[i]};
  }
  CROIService::instance->DisplaySetNode(frame.channel, DISPLAY_CONTRAST_FOCUS, node);
  return true;
}

}  // namespace af
