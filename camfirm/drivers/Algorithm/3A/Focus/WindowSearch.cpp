/*
 * Turns the score curves of a scan into one lens position, and tells when enough windows have
 * fallen from their peaks to stop early. The multi-window tensor and blur searches rate each
 * window, report and rank the results, then reduce the peaks to one position. The matrix search
 * takes a weighted percentile of the peaks, and the brovix search builds a single curve for the
 * frame. Curves live in two shared buffers, so one lasts only until its buffer is filled again.
 * Beside the returned position, fellBack, hasPeak and selectedWindow carry the outcome, though not
 * every search sets them.
 */
#include "camfirm/drivers/Algorithm/3A/Focus/WindowSearch.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace af {
namespace {

constexpr std::uint32_t kEdgeFilters = 4;  // with edge rejection, these count as main filters
constexpr std::uint32_t kBlurCurves = 3;   // the two sharpnesses, and the extent less the confidence
constexpr std::uint16_t kDarkLux = 3;
constexpr float kVoteDeviationMax = 50;  // lens positions
constexpr int kLowestPeak = 1, kLowestBlurPeak = 2;
constexpr double kMedian = 50;

// Orders by descending quality. This very pass decides which of several equal windows is selected.
template <typename Candidate>
void Rank(std::span<Candidate> candidates) {
  // Equals do not keep their order: qualities 5, 5, 9 of windows 0, 1, 2 end as windows 2, 1, 0,
  // where a stable sort would give 2, 0, 1.
  for (Candidate& a : candidates)
    for (Candidate& b : candidates)
      if (b.quality < a.quality) std::swap(a, b);
}

bool IsAtEdge(int peak, Positions positions) {
  // A maximum at either end may be just the end of a slope whose real peak lies outside the scan.
  return !positions.empty() && (peak == positions.front() || peak == positions.back());
}

struct DropTest {
  bool passed;
  std::uint32_t lastCount;  // of the last window
  std::uint64_t need;
};

// Counts, in each window's curve, the scores after its maximum that lie below the drop ratio.
template <typename Score>
DropTest DropsCount(const sAFMatrixModeConfig& config, std::uint32_t windows, const Scan& scan, Score score) {
  using T = decltype(score(0, 0));
  std::uint64_t total = 0, passed = 0;
  std::uint32_t drops = 0;
  for (std::uint32_t window = 0; window < windows; ++window) {
    T highest = 0;
    drops = 0;
    for (std::uint32_t step = 0; step < scan.positions.size(); ++step) {
      const T value = score(step, window);
      // A later score equal to the maximum restarts the count. Drops need not be consecutive: a
      // score that recovers above the ratio, but not to the maximum, leaves the count as it is.
      if (step == 0 || value >= highest) {
        highest = value;
        drops = 0;
      } else if (value * 64 < highest * config.dropRatio) {
        // The ratio is in 64ths of the maximum: at 48 and a maximum of 100, a score of 74 counts
        // (4736 < 4800) and 75 does not.
        ++drops;
      }
    }
    total += scan.weights[window];
    if (drops >= config.dropCount) passed += scan.weights[window];
  }
  // Windows vote by weight: with weights 1, 2, 1 and a percentile of 50, the window of weight 2
  // suffices alone, as 200 >= 200. A total weight of 0 passes too, as 0 >= 0.
  return {passed * 100 >= total * config.percentile, drops, total * config.percentile};
}

}  // namespace

template <typename Score>
std::span<std::uint64_t> WindowSearch::Gather(const Scan& scan, Score score) {
  // The returned span points into curve_, which the next call overwrites and which callers may
  // change in place.
  for (std::uint32_t step = 0; step < scan.positions.size(); ++step) curve_[step] = score(step);
  return {curve_, scan.positions.size()};
}

std::uint16_t WindowSearch::DefaultPosition() const {
  // A negative override means that none is set.
  return defaultOverride >= 0 ? defaultOverride : params.defaultPosition;
}

bool WindowSearch::IsValidQuality(double quality) const {
  // The limit is the contrast squared: a minimum of 10 demands a quality above 100.
  return quality > static_cast<double>(params.minimumContrast) * params.minimumContrast;
}

template <typename Score>
void WindowSearch::CurvesReport(std::uint32_t windows, const Scan& scan, Score score) {
  // Rows are packed by the actual number of steps, not by kPositions, so a reader has to index
  // with positionCount. selectedWindow is copied here and must be set before the call.
  const auto steps = std::min<std::uint32_t>(scan.positions.size(), sAFMatrixModeDebug::kPositions);
  debug.windowCount = windows;
  debug.positionCount = steps;
  debug.selectedWindow = selectedWindow;
  RecordClear(debug.positions);
  std::copy_n(scan.positions.begin(), steps, debug.positions);
  RecordClear(debug.curves);
  for (std::uint32_t window = 0; window < windows; ++window)
    for (std::uint32_t step = 0; step < steps; ++step) debug.curves[window * steps + step] = score(step, window);
}

// The matrix search

std::uint16_t WindowSearch::matrixFocusLensPosition(const Scan& scan) {
  // The defaulted comparison follows the order of the members, so the sort goes by peak first. The
  // weighted percentile depends on `peak` staying in front.
  struct Entry {
    std::uint16_t peak;
    std::uint8_t weight;
    std::uint8_t window;
    auto operator<=>(const Entry&) const = default;
  };
  const auto score = [&](std::uint32_t step, std::uint32_t window) { return scan.history.Window(step, window); };
  Entry entries[kWindows] = {};
  bool valid[kWindows] = {};
  std::uint32_t count = 0, total = 0;
  selectedWindow = kNone;
  // An empty curve has no minimum or maximum to take, and a single position has no contrast, so
  // with fewer than two positions no window becomes valid.
  for (std::uint8_t window = 0; window < scan.frame.usedCount && scan.positions.size() >= 2; ++window) {
    const Curve curve = Gather(scan, [&](std::uint32_t step) { return score(step, window); });
    const auto [lowest, highest] = std::ranges::minmax(curve);
    // The minimum is a percentage of the maximum: a curve from 150 to 200 passes a minimum of 20,
    // as 5000 > 4000. An all-zero curve fails, as 0 > 0 is false.
    valid[window] = (highest - lowest) * 100 > highest * params.minimumContrast;
    if (!valid[window]) continue;
    entries[count++] = {PeakPredict(curve, scan.positions), scan.weights[window], window};
    total += scan.weights[window];
  }
  fellBack = total == 0;
  // Valid windows that all have weight 0 end here too, and the debug record is left as it was.
  if (fellBack) return DefaultPosition();

  std::ranges::sort(std::span(entries, count));
  const Entry* chosen = entries;
  // For peaks 40, 60, 90 with weights 1, 2, 1 and a percentile of 50, the sum is 1 (100 < 200),
  // then 3 (300), so 60 is chosen. The second condition keeps the walk within the filled entries.
  for (std::uint32_t sum = chosen->weight; sum * 100 < total * params.percentile && chosen + 1 < entries + count;)
    sum += (++chosen)->weight;
  selectedWindow = chosen->window;

  debug.result = chosen->peak;
  for (std::uint32_t i = 0; i < kWindows; ++i) {
    debug.peaks[i] = entries[i].peak;
    debug.weights[i] = entries[i].weight;
    debug.windows[i] = entries[i].window;
    // Unused entries name window 0, which may itself be valid, hence the test of `i`.
    debug.valid[i] = i < count && valid[entries[i].window];
  }
  CurvesReport(scan.frame.usedCount, scan, score);
  return chosen->peak;
}

bool WindowSearch::matrixFocusEarlyOut(const Scan& scan) {
  const auto score = [&](std::uint32_t step, std::uint32_t window) { return scan.history.Window(step, window); };
  return DropsCount(params, scan.frame.usedCount, scan, score).passed;
}

std::uint16_t WindowSearch::brovixFocusLensPosition(const Scan& scan) {
  const std::size_t windows = scan.frame.usedCount;
  CLogger::Print("brovixrtFocusLensPosition running!\n");
  CLogger::Print("lensPositionCount = %zu, windowCount = %zu\n", scan.positions.size(), windows);
  // Each step is worth the mean of its windows without the largest, so one window that stands out
  // does not shape the curve: 10, 20, 90 gives 15. A single window gives 0 at each step.
  const Curve curve = Gather(scan, [&](std::uint32_t step) {
    unsigned long long others = 0;
    std::uint32_t largest = 0, largestWindow = 0;
    for (std::uint32_t window = 0; window < windows; ++window) {
      // This reads the long history, so it is zero until that is allocated.
      const std::uint32_t word = scan.history.Step(step).windows.words[window][0];
      others += word;
      if (word <= largest) continue;
      largest = word;
      largestWindow = window;
    }
    others -= largest;
    const unsigned long long mean = windows > 1 ? others / (windows - 1) : 0;
    CLogger::Print("lens position[%d] = %d, max_win_id = %d, max_maxval=%d, avg_maxval=%llu, sum_maxval= %llu\n", step,
                   scan.positions[step], largestWindow, largest, mean, others);
    return mean;
  });
  const int position = PeakPredictGauss(curve, scan.positions);
  CLogger::Print("final lens position = %d\n", position);
  return static_cast<std::uint16_t>(position);
}

// The tensor searches

// Chooses the filter with the clearest peak among the first `filters`. `score` takes a step and a filter.
template <typename Score>
WindowSearch::Candidate WindowSearch::Rate(std::uint32_t window, std::uint32_t filters, bool mainOnly, const Scan& scan,
                                           Score score) {
  std::uint64_t quality[kFilters] = {};
  int peak[kFilters] = {};
  for (std::uint32_t filter = 0; filter < filters; ++filter) {
    const std::span<std::uint64_t> curve = Gather(scan, [&](std::uint32_t step) { return score(step, filter); });
    // The peak is taken before the smoothing, which works on the same buffer, and the quality
    // after it.
    peak[filter] = PeakPredictGauss(curve, scan.positions);
    focusCurveSmooth(curve);
    // A rejected edge peak keeps its position with a quality of 0, so it can still be returned if
    // no filter does better.
    if (!scan.edgeReject || !IsAtEdge(peak[filter], scan.positions)) quality[filter] = focusCurveQualityCheck(curve);
  }
  for (std::uint32_t filter = 0; filter < kFilters; ++filter) debug.qualities[filter][window] = quality[filter];

  // With `mainOnly` the choice starts at the first main filter, or at filter 0 with edge
  // rejection, and ends before kEdgeFilters. On a tie, even of zeros, max_element takes the lowest
  // filter.
  const std::uint32_t first = mainOnly && !scan.edgeReject ? kMainFilters[0] : 0;
  const auto best = static_cast<std::uint32_t>(
      std::max_element(quality + first, quality + (mainOnly ? kEdgeFilters : filters)) - quality);
  return {window, best, peak[best], static_cast<double>(quality[best])};
}

// Takes the percentile of the peaks from `lowest` to 255; none counts as one peak at 0.
double WindowSearch::PeakPercentile(std::span<int> peaks, int lowest, double percent) {
  // This sorts the caller's peaks in place and uses blurCurve_ as scratch, so a blur curve held
  // there is lost.
  std::ranges::sort(peaks, std::greater());
  std::size_t kept = 0;
  blurCurve_[0] = 0;
  for (int peak : peaks)
    if (peak >= lowest && peak <= kMaxPosition) blurCurve_[kept++] = peak;
  return computePercentileDBL({blurCurve_, std::max<std::size_t>(kept, 1)}, percent);
}

double WindowSearch::PeakPercentile(Candidates candidates, int lowest, double percent) {
  // Sorting a copy leaves the candidates in their ranking, from which TensorSearch still reads the
  // best window.
  int peaks[kWindows];
  std::ranges::transform(candidates, peaks, &Candidate::peak);
  return PeakPercentile(std::span(peaks, candidates.size()), lowest, percent);
}

// The candidates are still in the order of their windows.
void WindowSearch::CandidatesReport(Candidates candidates, const Scan& scan) {
  // The weights are indexed by window, so this has to run before Rank.
  debug.searchKind = MatrixFocusDebug::kMultiWindow;
  for (std::uint32_t i = 0; i < kWindows; ++i) {
    const bool exists = i < candidates.size();
    debug.windows[i] = i;
    debug.peaks[i] = exists ? candidates[i].peak : 0;
    debug.weights[i] = exists ? scan.weights[i] : 0;
    debug.valid[i] = exists && IsValidQuality(candidates[i].quality);
    debug.bestFilters[i] = exists ? candidates[i].filter : 0;
  }
}

// `score` takes a step, a window and a filter.
template <typename Score>
std::uint16_t WindowSearch::TensorSearch(std::uint32_t windows, std::uint32_t filters, const Scan& scan, Score score) {
  Candidate storage[kWindows];
  const Candidates candidates(storage, windows);
  for (std::uint32_t window = 0; window < windows; ++window)
    candidates[window] = Rate(window, filters, params.mainFiltersOnly, scan,
                              [&](std::uint32_t step, std::uint32_t filter) { return score(step, window, filter); });
  CandidatesReport(candidates, scan);
  selectedWindow = kNone;
  fellBack = true;
  hasPeak = false;
  // Without windows the result is 0, not the default position.
  if (candidates.empty()) return debug.result = 0;

  Rank(candidates);
  hasPeak = IsValidQuality(candidates[0].quality);
  // The ratings are done with curve_, so it can hold the qualities here.
  for (std::uint32_t i = 0; i < windows; ++i) curve_[i] = static_cast<std::uint64_t>(candidates[i].quality);
  const float threshold =
      std::max(params.qualityThreshold, computePercentile({curve_, windows}, params.qualityPercentile));
  const std::size_t good =
      std::ranges::count_if(candidates, [&](const Candidate& c) { return c.quality >= threshold; });

  double position = kNoPercentile;
  // After the ranking, the first `good` candidates are just those that reach the threshold. If
  // none or all reach it, it separates nothing, and the percentile over all peaks is used instead.
  // A single window always takes that way, since `good` is then 0 or 1.
  if (good > 0 && good < windows) {
    const eAFTensorBestPosSelectMode mode = params.selectionMode;
    const bool interpolates = mode == kSelectPercentile || mode == kSelectMedian;
    position = interpolates ? PeakPercentile(candidates.first(good), kLowestPeak,
                                             mode == kSelectMedian ? kMedian : params.percentile)
                            : candidates[0].peak;
    // The good windows may have no peak within the range, and then all windows get a say.
    fellBack = interpolates && position == kNoPercentile;
  }
  if (fellBack) position = PeakPercentile(candidates, kLowestPeak, params.percentile);
  // selectedWindow stays kNone on this path.
  if (fellBack && position == kNoPercentile) return debug.result = DefaultPosition();

  // This names the window of the best quality, even where the position is a percentile over
  // several windows.
  selectedWindow = candidates[0].window;
  if (!fellBack)
    CurvesReport(windows, scan,
                 [&](std::uint32_t step, std::uint32_t window) { return score(step, window, kMainFilters[0]); });
  return debug.result = static_cast<std::int16_t>(RoundAway(position));
}

std::uint16_t WindowSearch::tensorFocusLensPosition(const Scan& scan) {
  return TensorSearch(scan.frame.usedCount, kFilters, scan, [&](auto step, auto window, auto filter) {
    return scan.history.Step(step).windows.filter[window][filter];
  });
}

std::uint16_t WindowSearch::tensorFocusLensPositionAFTiles(std::uint32_t object, const Scan& scan) {
  return TensorSearch(scan.frame.tileCount[object], kLumaFilters, scan, [&](auto step, auto tile, auto filter) {
    return scan.history.Step(step).tiles[object].filter[tile][filter];
  });
}

std::uint16_t WindowSearch::SingleSearch(const Scores* curves, bool mainOnly, const Scan& scan) {
  // `curves` is indexed by step and must have an entry for each position of the scan.
  const Candidate best =
      Rate(0, kFilters, mainOnly, scan, [&](std::uint32_t step, std::uint32_t f) { return curves[step].filter[f]; });
  const bool lower = (params.lowerThresholdEnable || scan.singleWindow) && params.lux <= kDarkLux && !scan.flash;
  // The peak is returned even if its quality is below the threshold, so a caller has to look at
  // fellBack. The lower threshold needs darkness and no flash, and either the setting or a
  // single-window scan.
  fellBack = best.quality < (lower ? params.lowerQualityThreshold : params.qualityThreshold);
  debug.bestFilters[0] = best.filter;
  debug.valid[0] = hasPeak = IsValidQuality(best.quality);
  return debug.result = static_cast<std::int16_t>(best.peak);
}

std::uint16_t WindowSearch::tensorSingleWinFocusLensPos(const Scores* curves, const Scan& scan) {
  debug.searchKind = MatrixFocusDebug::kSingleWindow;
  return SingleSearch(curves, params.mainFiltersOnly, scan);
}

std::uint16_t WindowSearch::tensorSingleWinFocusLensPosPeakTracking(const Scores* curves, const Scan& scan) {
  // This takes the place of params.mainFiltersOnly, which has no effect on this search.
  constexpr bool kMainOnly = true;
  debug.searchKind = MatrixFocusDebug::kPeakTracking;
  return SingleSearch(curves, kMainOnly, scan);
}

bool WindowSearch::tensorFocusEarlyOut(const Scan& scan) {
  // All filters are tested for the debug record, but only the main ones decide, the second of them
  // just with edge rejection.
  for (std::uint32_t filter = 0; filter < kFilters; ++filter) {
    const DropTest test = DropsCount(params, scan.frame.usedCount, scan, [&](std::uint32_t step, std::uint32_t window) {
      return scan.history.Step(step).windows.filter[window][filter];
    });
    debug.earlyOutVerdicts[filter] = test.passed;
    debug.earlyOutCounts[filter] = test.lastCount;
    debug.earlyOutNeed[filter] = test.need;
  }
  return debug.earlyOutVerdicts[kMainFilters[0]] || (scan.edgeReject && debug.earlyOutVerdicts[kMainFilters[1]]);
}

// The blur measure

// Also gives the peaks of the tile's kBlurCurves curves.
WindowSearch::Candidate WindowSearch::RateBlurTile(std::uint32_t object, std::uint32_t tile, const Scan& scan,
                                                   int* peaks) {
  Candidate best = {};
  const std::span curve(blurCurve_, scan.positions.size());
  for (std::uint32_t kind = 0; kind < kBlurCurves; ++kind) {
    const bool isBlur = kind == kBlurCurves - 1;
    for (std::uint32_t step = 0; step < curve.size(); ++step) {
      const double* measures = scan.history.Step(step).blur[object].tile[tile];
      // Indexing by `kind` relies on the two sharpnesses being the first measures of a tile.
      curve[step] = isBlur ? measures[kBlurExtent] - measures[kBlurConf] : measures[kind];
    }
    // The excess falls towards focus where the sharpnesses rise, so it is flipped before the same
    // peak search.
    if (isBlur) blurCurveFlipDBL(curve);
    peaks[kind] = PeakPredictGaussDBL(curve, scan.positions);
    focusCurveSmoothDBL(curve);
    const double quality = IsAtEdge(peaks[kind], scan.positions) ? 0 : focusCurveQualityCheckDBL(curve);
    debug.blurQualities[isBlur ? std::uint32_t{kBlurExtent} : kind][tile] = quality;
    // The first curve is taken whatever its quality, so a tile whose peaks all lie at the edges
    // still gets a position. Here the candidate's filter is the kind of curve.
    if (kind == 0 || quality > best.quality) best = {tile, kind, peaks[kind], quality};
  }
  return best;
}

// Returns 0 if the peaks are scattered.
std::uint16_t WindowSearch::AllMeasuresVote(std::span<int> peaks) {
  const auto dropped = std::ranges::remove_if(peaks, [](int p) { return p < kLowestBlurPeak || p > kMaxPosition; });
  peaks = peaks.first(peaks.size() - dropped.size());
  // The deviation divides by the count less one, so it needs at least two peaks. A lone peak is
  // returned without a vote.
  if (peaks.size() < 2) return peaks.empty() ? 0 : peaks[0];
  const float mean = std::accumulate(peaks.begin(), peaks.end(), 0.0f) / peaks.size();
  float squares = 0;
  for (int peak : peaks) squares += (peak - mean) * (peak - mean);
  // Peaks at 100 and 160 deviate by 42.4 and go on to the percentile, while 100 and 180 deviate by
  // 56.6 and give 0.
  if (std::sqrt(squares / (peaks.size() - 1)) > kVoteDeviationMax) return 0;
  return static_cast<std::uint16_t>(RoundAway(PeakPercentile(peaks, kLowestBlurPeak, params.percentile)));
}

std::uint16_t WindowSearch::tensorFocusLensPositionBlurM(std::uint32_t object, const Scan& scan) {
  Candidate storage[kTiles];
  int peaks[kTiles * kBlurCurves];
  const Candidates candidates(storage, scan.frame.blurTileCount[object]);
  for (std::uint32_t tile = 0; tile < candidates.size(); ++tile)
    candidates[tile] = RateBlurTile(object, tile, scan, peaks + tile * kBlurCurves);
  CandidatesReport(candidates, scan);
  Rank(candidates);
  selectedWindow = candidates.empty() ? kNone : static_cast<std::int32_t>(candidates[0].window);
  // No path below clears this, so a position from the blur measure is always marked as a fallback.
  fellBack = true;

  // The vote pools the three peaks of each tile, regardless of their quality. Its 0 for scattered
  // peaks is returned as it is, not replaced by the default position.
  if (!params.mainFiltersOnly && scan.flash && object == kFaceObject && params.blurMeasureMode == 0)
    return debug.result = AllMeasuresVote({peaks, candidates.size() * kBlurCurves});
  const double position = PeakPercentile(candidates, kLowestBlurPeak, params.percentile);
  return debug.result = position <= kNoPercentile ? DefaultPosition() : RoundAway(position);
}

bool WindowSearch::tensorBlurMSharpnessEarlyOut(std::uint32_t object, const Scan& scan) {
  // Both sharpnesses are tested so that both are reported, though either one is enough to stop the
  // scan.
  for (eBlurMeasure measure : {kSharpnessL1, kSharpnessL2}) {
    const DropTest test = DropsCount(params, scan.frame.blurTileCount[object], scan, [&](auto step, auto tile) {
      return scan.history.Step(step).blur[object].tile[tile][measure];
    });
    debug.blurEarlyOutVerdicts[measure] = test.passed;
    debug.blurEarlyOutCounts[measure] = test.lastCount;
    debug.blurEarlyOutNeed[measure] = static_cast<double>(test.need);
  }
  return debug.blurEarlyOutVerdicts[kSharpnessL1] || debug.blurEarlyOutVerdicts[kSharpnessL2];
}

}  // namespace af
