// Shows the host what the last scan measured.

#include <algorithm>

#include "camfirm/bases/FocusDebugSections.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sAFMetaData.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/FE/FEStats.h"

using namespace af;

namespace {

// Calls `visit` with each window that is in use, and its place among those.
template <typename Visit>
void ForUsedWindows(const FrameScores& frame, Visit visit) {
  // The place counts used windows alone, because the score rows in the history are packed that way
  // while the host's tables are indexed by window. With windows 0, 3 and 5 in use, visit gets (0,
  // 0), (3, 1) and (5, 2). This matches the packing in ComputeWeightedAFScore, so both must go
  // through the windows in ascending order.
  std::uint32_t place = 0;
  for (std::uint32_t window = 0; window < kWindows; ++window)
    if (frame.used[window]) visit(window, place++);
}

void ShapeReport(const CurveShape& shape, sFocusDebugStepSize& report) {
  std::ranges::copy(shape.positions, report.positions);
  std::ranges::copy(shape.differences, report.differences);
  report.notConvex = shape.notConvex;
  report.slopeTurned = shape.slopeTurned;
  // The report keeps its measures in a plain array, so the order of the list below fixes which
  // slot holds which: lead, then second, then excess.
  sFocusDebugStepSize::Measure* out = report.measures;
  for (const CurveShape::Measure* measure : {&shape.lead, &shape.second, &shape.excess}) {
    out->values = measure->values;
    out->slope = measure->slope;
    out->curvature = measure->curvature;
    out->previousSlope = measure->previousSlope;
    out->previousCurvature = measure->previousCurvature;
    ++out;
  }
  report.score = shape.score;
  report.previousScore = shape.previousScore;
  report.largestScore = shape.largestScore;
  report.scoreDifference = shape.scoreDifference;
}

// The element type comes from the destination alone, so a braced list of bools or mixed integers
// converts to it. The length is deduced from both arguments, so a list that doesn't match the
// destination's size fails to compile.
template <typename T, std::size_t n>
void Put(T (&to)[n], const std::type_identity_t<T> (&values)[n]) {
  std::ranges::copy(values, to);
}

}  // namespace

// Besides answering the caller, this stores the duration in scanDurationUs_, which CbafDebugFill
// later reports. The debug section therefore shows the duration as of the last call here.
void CAFAFE::GetAFScanTimes(std::uint64_t* start, std::uint64_t* end, std::uint32_t* durationUs) {
  *start = scanStartTime_;
  *end = scanEndTime_;
  *durationUs = scanDurationUs_ = ClockToMicroSecondConvert(static_cast<std::uint32_t>(scanEndTime_ - scanStartTime_));
}

// The caller's arrays must have room for kSteps entries. Positions are written just for the steps
// counted, and scores just for windows marked valid; the other entries keep what the caller had in
// them.
void CAFAFE::ScanHistoryGet(std::uint32_t* count, std::uint16_t* positions, sCIspAFScoreHistory* history) const {
  const std::uint32_t steps = *count = std::min(scan_.stepCount, kSteps);
  std::copy_n(scan_.positions, steps, positions);
  // The flag is set for every window, used or not, since it tells the reader which score rows were
  // written.
  for (std::uint32_t window = 0; window < kWindows; ++window) history->windows[window].valid = frame_.used[window];
  ForUsedWindows(frame_, [&](std::uint32_t window, std::uint32_t place) {
    for (std::uint32_t step = 0; step < steps; ++step)
      history->windows[window].scores[step] = history_.Window(step, place);
  });
}

void CAFAFE::GetScanHistoryMetaData(sCIspMetaDataSharedAF* host) const {
  if (!host) return;
  const std::uint32_t steps = std::min(scan_.stepCount, kReportedSteps);
  // The full step count is reported although scores stop at kReportedSteps, so a reader must limit
  // it before using it as an index.
  host->scanSteps = scan_.stepCount;
  // Copies all the reported slots, including those past the last step taken.
  std::copy_n(scan_.positions, kReportedSteps, host->scanPositions);
  // The loop below writes just the used windows and the measured steps, so without clearing,
  // scores of an earlier scan would remain in the other slots.
  RecordClear(host->scanWindowScores);
  RecordClear(host->scanScores);
  for (std::uint32_t step = 0; step < steps; ++step) {
    host->scanScores[step] = scan_.scores[step].weighted;
    ForUsedWindows(frame_, [&](std::uint32_t window, std::uint32_t place) {
      host->scanWindowScores[window][step] = history_.Window(step, place);
    });
  }

  // The matrix search results are copied whatever the step count is, so they are filled even when
  // no step was recorded.
  const MatrixFocusDebug& debug = search_.debug;
  std::ranges::copy(debug.peaks, host->matrixPeaks);
  host->matrixResult = debug.result;
  host->matrixWindowCount = debug.windowCount;
  host->matrixSelectedWindow = debug.selectedWindow;
  std::ranges::copy(debug.windows, host->matrixWindows);
  std::ranges::copy(debug.weights, host->matrixWeights);
  std::ranges::copy(debug.valid, host->matrixValid);
}

void CAFAFE::GetNewStatsScanHistoryMetaData(const sAFHostSections& host, const sAFMetaData& lastResult,
                                            const sOneShotOptions& options) const {
  // The detailed sections draw on per-step filter and tile records, so nothing is written unless
  // the history is of the long kind.
  if (!host.af || !history_.IsLong()) return;
  if (host.cbafDebug) {
    CbafDebugFill(*host.cbafDebug, lastResult, options);
    // Tile histories are reported only with edge rejection on; the flag arrives in
    // CbafHistoriesFill as `tiles`.
    CbafHistoriesFill(*host.cbafDebug, options.edgeReject);
  }
  if (host.blurDebug && options.blurM) BlurDebugFill(*host.blurDebug);
}

void CAFAFE::CbafDebugFill(sCIspMetaDataSharedCBAFDebug& debug, const sAFMetaData& lastResult,
                           const sOneShotOptions& options) const {
  debug.scanStartTime = scanStartTime_;
  debug.scanEndTime = scanEndTime_;
  debug.scanDurationUs = scanDurationUs_;
  debug.flashOneShot = oneShot_.flash;
  Put(debug.options, {options.multiFilter, options.adaptive, options.direction});
  // The first three flags compare one value with different starts, so at most one of them is set;
  // the fourth is independent of them.
  Put(debug.jitterFlags, {jitter_.start == Jitter::kFromLowEnd, jitter_.start == Jitter::kFromHighEnd,
                          jitter_.start == Jitter::kContinue, jitter_.reused});
  debug.jitterStep = jitter_.step;
  debug.jitterDuration = jitter_.duration;
  debug.jitterGradients = vote_.gradients;
  debug.jitterFalling = vote_.falling;
  debug.jitterRising = vote_.rising;

  // The host gets these as a bare array, so their order is part of the interface.
  const int table[] = {steps_.minimum,   steps_.middle,    steps_.maximum,
                       steps_.increment, steps_.direction, steps_.current};
  std::ranges::copy(table, debug.stepTable);
  debug.fallingCount = steps_.fallingCount;
  debug.fallingLimit = steps_.fallingLimit;
  debug.reduced = steps_.reduced;
  debug.peakPassed = steps_.peakPassed;
  Put(debug.stepParameters, steps_.parameters);
  debug.blurStep = steps_.blurStep;
  ShapeReport(steps_.focus, debug.focusStepSize);
  ShapeReport(steps_.blur, debug.blurStepSize);

  debug.scanGravity = scan_.gravity;
  debug.filterScores = frame_.whole.filter;
  debug.recordedFilterScores = settled_.scores.filter;
  debug.recordedPosition = settledPosition_;
  Put(debug.lastResult,
      {lastResult.targetPosition, lastResult.moveSeq, lastResult.oneShotState, lastResult.peakTrackingState});
  debug.tileObjectValid = stats_->denseRoiValid;
  debug.tileCounts = stats_->roiSubCount;
  Put(debug.tileGrid, {stats_->denseX0, stats_->denseY0, stats_->denseX1, stats_->denseY1, stats_->denseTileWidth,
                       stats_->denseTileHeight});
  debug.scanSteps = scan_.stepCount;
  // A fixed number of slots is copied; scanSteps tells how many of them belong to the scan.
  std::copy_n(scan_.positions, kFocusDebugSteps, debug.scanPositions);
}

void CAFAFE::CbafHistoriesFill(sCIspMetaDataSharedCBAFDebug& debug, bool tiles) const {
  RecordClear(debug.windowHistory);
  RecordClear(debug.filterHistory);
  RecordClear(debug.wordHistory);
  RecordClear(debug.filterCurves);
  RecordClear(debug.jitterScores);
  // Without tiles this table is neither cleared nor filled, so it keeps its former contents.
  if (tiles) RecordClear(debug.tileHistory);

  for (std::uint32_t step = 0; step < std::min(scan_.stepCount, kFocusDebugSteps); ++step) {
    const DetailScores& detail = history_.Step(step);
    // The axes change here: the history is indexed by place and then filter, the host's tables by
    // filter, window and step.
    ForUsedWindows(frame_, [&](std::uint32_t window, std::uint32_t place) {
      debug.windowHistory[window][step] = history_.Window(step, place);
      for (std::uint32_t f = 0; f < kFilters; ++f)
        debug.filterHistory[f][window][step] = detail.windows.filter[place][f];
      for (std::uint32_t i = 0; i < kWindowWords; ++i)
        debug.wordHistory[i][window][step] = detail.windows.words[place][i];
    });
    // The curves hold the score of the whole frame at each step, while the tile rows below keep
    // each object's tiles apart, up to the tile count of the current frame.
    for (std::uint32_t f = 0; f < kFilters; ++f) {
      debug.filterCurves[f][step] = scan_.scores[step].filter[f];
      for (std::uint32_t object = 0; tiles && object < kObjects; ++object)
        for (std::uint32_t tile = 0; tile < frame_.tileCount[object]; ++tile)
          debug.tileHistory[f][step][tile][object] = detail.tiles[object].filter[tile][f];
    }
  }
  // Probes are separate from the scan's steps, so all of them are copied whatever the step count,
  // and just for the two main filters.
  ForUsedWindows(frame_, [&](std::uint32_t window, std::uint32_t place) {
    for (std::uint32_t probe = 0; probe < kProbes; ++probe)
      for (std::uint32_t i : {0, 1})
        debug.jitterScores[i][probe][window] = history_.Probe(probe).windows.filter[place][kMainFilters[i]];
  });
}

// Reports a single object, the one in blurObject_, which indexes the step records and the probe
// records alike.
void CAFAFE::BlurDebugFill(sCIspMetaDataSharedBlurAFDebug& debug) const {
  debug.object = blurObject_;
  RecordClear(debug.tileHistory);
  RecordClear(debug.curves);
  // Steps beyond the scan's count or the table's length are skipped, and stay zero from the
  // clearing above.
  for (std::uint32_t step = 0; step < std::min(scan_.stepCount, kFocusDebugSteps); ++step) {
    debug.tileHistory[step] = history_.Step(step).blur[blurObject_].tile;
    debug.curves[step] = history_.Step(step).blur[blurObject_].mean;
  }
  // Every probe is written here, so these two tables aren't cleared first.
  for (std::uint32_t probe = 0; probe < kProbes; ++probe) {
    debug.jitterTiles[probe] = history_.Probe(probe).blur[blurObject_].tile;
    debug.jitterMeans[probe] = history_.Probe(probe).blur[blurObject_].mean;
  }
  debug.lineSlope = steps_.lineSlope;
  debug.lineIntercept = steps_.lineIntercept;
  debug.crossing = steps_.crossing;
  debug.blurStep = steps_.blurStep;
  ShapeReport(steps_.blur, debug.stepSize);
}
