// The second half of the focus step: one activity takes its step, and the results go out.

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/bases/LensApsMode.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusStep.h"

namespace af {
namespace {

using PDAF::Status;

// The modes in which the actuator knows its absolute position.
constexpr std::uint32_t kAbsoluteApsModes[] = {LC_APS_MODE_CLOSED_LOOP, LC_APS_MODE_GCOL, 7};
constexpr int kSlaveStep = 16, kSlaveStepsMax = 6;
constexpr int kPairResyncDistance = 4;  // lens positions
constexpr std::uint32_t kFocusNowGraceUs = 500'000;
constexpr std::size_t kPdafSectionHeaderBytes = 72, kFocusMapHeaderBytes = 48;

// The host's number for a type of phase detection's region.
std::optional<std::int32_t> RoiTypeOf(std::uint8_t region) {
  constexpr std::pair<std::uint8_t, std::int32_t> kTypes[] = {{0, -1}, {15, 0}, {31, 1}, {32, 2},
                                                              {33, 3}, {34, 3}, {35, 3}};
  for (const auto& [type, number] : kTypes)
    if (type == region) return number;
  return std::nullopt;
}

}  // namespace

void FocusStep::Act() {
  if (IsContinuous() && state_.pdafEnabled && IsRunning(kPeakTracking) && !PdafIs(Status::kNoData) &&
      std::abs(pdaf_.focusPosition - pdaf_.focusPositionGoal) > state_.pdafStartPositionB) {
    SearchGiveUp();
  }
  LensAssign();
  RangeKeep();
  if (IsRunning(kManual))
    MoveAct(kManual);
  else if (IsSlave() && PdafIs(Status::kNoData))
    SlaveAct();
  else if (!IsContinuous() || !state_.pdafEnabled || IsSearching())
    ContrastAct();
  else
    PdafAct();

  RegionsReport();
  result_.panningReport = state_.panningDetected;
  if (state_.flash != kNoFlash) FlashComplete();
  result_.flashActive = state_.flash != kNoFlash;
  result_.focusNowTypeReport = focusNow_.type;
  FocusingReport();
  result_.moveSeq = state_.focusMoveSeq;
}

// Works out who moves the lens from what the host wants and what goes on now, and starts what the driver lacks. A
// slave's search begins with its master's position. Where nothing is open, phase detection steers if continuous focus
// is on.
void FocusStep::LensAssign() {
  driver_.EnableContinuousFocus(state_.IsContinuous());
  if (IsDazzled() && IsSearching()) driver_.AbortFocus();
  const bool held = state_.IsLocked() || state_.bracketHold || IsFocusFrozen(meta_);
  if (held || IsDazzled() || IsSearching() || IsRunning(kManual)) return;
  if (state_.openSearch != kNoSearch) {
    if (!IsSlave()) state_.SearchStart();
  } else if (const auto& byHand = state_.byHand; byHand && byHand->position != meta_.af.targetPosition) {
    driver_.ManualPositionSet(byHand->requestId, byHand->position, shared_.newCbafStatsEnable);
  }
}

// Tells whether the flash lights this frame, but not for focus. A search would take its light for sharpness.
bool FocusStep::IsDazzled() const {
  return IsCaptureHolding(meta_) && state_.flash == kNoFlash && pair_.flash == kNoFlash;
}

void FocusStep::SearchGiveUp() {
  if (IsSearching()) driver_.AbortFocus();
  state_.openSearch = kNoSearch;
}

// Steps

bool FocusStep::IsRunning(eActivity activity) const {
  switch (activity) {
    case kOneShot:
      return driver_.IsOneShotFocusInProcess();
    case kPeakTracking:
      return driver_.IsPeakTrackingFocusInProcess();
    case kManual:
      return driver_.IsManualPositionInProcess();
    case kFollow:
      return driver_.IsFollowPositionInProcess();
    case kPhaseDetection:
      return driver_.IsPDAFInProcess();
  }
  return false;
}

void FocusStep::MetaDataGet(eActivity activity, bool stepTaken) {
  result_.stepTaken = stepTaken;
  if (host_.af) host_.af->focusStepTaken = stepTaken;
  if (activity == kOneShot)
    driver_.GetMetaData(result_, host_.af, shared_.newCbafOptA, shared_.newCbafOptC);
  else if (activity == kPeakTracking)
    driver_.GetPeakTrackingMetaData(result_, host_.af);
  else if (activity == kPhaseDetection)
    driver_.GetPDAFMetaData(result_, host_.af);
  else
    driver_.GetManualPositionMetaData(result_, host_.af);
}

void FocusStep::ActivityReport(eActivity activity) {
  MetaDataGet(activity, !IsRunning(activity));
  result_.moveKind = 0;
}

void FocusStep::StepTake(eActivity activity) {
  const eAFDirection direction{state_.directionLatched};
  switch (activity) {
    case kOneShot:
      driver_.ProcessSingleAF(OneShotOptions(), meta_, direction);
      break;
    case kPeakTracking:
      driver_.ProcessPeakTrackingAF({.filterBank = shared_.newCbafStatsEnable,
                                     .adaptive = shared_.newCbafOptB,
                                     .faceTiles = shared_.newCbafOptE,
                                     .blurMeasure = OneShotOptions().blurM,
                                     .pdafFocused = pdaf_.muteFocusHint,
                                     .useDesignated = state_.IsContinuous() && state_.pdafEnabled,
                                     .abort = state_.IsContinuous() && state_.panningDetected,
                                     .direction = direction,
                                     .speed = state_.speedLatched},
                                    meta_);
      break;
    case kManual:
      driver_.ProcessManualPosition(shared_.newCbafStatsEnable);
      break;
    case kFollow:
      driver_.ProcessFollowPosition(shared_.newCbafStatsEnable);
      break;
    case kPhaseDetection:
      driver_.ProcessPDAF(pdaf_);
      break;
  }
  MetaDataGet(activity == kFollow ? kOneShot : activity, true);
  state_.framesWithoutEcho = 0;
  if (state_.IsLocked())
    result_.moveKind = 0;
  else
    ++state_.focusMoveSeq;
}

// A camera that focuses by itself

void FocusStep::MoveAct(eActivity activity) {
  IsRunning(activity) && IsLensFree() ? StepTake(activity) : ActivityReport(activity);
}

void FocusStep::ContrastAct() {
  const eActivity activity = IsRunning(kOneShot) ? kOneShot : kPeakTracking;
  if (!IsRunning(activity) || !(IsLensFree() || state_.IsLocked())) return ActivityReport(activity);
  StepTake(activity);
  // A search learns nothing from a locked lens, so it stays open.
  if (IsRunning(activity) || state_.IsLocked()) return;
  state_.openSearch = kNoSearch;
  PairHandOver();
}

void FocusStep::SlaveWindowsSet(std::int32_t window) {
  for (sCAFCameraFocusState& other : shared_.channels)
    if (IsFollower(other)) other.slaveWindowId = window;
}

void FocusStep::SlaveSearchAsk() {
  if (pair_.byHand) return;
  pair_.driver->AbortFocus();
  pair_.openSearch = kOneShotSearch;
  pair_.masterPositionKnown = false;
}

void FocusStep::PairHandOver() {
  if (!shared_.CouplesPair() || !meta_.statMS) return;
  SlaveWindowsSet(CAFAFE::kNoWindow);
  if (shared_.multiCamBehavior == CAF_MULTICAM_SLAVE_FOLLOWS) SlaveSearchAsk();
}

void FocusStep::PdafAct() {
  WindowTrack();
  if (!IsLastMoveApplied()) return ActivityReport(kPhaseDetection);
  StepTake(kPhaseDetection);
  const bool focused = std::exchange(state_.pdafPairValid, false) || (state_.flash != kNoFlash && result_.oneShotDone);
  if (!focused || !shared_.multiCamEnable || !meta_.statMS) return;

  SlaveWindowsSet(pdaf_.focusRegion.index);
  if (shared_.multiCamBehavior != CAF_MULTICAM_SLAVE_FOLLOWS || pair_.pdafResult.status != Status::kNoData) return;
  if (state_.pairPdafTarget == -1 || std::abs(state_.pairPdafTarget - pdaf_.focusPositionGoal) > kPairResyncDistance) {
    SlaveSearchAsk();
    state_.pairPdafTarget = pdaf_.focusPositionGoal;
  } else {
    pair_.focusNowStarted = true;
    pair_.driver->ResetPdafState(Status::kNotAvailable);
  }
}

// A camera that waits for its master

bool FocusStep::IsSlave() const {
  return shared_.CouplesPair() && !meta_.statMS &&
         (shared_.multiCamBehavior == CAF_MULTICAM_SLAVE_FOLLOWS || shared_.independentFocus);
}

bool FocusStep::KnowsPosition(const sCAFCameraFocusState& channel) const {
  return shared_.slaveSearchEnable && std::ranges::count(kAbsoluteApsModes, channel.apsRunMode) != 0;
}

void FocusStep::SlaveAct() {
  if (KnowsPosition(state_)) {
    const sPairFocusHint& hint = meta_.pairFocus;
    const auto inRange = [&](std::int32_t position) { return Clamp(position, hint.minPosition, hint.maxPosition); };
    state_.slaveObjectDistance = hint.objectDistance;
    state_.slaveFocusPosition = inRange(hint.focusPosition);
    state_.slaveFocusLimits[0] = inRange(hint.upperBound);
    state_.slaveFocusLimits[1] = inRange(hint.lowerBound);
  }
  state_.singleAfRoiType = driver_.GetSingleAFRoiType();

  if (IsRunning(kOneShot) && (IsLensFree() || state_.IsLocked())) return SlaveSearchStep();
  // The master's final position takes a frame to reach the slave's record.
  const bool mayStart = std::exchange(state_.masterPositionKnown, true) && !IsDazzled();
  if (mayStart && state_.IsSearchDue() && !IsSearching()) return SlaveSearchStart();
  if (!shared_.independentFocus) return ActivityReport(kOneShot);
  SlaveFollow();
}

// Converts from the pair's millimetres to a lens position.
int FocusStep::SlaveScale(std::int32_t position) const {
  const float low = meta_.pairFocus.minPosition, range = meta_.pairFocus.maxPosition - low;
  return Clamp(Saturate<int>(Quotient((position - low) * kMaxPosition, range) + 0.5f), 0, kMaxPosition);
}

// The search spans the uncertainty of the predicted position, with at least one step on either side.
void FocusStep::SlaveSearchStart() {
  std::uint8_t positions[2 * kSlaveStepsMax + 1];
  std::size_t count = 0;
  driver_.SetSlaveWindowID(state_.slaveWindowId);
  if (KnowsPosition(state_)) {
    shared_.slaveFollow = FocusShared::kFollowsNobody;
    const int predicted = state_.slaveDefaultPosition = SlaveScale(state_.slaveFocusPosition);
    driver_.MatrixModeOverrideDefaultPosition(predicted);
    const int centre = Clamp(predicted, kSlaveStep, kMaxPosition - kSlaveStep);
    const auto steps = [](int distance) { return Clamp((distance + kSlaveStep - 1) / kSlaveStep, 1, kSlaveStepsMax); };
    const int above = steps(SlaveScale(state_.slaveFocusLimits[0]) - centre);
    const int below = steps(centre - SlaveScale(state_.slaveFocusLimits[1]));
    for (int k = -below; k <= above; ++k) positions[count++] = Clamp(centre + k * kSlaveStep, 0, kMaxPosition);
  }
  state_.focusNowStarted = true;
  driver_.SingleAF(false, {positions, count});
  ActivityReport(kOneShot);
}

void FocusStep::SlaveSearchStep() {
  StepTake(kOneShot);
  if (IsRunning(kOneShot)) return;
  if (!state_.IsLocked()) state_.openSearch = kNoSearch;
  state_.slaveWindowId = CAFAFE::kNoWindow;
  driver_.ResetSlaveWindowID();
  if (KnowsPosition(state_)) result_.searchRestoredReport = !driver_.MatrixModeUsedOverrideDefaultPosition();
}

void FocusStep::SlaveFollow() {
  if (shared_.slaveFollow == FocusShared::kFollowRequested && state_.openSearch == kNoSearch) {
    state_.slaveDefaultPosition = SlaveScale(state_.slaveFocusPosition);
    driver_.FollowPositionSet(state_.slaveDefaultPosition, shared_.newCbafStatsEnable);
    shared_.slaveFollow = FocusShared::kFollows;
  }
  if (shared_.slaveFollow != FocusShared::kFollows) return ActivityReport(kOneShot);
  MoveAct(kFollow);
  if (!IsRunning(kFollow)) shared_.slaveFollow = FocusShared::kFollowsNobody;
}

// The result

void FocusStep::RegionsReport() {
  FocusRegions& regions = state_.regions;
  const RegionFrame frame = {meta_, inputs_.statistics, static_cast<std::uint8_t>(camera_)};
  regions.ComputeFocusRoi(frame, PdafIs(Status::kNoData) && focusNow_.IsVideo(), driver_);
  regions.UpdatePyrAFWin(frame, shared_.blurMAssistActive, host_.af);
  regions.WindowsReport(result_);
  result_.focusWindowReport = state_.focusWindowTrack;
  result_.roiType = state_.singleAfRoiType != -1 ? state_.singleAfRoiType
                                                 : RoiTypeOf(pdaf_.focusRegion.type).value_or(result_.roiType);

  const bool byPdaf = pdaf_.status >= Status::kTracking && pdaf_.status <= Status::kLocked;
  sCIspRectNormalized rects[FocusRegions::kRegions];
  for (std::uint32_t i = 0; i < std::size(rects); ++i)
    rects[i] = byPdaf ? NormalizedOf(pdaf_.focusRegion.rects[i]) : regions.InThousandths(frame, i);
  result_.focusRoiThousandths = rects[0];
  if (shared_.focusRoiRecordEnable) RecordFocusRoi(frame, rects);
  if (!host_.af) return;
  host_.af->roiTypeReport = result_.roiType;
  std::ranges::copy(rects, host_.af->focusRoiRects);
}

// Tells whether a flash of both cameras has to wait for this one no longer. The one that follows begins its own search
// when its master's has ended.
bool FocusStep::IsReadyForFlash(const sCAFCameraFocusState& channel) const {
  if (!channel.started || IsSilent(channel)) return true;
  if (channel.flash != kNoFlash) return channel.flash == kFlashFocused;
  return channel.pdafResult.status != Status::kNoData || !channel.IsSearchDue();
}

// A pair's flash waits for the previewing camera, or with `preFlashHintCombine` for both.
void FocusStep::FlashComplete() {
  if (!IsSearching() && !state_.IsSearchDue()) {
    state_.flash = kFlashFocused;
    hint_.hintScanPrepared = hint_.preFlashScanStarted = false;
  }
  const bool paired = shared_.multiCamEnable && shared_.totActiveCh >= 2;
  if (!paired || !shared_.preFlashHintCombine) {
    if (state_.flash != kFlashFocused) return;
    result_.flashFocusDone = !paired || IndexIf(meta_.prevMS) == state_.channel;
    state_.flash = kNoFlash;
  } else if (std::ranges::all_of(shared_.channels.first(2),
                                 [this](const auto& channel) { return IsReadyForFlash(channel); })) {
    result_.flashFocusDone = 1;
    shared_.preFlashHintCombine = false;
    for (sCAFCameraFocusState& channel : shared_.channels) channel.flash = kNoFlash;
  }
}

void FocusStep::FocusingReport() {
  const auto first = std::ranges::find_if(shared_.channels, [](const sCAFCameraFocusState& c) {
    return c.started && (c.driver->IsOneShotFocusInProcess() || c.driver->IsPeakTrackingFocusInProcess());
  });
  const bool any = first != shared_.channels.end();
  result_.anyChannelFocusing = any || std::ranges::any_of(shared_.channels, &sCAFCameraFocusState::IsSearchDue);
  result_.pairFocusing = any && &*first == &state_ && shared_.pairFocusReportEnable != 0;
}

// The host's metadata

void FocusStep::Report() {
  driver_.GetScanHistoryMetaData(host_.af);
  driver_.GetNewStatsScanHistoryMetaData(host_, meta_.af, OneShotOptions());
  if (state_.focusNowId != state_.focusNowDoneId) FocusNowComplete();
  if (host_.af) HostSectionFill();
}

// A request that locks the lens is done when focus has come to rest, or at its time-out; any other is done at once.
void FocusStep::FocusNowComplete() {
  state_.focusNowSeen |= std::exchange(state_.scanStartedThisFrame, false);
  const bool pdafLocked = state_.pdafEnabled && PdafIs(Status::kLocked) &&
                          pdaf_.focusNow.lockWhenDone == focusNow_.lockWhenDone &&
                          pdaf_.focusNow.requestId == focusNow_.requestId;
  const bool hasSearched = (state_.focusNowSeen || state_.focusNowStarted) && PdafIs(Status::kNoData);
  const bool timedOut = MicrosecondsSince(state_.focusNowTime) > focusNow_.timeout * 1000ll + kFocusNowGraceUs;
  if (focusNow_.lockWhenDone && !pdafLocked && !timedOut && (IsSearching() || (state_.pdafEnabled && !hasSearched)))
    return;
  state_.focusNowDoneId = state_.focusNowId;
  state_.focusNowSeen = state_.focusNowStarted = false;
}

void FocusStep::HostSectionFill() {
  sCIspMetaDataSharedAF& section = *host_.af;
  if (host_.cbafDebug) {
    hint_.UpdateFocusHintHostMetaData(*host_.cbafDebug);
    state_.search.Report(*host_.cbafDebug);
  }
  if (host_.blurDebug && shared_.newCbafOptF)
    hint_.UpdateFocusHintHostMetaData(*host_.blurDebug, shared_.blurMAssistActive);

  section.focusNowDoneReport = state_.focusNowDoneId;
  const _AF_Stat_Elem_Tq10* windows = inputs_.sections.afWindows;
  for (std::uint32_t window = 0; window < kWindows; ++window)
    for (std::uint32_t i = 0; i < kFilters - kLumaFilters; ++i)
      section.windowFocusValues[window][i] = WindowSums(windows[window]).Filter(kLumaFilters + i) >> 16;
  section.pdafEnabledReport = state_.pdafEnabled;
  section.cafEnabledReport = state_.IsContinuous();
  if (pdaf_.status <= Status::kLocked) section.pdafStatusReport = static_cast<std::uint32_t>(pdaf_.status);
  section.pdafDefocusReport = RoundAway<std::int16_t>((pdaf_.targetPosition - pdaf_.focusPosition) * 4);
  section.pdafQualityReport = pdaf_.confidencePercent;

  if (std::uint8_t* record = inputs_.host.Bytes(kHostMetaPdaf); record && pdaf_.HasDebugRecord())
    std::ranges::copy(pdaf_.debugRecord, record + kPdafSectionHeaderBytes);
  if (std::uint8_t* map = inputs_.host.Bytes(kHostMetaFocusMap)) {
    std::ranges::copy(pdaf_.focusMap, map);
    if (!pdaf_.HasFocusMap()) std::fill(map + sizeof(std::uint32_t), map + kFocusMapHeaderBytes, 0);
  }
}

}  // namespace af
