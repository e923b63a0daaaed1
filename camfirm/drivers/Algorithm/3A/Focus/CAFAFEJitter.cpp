// The direction phase of an adaptive one-shot search. The lens probes three positions close to where it stands, and the
// windows vote on whether sharpness rose. If it did, the probes become the first steps of the scan; if it fell, the
// scan goes the other way; and without a preference it starts from the nearer end of the range.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"

using namespace af;

namespace {

constexpr int kMiddle = 127;
constexpr int kHintMargin = 32, kHintStep = 10;
constexpr int kNearPosition = 100, kFlashNearPosition = 79;

// A scan that descends from a near position takes the median of all windows: no quality reaches this threshold.
void MedianSelect(MatrixFocusParameters& params) {
  params.percentile = 50;
  params.qualityThreshold = 20000;
  params.qualityPercentile = 75;
  params.selectionMode = kSelectMedian;
}

}  // namespace

// Phases 0 and 1 run on any frame. From phase 2 on, a frame without valid blur data is skipped
// whole: phase and nextPosition stay as they are, so the lens waits at its probe until the measure
// arrives.
void CAFAFE::GetScanDirectionFromBlurCurve(const sMetaData& meta, eAFDirection request,
                                           const sOneShotOptions& options) {
  SetBlurMObjectIdForAf();
  if (jitter_.phase < 2 || decideBlurMDataValid(meta)) GetScanDirectionFromFocusCurve(meta, request, options);
}

// Phase p records probe p - 1, to which the lens was last sent, and then sends it to probe p.
// Phase 0 plans, phase 1 records probe 0 and goes to positions[1], phase 2 records probe 1 and
// goes to positions[2], and phase 3 records probe 2, votes and hands over to the scan.
void CAFAFE::GetScanDirectionFromFocusCurve(const sMetaData& meta, eAFDirection request,
                                            const sOneShotOptions& options) {
  jitter_.ran = true;
  if (jitter_.phase == 0) return JitterPlan(meta, request, options);
  JitterRecord(jitter_.phase - 1, meta, options);
  if (jitter_.phase < kProbes) {
    jitter_.nextPosition = jitter_.positions[jitter_.phase++];
    return;
  }
  jitter_.phase = 0;
  Vote(options.blurM, jitter_.step, Undefined::kRises);
  JitterDecide(meta.af.targetPosition);
  InitScanAfterJitter(meta, options, options.hint);
  oneShot_.state = ONE_SHOT_SCANNING;
}

void CAFAFE::JitterPlan(const sMetaData& meta, eAFDirection request, const sOneShotOptions& options) {
  const int start = meta.af.targetPosition;
  steps_.InitAdaptiveStepSizeParams(meta, search_.params.mainFiltersOnly, options.blurM, options.hint);
  RecordClear(vote_);
  jitter_.step = steps_.minimum;
  const auto longestClimb = static_cast<std::uint16_t>(speedTable_->step[sFocusPeakTrackingSpeedTable::kSpeeds - 1][1]);
  jitter_.duration = Saturate<std::uint16_t>(longestClimb / FocusScale(meta));
  const bool up = request == AF_DIRECTION_UP || (request != AF_DIRECTION_DOWN && start < kMiddle);
  jitter_.direction = up ? 1 : -1;

  // The last of the three probes must lie inside the range, short of kMaxPosition. From start 10
  // with step 8 and direction -1 it would be -6, so there is no probing and the scan climbs from
  // the low end at once. A hint skips the probes too, and picks the side by comparing the
  // hyperfocal position with start.
  const int last = start + 2 * jitter_.step * jitter_.direction;
  if (options.hint || last < 0 || last >= kMaxPosition) {
    ScanFromEnd((options.hint ? meta.af.hyperfocalPosition > start : last < 0) ? 1 : -1);
    InitScanAfterJitter(meta, options, options.hint);
    oneShot_.state = ONE_SHOT_SCANNING;
    return;
  }
  for (int probe = 0; probe < static_cast<int>(kProbes); ++probe)
    jitter_.positions[probe] = start + probe * jitter_.step * jitter_.direction;
  // The lens already stands at start, so probe 0 is recorded right away; phase 1 records it again
  // over this entry.
  JitterRecord(0, meta, options);
  jitter_.nextPosition = start;
  jitter_.phase = 1;
}

void CAFAFE::JitterRecord(std::uint32_t probe, const sMetaData& meta, const sOneShotOptions& options) {
  const int position = jitter_.positions[probe];
  scan_.positions[probe] = position;
  scan_.stepCount = probe + 1;
  history_.StoreJitterWindows(probe);
  UpdateOneShotScanData(probe, meta, options);
  if (options.blurM) {
    history_.UpdateOneShotJitterBlurMData(probe);
    UpdateOneShotBlurMScanData(probe);
    UpdateScanPrevBlurMMeasurement(probe);
    steps_.GetStepSizeFromBlurMSharpnessCurve(probe, position, history_.Step(probe).blur[blurObject_].mean);
  } else {
    UpdateScanPrevMeasurement(probe, options.multiFilter);
    steps_.GetStepSizeFromFocusCurve(probe, position, curves_.curve[probe]);
  }
}

void CAFAFE::ScanFromEnd(int direction) {
  steps_.direction = direction;
  jitter_.start = direction > 0 ? Jitter::kFromLowEnd : Jitter::kFromHighEnd;
}

void CAFAFE::JitterDecide(int position) {
  if ((!vote_.Falls() && !vote_.Rises()) || !IsLightSteady(0, kProbes - 1))
    return ScanFromEnd(position < kMiddle ? 1 : -1);
  const int direction = vote_.Falls() ? -jitter_.direction : jitter_.direction;
  const int room = direction > 0 ? kMaxPosition - position : position;
  // Three steps must fit between the lens and the end it heads for. At position 20, going down in
  // steps of 8, room is 20 and less than 24, so the scan goes to the low end instead and climbs
  // from there.
  if (room < 3 * steps_.current) return ScanFromEnd(-direction);
  steps_.direction = direction;
  jitter_.start = vote_.Falls() ? Jitter::kFromLastProbe : Jitter::kContinue;
}

// Sets the scan's first position and step.
void CAFAFE::InitScanAfterJitter(const sMetaData& meta, const sOneShotOptions& options, bool hint) {
  const int position = meta.af.targetPosition, hinted = meta.af.hyperfocalPosition;
  const int small = meta.af.tuningTriple[kSmallStep];
  const int coarse = meta.af.tuningTriple[search_.params.actuatorRunMode ? kMediumStep : kLargeStep];
  bool fromNear = steps_.direction < 0 && position >= (oneShot_.flash ? kFlashNearPosition : kNearPosition);

  switch (jitter_.start) {
    case Jitter::kFromLowEnd:
      scanPositions_[0] = hint ? Clamp(hinted - kHintMargin, 0, kMaxPosition) : 0;
      steps_.current = hint ? kHintStep : small;
      break;
    case Jitter::kFromHighEnd:
      scanPositions_[0] = hint ? std::min(hinted + kHintMargin, kMaxPosition) : kMaxPosition;
      steps_.current = hint ? kHintStep : coarse;
      // From the high end the median is taken at any lens position, but not with a hint. This
      // replaces the test of position above.
      fromNear = !hint;
      break;
    case Jitter::kContinue:
      std::ranges::copy(jitter_.positions, scanPositions_);
      // ProcessSingleAF takes nextStep as the step just reached, so the scan resumes at the third
      // probe, and reused tells StepMeasure not to record it a second time.
      oneShot_.step = oneShot_.nextStep = kProbes - 1;
      if (options.blurM) steps_.current = steps_.blurStep;
      break;
    case Jitter::kFromLastProbe:
      // The probes went the wrong way, so the scan turns at the last one and passes back over
      // them: probes at 100, 108 and 116 that fell give a scan from 116 downwards.
      scanPositions_[0] = jitter_.positions[kProbes - 1];
      steps_.current = position <= kMiddle ? small : coarse;
      break;
  }
  if (fromNear) MedianSelect(search_.params);
  jitter_.reused = jitter_.start == Jitter::kContinue;
  if (jitter_.reused) return;

  // A scan that does not continue the probes numbers its steps from 0 again. The probes' records
  // have to go, or their best and previous scores would be compared with the new steps.
  std::fill_n(scan_.gravity, kProbes, _sVector3d{});
  RecordClear(curves_);
  history_.ClearFirstSteps(options.edgeReject);
  if (options.blurM) history_.InitScanAfterJitterBlurM();
  steps_.ClearFocusCurve();
  steps_.ClearBlurCurve();
  steps_.blurStep = StepSize::kInitialStep;
}
