// The first half of the focus step: takes the frame's inputs in, and decides whether a search starts.
//
// Phase detection reports that contrast focus need not react with `muteFocusHint`, that its result is doubtful with
// `marginal`, and that it wants a contrast search with `forcedTrigger`.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusStep.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"
#include "camfirm/service/CProcWindowService.h"

namespace af {
namespace {

using PDAF::Status;

constexpr sAfSearchTuning kDefaultTuning;
constexpr float kPanningPixels = 0.5f;  // for each frame
constexpr std::int16_t kLargeStepMax = 25;
constexpr float kLowLightExposure = 512;  // the gain times the exposure in units of 256 microseconds
constexpr std::uint64_t kNoisyGain = 26;  // from here on peak tracking takes its largest steps
constexpr std::uint32_t kTopSpeed = sFocusPeakTrackingSpeedTable::kSpeeds - 1;
constexpr std::uint32_t kSilenceUs = 1'000'000;  // captures wait no longer for a camera's next frame

// How long phase detection is waited for before a contrast search starts.
constexpr std::uint32_t kTeleRequestWaitUs = 500'000, kRequestWaitUs = 1'500'000;
constexpr std::uint32_t kPhotoWaitUs = 1'000'000, kVideoWaitUs = 2'500'000;

// The default has static storage, so the returned reference stays valid on both paths, and callers
// such as SearchFrameGet need no null check of their own.
const sAfSearchTuning& SearchTuning(CSensorTuningParam* tuning) {
  return tuning ? tuning->AfSearchTuning() : kDefaultTuning;
}

}  // namespace

// The order of the steps carries data. InputsTake stores the new phase detection result before
// anything reads it, RolesFollow settles who leads before the hint looks at roles, and
// PanningDetect sets the flag that later blocks searches. The driver gets its statistics and
// scores before the hint is evaluated, and ContinuousTrigger comes last because it acts on the
// requests that the hint has raised.
void FocusStep::Trigger() {
  InputsTake();
  RolesFollow();
  PanningDetect();
  OptionsReport();
  FlashRequestServe();
  FlashLightFollow();
  TracePoint(KTRACE_EVENT_B_AF);
  // InputsTake has already run, so its test for a takeover by phase detection used the value that
  // stood before this update.
  state_.pdafEnabled = state_.pdafRequested && !PdafIs(Status::kNotAvailable);
  BracketServe();
  result_.cafEnabledReport = state_.IsContinuous();
  result_.pdafEnabledReport = state_.pdafEnabled;
  result_.bracketHoldReport = state_.bracketHold;

  driver_.SetStats(&inputs_.statistics, inputs_.secondStatistics, inputs_.sections);
  if (shared_.newCbafOptF) driver_.SetBlurMStats(&state_.blurMOutput);
  driver_.ComputeWeightedAFScore(host_, meta_, shared_.newCbafStatsEnable, shared_.newCbafOptE, shared_.newCbafOptF);
  result_.requestMask = result_.moveKind = 0;

  // Positions that were prepared for one range are of no use for another.
  const bool prepared = shared_.focusHintEnable || state_.search.restrictionMode != 0;
  // If the hint is off and the search was unrestricted until now, nothing has been prepared and a
  // new restriction is left to RangeKeep.
  const bool rangeChanged = state_.search.restrictionMode != shared_.focusRangeRestrictionMode;
  if (prepared && rangeChanged && driver_.CanSetOneShotSearchPositions()) SearchRestart(kWholeRange);
  if (shared_.focusHintEnable) HintPrepare();
  // Only the leading camera writes this shared flag. The other camera reads it in HintEvaluate as
  // the state of its leader.
  if (shared_.multiCamEnable && IndexIf(meta_.statMS) == state_.channel)
    shared_.leaderHintReady = IsExposureReady(meta_);
  const bool watches =
      shared_.focusHintEnable && !state_.bracketHold && !IsFocusFrozen(meta_) && !IsCaptureHolding(meta_);
  const bool timedOut = watches && HintEvaluate();
  // While phase detection is enabled and has any status other than kNoData, contrast focus starts
  // no search of its own here.
  if (IsContinuous() && (!state_.pdafEnabled || PdafIs(Status::kNoData))) ContinuousTrigger(timedOut);

  // A request lives for one frame. ContinuousTrigger has used it by now, and PairPropagate has
  // passed it on, so a leftover would start a second search.
  state_.focusScanRequest = false;
  // GainProduct carries 24 fraction bits, so the shift leaves the whole part of the gain: 26.9
  // becomes 26 and selects the top speed, while 25.9 becomes 25 and keeps the configured one.
  state_.speedLatched = GainProduct(meta_) >> 24 >= kNoisyGain ? kTopSpeed : state_.peakTrackingSpeed;
  state_.directionLatched = state_.scanDirectionHint;
}

// Intake

void FocusStep::InputsTake() {
  // IsSilent measures from this time, so it must be renewed on each frame. Otherwise a bracket
  // would stop waiting for a camera that still delivers.
  state_.lastFrame = now_;
  EchoTake();
  state_.scanStartedThisFrame = false;
  result_.oneShotDone = result_.flashFocusDone = result_.flashActive = result_.searchRestoredReport = 0;
  // The count goes up first and is zeroed when a result is present, so it is the number of frames
  // since the last one. Until then the last blur result stays in use.
  ++state_.framesWithoutBlur;
  if (inputs_.blur) {
    state_.blurMOutput = *inputs_.blur;
    state_.framesWithoutBlur = 0;
  }
  // A short gap keeps the last result in force. Only when more than kSilentFrames frames in a row
  // bring none does the status become kNotAvailable, which then also turns pdafEnabled off in
  // Trigger.
  ++state_.framesWithoutPdaf;
  if (inputs_.pdaf) {
    PdafTake(*inputs_.pdaf);
    state_.framesWithoutPdaf = 0;
  } else if (state_.framesWithoutPdaf > kSilentFrames) {
    pdaf_.status = Status::kNotAvailable;
  }
  driver_.UpdatePDAF(pdaf_);

  const PDAF::Rect& area = pdaf_.requestedArea;
  result_.pdafTailRect = {static_cast<std::uint32_t>(area.x), static_cast<std::uint32_t>(area.y),
                          static_cast<std::uint32_t>(area.w), static_cast<std::uint32_t>(area.h)};
  result_.pdafTailValue = pdaf_.afeVerticalMode;
  result_.pdafWord = pdaf_.controlWord;
  result_.pdafDebugPresent = inputs_.host.Bytes(kHostMetaFocusMap) != nullptr;
  result_.cbafDebugPresent = host_.cbafDebug != nullptr;
  result_.blurAfDebugPresent = host_.blurDebug != nullptr;

  // A contrast search in continuous mode ends as soon as phase detection tracks without doubt.
  // Peak tracking is exempt and runs on.
  const bool pdafTakesOver = state_.pdafEnabled && PdafIs(Status::kTracking) && !pdaf_.marginal;
  if (IsContinuous() && !IsHintFrozen(meta_) && pdafTakesOver && !IsRunning(kPeakTracking)) SearchGiveUp();
  // Without the mute and the positions, a refocus in RefocusFromHint searches the whole range at
  // once instead of waiting for a narrower one. The next PdafTake also saves the cleared mute as
  // the previous one, so HintTimerServe sees no unmuting there.
  if (focusNow_.IsVideo() && meta_.frameRate >= kHighFrameRate) {
    pdaf_.muteFocusHint = false;
    pdaf_.searchPositionCount = 0;
    std::ranges::fill(pdaf_.searchPositions, 0);
  }
  if (CLensService::instance) state_.apsRunMode = CLensService::instance->GetApsRunMode(camera_);
  // A reset in mid-stream leaves the lens where the last move has taken it.
  if (!std::exchange(state_.lensPositionKnown, true))
    driver_.SetInitialPosition(state_.focusMoveSeq != 0 ? meta_.af.targetPosition : meta_.af.startTarget);
}

// Everything that compares old with new, or saves the old values, must come before the assignment
// to pdaf_. HintTimerServe needs these saved values to notice that tracking was lost or the mute
// was lifted.
void FocusStep::PdafTake(const CPDAFResult& fresh) {
  if (fresh.focusStable && !pdaf_.focusStable) state_.pdafPairValid = true;
  // For a status beyond kLocked the flag keeps its earlier value.
  if (fresh.status <= Status::kLocked) state_.pdafFocusedFlag = fresh.status == Status::kNoData && fresh.muteFocusHint;
  state_.prevPdafStatus = pdaf_.status;
  state_.prevPdafFocused = pdaf_.muteFocusHint;
  state_.prevPdafLock = pdaf_.marginal;
  state_.prevPdafState = pdaf_.focusRegion.type;
  pdaf_ = fresh;
  // SearchFrameGet passes the positions on as a pointer with this count, so a larger count would
  // let the search read past the end of the array.
  pdaf_.searchPositionCount = std::min<std::uint16_t>(pdaf_.searchPositionCount, CPDAFResult::kSearchPositionsMax);
}

// A search that a camera began in one role of the pair does not go on in the other. The one that leads from now on
// begins anew.
void FocusStep::RolesFollow() {
  const bool leads = meta_.statMS, previews = meta_.prevMS;
  // Only the leading camera ends the hold, once no capture needs it. A request becomes a hold in
  // the next statement and is consumed there, so it takes effect once.
  if (leads && shared_.cafHold && !IsCaptureHolding(meta_)) shared_.cafHoldRequest = shared_.cafHold = false;
  if (std::exchange(shared_.cafHoldRequest, false)) shared_.cafHold = true;

  // On the first frame the stored roles mean nothing yet, so a difference from them is no change.
  const bool changed = !state_.firstFrame && (leads != state_.prevSceneFlagA || previews != state_.prevSceneFlagB);
  state_.prevSceneFlagA = leads;
  state_.prevSceneFlagB = previews;
  // With the hint on, HintPrepare clears this flag instead, because it still needs it to prepare
  // the first search.
  if (!shared_.focusHintEnable) state_.firstFrame = false;
  if (!changed || !shared_.multiCamEnable) return;
  if (shared_.focusHintEnable) hint_.hintPairChanged = true;
  // Cameras that focus together keep their search through a change of roles; the hint is merely
  // told that the pair has changed.
  if (shared_.focusHintEnable && shared_.multiCamBehavior == CAF_MULTICAM_TOGETHER) return;
  driver_.SetSlaveWindowID(state_.slaveWindowId = CAFAFE::kNoWindow);
  driver_.AbortFocus();
  // The new leader takes over the kind of search the other camera had open, unless it is driven by
  // hand or has one open itself.
  if (leads && !state_.byHand && state_.openSearch == kNoSearch) state_.openSearch = pair_.openSearch;
}

// Returns nothing if no motion is known for the time of the frame.
std::optional<_sVector3d> FocusStep::Gravity() const {
  const CMotionService* motion = CMotionService::instance;
  _sVector3d gravity;
  // Any nonzero return counts as a failure.
  if (!motion || motion->GetGravityByTs(meta_.timestamp, &gravity, true) != 0) return std::nullopt;
  return gravity;
}

// If motion or lens data is missing, the frame counts as not panning, and the ring and the
// previous attitude stay as they are. The next good frame is then compared with the last good one.
void FocusStep::PanningDetect() {
  const CLensService* lens = CLensService::instance;
  // A value here also proves that the motion service exists, which is why it is used below without
  // another check.
  const std::optional<_sVector3d> gravity = Gravity();
  _sQuaternion attitude;
  float focalPx;
  state_.panningDetected = false;
  if (!gravity || !lens || CMotionService::instance->GetQuaternionByTs(meta_.timestamp, &attitude, true) != 0 ||
      lens->GetLenPosition(&focalPx, meta_.chIndex, meta_.af.targetPosition, gravity->z) != 0)
    return;

  _sPanningRingBuffer& ring = state_.panningRing;
  state_.panningDetected = GVSDetectPanningSimple(&ring, &state_.prevQuaternion, &attitude, focalPx, kPanningPixels);
  // The index moves on only after the detector has used the current slot, and wraps at kFrames.
  ring.index = (ring.index + 1) % _sPanningRingBuffer::kFrames;
  state_.prevQuaternion = attitude;
}

// The total gain in 8.8 fixed point, up to the sensor's cap.
std::uint32_t FocusStep::GainLevel() const {
  // The larger of the tuning's cap and the frame's minimum cap applies. A total gain of 4.0 gives
  // 1024; with a cap of 512 the result is 512, or 2.0. The minimum is taken in 64 bits, so a huge
  // product is capped before it is narrowed to 32.
  std::uint32_t cap = kUnityGain;
  if (tuning_) tuning_->MaxGainCap(meta_.configIndex, &cap);
  return std::min<std::uint64_t>(std::max<std::uint32_t>(cap, meta_.gainCapMin), GainProduct(meta_) >> 16);
}

// The steps come back with the echo, from which the driver reads them.
void FocusStep::OptionsReport() {
  result_.brovixReport = shared_.brovixEnable;
  result_.newStatsReport = shared_.newCbafStatsEnable;
  std::ranges::transform(SearchTuning(tuning_).steps, result_.tuningTriple,
                         [&](std::int16_t step) { return Saturate<std::int16_t>(step / FocusScale(meta_)); });
  // The limit applies after scaling: a large step of 60 at a scale of 2 becomes 30 and is then cut
  // to 25.
  result_.tuningTriple[kLargeStep] = std::min(result_.tuningTriple[kLargeStep], kLargeStepMax);
  const bool options[] = {shared_.newCbafOptA && shared_.newCbafOptB, shared_.newCbafOptB, shared_.newCbafOptC,
                          shared_.newCbafOptD, shared_.newCbafOptE};
  std::ranges::copy(options, result_.optionReports);

  // The previous result counts as well as the current one, so the blur assistance doesn't drop out
  // at the first good result after a doubtful one. The previous values move on only when a new
  // result arrives.
  const bool pdafInDoubt = state_.prevPdafLock || pdaf_.marginal || state_.prevPdafStatus == Status::kNoData ||
                           pdaf_.status < Status::kTracking;
  result_.blurMAssistReport = shared_.blurMAssistActive =
      shared_.newCbafOptF && state_.historyBufferCount != 0 && (!state_.IsContinuous() || pdafInDoubt);
  // GainLevel has 8 fraction bits, hence the first division. A gain of 8 with an exposure of 33333
  // microseconds gives 8 * 130.2 = 1042, which is above 512; a gain of 2 gives 260 and is not low
  // light. The scene must also measure a lux of 0.
  result_.lowLightReport = shared_.lowLightFocus =
      PdafIs(Status::kNoData) && shared_.lowLightEnable && Lux(meta_) == 0 &&
      GainLevel() / 256.0f * (meta_.ae.exposureTime / 256.0f) > kLowLightExposure;
}

// Captures

// The flash doesn't wait for a lens that is locked.
void FocusStep::FlashBegin(sCAFCameraFocusState& channel) {
  if (!channel.started) return;
  // Without a scan request, or without any history, an unlocked channel stays in the waiting state
  // set here and starts no search for the flash.
  channel.flash = channel.locked ? kFlashFocused : kFlashAwaitsRest;
  if (channel.locked) return;
  if (channel.driver->IsOneShotFocusInProcess()) channel.driver->AbortFocus();
  if (!meta_.af.flashScanRequest || channel.historyBufferCount == 0) return;
  // A pending scan or a running timer of the hint would otherwise start another search beside the
  // one for the flash.
  channel.focusScanRequest = channel.hint.hintTimerRunning = false;
  channel.flash = kFlashSearches;
  channel.openSearch = kOneShotSearch;
  channel.SearchStart();
  // HintPrepare looks for this flag to prepare the positions once the capture holds.
  channel.hint.preFlashScanStarted = true;
}

// The frames repeat a request, and may still do so after its end.
void FocusStep::FlashRequestServe() {
  const bool isRequested = meta_.af.flashScanRequest || meta_.af.flashFocusRequest;
  // The exchange stands first so that the request is remembered on every frame, while only its
  // rising edge acts. Requests of 0, 1, 1, 0, 1 begin a flash on the second and the fifth frame.
  if (std::exchange(state_.flashRequested, isRequested) || !isRequested) return;
  FlashBegin(state_);
  if (shared_.CouplesPair() && shared_.multiCamBehavior != CAF_MULTICAM_SLAVE_FOLLOWS) FlashBegin(pair_);
}

// The host may pause the camera, or stop what measures the flash. In the light of the room the scores are others.
void FocusStep::FlashLightFollow() {
  // Only the change from lit to unlit matters. A search for the flash that is still running on
  // either camera is then aborted.
  const bool wasLit = std::exchange(state_.preflashLit, IsCaptureHolding(meta_));
  if (!wasLit || state_.preflashLit) return;
  for (sCAFCameraFocusState* channel : {&state_, &pair_}) {
    if (!channel->SearchesForFlash()) continue;
    channel->flash = kFlashCutShort;
    channel->driver->AbortFocus();
  }
}

bool FocusStep::IsSilent(const sCAFCameraFocusState& channel) const {
  return MicrosecondsSince(channel.lastFrame) > kSilenceUs;
}

void FocusStep::BracketServe() {
  // The count is compared for any difference, so several brackets that end between two frames
  // still release the hold once.
  const bool ended = std::exchange(state_.endedBrackets, meta_.af.endedBrackets) != meta_.af.endedBrackets;
  const bool timedOut = MicrosecondsSince(shared_.bracketHoldStart) > FocusShared::kBracketHoldTimeoutUs;
  if (shared_.bracketHoldActive && (ended || timedOut)) shared_.BracketRelease();

  const std::uint32_t waitedUs = MicrosecondsSince(shared_.bracketStart);
  // Any one of three things ends the wait: the lens isn't searching, the maximum time is over, or
  // the minimum time is over and no one-shot scan is running.
  const bool hasWaited = meta_.af.motionClass != kLensSearching || waitedUs > shared_.bracketMaxWaitUs ||
                         (waitedUs > shared_.bracketMinWaitUs && !meta_.af.oneShotScanning);
  // A manual move delays the hold too, but for no longer than a second after the start of the
  // bracket.
  const bool movesByHand = IsRunning(kManual) && waitedUs <= kSilenceUs;
  if (shared_.bracketSuspendActive && IsLastMoveApplied() && hasWaited && !movesByHand) {
    state_.bracketHold = true;
    // Cameras that have not started or have gone silent don't count, since they would block the
    // bracket for good.
    const auto isHeld = [&](const sCAFCameraFocusState& channel) {
      return !channel.started || channel.bracketHold || IsSilent(channel);
    };
    // Here the previewing camera marks all started cameras as held. In the other cases each camera
    // marks itself on its own frame, and the last one to do so lets the shared hold begin.
    if (shared_.totActiveCh >= 2 && !shared_.bracketAllChannels && meta_.prevMS)
      for (sCAFCameraFocusState& channel : shared_.channels) channel.bracketHold |= channel.started;
    if (std::ranges::all_of(shared_.channels, isHeld)) shared_.BracketHoldBegin(now_);
  }
}

// The hint

SearchFrame FocusStep::SearchFrameGet() const {
  return {.options = shared_,
          .meta = meta_,
          .statistics = inputs_.statistics,
          .tuning = SearchTuning(tuning_),
          .focusNow = focusNow_,
          .pdafPositions = {pdaf_.searchPositions, pdaf_.searchPositionCount},
          .gainProduct = hint_.hintGainProduct,
          .gravityZ = hint_.gravityNow.z,
          .objectFocus = (shared_.multiCamEnable ? pair_ : state_).hint.objectFocus,
          .apsRunMode = state_.apsRunMode};
}

// This only prepares the positions. A search starts when focusScanRequest is set as well, which
// ScanRequest does.
void FocusStep::SearchRestart(eSearchRange range) {
  SearchPlan& search = state_.search;
  search.hintInitScan = range == kAroundPdaf;
  search.getDefaultFocusScanRange(shared_.newCbafStatsEnable, hint_.deviceOrientation == FocusHint::kFacingDown);
  search.setupSearchPositions(SearchFrameGet(), driver_);
  if (shared_.newCbafOptA) hint_.JitterWeightsSet(driver_);
}

// The hint has prepared all searches for the range. Without it the host chooses their positions, but the range holds
// all the same.
void FocusStep::RangeKeep() {
  // The restriction is applied only when a one-shot search begins and the driver still accepts
  // positions.
  const bool begins = IsRunning(kOneShot) && driver_.CanSetOneShotSearchPositions();
  if (shared_.focusHintEnable || shared_.focusRangeRestrictionMode == 0 || !begins || IsSlave()) return;
  state_.search.getDefaultFocusScanRange(shared_.newCbafStatsEnable, /*facingDown=*/false);
  state_.search.restrictSearch(SearchFrameGet(), driver_);
}

// The hint's parameters are reset along with the request, so that what led to this search is not
// carried into the next decision.
void FocusStep::ScanRequest(eSearchRange range) {
  SearchRestart(range);
  state_.focusScanRequest = true;
  hint_.ResetFocusHintParams();
}

void FocusStep::HintPrepare() {
  if (std::exchange(state_.firstFrame, false)) {
    SearchRestart(kWholeRange);
    hint_.hintScanPrepared = hint_.hintPairRequest = hint_.hintPairPending = false;
  }
  // hintScanPrepared limits this to one preparation, although the capture holds for many frames.
  const bool prepares = IsCaptureHolding(meta_) && hint_.preFlashScanStarted && !hint_.hintScanPrepared;
  if (prepares) {
    SearchRestart(kWholeRange);
    hint_.hintScanPrepared = true;
    state_.focusScanRequest = false;
  }
  const bool frozen = IsFocusFrozen(meta_) || IsHintFrozen(meta_);
  if (frozen) {
    hint_.hintFreezeTime = now_;
    // The time runs from the end of the last scan, not from the start of the freeze.
    hint_.hintFreezeDurationUs = MicrosecondsSince(hint_.lastScanFinish);
  }
  // Pair requests from before a freeze, a bracket hold or a flash are dropped, so that they don't
  // start a search afterwards.
  if (!prepares && !frozen && !state_.bracketHold) return;
  hint_.hintPairRequest = hint_.hintPairPending = false;
  hint_.ResetFocusHintParams();
}

// Returns true if the wait for phase detection has timed out.
bool FocusStep::HintEvaluate() {
  // RolesFollow has already stored this frame's role in prevSceneFlagA, so followingTele below
  // reflects the current leader.
  const bool pairedTele = state_.channel == kTeleChannel && shared_.multiCamEnable;
  HintFrame frame = {.meta = meta_,
                     .statistics = inputs_.statistics,
                     .blur = state_.blurMOutput,
                     .focusNow = focusNow_,
                     .driver = driver_,
                     .channel = state_.channel,
                     .now = now_,
                     .gainLevel = GainLevel(),
                     .gravity = Gravity(),
                     .panning = state_.panningDetected,
                     .pdafFocused = pdaf_.muteFocusHint,
                     .leaderReady = shared_.leaderHintReady,
                     .tolerant = shared_.hintOptionFlag,
                     .pairedTele = pairedTele,
                     .followingTele = pairedTele && !state_.prevSceneFlagA};
  // The third version needs both options. With newCbafOptD alone, the second version runs on the
  // tuning of the first.
  if (shared_.newCbafOptD && shared_.newCbafOptF) {
    hint_.UpdateFocusHintTuningV3(frame);
    hint_.GetFocusHintV3(frame);
  } else {
    hint_.UpdateFocusHintTuningV1(frame);
    shared_.newCbafOptD ? hint_.GetFocusHintV2(frame) : hint_.GetFocusHint(frame);
  }
  if (hint_.hintRefocus) SearchRestart(kWholeRange);
  // Only the previewing camera decides on a search. The other one has updated its hint by now and
  // receives requests through PairPropagate.
  if (!meta_.prevMS) return false;

  RefocusFromHint();
  bool timedOut = HintTimerServe();
  const bool pdafAsks = pdaf_.forcedTrigger && !pdaf_.muteFocusHint && state_.IsContinuous();
  // A request that locks focus afterwards would wait in vain for phase detection that isn't used
  // or available, so it searches at once.
  const bool locksWithoutPdaf = state_.focusNowPending && focusNow_.lockWhenDone &&
                                (!focusNow_.usePhaseDetection || PdafIs(Status::kNotAvailable));
  if (pdafAsks || locksWithoutPdaf) {
    // The host's request stays pending beside a search for phase detection, which panning may still prevent.
    state_.focusNowPending &= pdafAsks;
    timedOut = false;
    ScanRequest(kWholeRange);
  }
  // This must follow all the steps that can set or clear focusScanRequest, or the other camera
  // would get an outdated answer.
  PairPropagate();
  return timedOut;
}

// While phase detection mutes the hint, a refocus waits some frames for it to narrow the range of the search.
void FocusStep::RefocusFromHint() {
  // With a limit of 3 frames and position counts of 0, 0, 0, the third frame searches the whole
  // range. With counts of 0, 2, the second frame already searches around phase detection. During
  // panning or a locking request the range is never narrowed.
  const bool mayNarrow = !state_.panningDetected && !focusNow_.lockWhenDone;
  const bool narrows = mayNarrow && pdaf_.muteFocusHint && pdaf_.searchPositionCount != 0;
  if ((hint_.hintRefocus || hint_.hintRefocusHold) && !state_.focusNowPending) {
    if (!pdaf_.muteFocusHint) return ScanRequest(kWholeRange);
    // The hold keeps the wait going on later frames even if the hint no longer asks for a refocus.
    hint_.hintRefocusHold = true;
    hint_.hintRefocusSum += pdaf_.searchPositionCount;
    if (++hint_.hintRefocusFrames >= hint_.hintRefocusFrameLimit) {
      if (hint_.hintRefocusSum == 0) return ScanRequest(kWholeRange);
      if (mayNarrow) ScanRequest(kAroundPdaf);
      return;
    }
  }
  state_.focusScanRequest = false;
  if (narrows) ScanRequest(kAroundPdaf);
}

bool FocusStep::HintTimerServe() {
  const bool mayScan = state_.IsContinuous() && !focusNow_.lockWhenDone;
  const bool pdafLost = PdafIs(Status::kNoData) && state_.prevPdafStatus == Status::kTracking && !state_.prevPdafLock;
  const bool unmuted = state_.prevPdafFocused && !pdaf_.muteFocusHint;
  // The exchange is reached only when there is a reason to wait, and the start time is set only if
  // the timer was idle. Repeated reasons therefore don't extend the wait.
  if (mayScan && (pdafLost || unmuted || state_.focusNowPending) && !std::exchange(hint_.hintTimerRunning, true))
    hint_.hintTimerStart = now_;

  const bool photo = focusNow_.type == sCIspCmdVorteChAFFocusNow::kPhoto, video = focusNow_.IsVideo();
  const std::uint32_t waitedUs = MicrosecondsSince(hint_.hintTimerStart);
  // A pending request from the host waits 0.5 seconds on the tele camera in video and 1.5 seconds
  // otherwise. Without a request, photo waits 1 second and video 2.5; any other type never
  // expires.
  const bool expired = state_.focusNowPending
                           ? waitedUs > (video && state_.channel == kTeleChannel ? kTeleRequestWaitUs : kRequestWaitUs)
                           : (photo && waitedUs > kPhotoWaitUs) || (video && waitedUs > kVideoWaitUs);
  const bool timedOut = hint_.hintTimerRunning && expired && mayScan;
  if (timedOut) {
    // ContinuousTrigger refuses to search during panning. After a timeout in photo this is lifted
    // for the frame, while in video panning still prevents the search.
    if (photo) state_.panningDetected = false;
    ScanRequest(kWholeRange);
  }
  const bool pdafSteers = state_.pdafEnabled && pdaf_.status > Status::kNoData;
  // ScanRequest has set focusScanRequest after a timeout, so the timer stops then too. A mute
  // alone doesn't stop it while the host's request is pending.
  if (state_.focusScanRequest || pdafSteers || (pdaf_.muteFocusHint && !state_.focusNowPending))
    hint_.hintTimerRunning = state_.focusNowPending = false;
  return timedOut;
}

// A search of the previewing camera reaches the other one a frame later.
void FocusStep::PairPropagate() {
  FocusHint& other = (shared_.multiCamEnable ? pair_ : state_).hint;
  const bool together = shared_.multiCamEnable && shared_.multiCamBehavior == CAF_MULTICAM_TOGETHER;
  // Pending is taken from the old request before that is overwritten, which makes the delay: a
  // request in frame n becomes pending in frame n + 1. It stays so until the other camera's
  // ContinuousTrigger consumes it. With a single camera both flags come out false.
  other.hintPairPending = together && (other.hintPairPending || other.hintPairRequest);
  other.hintPairRequest = together && state_.focusScanRequest;
}

// Continuous focus

void FocusStep::ContinuousTrigger(bool timedOut) {
  bool triggered =
      !IsSlave() && !state_.panningDetected && (timedOut || state_.focusScanRequest || pdaf_.forcedTrigger);
  // The pending flag is read last, so it is consumed only in this mode. A request from the pair
  // replaces the result above and so passes the checks for slaves and panning, but still needs a
  // driver that accepts positions.
  if (shared_.focusHintEnable && shared_.multiCamEnable && shared_.multiCamBehavior == CAF_MULTICAM_TOGETHER &&
      std::exchange(hint_.hintPairPending, false)) {
    triggered = driver_.CanSetOneShotSearchPositions();
    if (triggered) {
      ScanRequest(kWholeRange);
      hint_.hintScanPrepared = false;
    }
  }
  // These holds apply to every trigger, including one from the pair.
  if (!triggered || IsCaptureHolding(meta_) || shared_.cafHold) return;

  state_.focusNowPending = false;
  if (shared_.focusHintEnable) {
    hint_.hintTriggerTime = now_;
    hint_.hintTriggerLatencyUs = MicrosecondsSince(hint_.hintRefocusTime);
    hint_.hintTriggerFocused = pdaf_.muteFocusHint;
  }
  // A trigger during a running search is recorded but doesn't restart it.
  if (!IsSearching()) ScanStart();
}

// The direction and the window are set before SearchStart, so they describe the search that
// begins.
void FocusStep::ScanStart() {
  state_.scanDirectionHint = PdafDirection();
  WindowTrack();
  state_.scanStartedThisFrame = true;
  const bool asksForTracking = pdaf_.focusNow.contrastMethod == 2 || pdaf_.focusNow.contrastMethod == 3;
  // In automatic mode the method named by phase detection decides; otherwise the configured mode
  // does.
  const bool tracks = state_.cafMode == kCafAutomatic ? asksForTracking : state_.cafMode == kCafPeakTracking;
  state_.openSearch = tracks ? kPeakTrackingSearch : kOneShotSearch;
  state_.SearchStart();
}

eAFDirection FocusStep::PdafDirection() const {
  // Prepared positions of 300 and 340 give +40 and thus up. Without positions the distance from
  // the current position to the goal decides.
  const int way = pdaf_.searchPositionCount != 0 ? pdaf_.searchPositions[1] - pdaf_.searchPositions[0]
                                                 : pdaf_.focusPositionGoal - pdaf_.focusPosition;
  // A direction is given only under kNoData, the status in which ContinuousTrigger runs while
  // phase detection is enabled.
  if (!PdafIs(Status::kNoData) || way == 0) return AF_DIRECTION_ANY;
  return way > 0 ? AF_DIRECTION_UP : AF_DIRECTION_DOWN;
}

// The leading camera's region of phase detection becomes that of the cameras without one.
void FocusStep::WindowTrack() {
  const sCIspRectNormalized window = NormalizedOf(pdaf_.focusRegion.rects[0]);
  state_.focusWindowTrack = {window.x, window.y, window.width, window.height};
  // Only the leader goes on to share its window, so a follower doesn't overwrite those of the
  // others.
  if (!shared_.multiCamEnable || !meta_.statMS) return;
  sCIspRectNormalized mapped;
  // The field of view differs between the cameras, so the window is mapped before it is handed on.
  // A leading wide camera uses entry 1 of the ratios, any other leader entry 0.
  CProcWindowService::MapRawNormalizedRect(meta_.fovRatios[state_.channel == kWideChannel ? 1 : 0], &window, &mapped);
  for (sCAFCameraFocusState& other : shared_.channels)
    if (IsFollower(other)) other.focusWindowTrack = {mapped.x, mapped.y, mapped.width, mapped.height};
}

}  // namespace af
