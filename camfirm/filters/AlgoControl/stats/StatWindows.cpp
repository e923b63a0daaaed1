// The AF and AWB windows that the host sets, the floating window, and the windows of a bracketed capture.

#include "camfirm/bases/sMetaData.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"

using namespace algoctl;

namespace {

constexpr std::uint32_t kCentreColumns = 5, kCentreRows = 3;
constexpr std::uint32_t kRoiCells = 4;  // in each direction, for the other regions of interest
constexpr std::uint32_t kLastAfWindow = kFEStatsAFWindows - 1;

}  // namespace

void CAlgoControl::ConfigAWBWindow(const StatUnit& unit, std::uint16_t window, const sBTRect& rect) {
  const auto [x, y, width, height] = AwbWindowPlace(unit.stat, rect);
  if (!width || !height) return;
  unit.drv.AWBAEWindowCongfig(window, x, y, x + width, y + height);
  unit.drv.AWBAECongfig(window, true);
  unit.header.awbWindowSize[window] = sFEStatsSize::Of(width, height);
}

void CAlgoControl::ConfigAFWindow(const StatUnit& unit, std::uint16_t window, const sBTRect& rect) {
  const auto [x, y, width, height] = AfWindowPlace(unit.stat, rect);
  unit.drv.AFWindowCongfig(window, x, y, x + width, y + height);
  unit.header.afWindowSize[window] = sFEStatsSize::Of(width, height);
  unit.header.afWindowX[window] = x;
  unit.header.afWindowY[window] = y;
}

void CAlgoControl::DenseGridUpdate(const StatUnit& unit, const sBTRegion& region, std::uint32_t bottomMin) {
  if (!unit.HasAfTiles()) return;
  const sBTRegion centre = CentreHalf(region);
  ConfigDenseAFTile(unit, region, std::max(centre.y1, bottomMin));
  MapAFRoi2DenseAFTileGrid(unit, kRoiCentre, centre, kCentreColumns, kCentreRows);
  std::ranges::fill(unit.header.denseRoiValid, 0);
  unit.header.denseRoiValid[kRoiCentre] = 1;
}

void CAlgoControl::DenseRoiSet(const StatUnit& unit, DenseRoi roi, const sBTRegion& region) {
  MapAFRoi2DenseAFTileGrid(unit, roi, region, kRoiCells, kRoiCells);
  std::ranges::fill(unit.header.denseRoiValid, 0);
  unit.header.denseRoiValid[kRoiCentre] = unit.header.denseRoiValid[roi] = 1;
}

// The first window starts the dense grid afresh. The last one completes a matrix of windows, which is mapped onto it.
void CAlgoControl::DenseGridFollowWindow(const StatUnit& unit, std::uint16_t window) {
  const sBTRegion dense = GetAdjustedPreISPCropInput(unit.stat);
  if (!unit.HasAfTiles() || !HasArea(dense)) return;
  if (window == 0) return DenseGridUpdate(unit, dense);
  if (window != kLastAfWindow || !HasArea(unit.stat.afWindow[window])) return;

  const sBTRegion first = unit.AfWindowCorners(0), last = unit.AfWindowCorners(kLastAfWindow);
  const sBTRegion matrix = {first.x0, first.y0, last.x1, last.y1};
  if (!HasArea(matrix)) return;
  if (CentreHalf(dense).y1 < matrix.y1) DenseGridUpdate(unit, dense, matrix.y1);
  DenseRoiSet(unit, kRoiWindows, matrix);
}

void CAlgoControl::UpdateAFWindow(const StatUnit& unit, std::uint16_t window, const sBTRect& rect) {
  StatInstance& stat = unit.stat;
  const bool faceInForce = stat.IsFaceWindowInForce();
  stat.afWindow[window] = rect;
  ConfigAFWindow(unit, window, rect);
  DenseGridFollowWindow(unit, window);
  if (window == stat.af4fdWindowIndex) {
    stat.af4fdWindow = unit.AfWindow(window);
    if (!faceInForce) stat.af4fdSavedWindow = stat.af4fdWindow;
  }
  if (window == stat.floatingWindowIndex) stat.floatingWindowCopy = stat.floatingWindow = unit.AfWindow(window);
}

void CAlgoControl::ConfigAF4Floating(const StatUnit& unit, const sBTRect& rect) {
  const std::uint16_t window = unit.header.floatWindowIndex = unit.stat.floatingWindowIndex;
  unit.header.floatWindowSize = {};
  if (window == kFEStatsNoWindow) return;
  ConfigAFWindow(unit, window, rect);
  unit.header.floatWindowSize = DecimatedSize(unit.stat, rect);
  unit.drv.AFCongfig(window, HasArea(rect));
  unit.header.afWindowOn[window] = HasArea(rect);
}

// A bracket borrows the windows from its first frame to the frame after its last. A still may take several passes, each
// of which comes here.
void CAlgoControl::ConfigAFWindow4BracketCapture(const StatUnit& unit, const sMetaData& meta) {
  StatInstance& stat = unit.stat;
  const bool inBracket = meta.ae.bktValid;
  if (inBracket && !std::exchange(stat.bracketWindowsSaved, true))
    for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window)
      stat.savedAfWindows[window] = {unit.header.afWindowOn[window] != 0, unit.AfWindow(window)};

  const bool cutOff = !inBracket && stat.bracketWindowsSaved;
  if (std::exchange(stat.bracketRestorePending, false) || cutOff) {
    stat.bracketAFWindow = {};
    RestoreAFStatWindows(unit);
    stat.bracketAFConfigured = stat.bracketWindowsSaved = false;
    return;
  }
  for (std::uint16_t window = 0; inBracket && window < kFEStatsAFWindows; ++window) {
    ConfigAFWindow(unit, window, stat.bracketAFWindow[window]);
    unit.AfWindowEnable(window, stat.bracketAFWindow[window] != sBTRect{});
  }
  stat.bracketRestorePending = inBracket && meta.ae.bktLast;
}

void CAlgoControl::RestoreAFStatWindows(const StatUnit& unit) {
  for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window) {
    const SavedAfWindow& saved = unit.stat.savedAfWindows[window];
    ConfigAFWindow(unit, window, saved.window);
    unit.AfWindowEnable(window, saved.enabled);
  }
}
