// The focus filter's commands: the operations that send them, their handlers, and the properties.

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <utility>

#include "camfirm/bases/FocusCommands.h"
#include "camfirm/bases/FrameWait.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusState.h"

using namespace af;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAFVorte";

// Calls `access` with the field of a property that is written and read as it is.
template <typename Access>
void PlainProperty(FocusShared& shared, sCAFCameraFocusState& state, std::uint32_t id, Access access) {
  // clang-format off
  switch (id) {
    // One list serves writing and reading, so a new row gives a property both. Fields of `state`
    // belong to the addressed channel, while those of `shared` hold for all channels. An id that
    // is not listed does nothing here: a write is ignored and a read leaves the value as it came.
    case AF_PROPERTY_PEAK_TRACKING_SPEED: return access(state.peakTrackingSpeed);
    case AF_PROPERTY_PDAF_START_POSITION_A: return access(state.pdafStartPositionA);
    case AF_PROPERTY_PDAF_START_POSITION_B: return access(state.pdafStartPositionB);
    case AF_PROPERTY_ONE_SHOT_DEFER_TO_SCAN: return access(state.oneShotDeferToScan);
    case AF_PROPERTY_ONE_SHOT_KEEP_CAF: return access(state.oneShotKeepCaf);
    case AF_PROPERTY_PDAF_ABORT_ON_MOVE: return access(state.pdafAbortOnMove);
    case AF_PROPERTY_MULTI_CAM: return access(shared.multiCamEnable);
    case AF_PROPERTY_MULTI_CAM_BEHAVIOR: return access(shared.multiCamBehavior);
    case AF_PROPERTY_PAIR_FOCUS_REPORT: return access(shared.pairFocusReportEnable);
    case AF_PROPERTY_ROI_RECORD: return access(shared.focusRoiRecordEnable);
    case AF_PROPERTY_INDEPENDENT_FOCUS: return access(shared.independentFocus);
    case AF_PROPERTY_NEW_CBAF_STATS: return access(shared.newCbafStatsEnable);
    case AF_PROPERTY_PRE_FLASH_FOCUS_NEEDED: return access(state.hint.preFlashFocusNeeded);
    case AF_PROPERTY_HINT: return access(shared.focusHintEnable);
    case AF_PROPERTY_RANGE_RESTRICTION: return access(shared.focusRangeRestrictionMode);
    case AF_PROPERTY_NEW_CBAF_OPT_A: return access(shared.newCbafOptA);
    case AF_PROPERTY_NEW_CBAF_OPT_B: return access(shared.newCbafOptB);
    case AF_PROPERTY_NEW_CBAF_OPT_C: return access(shared.newCbafOptC);
    case AF_PROPERTY_NEW_CBAF_OPT_D: return access(shared.newCbafOptD);
    case AF_PROPERTY_NEW_CBAF_OPT_E: return access(shared.newCbafOptE);
    case AF_PROPERTY_NEW_CBAF_OPT_F: return access(shared.newCbafOptF);
    case AF_PROPERTY_HINT_OPTION: return access(shared.hintOptionFlag);
    case AF_PROPERTY_LOW_LIGHT: return access(shared.lowLightEnable);
    case AF_PROPERTY_BROVIX: return access(shared.brovixEnable);
  }
  // clang-format on
}

// The options in the order of sAFNewCBAFSearchParams.
constexpr bool FocusFilterState::*kSearchOptions[] = {&FocusFilterState::newCbafOptA, &FocusFilterState::newCbafOptB,
                                                      &FocusFilterState::newCbafOptC, &FocusFilterState::newCbafOptD,
                                                      &FocusFilterState::newCbafOptE};

}  // namespace

// The handlers, for one channel. What they write into their command is its reply.
struct CAFVorte::Commands {
  CAFVorte& filter;
  FocusShared& shared;
  sCAFCameraFocusState& state;
  CAFAFE& driver;

  // Has no body, since it is used only inside decltype, to find the command's struct from the
  // handler's signature.
  template <typename Command>
  static Command CommandOf(void (Commands::*)(Command&));

  // The untyped entry that the command queue calls. It finds the channel, copies the command out
  // of its block, runs the handler on the copy and sends the copy back.
  template <auto handler>
  static void Run(void* object, std::uint64_t, std::uint64_t, void* data) {
    // The pointer is first turned back into the base class it was passed as, and only then into
    // the filter. A direct cast from void* would miss any offset between the two.
    auto& filter = *static_cast<CAFVorte*>(static_cast<CAlgorithmFrontEnd*>(object));
    const CChannelCmd block(data);
    // CmdProcessor has already checked the range. With a base number of 4, channel 5 is entry 1.
    sCAFCameraFocusState& state = filter.shared_.channels[block.Channel() - filter.channelBaseNumber_];
    auto command = block.Get<decltype(CommandOf(handler))>();
    (Commands{filter, filter.shared_, state, *state.driver}.*handler)(command);
    block.Reply(command);
  }

  struct Row {
    std::int32_t code;
    CDeferredCommands::Handler handler;
  };
  // Makes one row for each handler named, with the code taken from the handler's command struct,
  // so that the two cannot disagree.
  template <auto... handlers>
  static constexpr Row kRows[] = {{decltype(CommandOf(handlers))::kCode, Run<handlers>}...};

  void CmdReset(AlgorithmCmd::Reset&) { filter.ChannelResetState(state); }
  void CmdUpdateSuspend(AlgorithmCmd::UpdateSuspend&) { state.locked = true; }
  // A search has learnt nothing from a lens that didn't move, so it starts again.
  void CmdUpdateResume(AlgorithmCmd::UpdateResume&) {
    // The lock has to be tested before it is cleared below. If the channel was not locked, a
    // search under way goes on undisturbed.
    if (state.IsLocked() && state.openSearch != kNoSearch) driver.AbortFocus();
    state.locked = false;
  }

  // Properties

  void CmdPropertyWrite(AlgorithmCmd::PropertyWrite& c) {
    // The fields differ in type, so the value is converted to that of each field; for a flag,
    // anything but 0 is true.
    PlainProperty(shared, state, c.id, [&]<typename T>(T& field) { field = static_cast<T>(c.value); });
    // Covers the properties that need more than a plain store. The ids for multi-camera behaviour
    // and Brovix appear in both places: the field has been stored by now, and only the
    // consequences follow here.
    switch (c.id) {
      case AF_PROPERTY_SLAVE_SEARCH:
        shared.slaveSearchEnable = c.value;
        break;
      case AF_PROPERTY_PAIR_TRIGGER:
        shared.pairTriggerEnable = c.value;
        break;
      case AF_PROPERTY_CONTINUOUS_FOCUS:  // 0 is off, and 1 to 3 are on in the mode of one less.
        // A value out of range applies the present switch and mode again. That is not quite
        // without effect, as ContinuousFocusSet also puts the tracking speed back to its default.
        if (c.value > kCafPeakTracking + 1) return ContinuousFocusSet(state.continuous, state.cafMode);
        return ContinuousFocusSet(c.value, c.value ? c.value - 1 : 0);
      case AF_PROPERTY_PHASE_DETECTION:
        // Stores only the wish. Reading this property returns `pdafEnabled`, which may differ from
        // it.
        state.pdafRequested = c.value;
        break;
      case AF_PROPERTY_BRACKET_SUSPEND:
        // Unlike the command for a bracket, this write is answered at once: it neither defers the
        // reply nor starts the timer.
        return BracketSuspend();
      case AF_PROPERTY_BRACKET_RESUME:
        shared.bracketSuspendActive = false;
        shared.BracketRelease();
        // A sender may still be waiting for its bracket command. Answering it here keeps it from
        // waiting for a suspension that has just ended.
        return filter.CmdAcknowledgeDeferred(kBracketToken);
      case AF_PROPERTY_INFO:
        filter.Info();
        break;
      case AF_PROPERTY_MULTI_CAM_BEHAVIOR:
        // Follows the behaviour on each such write, and so replaces a value that was written
        // through AF_PROPERTY_INDEPENDENT_FOCUS before.
        shared.independentFocus = c.value == CAF_MULTICAM_SLAVE_FOLLOWS;
        break;
      case AF_PROPERTY_CAF_HOLD:
        shared.cafHoldRequest = c.value;
        break;
      case AF_PROPERTY_BROVIX:
        CLogger::Print("CAFVorte::CmdPropertyWrite brovixEnable=[%d]\n", shared.brovixEnable);
        break;
    }
  }

  void CmdPropertyRead(AlgorithmCmd::PropertyRead& c) {
    // Takes the field by value, so a read cannot change it.
    PlainProperty(shared, state, c.id, [&](auto field) { c.value = field; });
    switch (c.id) {
      case AF_PROPERTY_CONTINUOUS_FOCUS:
        c.value = state.IsContinuous();
        break;
      case AF_PROPERTY_PHASE_DETECTION:
        c.value = state.pdafEnabled;
        break;
      case AF_PROPERTY_BRACKET_SUSPEND:
        c.value = shared.bracketSuspendActive;
        break;
      case AF_PROPERTY_BRACKET_RESUME:
        c.value = shared.bracketHoldActive;
        break;
      case AF_PROPERTY_INFO:
        filter.Info();
        break;
      case AF_PROPERTY_SLAVE_POSITION:
        // The position has eight fractional bits: 640 stands for 2.5 mm. The reply carries the raw
        // number, and only the printed text is converted.
        c.value = state.slaveFocusPosition;
        CLogger::Print("slaveFocusPosition %f mm (0x%08x)\n\n", state.slaveFocusPosition / 256.0, c.value);
        break;
      case AF_PROPERTY_SLAVE_DISTANCE:
        // In the same format, but in centimetres: 25600 is 100 cm.
        c.value = state.slaveObjectDistance;
        CLogger::Print("slaveObjectDistance %f cm (0x%08x)\n\n", state.slaveObjectDistance / 256.0, c.value);
        break;
      case AF_PROPERTY_ANY_ONE_SHOT:
        // Looks at all channels, whichever one the command was addressed to.
        c.value = std::ranges::any_of(shared.channels, &sCAFCameraFocusState::IsSearchDue);
        break;
    }
  }

  // The driver's settings and results

  void CmdWindowWeightSet(AFCmd::WindowWeightSet& c) { driver.SetWindowWeight(c.weights); }
  void CmdWindowWeightGet(AFCmd::WindowWeightGet& c) { driver.GetWindowWeight(c.weights); }
  void CmdSearchPositionSet(AFCmd::SearchPositionSet& c) {
    // The driver refuses new positions at certain times. The refusal is only printed: the sender's
    // reply does not tell it that the list was dropped.
    if (driver.CanSetOneShotSearchPositions()) {
      // A list that is accepted also ends the restriction that the search had.
      state.search.restrictionMode = 0;
      return driver.SetSearchPosition(c.value.positions, c.value.count);
    }
    CLogger::Print("CAFVorte::CmdSearchPositionSet: Setting pos array while scanning! ch=%zu\n",
                   std::size_t{state.channel + filter.channelBaseNumber_});
  }
  void CmdSearchPositionGet(AFCmd::SearchPositionGet& c) {
    driver.GetSearchPosition(c.value->positions, c.value->count);
  }
  void CmdEarlyOutParamSet(AFCmd::EarlyOutParamSet& c) { driver.SetEarlyOutParam(c.value); }
  void CmdEarlyOutParamGet(AFCmd::EarlyOutParamGet& c) { c.value = driver.GetEarlyOutParam(); }
  void CmdPeakPredictionEnable(AFCmd::PeakPredictEnable& c) { driver.PeakPredictionEnable(c.value); }
  void CmdFocusPosOverrideSet(AFCmd::FocusPosOverrideSet& c) { driver.FocusPosOverride(c.value); }
  void CmdFocusModeSet(AFCmd::FocusModeSet& c) { driver.FocusModeSet(c.value); }
  void CmdFocusModeGet(AFCmd::FocusModeGet& c) { c.value = driver.FocusModeGet(); }
  void CmdMatrixModeConfigSet(AFCmd::MatrixModeConfigSet& c) { driver.MatrixModeConfigSet(c.value); }
  void CmdMatrixModeConfigGet(AFCmd::MatrixModeConfigGet& c) { c.value = driver.MatrixModeConfigGet(); }
  void CmdMatrixModeDebugGet(AFCmd::MatrixModeDebugGet& c) {
    // The host's record ends with the last field, without the structure's padding.
    constexpr std::size_t kBytes = offsetof(sAFMatrixModeDebug, positionCount) + sizeof(std::int16_t);
    std::memcpy(c.value, &driver.MatrixModeDebugGet(), kBytes);
  }
  void CmdScanHistoryGet(AFCmd::ScanHistoryGet& c) { driver.ScanHistoryGet(c.count, c.positions, c.history); }
  void CmdFocusPeakTrackingSpeedTableSet(AFCmd::FocusPeakTrackingSpeedTableSet& c) {
    driver.SetPeakTrackingSpeedTable(c.value);
  }
  void CmdAllocateAFHistoryBuffers(AFCmd::AllocateAFHistoryBuffers& c) {
    const bool allocated = driver.AllocateAFHistoryBuffers(c.value);
    // After a failure the count is 0, whatever it was before. CmdFocusNowHintPreFlashFWGet then
    // reports that no preflash is needed for focus.
    state.historyBufferCount = allocated ? c.value : 0;
    if (!allocated && filter.LogsErrors()) FFW_ERROR("%s: no memory for the focus history\n", driver.Name());
  }

  // Options

  void CmdFocusNowHintFWParamsSet(AFCmd::FocusNowHintFWParamsSet& c) { shared.focusHintEnable = c.value.enable; }
  void CmdFocusNowHintFWParamsGet(AFCmd::FocusNowHintFWParamsGet& c) { c.value.enable = shared.focusHintEnable; }
  void CmdNewCBAFStatsParamsSet(AFCmd::NewCBAFStatsParamsSet& c) {
    // One switch sets the whole group and overwrites options that were chosen singly. Options A to
    // D follow it directly. The last two also need the board's support: on a board without focus
    // tiles, switching on leaves E off.
    const bool on = shared.newCbafStatsEnable = c.value.enable;
    shared.newCbafOptA = shared.newCbafOptB = shared.newCbafOptC = shared.newCbafOptD = on;
    shared.newCbafOptE = on && ThisBoard().hasFocusTiles;
    shared.newCbafOptF = on && ThisBoard().hasBlurMeasure;
  }
  void CmdNewCBAFStatsParamsGet(AFCmd::NewCBAFStatsParamsGet& c) { c.value.enable = shared.newCbafStatsEnable; }
  void CmdNewCBAFSearchParamsSet(AFCmd::NewCBAFSearchParamsSet& c) {
    // Covers options A to E, by their position in the record. Option F is not part of it and keeps
    // its value.
    for (std::size_t i = 0; i < std::size(kSearchOptions); ++i) shared.*kSearchOptions[i] = c.value.option[i];
  }
  void CmdNewCBAFSearchParamsGet(AFCmd::NewCBAFSearchParamsGet& c) {
    for (std::size_t i = 0; i < std::size(kSearchOptions); ++i) c.value.option[i] = shared.*kSearchOptions[i];
  }
  void CmdBrovixParamsSet(AFCmd::BrovixParamsSet& c) { shared.brovixEnable = c.value.enable; }
  void CmdBrovixParamsGet(AFCmd::BrovixParamsGet& c) { c.value.enable = shared.brovixEnable; }
  void CmdFocusRangeRestrictionModeSet(AFCmd::FocusRangeRestrictionModeSet& c) {
    shared.focusRangeRestrictionMode = c.value.mode;
  }
  void CmdFocusRangeRestrictionModeGet(AFCmd::FocusRangeRestrictionModeGet& c) {
    c.value.mode = static_cast<std::uint8_t>(shared.focusRangeRestrictionMode);
  }

  // Searches

  void SearchAsk(eSearch search) {
    // A lens position set by hand gives way to any new search, just as CmdManualPositionSet drops
    // an open search.
    state.byHand.reset();
    state.openSearch = search;
    state.SearchStart();
  }

  // Only continuous focus serves a request for a scan.
  void CmdOneShot(AFCmd::OneShot&) {
    // Kept in a variable because `continuous` is overwritten at the end. If continuous focus runs
    // with phase detection and defers to scans, the request becomes a scan. In the other cases a
    // one-shot search is opened, for instance when phase detection is off.
    const bool continues = state.continuous && state.pdafRequested;
    if (continues && state.oneShotDeferToScan)
      state.focusScanRequest = true;
    else
      SearchAsk(kOneShotSearch);
    // Continuous focus survives only if it was running with phase detection and the property to
    // keep it is set. Otherwise a one-shot ends it.
    state.continuous = continues && state.oneShotKeepCaf;
  }

  void CmdManualPositionSet(AFCmd::ManualPositionSet& c) {
    // The host takes over the lens: continuous focus and any open search are dropped, so that
    // neither competes with the position passed to the driver.
    state.byHand = {c.position, c.mode};
    state.continuous = false;
    state.openSearch = kNoSearch;
    driver.ManualPositionSet(c.mode, c.position, shared.newCbafStatsEnable);
  }

  void CmdPeakTrackingEnable(AFCmd::PeakTrackingEnable&) {}

  void CmdPeakTrackingStart(AFCmd::PeakTrackingStart& c) {
    state.scanDirectionHint = c.direction;
    // This speed lasts until it is written again or ContinuousFocusSet restores the default.
    state.peakTrackingSpeed = c.speed;
    state.continuous = false;
    SearchAsk(kPeakTrackingSearch);
  }

  void ContinuousFocusSet(bool on, std::uint8_t mode) {
    // Switching on releases a position set by hand; switching off leaves it in force.
    if (on) state.byHand.reset();
    state.continuous = on;
    state.cafMode = mode;
    // Applies to each call, also to one that switches off, so a speed chosen earlier has to be
    // written again afterwards.
    state.peakTrackingSpeed = FocusStreamWishes::kDefaultSpeed;
  }

  void CmdContinuousFocusEnable(AFCmd::ContinuousFocusEnable& c) { ContinuousFocusSet(c.enable, c.mode); }
  void CmdPDAFEnable(AFCmd::PDAFEnable& c) { state.pdafRequested = c.value; }
  void CmdSearchRenew(AFCmd::SearchRenew&) {
    // Only the driver's run is aborted, while `openSearch` stays set here. Without an open search
    // the command does nothing.
    if (state.openSearch != kNoSearch) driver.AbortFocus();
  }

  void CmdFocusHint(AFCmd::FocusHint&) {
    sCAFCameraFocusState& pair = shared.PairOf(state);
    // An assignment, so the hint can also withdraw a scan: a camera that phase detection already
    // reports as focused gets false, even if a scan was requested before. The other camera is
    // touched only if both act together.
    if (shared.multiCamBehavior == CAF_MULTICAM_TOGETHER) pair.focusScanRequest = !pair.pdafFocusedFlag;
    state.focusScanRequest = !state.pdafFocusedFlag;
  }

  // A request for both cameras of a pair comes once for each. The second leaves what the first has begun.
  void CmdFocusNow(AFCmd::FocusNow& c) {
    const std::uint64_t now = IspTimeCodeGet();
    // The first command has written its id to both cameras, so the second one finds that id
    // already in place.
    const bool repeated = state.focusNowId == c.value.requestId;
    // If 7 was the last request and 8 arrives, both cameras get 7 as done and 8 as current. When 8
    // comes again for the other camera, the done number has to stay 7. Taking the current id would
    // make it 8 and report the request as finished before it began.
    const std::uint32_t previousId = repeated ? state.focusNowDoneId : state.focusNowId;
    for (sCAFCameraFocusState* channel : {&shared.PairOf(state), &state}) {
      channel->focusNowParams = c.value;
      // The addressed camera is always pending. Its pair is so if both act together, or if this is
      // the repeat and the first command has set it. Without that last case, the command for the
      // second camera would cancel the first camera's request.
      channel->focusNowPending = channel == &state || shared.multiCamBehavior == CAF_MULTICAM_TOGETHER ||
                                 (repeated && channel->focusNowPending);
      channel->focusNowDoneId = previousId;
      channel->focusNowId = c.value.requestId;
      channel->focusNowSeen = channel->focusNowStarted = false;
      channel->focusNowTime = now;
      // Without the hint option the request is only recorded; no scan is asked for and the hint's
      // flags stay.
      if (!shared.focusHintEnable) continue;
      channel->focusScanRequest = true;
      channel->hint.hintRefocus = channel->hint.hintRefocusHold = false;
    }
  }

  // Captures

  // Focus needs the preflash unless phase detection is confident, and no search is under way. It doesn't if the host
  // holds the lens.
  void CmdFocusNowHintPreFlashFWGet(AFCmd::FocusNowHintPreFlashFWGet& c) {
    constexpr std::uint16_t kConfidentPercent = 66;
    sCAFCameraFocusState& pair = shared.PairOf(state);
    shared.preFlashHintCombine = c.value.combine;
    // Both conditions are needed: a status above kNoData and a confidence of at least 66, so 66 is
    // enough and 65 is not.
    const bool confident =
        state.pdafResult.status > PDAF::Status::kNoData && state.pdafResult.confidencePercent >= kConfidentPercent;
    // A search of the other camera counts only if the host asked for the two to be combined.
    const bool searching = state.IsSearchDue() || (shared.preFlashHintCombine && pair.IsSearchDue());
    // Three things hold the lens: suspended updates, a position set by hand, and a focus request
    // that locks when done.
    const bool held = state.locked || state.byHand || state.focusNowParams.lockWhenDone;
    // With a confidence of 80 and no search the answer is no; with a search under way it is yes,
    // unless the lens is held. Without history buffers it is no in either case. The answer goes to
    // both cameras, where AF_PROPERTY_PRE_FLASH_FOCUS_NEEDED can read it later.
    c.value.focus = state.hint.preFlashFocusNeeded = pair.hint.preFlashFocusNeeded =
        (!confident || searching) && !held && state.historyBufferCount != 0;
  }

  void BracketSuspend() {
    shared.bracketSuspendActive = true;
    shared.bracketStart = IspTimeCodeGet();
    shared.bracketChannel = state.channel;
  }

  // Without a stream no frame would ever answer the command.
  void CmdFocusAndSuspendForBracket(AFCmd::FocusAndSuspendForBracket& c) {
    // The suspension is set before the test for streams, so it stands even when the command is
    // answered at once.
    BracketSuspend();
    shared.bracketAllChannels = c.value;
    if (shared.totActiveCh == 0) return;
    // From here on the sender waits until the same token is acknowledged, as a write of
    // AF_PROPERTY_BRACKET_RESUME does.
    filter.CmdDefer(kBracketToken);
    filter.BracketTimerStart();
  }

  void CmdFocusAndSuspendForBracketParams(AFCmd::FocusAndSuspendForBracketParams& c) {
    shared.bracketMinWaitUs = c.value;
  }

  // The pair

  void CmdFocusSlavePosGet(AFCmd::FocusSlavePosGet& c) { c.value = state.slaveFocusPosition; }
  void CmdFocusSlaveDistGet(AFCmd::FocusSlaveDistGet& c) { c.value = state.slaveObjectDistance; }
  void CmdFocusMultiCamBehaviorSet(AFCmd::FocusMultiCamBehaviorSet& c) {
    shared.multiCamBehavior = c.value;
    // Keeps the same link between behaviour and independence as the property write, so both ways
    // of setting it leave the same state.
    shared.independentFocus = c.value == CAF_MULTICAM_SLAVE_FOLLOWS;
  }
};

int CAFVorte::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  using C = Commands;
  // A handler takes part only if it is named here. Its position does not matter, since rows are
  // found by code.
  const auto& rows =
      C::kRows<&C::CmdReset, &C::CmdUpdateSuspend, &C::CmdUpdateResume, &C::CmdPropertyWrite, &C::CmdPropertyRead,
               &C::CmdWindowWeightSet, &C::CmdWindowWeightGet, &C::CmdSearchPositionSet, &C::CmdSearchPositionGet,
               &C::CmdEarlyOutParamSet, &C::CmdEarlyOutParamGet, &C::CmdOneShot, &C::CmdPeakPredictionEnable,
               &C::CmdManualPositionSet, &C::CmdFocusNowHintFWParamsSet, &C::CmdFocusNowHintFWParamsGet,
               &C::CmdNewCBAFStatsParamsSet, &C::CmdNewCBAFStatsParamsGet, &C::CmdNewCBAFSearchParamsSet,
               &C::CmdNewCBAFSearchParamsGet, &C::CmdBrovixParamsSet, &C::CmdBrovixParamsGet,
               &C::CmdFocusRangeRestrictionModeSet, &C::CmdFocusRangeRestrictionModeGet,
               &C::CmdFocusNowHintPreFlashFWGet, &C::CmdAllocateAFHistoryBuffers, &C::CmdFocusPosOverrideSet,
               &C::CmdPeakTrackingEnable, &C::CmdPeakTrackingStart, &C::CmdFocusModeSet, &C::CmdFocusModeGet,
               &C::CmdMatrixModeConfigSet, &C::CmdMatrixModeConfigGet, &C::CmdMatrixModeDebugGet, &C::CmdScanHistoryGet,
               &C::CmdContinuousFocusEnable, &C::CmdPDAFEnable, &C::CmdFocusHint, &C::CmdFocusAndSuspendForBracket,
               &C::CmdFocusAndSuspendForBracketParams, &C::CmdFocusNow, &C::CmdFocusSlavePosGet,
               &C::CmdFocusSlaveDistGet, &C::CmdFocusMultiCamBehaviorSet, &C::CmdFocusPeakTrackingSpeedTableSet,
               &C::CmdSearchRenew>;
  const C::Row* row = std::ranges::find(rows, code, &C::Row::code);
  const CChannelCmd block(data);
  // The subtraction also catches channels that are too low: with a base number of 4, channel 3
  // wraps round to a huge index and fails the same comparison.
  if (row == std::end(rows) || block.Channel() - channelBaseNumber_ >= shared_.channels.size()) return kFailed;
  // The command may run now or be deferred, so the 0 returned below means that it was accepted,
  // not that its handler succeeded.
  deferredCommands_.Dispatch(block.Now(), code, length, replyCapacity, data, row->handler);
  return 0;
}

// The senders

int CAFVorte::PeakTrackingEnable(std::uint64_t channel, bool on, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::PeakTrackingEnable{on}, now);
}

int CAFVorte::PeakTrackingStart(std::uint64_t channel, std::uint32_t direction, std::uint32_t speed, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::PeakTrackingStart{direction, speed}, now);
}

int CAFVorte::ContinuousFocusEnable(std::uint64_t channel, const sCIspCmdVorteChAFContinuousFocusEnable* record) {
  // An unknown mode becomes automatic here, whereas the property write keeps the present mode in
  // that case.
  const std::uint8_t mode = record->mode <= kCafPeakTracking ? record->mode : std::uint8_t{kCafAutomatic};
  return CChannelCmd::Send(*this, channel, AFCmd::ContinuousFocusEnable{record->enable != 0, mode});
}

int CAFVorte::PDAFEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, AFCmd::PDAFEnable{on});
}

int CAFVorte::SearchRenew(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, AFCmd::SearchRenew{}); }

int CAFVorte::FocusHint(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, AFCmd::FocusHint{}); }

int CAFVorte::FocusNow(std::uint64_t channel, const sCIspCmdVorteChAFFocusNow* record) {
  return CChannelCmd::Send(*this, channel, AFCmd::FocusNow{*record});
}

int CAFVorte::FocusAndSuspendForBracket(std::uint64_t channel, bool allChannels) {
  // The handler holds back its answer while a stream runs, so this call blocks, but for no longer
  // than kFrameWaitTicks.
  const int result =
      CChannelCmd::Send(*this, channel, AFCmd::FocusAndSuspendForBracket{allChannels}, kApplyNow, kFrameWaitTicks);
  // A timeout does not undo what the handler has set. The resume clears it and is itself waited
  // for without limit; the caller still gets the first error.
  if (result != 0)
    PropertyWrite(channel, AF_PROPERTY_BRACKET_RESUME, 1, kForEver);  // or a later frame would hold the lens
  return result;
}

int CAFVorte::FocusAndSuspendForBracketParams(std::uint64_t channel, std::uint32_t minWaitUs) {
  return CChannelCmd::Send(*this, channel, AFCmd::FocusAndSuspendForBracketParams{minWaitUs});
}

int CAFVorte::FocusPosOverride(std::uint64_t channel, std::uint16_t position, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::FocusPosOverrideSet{position}, now);
}

int CAFVorte::FocusModeSet(std::uint64_t channel, std::uint16_t mode, bool now) {
  return CChannelCmd::Send(*this, channel, AFCmd::FocusModeSet{mode}, now);
}

int CAFVorte::FocusModeGet(std::uint64_t channel, std::uint16_t* mode, bool) {
  return CChannelCmd::Fetch<AFCmd::FocusModeGet>(*this, channel, mode);
}

int CAFVorte::MatrixModeConfigSet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeConfigSet* record, bool now) {
  // The configuration itself is put into the command, not a pointer to the host's record.
  return CChannelCmd::Send(*this, channel, AFCmd::MatrixModeConfigSet{record->config}, now);
}

int CAFVorte::MatrixModeConfigGet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeConfigGet* record, bool) {
  return CChannelCmd::Fetch<AFCmd::MatrixModeConfigGet>(*this, channel, &record->config);
}

int CAFVorte::FocusMultiCamBehaviorSet(std::uint64_t channel, eCAF_FOCUS_MULTICAM_BEHAVIOR behavior) {
  return CChannelCmd::Send(*this, channel, AFCmd::FocusMultiCamBehaviorSet{behavior});
}

int CAFVorte::FocusPeakTrackingSpeedTableSet(std::uint64_t channel, const sFocusPeakTrackingSpeedTable* table) {
  // Only the pointer is sent, so the table must stay valid until the handler has passed it to the
  // driver.
  return CChannelCmd::Send(*this, channel, AFCmd::FocusPeakTrackingSpeedTableSet{table});
}

int CAFVorte::MatrixModeDebugGet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeDebugGet* record, bool) {
  // The handler writes straight into the host's record through this address. That is why this
  // getter uses Send and not Fetch.
  return CChannelCmd::Send(*this, channel, AFCmd::MatrixModeDebugGet{&record->debug});
}

int CAFVorte::ScanHistoryGet(std::uint64_t channel, std::uint32_t* count, std::uint16_t* positions,
                             sCIspAFScoreHistory* history) {
  // The three pointers are passed on to the driver, so the caller's memory must last until the
  // command has run.
  return CChannelCmd::Send(*this, channel, AFCmd::ScanHistoryGet{count, positions, history});
}

int CAFVorte::FocusSlavePosGet(std::uint64_t channel, int* millimetres) {
  // The number arrives in 1/256 mm, as the handler copies it unconverted: 640 means 2.5 mm.
  return CChannelCmd::Fetch<AFCmd::FocusSlavePosGet>(*this, channel, millimetres);
}

int CAFVorte::FocusSlaveDistGet(std::uint64_t channel, int* centimetres) {
  // Likewise in 1/256 cm, so the caller has to divide by 256 to get centimetres.
  return CChannelCmd::Fetch<AFCmd::FocusSlaveDistGet>(*this, channel, centimetres);
}
