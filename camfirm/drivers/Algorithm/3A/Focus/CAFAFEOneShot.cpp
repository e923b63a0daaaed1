// The one-shot search. The lens visits a series of positions, one for each step, until the scores have clearly fallen
// again or the range is exhausted. The in-focus position is then interpolated from the recorded curves.

#include <algorithm>
#include <ranges>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/drivers/FE/FEStats.h"

using namespace af;

namespace {

constexpr std::uint16_t kTablePercentile = 75;
constexpr int kAdaptiveStepsMin = 5;       // before which an adaptive scan does not end early
constexpr std::uint32_t kFarEndEntry = 4;  // of the list of positions; below it a descending scan slows down

}  // namespace

void CAFAFE::SingleAF(bool flash, std::span<const std::uint8_t> positions) {
  // StartSingleAF leaves this state alone, so the next ProcessSingleAF, which has the frame's
  // metadata, chooses between probing and scanning.
  oneShot_.state = ONE_SHOT_REQUESTED;
  oneShot_.flash = flash;
  std::ranges::copy(searchPositions_, plannedPositions_);
  scanCount_ = searchCount_;
  if (!positions.empty()) SetScanPosition(positions);
  StartSingleAF();
}

// Used for a new request and for a restart. The request state, the flash flag, restartedOnce and
// plannedPositions_ survive it; the list is copied again because an adaptive scan writes its own
// positions over scanPositions_.
void CAFAFE::StartSingleAF() {
  scanStartTime_ = IspTimeCodeGet();
  expected_ = {};
  oneShot_.scanning = true;
  oneShot_.step = oneShot_.nextStep = -1;
  std::ranges::copy(plannedPositions_, scanPositions_);
  RecordClear(curves_);
  RecordClear(scan_);
  RecordClear(vote_);
  history_.Clear(true);
  steps_ = {};
  for (CurveShape* shape : {&steps_.focus, &steps_.blur}) std::ranges::fill(shape->differences, steps_.current);
  jitter_ = {};
  blurObject_ = kWholeFrameObject;
  tracker_.state = TRACKING_IDLE;
  manual_.state = follow_.state = kMoveIdle;
  ResetPdafState(PDAF::Status::kNotAvailable);
  // Outside a matrix search, PeakTrack reads 0 as no best position yet and holds back the
  // prediction of an early end until a step elsewhere has been the best.
  position_ = 0;
}

// Chooses the state at once instead of going through ONE_SHOT_REQUESTED, whose branch clears
// restartedOnce and would allow one restart after another.
void CAFAFE::RestartSingleAF(bool flash, const sOneShotOptions& options, std::uint16_t lux) {
  oneShot_.flash = flash;
  StartSingleAF();
  FirstStateChoose(options, lux);
}

// In the dark the probes' scores are too noisy to give a direction.
void CAFAFE::FirstStateChoose(const sOneShotOptions& options, std::uint16_t lux) {
  const bool probes = options.adaptive && options.direction && lux >= search_.params.restartThreshold;
  oneShot_.state = probes || options.blurM ? ONE_SHOT_DIRECTION : ONE_SHOT_SCANNING;
  oneShot_.savedWindows = WindowConfiguration();
  FocusObjectRecord();
  if (oneShot_.state == ONE_SHOT_DIRECTION)
    jitter_.nextPosition = scanPositions_[0];
  else
    search_.params.percentile = search_.params.qualityPercentile = kTablePercentile;
}

std::array<std::uint16_t, 5> CAFAFE::WindowConfiguration() const {
  return {stats_->faceAfCentre[0], stats_->faceAfCentre[1], stats_->floatWindowSize.height,
          stats_->floatWindowSize.width, special_.single};
}

Positions CAFAFE::MeasuredPositions() const { return {scanPositions_, static_cast<std::size_t>(oneShot_.step + 1)}; }

// A call handles one frame: it completes a final move, takes the direction phase one probe
// further, or measures the step the lens has reached. Then it plans the next position, unless this
// was the last step and the result has been chosen.
void CAFAFE::ProcessSingleAF(sOneShotOptions options, const sMetaData& meta, eAFDirection direction) {
  // Without the long history just these two options hold; the others return to their defaults.
  if (!history_.IsLong()) options = {.multiFilter = options.multiFilter, .brovix = options.brovix};
  OneShot& shot = oneShot_;

  // The flash often reveals a face. The search then starts again on the new windows, but only once.
  if (shot.state != ONE_SHOT_REQUESTED && shot.flash && !shot.restartedOnce &&
      shot.savedWindows != WindowConfiguration()) {
    shot.restartedOnce = true;
    RestartSingleAF(true, options, Lux(meta));
  }
  // The result was chosen on an earlier call and the lens has been sent there since, so this
  // frame's score is recorded for position_. GetMetaData reports ONE_SHOT_DONE and then returns
  // the state to idle.
  if (shot.state == ONE_SHOT_FINAL_MOVE) {
    PositionScoreRecord(slaveWindow_ != kNoWindow ? frame_.slave : frame_.whole, true, position_);
    if (IsMatrixSearch()) MatrixExpectationSet();
    if (shot.flash) expected_ = {};  // Without its light the picture is duller anyway.
    shot.state = ONE_SHOT_DONE;
    scanEndTime_ = IspTimeCodeGet();
  }
  if (!shot.scanning) return;
  ExpectationRaise(CurveSource());

  if (shot.state == ONE_SHOT_REQUESTED) {
    shot.restartedOnce = false;
    MatrixModeWindowIDReset();
    FirstStateChoose(options, Lux(meta));
  }
  if (shot.state == ONE_SHOT_DIRECTION && options.adaptive && options.direction) {
    if (options.blurM)
      GetScanDirectionFromBlurCurve(meta, direction, options);
    else
      GetScanDirectionFromFocusCurve(meta, direction, options);
    // Until the vote the lens follows jitter_.nextPosition. Once the state has changed to
    // scanning, the same frame goes on into the scan, so none is lost.
    if (shot.state != ONE_SHOT_SCANNING) return;
  }

  shot.step = shot.nextStep;
  if (shot.step >= 0) {
    // nextStep is left alone, so the next frame tries the same step again.
    if (options.blurM && !decideBlurMDataValid(meta)) return;
    if (StepMeasure(options, meta)) {
      // The search then starts again, but only once, since some light is never steady.
      if (!shot.flash && !shot.restartedOnce && !IsPeakCertain()) {
        shot.restartedOnce = true;
        return RestartSingleAF(false, options, Lux(meta));
      }
      // NextPositionChoose still runs below; with scanning off it plans no further position.
      shot.scanning = false;
      shot.state = ONE_SHOT_FINAL_MOVE;
      FinalPositionChoose(options);
    }
  } else if (options.multiFilter && options.adaptive && !jitter_.ran) {
    ScanStartWithoutJitter(options, meta);
  }
  NextPositionChoose(options);
}

// Returns true if this was the scan's last step.
bool CAFAFE::StepMeasure(const sOneShotOptions& options, const sMetaData& meta) {
  const int step = oneShot_.step;
  // True for one call after InitScanAfterJitter has continued from the probes: JitterRecord has
  // recorded this step and fed it to the step sizes already, which must not be repeated.
  const bool recorded = std::exchange(jitter_.reused, false);
  if (!recorded) {
    UpdateOneShotScanData(step, meta, options);
    if (options.blurM) UpdateOneShotBlurMScanData(step);
  }
  // HasFallen compares with the previous step, so this has to run before the previous values are
  // updated. After scores of 900 and 800, a previous value already set to 800 would make the
  // second one look level.
  bool early = PeakTrack(options);
  if (options.adaptive && !recorded) StepSizeAdapt(options, meta);
  if (options.blurM)
    UpdateScanPrevBlurMMeasurement(step);
  else
    UpdateScanPrevMeasurement(step, options.multiFilter);

  early |= (options.blurM ? steps_.blur : steps_.focus).slopeTurned;
  // An adaptive scan needs six measured steps, numbers 0 to 5, before an early end counts, and
  // brovix rules it out.
  if (early && !options.brovix && (!options.adaptive || step >= kAdaptiveStepsMin)) return true;
  if (!options.adaptive) return step + 1 >= scanCount_;
  // The clamp in NextPositionChoose makes the last position hit the end exactly, so equality is
  // enough. The second test ends the scan before a step numbered kSteps is planned.
  return scanPositions_[step] == (steps_.direction < 0 ? 0 : kMaxPosition) || step + 1 == kSteps;
}

// Follows the best step so far, and returns true once the peak has clearly been passed.
bool CAFAFE::PeakTrack(const sOneShotOptions& options) {
  const int step = oneShot_.step;
  const bool byBlur = options.multiFilter && options.blurM;
  if (IsMatrixSearch()) {
    // A matrix search keeps no best step here: the latest one stands in until FinalPositionChoose
    // computes the position from the measured steps.
    position_ = scanPositions_[step];
    curves_.weighted.bestStep = step;
    const Scan scan = ScanOf(MeasuredPositions(), options.edgeReject);
    if (byBlur) return search_.tensorBlurMSharpnessEarlyOut(blurObject_, scan);
    return options.multiFilter && history_.IsLong() ? search_.tensorFocusEarlyOut(scan)
                                                    : search_.matrixFocusEarlyOut(scan);
  }

  if (byBlur) {
    const double* mean = history_.Step(step).blur[blurObject_].mean;
    if (BestUpdate(curves_.sharpness[kSharpnessL1], mean[kSharpnessL1])) position_ = scanPositions_[step];
    BestUpdate(curves_.sharpness[kSharpnessL2], mean[kSharpnessL2]);
    return earlyOut_.enable && position_ != 0 ? peakPredictTensorBlurMEarlyOut() : steps_.blur.slopeTurned;
  }
  if (BestUpdate(curves_.weighted, curves_.curve[step].weighted)) position_ = scanPositions_[step];
  if (options.multiFilter) UpdateWeightedSumModeDataPerFilter();
  if (!earlyOut_.enable || position_ == 0) return false;
  return options.multiFilter ? peakPredictTensorEarlyOut(options.adaptive) : peakPredictEarlyOut();
}

void CAFAFE::StepSizeAdapt(const sOneShotOptions& options, const sMetaData& meta) {
  const int step = oneShot_.step;
  if (options.blurM) {
    steps_.GetStepSizeFromBlurMSharpnessCurve(step, scanPositions_[step], history_.Step(step).blur[blurObject_].mean);
    steps_.current = steps_.blurStep;
  } else {
    steps_.GetStepSizeFromFocusCurve(step, scanPositions_[step], curves_.curve[step]);
  }
  if (steps_.direction < 0 && !options.hint && meta.af.targetPosition <= search_.params.searchPositions[kFarEndEntry])
    steps_.current = meta.af.tuningTriple[kMediumStep];
}

// The list of positions gives the direction. A scan that would have fewer than three steps starts from the near end.
void CAFAFE::ScanStartWithoutJitter(const sOneShotOptions& options, const sMetaData& meta) {
  const int first = scanPositions_[0];
  if (scanPositions_[1] != first) steps_.direction = scanPositions_[1] > first ? 1 : -1;
  steps_.InitAdaptiveStepSizeParams(meta, search_.params.mainFiltersOnly, options.blurM, options.hint);
  // Three steps have to fit. From position 20 going down in steps of 10, reach is 30, so the scan
  // starts at the low end and climbs; going up too close to kMaxPosition, it starts at the high
  // end.
  const int reach = 3 * steps_.current;
  if (first == 0 || (steps_.direction < 0 && reach > first))
    ScanFromEnd(1);
  else if (steps_.direction > 0 && kMaxPosition - reach < first)
    ScanFromEnd(-1);
  else
    return;
  InitScanAfterJitter(meta, options, options.hint);
  if (!options.hint) steps_.current = meta.af.tuningTriple[kMediumStep];
}

void CAFAFE::NextPositionChoose(const sOneShotOptions& options) {
  const int step = oneShot_.step;
  oneShot_.nextStep = step + 1;
  scan_.stepCount = step + 1;  // The next frame's score is recorded under this number.
  if (!oneShot_.scanning) return;
  // At step -1 the first position is already in the list. Later ones must differ by at least 1, or
  // the lens would stand still, and are cut at the ends: 6 with a step of 10 downwards gives 0.
  if (options.adaptive && step >= 0)
    scanPositions_[step + 1] =
        Clamp(scanPositions_[step] + steps_.direction * std::max(steps_.current, 1), 0, kMaxPosition);
  PositionList(scanPositions_[step + 1]);
}

// The scores follow the light, so those of these steps can only be compared if it was about the same.
bool CAFAFE::IsLightSteady(int firstStep, int lastStep) const {
  constexpr float kSameLight = 1.25f;
  // lastStep is included. Brightness 100, 120 and 125 passes, as 125 is not above 100 * 1.25,
  // while 130 in place of 125 fails.
  const auto [darkest, brightest] =
      std::minmax_element(curves_.brightness + firstStep, curves_.brightness + lastStep + 1);
  return *brightest <= *darkest * kSameLight;
}

// Tells whether the step with the highest score would be the sharpest one in equal light, too, or nearly so. If it is
// the last one, a change of light may have ended the scan, which is decided on four steps.
bool CAFAFE::IsPeakCertain() const {
  constexpr float kAsSharp = 0.9f;
  const auto score = [this](int step) { return curves_.curve[step].weighted; };
  // Score per brightness. With scores of 900 and 1000 at brightness 100 and 125 the contrasts are
  // 9 and 8, and 8 is less than 0.9 * 9 = 8.1, so the peak is not certain.
  const auto contrast = [&](int step) { return Quotient<float>(score(step), curves_.brightness[step]); };
  const auto steps = std::views::iota(0, oneShot_.step + 1);
  const int peak = std::ranges::max(steps, {}, score), sharpest = std::ranges::max(steps, {}, contrast);
  return contrast(peak) >= contrast(sharpest) * kAsSharp &&
         (peak != oneShot_.step || IsLightSteady(std::max(peak - 3, 0), peak));
}

// The result

void CAFAFE::FinalPositionChoose(const sOneShotOptions& options) {
  const Scan scan = ScanOf(MeasuredPositions(), options.edgeReject);
  MaxAngleRecord(scan.positions.size());
  if (IsMatrixSearch() && scan.positions.size() == 1) {
    position_ = scanPositions_[0];
    return;
  }
  // Without prediction the best step measured, which PeakTrack left in position_, is the result.
  if (!IsMatrixSearch() && !peakPrediction_) return;

  position_ = IsMatrixSearch() ? MatrixPosition(options, scan) : PredictedPosition(options, scan);
  // A result out of range, or in an adaptive scan an invalid one, gives way to a sharp end of the
  // range or else to the default position.
  if (position_ > kMaxPosition || (options.adaptive && !IsValidResult(position_))) {
    position_ = SharpestEnd(scan.positions).value_or(std::min<int>(search_.params.defaultPosition, kMaxPosition));
    search_.fellBack = true;
  }
}

// A subject that is farther or nearer than the lens can focus has no peak within the range, but is no flat one either.
std::optional<std::uint16_t> CAFAFE::SharpestEnd(Positions positions) const {
  const std::span curve(curves_.curve, positions.size());
  const auto [lowest, highest] = std::ranges::minmax_element(curve, {}, &Scores::weighted);
  const std::uint16_t best = positions[highest - curve.begin()];
  // Multiplying out avoids an integer division. Scores from 600 to 1000 with a minimumContrast of
  // 30 give 40000 > 30000, a clear peak, which still counts only if it lies at an end of the
  // range.
  const bool peaks = (highest->weighted - lowest->weighted) * 100 > highest->weighted * search_.params.minimumContrast;
  return peaks && (best == 0 || best == kMaxPosition) ? std::optional(best) : std::nullopt;
}

std::uint16_t CAFAFE::MatrixPosition(const sOneShotOptions& options, const Scan& scan) {
  if (!options.multiFilter || !history_.IsLong()) return search_.matrixFocusLensPosition(scan);
  const std::uint16_t position =
      options.blurM ? search_.tensorFocusLensPositionBlurM(blurObject_, scan) : search_.tensorFocusLensPosition(scan);
  return options.brovix ? search_.brovixFocusLensPosition(scan) : position;
}

std::uint16_t CAFAFE::PredictedPosition(const sOneShotOptions& options, const Scan& scan) {
  if (!options.multiFilter) return WeightedPeak(curves_.curve, scan.positions);
  if (options.blurM) {
    MatrixFocusParameters& params = search_.params;
    params.percentile = 50;
    params.qualityThreshold = 250;
    params.qualityPercentile = 75;
    params.selectionMode = kSelectPercentile;
    return BlurPosition(scan, true);
  }
  if (decideAFTile4FD(options.edgeReject)) return FacePosition(scan);
  return SinglePositionOrAll(search_.tensorSingleWinFocusLensPos(curves_.curve, scan), scan);
}

// The records of each step

Scores FrameScores::*CAFAFE::CurveSource() const {
  // The first source that applies wins. StartSingleAF sets the phase detection status to
  // kNotAvailable, so the designated window comes in only once that has changed.
  if (slaveWindow_ != kNoWindow) return &FrameScores::slave;
  if (special_.hasDesignated && pdaf_.status != PDAF::Status::kNotAvailable) return &FrameScores::designated;
  return special_.hasSingle ? &FrameScores::single : &FrameScores::whole;
}

void CAFAFE::UpdateOneShotScanData(std::uint32_t step, const sMetaData& meta, const sOneShotOptions& options) {
  GravityRecord(step);
  curves_.curve[step] = frame_.*CurveSource();
  curves_.brightness[step] = RawBrightness(meta);
  history_.StoreWindows(step, options.multiFilter);
  if (options.edgeReject) history_.StoreTiles(step);
}

void CAFAFE::UpdateOneShotBlurMScanData(std::uint32_t step) {
  GravityRecord(step);
  history_.StoreBlur(step);
}

void CAFAFE::UpdateScanPrevMeasurement(std::uint32_t step, bool multiFilter) {
  curves_.weighted.previous = curves_.curve[step].weighted;
  for (std::uint32_t filter = 0; multiFilter && filter < kFilters; ++filter)
    curves_.filter[filter].previous = curves_.curve[step].filter[filter];
}

void CAFAFE::UpdateScanPrevBlurMMeasurement(std::uint32_t step) {
  for (eBlurMeasure measure : {kSharpnessL1, kSharpnessL2})
    curves_.sharpness[measure].previous = history_.Step(step).blur[blurObject_].mean[measure];
}

void CAFAFE::UpdateWeightedSumModeDataPerFilter() {
  for (std::uint32_t filter = 0; filter < kFilters; ++filter)
    BestUpdate(curves_.filter[filter], curves_.curve[oneShot_.step].filter[filter]);
}

// The early end

template <typename T>
bool CAFAFE::BestUpdate(PeakWatch<T>& watch, T score) {
  // An equal score does not replace the best, so the first of several equal peaks stays.
  if (!(score > watch.best)) return false;
  watch.best = score;
  watch.bestStep = oneShot_.step;
  // Dividing first keeps large scores from overflowing, but drops the remainder of whole ones:
  // 1000 with a fraction of 56 gives 15 * 56 = 840. A whole score below 64 gives 0, which no score
  // can fall below.
  watch.threshold = score / 64 * earlyOut_.fraction;
  return true;
}

// The run of falling steps counts on even while the score is above the threshold, and a level or
// higher score ends it. With two steps needed and a threshold of 840, the scores 1000, 900, 830
// are a fall at 830. A peak at step 0 counts only with allowFirstStep.
template <typename T>
bool CAFAFE::HasFallen(PeakWatch<T>& watch, T score) {
  if (!(score < watch.previous)) {
    watch.fallingSteps = 0;
    return false;
  }
  return ++watch.fallingSteps >= earlyOut_.fallingSteps && score < watch.threshold &&
         (earlyOut_.allowFirstStep || watch.bestStep != 0);
}

bool CAFAFE::peakPredictEarlyOut() { return HasFallen(curves_.weighted, curves_.curve[oneShot_.step].weighted); }

bool CAFAFE::peakPredictTensorEarlyOut(bool useFilter3) {
  MatrixFocusDebug& debug = search_.debug;
  // The filters are all checked, though the main ones alone decide, so that each watch keeps its
  // count of falling steps and the debug record is complete.
  for (std::uint32_t filter = 0; filter < kFilters; ++filter) {
    PeakWatch<std::uint64_t>& watch = curves_.filter[filter];
    debug.earlyOutVerdicts[filter] = HasFallen(watch, curves_.curve[oneShot_.step].filter[filter]);
    debug.earlyOutCounts[filter] = watch.fallingSteps;
    debug.earlyOutNeed[filter] = watch.threshold;
  }
  curves_.weighted.fallingSteps = curves_.filter[kMainFilters[0]].fallingSteps;
  return debug.earlyOutVerdicts[kMainFilters[0]] || (useFilter3 && debug.earlyOutVerdicts[kMainFilters[1]]);
}

bool CAFAFE::peakPredictTensorBlurMEarlyOut() {
  bool fallen = false;
  for (eBlurMeasure measure : {kSharpnessL1, kSharpnessL2}) {
    // The |= evaluates both measures, so each keeps its count even if the other has fallen;
    // weighted.fallingSteps ends up with the second one's.
    fallen |= HasFallen(curves_.sharpness[measure], history_.Step(oneShot_.step).blur[blurObject_].mean[measure]);
    curves_.weighted.fallingSteps = curves_.sharpness[measure].fallingSteps;
  }
  return fallen;
}
