#include "camfirm/filters/Algorithm/3A/Focus/SearchPlan.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

#include "camfirm/bases/FocusDebugSections.h"
#include "camfirm/bases/SensorTuningRecords.h"
#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/drivers/FE/FEStats.h"

namespace af {
namespace {

enum eRestriction : std::uint32_t { kNearOnly = 1, kFarOnly = 2 };

constexpr sAFMatrixModeConfig kDefaultMatrix;
constexpr std::uint16_t kDimPercentile = 50, kDimLux = 51;
constexpr int kDefaultPositionMax = 126;
constexpr int kMarginPositions = 2;  // that a narrowed list keeps on either side
constexpr float kLastEvenValue = 252;
constexpr std::uint32_t kBandPassSet = 2;  // an entry of the statistics' afFilterSetIndex
constexpr std::uint32_t kApsModesWithoutPosition[] = {0, 2, 4, 9};
constexpr float kVideoQuality = 100, kDarkQuality = 4250, kUnreachableQuality = 20000;

// The scale on which the positions of the classic statistics are even: two lines that meet at the knee, or a hyperbola.
class LensScale {
 public:
  explicit LensScale(const SearchPlan& plan)
      : knee_(plan.lensModelKnee), slope_(plan.lensModelSlope), farSlope_(plan.lensModelFarSlope) {
    if (knee_ != 0) return;
    knee_ = kMaxPosition;
    slope_ = plan.peakPredictionEnable ? 1 : 0;
    farSlope_ = plan.peakPredictionEnable ? 1 : 900;
  }
  float Of(float position) const {
    if (slope_ <= 0) return knee_ / (farSlope_ - position) - 1;
    return position <= knee_ ? slope_ * position : slope_ * knee_ + farSlope_ * (position - knee_);
  }
  float Position(float value) const {
    if (slope_ <= 0) return farSlope_ - knee_ / (value + 1);
    return value < slope_ * knee_ ? value / slope_ : knee_ + (value - slope_ * knee_) / farSlope_;
  }

 private:
  float knee_, slope_, farSlope_;  // the hyperbola has its pole at `farSlope_`
};

}  // namespace

void SearchPlan::Reset() {
  static constexpr SearchPlan kInitial;
  *this = kInitial;
}

void SearchPlan::getDefaultFocusScanRange(bool newStats, bool facingDown) {
  scanStart2 = scanStart = newStats || facingDown ? scanMinStart : std::max(scanMinStart, scanStartFloor);
}

void SearchPlan::PositionsCompute(const SearchFrame& frame) {
  const FocusFilterState& options = frame.options;
  scanStart2 = Clamp(scanStart2, scanStart, scanStop);
  startsCoincide = scanStart == scanStart2;
  const std::uint32_t mode = options.focusRangeRestrictionMode;
  restrictLow = mode == kFarOnly ? 0.4f : 1;
  restrictHigh = mode == kNearOnly ? 0.5f : 0;
  rangeRestricted = mode == kNearOnly || mode == kFarOnly;

  options.newCbafStatsEnable ? computeNewStatsAFSearchPositions(frame) : computeAFSearchPositions();
  if (rangeRestricted)
    Narrow(RoundAway(restrictHigh * kMaxPosition), RoundAway(restrictLow * kMaxPosition));
  else if (options.newCbafStatsEnable && std::exchange(hintInitScan, false) && !frame.pdafPositions.empty())
    Narrow(frame.pdafPositions.front(), frame.pdafPositions.back());
}

void SearchPlan::restrictSearch(const SearchFrame& frame, CAFAFE& driver) {
  PositionsCompute(frame);
  if (rangeRestricted) driver.SetScanPosition({searchPositions, searchCount});
}

void SearchPlan::setupSearchPositions(const SearchFrame& frame, CAFAFE& driver) {
  const FocusFilterState& options = frame.options;
  restrictionMode = options.focusRangeRestrictionMode;
  PositionsCompute(frame);
  MatrixParamsChoose(frame);
  if (options.newCbafStatsEnable) {
    TensorParamsChoose(frame);
    driver.TensorModeConfigSet(tensor, {tensorPositions, tensorCount});
  }
  driver.PeakPredictionEnable(peakPredictionEnable);
  driver.SetEarlyOutParam({.enable = 1,
                           .allowFirstStep = startsCoincide,
                           .fallingSteps = kDefaultMatrix.dropCount,
                           .fraction = static_cast<std::uint8_t>(matrixParams.dropRatio)});
  driver.MatrixModeConfigSet(matrixParams);
  if (!options.newCbafOptA || driver.CanSetOneShotSearchPositions())
    driver.SetSearchPosition(searchPositions, searchCount);
}

void SearchPlan::computeAFSearchPositions() {
  const LensScale scale(*this);
  const double start = scale.Of(scanStart), span = scale.Of(scanStop) - start, lead = scale.Of(scanStart2) - start;
  searchCount = kClassicPositions;
  for (std::uint32_t i = 0; i < searchCount; ++i) {
    const double along = lead + span * i / (searchCount - startsCoincide);
    const bool isLast = along <= span && lead + span * i / (searchCount - 1) > span;
    const float position = isLast ? scanStop : scale.Position(start + (along > span ? along - span : along));
    searchPositions[i] = Clamp(Saturate<std::uint32_t>(position + 0.5f), scanMinStart, searchMax);
  }
}

void SearchPlan::computeNewStatsAFSearchPositions(const SearchFrame& frame) {
  const std::size_t band = frame.statistics.afFilterSetIndex[kBandPassSet];
  const sAfSearchTuning::LensModel& lens = frame.tuning.lens[band < std::size(frame.tuning.lens) ? band : 0];
  const float step = lens.step / FocusScale(frame.meta) * lens.scale;
  const auto mapped = [&](float value) {
    if (!(lens.slope > 0)) return 1 - lens.knee / (value + 1);
    return value <= lens.slope * lens.knee ? value / lens.slope : value - lens.slope * lens.knee + lens.knee;
  };
  searchCount = 0;
  const auto append = [&](float value) {
    searchPositions[searchCount++] = Saturate<std::uint8_t>(mapped(value) * kMaxPosition / mapped(kMaxPosition) + 0.5f);
  };
  for (float value = 0; value <= kLastEvenValue && searchCount < kSteps - 1; value += step) append(value);
  append(kMaxPosition);
  tensorCount = searchCount;
  std::ranges::copy(searchPositions, tensorPositions);
}

// Keeps the positions from the one nearest to `first` to the one nearest to `last`, in that order.
void SearchPlan::Narrow(int first, int last) {
  const std::span list(searchPositions, searchCount);
  const auto nearest = [&](int position) -> int {
    return std::ranges::min_element(list, {}, [&](int entry) { return std::abs(entry - position); }) - list.begin();
  };
  const int from = nearest(first), to = nearest(last);
  if (from == to) return;
  const int begin = std::max(std::min(from, to) - kMarginPositions, 0);
  const int end = std::min<int>(std::max(from, to) + kMarginPositions + 1, searchCount);
  std::shift_left(list.begin(), list.end(), begin);
  searchCount = end - begin;
  if (from > to) std::ranges::reverse(list.first(searchCount));
}

// The default position is the hyperfocal one, corrected for the lens's sag under gravity.
void SearchPlan::MatrixParamsChoose(const SearchFrame& frame) {
  const FocusFilterState& options = frame.options;
  matrixParams = kDefaultMatrix;
  if (options.newCbafOptA || options.newCbafOptB) matrixParams.dropCount = 1;
  if (options.newCbafOptA && Lux(frame.meta) < kDimLux) matrixParams.percentile = kDimPercentile;
  matrixParams.minimumContrast = RoundAway<std::uint16_t>(21 - frame.gainProduct / 6);
  const auto& [offset, near, far] = frame.meta.af.defaultFocus;
  const int position = RoundAway((far - near) * 0.5f * (frame.gravityZ + 1) + near + offset);
  if (position >= 0 && position <= kDefaultPositionMax) matrixParams.defaultPosition = position;
}

void SearchPlan::TensorParamsChoose(const SearchFrame& frame) {
  const FocusFilterState& options = frame.options;
  const bool video = frame.focusNow.IsVideo();
  tensor = {.qualityThreshold = video && !options.newCbafOptB ? kVideoQuality : frame.tuning.tensorGain,
            .lowerThresholdEnable = frame.objectFocus,
            .lowerQualityThreshold = kDarkQuality,
            .selectionMode = kSelectPercentile,
            .lux = Lux(frame.meta),
            .mainFiltersOnly = video,
            .restartThreshold = frame.tuning.jitterLux,
            .qualityPercentile = kDefaultMatrix.percentile,
            .fineStepEnable = frame.focusNow.usePhaseDetection != 0,
            .actuatorRunMode = tensor.actuatorRunMode,
            .blurMeasureMode = frame.meta.chIndex};
  if (options.newCbafOptA) {
    const std::uint16_t hyperfocal = frame.meta.af.hyperfocalPosition;
    matrixParams.defaultPosition =
        hyperfocal != 0 && hyperfocal <= kDefaultPositionMax ? hyperfocal : frame.tuning.defaultPosition;
    tensor.actuatorRunMode = std::ranges::count(kApsModesWithoutPosition, frame.apsRunMode) == 0;
  }
  if (options.newCbafOptB && video && !frame.objectFocus) {
    tensor.qualityThreshold = kUnreachableQuality;
    matrixParams.percentile = kDimPercentile;
  }
}

void SearchPlan::Report(sCIspMetaDataSharedCBAFDebug& debug) const {
  debug.searchCount = searchCount;
  debug.scanMinStart = scanMinStart;
  debug.searchMax = searchMax;
  debug.scanStart = scanStart;
  debug.scanStop = scanStop;
  debug.scanStart2 = scanStart2;
  debug.scanStartFloor = scanStartFloor;
  debug.startsCoincide = startsCoincide;
  std::ranges::copy(std::bit_cast<std::array<std::uint16_t, 5>>(matrixParams), debug.matrixParams);
  std::copy_n(searchPositions, kFocusDebugSteps, debug.searchPositions);
  debug.peakPredictionEnable = peakPredictionEnable;
  debug.lensModelKnee = lensModelKnee;
  debug.lensModelSlope = lensModelSlope;
  debug.lensModelFarSlope = lensModelFarSlope;
  debug.tensorGain = tensor.qualityThreshold;
  debug.tensorSelectMode = tensor.selectionMode;
  debug.hintInitScan = hintInitScan;
  debug.restrictLow = restrictLow;
  debug.restrictHigh = restrictHigh;
  debug.rangeRestricted = rangeRestricted;
}

}  // namespace af
