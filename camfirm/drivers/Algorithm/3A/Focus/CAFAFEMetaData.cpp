// The driver's part of the focus result and of the host's focus section.

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/drivers/FE/FEStats.h"

using namespace af;

namespace {

enum eActivity : std::uint32_t { kIdle, kOneShot, kPeakTracking, kPeakTrackingMatrix, kPhaseDetection, kFollow };

}  // namespace

// While a scan runs, the reported position is the one at which the current step was measured, and
// targetPosition is where the lens goes next: after step 3 these are scanPositions_[3] and
// scanPositions_[4]. Before the first step the report holds kNoPosition.
void CAFAFE::GetMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host, bool adaptive, bool direction) {
  const OneShot& shot = oneShot_;
  const bool probing = adaptive && direction && shot.state == ONE_SHOT_DIRECTION;
  GetMetaDataCommon(result, host,
                    probing         ? jitter_.nextPosition
                    : shot.step < 0 ? kNoPosition
                                    : scanPositions_[shot.step]);

  // An override up to kMaxPosition replaces position_; a larger value means there is none. A
  // running scan takes precedence over both, with a nextStep of -1 read as the first position.
  std::uint16_t target = positionOverride_ <= kMaxPosition ? positionOverride_ : position_;
  if (shot.scanning) target = scanPositions_[std::max(shot.nextStep, 0)];
  // The exchange moves the old target into previousTarget, so result has to be the structure that
  // was filled on the last call.
  result.previousTarget = std::exchange(result.targetPosition, probing ? jitter_.nextPosition : target);
  result.oneShotFinalStep = shot.state == ONE_SHOT_FINAL_MOVE;
  result.oneShotDone = shot.state == ONE_SHOT_DONE;
  // oneShotDone is up for one report and has to be set before the state returns to idle. As shot
  // refers to oneShot_, the state reported below is then already ONE_SHOT_IDLE.
  if (result.oneShotDone) oneShot_.state = ONE_SHOT_IDLE;
  // Capture gives the long move to the first position one more frame.
  result.oneShotState = shot.scanning && shot.nextStep == 0 ? ONE_SHOT_REQUESTED : shot.state;
}

void CAFAFE::GetPeakTrackingMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host) {
  // While probing, position_ stays at the start of the plan and probeTarget carries the lens; in
  // the other states position_ does.
  const std::uint16_t target = tracker_.state == TRACKING_PROBING ? tracker_.probeTarget : position_;
  const std::uint16_t reported = tracker_.probe < 0 ? tracker_.planStart : target;
  GetMetaDataCommon(result, host, reported);
  MoveReport(result, target, tracker_.state == TRACKING_FINISHED);
  if (IsPeakTrackingFocusInProcess()) PositionList(reported);
}

void CAFAFE::GetPDAFMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host) {
  GetMetaDataCommon(result, host, pdaf_.previousPosition);
  MoveReport(result, position_, IsPDAFInProcess() || pdaf_.status == PDAF::Status::kLocked);
  if (IsPdafSteering()) PositionList(pdaf_.previousPosition);
}

void CAFAFE::GetManualPositionMetaData(sAFMetaData& result, sCIspMetaDataSharedAF* host) {
  // GetMetaDataCommon copies the echo into the result, so it has to be updated first.
  manualRequestEcho_ = manualRequestId_;
  GetMetaDataCommon(result, host, manual_.target);
  MoveReport(result, position_, manual_.state == kMoveMeasure);
}

void CAFAFE::MoveReport(sAFMetaData& result, std::uint16_t target, bool finished) const {
  result.previousTarget = std::exchange(result.targetPosition, target);
  result.oneShotDone = finished;
  result.oneShotFinalStep = 0;
  result.oneShotState = oneShot_.state;
  result.peakTrackingState = tracker_.state;
  result.manualState = manual_.state;
}

void CAFAFE::MotionClassReport(sAFMetaData& result) const {
  // Above kLocked, the class and the flag keep the values result already holds. Above kNoData and
  // up to kLocked, phase detection alone decides the class; otherwise the landing states of peak
  // tracking come before the general test for movement.
  if (pdaf_.status > PDAF::Status::kLocked) return;
  result.pdafContinuousActive = IsPdafSteering() && !pdaf_.active && continuousFocus_;
  const bool moves = IsPeakTrackingFocusInProcess() || IsOneShotFocusInProcess() || IsManualPositionInProcess() ||
                     IsFollowPositionInProcess();
  if (pdaf_.status > PDAF::Status::kNoData)
    result.motionClass = result.pdafContinuousActive ? kLensSearching : kLensAtRest;
  else
    result.motionClass = tracker_.state >= TRACKING_LANDING ? kLensLanding : moves ? kLensSearching : kLensAtRest;
}

std::uint32_t CAFAFE::ActivityCode(bool pdafContinuous) const {
  // The order is the priority: a one-shot search hides peak tracking, which hides phase detection,
  // and position following comes last.
  if (IsOneShotFocusInProcess()) return kOneShot;
  if (IsPeakTrackingFocusInProcess()) return focusMode_ == 0 || focusMode_ == 2 ? kPeakTracking : kPeakTrackingMatrix;
  return pdafContinuous ? kPhaseDetection : IsFollowPositionInProcess() ? kFollow : kIdle;
}

void CAFAFE::GetMetaDataCommon(sAFMetaData& result, sCIspMetaDataSharedAF* host, std::uint16_t reportedPosition) {
  result.moveKind = sAFMetaData::kMoveLens;
  result.multiStep = 1;
  result.pdafStatus = static_cast<std::uint32_t>(pdaf_.status);
  result.pdafActive = pdaf_.active;
  result.pdafConfidence = pdaf_.confidence;
  result.pdafEstimatedPosition = pdaf_.estimate;
  result.pdafFilteredPosition = pdaf_.filtered;
  result.pdafTarget = pdaf_.target;

  result.largestWindowSize = 0;
  // A window counts only if it is on, and by its height alone: heights of 40 on, 90 off and 60 on
  // give 60. With none on, the size stays 0.
  for (std::uint32_t i = 0; i < kWindows; ++i) {
    if (stats_->afWindowOn[i])
      result.largestWindowSize = std::max<std::uint32_t>(result.largestWindowSize, stats_->afWindowSize[i].height);
    result.filter2Scores[i] = frame_.windows.filter[i][kMainFilters[0]];
    result.filter3Scores[i] = frame_.windows.filter[i][kMainFilters[1]];
  }
  std::ranges::copy(frame_.usedScores, result.usedWindowScores);
  // The raw copy takes its length from the source, so a size mismatch must fail at compile time.
  static_assert(sizeof result.channelMeans == sizeof channelMeans_);
  std::memcpy(result.channelMeans, channelMeans_, sizeof channelMeans_);
  std::ranges::copy(weights_, result.windowWeights);
  result.designatedWindowScore = frame_.designated.weighted;
  result.designatedWindow = special_.designated;
  result.slaveWindowId = lastSlaveWindow_;
  result.usedWindowId = kNoWindow;

  result.oneShotScanning = oneShot_.state == ONE_SHOT_SCANNING || oneShot_.state == ONE_SHOT_FINAL_MOVE ||
                           oneShot_.state == ONE_SHOT_DIRECTION;
  result.peakTrackingActive = IsPeakTrackingFocusInProcess();
  result.manualActive = IsManualPositionInProcess();
  result.manualRequestId = manualRequestEcho_;
  result.largeMoveThreshold = searchPositions_[0];
  std::ranges::copy(oneShot_.savedWindows, result.savedStatsConfig);
  result.restartedOnce = oneShot_.restartedOnce;
  result.focusObjectId = focusObject_.window;
  result.focusObjectWidth = focusObject_.width;
  result.focusObjectSize = focusObject_.height;
  MotionClassReport(result);
  // Needs pdafContinuousActive, which MotionClassReport has just settled.
  result.activityCode = ActivityCode(result.pdafContinuousActive);
  // previousActivity_ moves on only when the activity changes, so it names the last different one:
  // after ten frames of kOneShot and then kIdle it stays kOneShot for as long as the activity is
  // kIdle.
  if (result.activityCode != activity_) previousActivity_ = std::exchange(activity_, result.activityCode);

  // Without a host section the result and the activity history are still brought up to date.
  if (!host) return;
  host->weightedScore = frame_.whole.weighted;
  host->reportedPosition = reportedPosition;
  host->driverPosition = position_;
  host->earlyOutThreshold = curves_.weighted.threshold;
  host->earlyOutParameter = earlyOut_.enable;
  host->oneShotScanning = result.oneShotScanning;
  host->peakTrackingActive = result.peakTrackingActive;
  host->matrixMode = focusMode_;
  host->matrixParameters[0] = search_.params.percentile;
  host->matrixParameters[1] = search_.params.dropCount;
  host->matrixParameters[2] = search_.params.dropRatio;
  host->pdafContinuousActive = result.pdafContinuousActive;
  // A class above kLensSearching is not passed on, and the host's field keeps its earlier value.
  if (result.motionClass <= kLensSearching) host->motionClass = result.motionClass;
  host->restartedOnce = result.restartedOnce;
  host->activityCode = activity_;
  host->previousActivityCode = previousActivity_;
  host->designatedWindowScore = result.designatedWindowScore;
  host->designatedWindow = result.designatedWindow;
  host->recordedPosition = settledPosition_;
  host->recordedScore = settled_.scores.weighted;
  host->manualActive = result.manualActive;
  std::ranges::copy(oneShot_.savedWindows, host->savedStatsConfig);
  host->slaveWindowId = lastSlaveWindow_;
  host->written = host->driverWritten = 1;
}
