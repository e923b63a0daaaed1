// Moves the lens, parks and wakes it, and holds back the report of a move while the lens blurs the frames.

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/service/CLensService.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Focus";

constexpr std::uint32_t kNanosecondsPerUs = 1000;
// The limit counts refusals in direct succession. A driver that names a delay ends the loop in
// LensStandbyExecute() at once and is asked again after the timer instead.
constexpr int kStandbyTriesMax = 100;
constexpr std::uint32_t kActivityPhaseDetection = 4;  // An `activityCode`; its moves are timed by their settling alone.
constexpr std::uint32_t kLensControllerReinit = 2;

bool IsInStandby(const CAutoFocusDevice& focus) { return focus.StateGet() == DEVICE_STANDBY; }

// Takes the time code at the moment of the call, so a caller reports a step next to issuing it.
// Without a lens service the report is dropped.
void PositionReport(std::uint64_t channel, std::uint16_t from, std::uint16_t to, _sLenPositionZ::eKind kind,
                    std::uint32_t durationUs) {
  const _sLenPositionZ report = {
      .startPosition = from, .endPosition = to, .kind = kind, .timeCode = IspTimeCodeGet(), .duration = durationUs};
  if (CLensService::instance) CLensService::instance->AddLenZPos(&report, channel);
}

}  // namespace

// What ends each state, besides FocusAbort() when the stream stops:
//
//   moving   the step timer, once for each step
//   waking   the step timer, until the actuator's driver has left standby
//   parking  the step timer, and then the driver's standby, which a task of its own asks for 100 times at most
constinit const sCFSMElem CImageCaptureTq6::focusFSMDefinition[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(kFocusIdle),
    On(eFocusEvent::Move, kFocusMoving, Action<&CImageCaptureTq6::FSMFocusMovement2Next>),
    On(eFocusEvent::Wake, kFocusWaking),
    On(eFocusEvent::ParkNow, kFocusParking, Action<&CImageCaptureTq6::FSMFocusMovement2ParkDone>),
    On(eFocusEvent::Park, kFocusParking, Action<&CImageCaptureTq6::FSMFocusMovement2Next>),

    sCFSMElem::State(kFocusMoving),
    On(eFocusEvent::Move, kFocusMoving),
    On(eFocusEvent::Timer, kFocusMoving, Action<&CImageCaptureTq6::FSMFocusMovementDone>),
    On(eFocusEvent::NextStep, kFocusMoving, Action<&CImageCaptureTq6::FSMFocusMovement2Next>),
    On(eFocusEvent::Park, kFocusParking),
    On(eFocusEvent::ParkNow, kFocusParking),
    On(eFocusEvent::Finished, kFocusIdle),

    sCFSMElem::State(kFocusParking),
    On(eFocusEvent::NextStep, kFocusParking, Action<&CImageCaptureTq6::FSMFocusMovement2Next>),
    On(eFocusEvent::Timer, kFocusParking, Action<&CImageCaptureTq6::FSMFocusMovement2ParkDone>),
    On(eFocusEvent::Park, kFocusParking),
    On(eFocusEvent::Finished, kFocusIdle),

    sCFSMElem::State(kFocusWaking, Entry<&CImageCaptureTq6::FSMFocusStandby2Inf>),
    On(eFocusEvent::Timer, kFocusWaking),
    On(eFocusEvent::ParkNow, kFocusParking),
    On(eFocusEvent::Move, kFocusWaking),
    On(eFocusEvent::Awake, kFocusMoving, Action<&CImageCaptureTq6::FSMFocusMovement2Next>),
    On(eFocusEvent::Finished, kFocusIdle),

    sCFSMElem::End(),
};

// Requests

void CImageCaptureTq6::AfControl(std::uint64_t, void* afResult) {
  if (IsMemoryInput() || !record_ || !afResult) return;
  TracePoint(KTRACE_EVENT_GETAFIRQ);
  const auto& result = *static_cast<const sAFMetaData*>(afResult);
  sAFMetaData& frame = record_->af;

  // Only the sAFReport part of the result replaces what the record holds. The masks below are
  // merged instead, because bits already set in the record must survive a second result for the
  // same frame.
  static_cast<sAFReport&>(frame) = result;
  frame.requestMask |= result.requestMask | result.moveKind;
  frame.moveKind |= result.moveKind;
  // The host's commands to the focus loop may have moved the lens meanwhile.
  const bool atTarget = frame.targetPosition == result.targetPosition &&
                        (!devices_.focus || devices_.focus->PositionGet() == result.targetPosition);
  // A new manual request counts as settled at once only if the lens is already there. Otherwise
  // UpdateAFDelayedList() settles it when the delayed report falls due.
  if (result.manualRequestId != frame.manualRequestId) {
    focus_.latestRequestId = frame.manualRequestId = result.manualRequestId;
    if (atTarget) focus_.settledRequestId = result.manualRequestId;
  }
  flash_.afDone |= result.flashFocusDone;
  // A move that follows a result without one was decided after exposure's.
  const bool movedByExposure = std::exchange(focus_.movedByExposure, false);
  // The exposure flag has been taken before this return, so a result that asks for nothing still
  // clears it and it cannot affect a later one.
  if ((result.requestMask | result.moveKind) == 0) return;

  context_.highFpsFocus = 0;
  // MoveConditions() also reads this, as `wholeRange`, so it must be set before a move is started.
  focus_.moved = movedByExposure || result.bracketHoldReport;
  // There is nothing to wait for here, so the sequence number is reported immediately and the move
  // bits are cleared without commanding the lens.
  if (atTarget || focus_.moved) {
    frame.moveSeq = result.moveSeq;
    frame.moveKind &= ~sAFMetaData::kMoveBits;
    return;
  }
  ProcessAFSensitiveUpdate({.moveSeq = result.moveSeq,
                            .target = result.targetPosition,
                            .multiStep = result.multiStep != 0,
                            .finalSearchStep = result.oneShotState == sAFMetaData::kFinalSearch});
}

// Returns true only if the report of the move has to wait; false covers both a move that was not
// needed and one reported at once. A lens in standby is moved even when its position already
// matches, since it has to be woken.
bool CImageCaptureTq6::FocusPositionUpdate(std::uint16_t target) {
  if (!devices_.focus || (devices_.focus->PositionGet() == target && !IsInStandby(*devices_.focus))) return false;
  // The move is not one of auto-focus, so it leaves the sequence number that auto-focus is waiting for.
  const std::uint16_t moveSeq = focus_.delayedCount != 0 ? focus_.delayed[focus_.delayedCount - 1].moveSeq
                                : record_                ? record_->af.moveSeq
                                                         : 0;
  // With a report of sequence 7 still waiting and 6 in the record, the move takes 7. Taking 6
  // would set the record back once this later report is applied.
  return ProcessAFSensitiveUpdate({.moveSeq = moveSeq, .target = target, .multiStep = focus_.move.multiStepEnable});
}

// Starts the lens, works out how many frames the move spoils, and then either queues the report
// and returns true or applies it and returns false.
bool CImageCaptureTq6::ProcessAFSensitiveUpdate(sTimeSensitiveUpdate update) {
  // A full list refuses the update before the lens is touched, so no move is started whose report
  // could not be stored.
  if (IsMemoryInput() || focus_.delayedCount == IcFocusState::kDelayedMax) return false;
  const std::uint32_t moveUs =
      devices_.focus ? StartMoveToPosition(update.target, update.multiStep && focus_.move.multiStepEnable) : 0;
  if (!record_) return false;

  sAFMetaData& frame = record_->af;
  focus_.framesUntilValid = 0;
  if (devices_.focus) {
    // The frame rate is in 1/256 frames per second: 25 frames per second is 6400, which gives a
    // period of 40000 us.
    const std::uint32_t periodUs = Quotient(256'000'000u, stream_.frameRate);
    const bool slow = frame.activityCode == kActivityPhaseDetection &&
                      AbsoluteDifference<std::uint32_t>(frame.previousTarget, update.target) > frame.largeMoveThreshold;
    // A large phase detection move waits for its settling time rounded up: 50000 us at a period of
    // 40000 us makes 2 frames. The frames count as valid one later than the report, so
    // `framesUntilValid` becomes 3.
    update.framesToWait = slow ? std::max(QuotientUp(moveUs, periodUs), 1u) : BlurredFrames(update, moveUs, periodUs);
    focus_.framesUntilValid = update.framesToWait + slow;
  }
  frame.moveInProgress = focus_.framesUntilValid != 0;
  frame.moveDelayed = update.framesToWait != 0;
  // The record shows the new target at once, while `moveSeq` keeps its old value until the report
  // is applied.
  frame.targetPosition = update.target;

  if (frame.moveDelayed) {
    focus_.delayed[focus_.delayedCount++] = update;
    return true;
  }
  // This move is reported now, so reports of earlier moves that still wait must not overwrite it
  // later.
  focus_.delayedCount = 0;
  UpdateMetaData(&update);
  return false;
}

// Returns how many frames a move spoils: those that it fills, and one more if the exposure of the topmost focus window
// begins before the move has ended. Fractions are in 1/4096 of a frame.
std::uint16_t CImageCaptureTq6::BlurredFrames(const sTimeSensitiveUpdate& update, std::uint32_t moveUs,
                                              std::uint32_t periodUs) const {
  constexpr std::int64_t kFrame = 4096;
  // `kFrame` is 64 bits wide, which keeps the product with a 32-bit time from overflowing.
  const std::int64_t move = Quotient(moveUs * kFrame, periodUs);
  const std::int64_t window = record_->af.topWindowY * kFrame / 1000;
  const std::int64_t exposure = Quotient(record_->ae.exposureTime * kFrame, periodUs);
  // With a period of 40000 us, a move of 10000 us is 1024, a window at 500 thousandths is 2048 and
  // an exposure of 20000 us is 2048. What is left of the frame, 4096 - 3072 = 1024, is shorter
  // than the exposure, so the move is late. If the update is also multi-step, the sum below is 0 +
  // 1 + 1 = 2 frames.
  const bool late = focus_.move.lateMoveCheck && kFrame - (window + move) < exposure;

  std::uint32_t frames = Quotient(moveUs, periodUs) + late + update.multiStep;
  // Even a move much shorter than a frame spoils the one it falls in.
  if (moveUs > 0) frames = std::max(frames, 1u);
  frames += update.finalSearchStep;
  // Before the first new frame has been counted, a wait is one frame longer, but an update that
  // needs no wait stays at zero.
  if (frames != 0 && frame_.newFrameCount == 0) ++frames;
  return Saturate<std::uint16_t>(frames);
}

// The reports

// Once a move has been reported, older ones that still wait are out of date.
void CImageCaptureTq6::UpdateAFDelayedList() {
  // Each call counts as one frame. Waits of 3, 1 and 2 show the effect: the first entry is kept
  // with 2, the second is due and discards it, and the third is kept with 1. Writing into the list
  // while reading it works because `kept` never passes the entry being read, which is a copy.
  std::uint32_t kept = 0;
  for (sTimeSensitiveUpdate update : std::span(focus_.delayed, focus_.delayedCount)) {
    if (update.framesToWait > 1) {
      --update.framesToWait;
      focus_.delayed[kept++] = update;
      continue;
    }
    kept = 0;
    if (!record_) continue;
    // The first due report clears the flag, and only then does the latest manual request count as
    // settled.
    if (std::exchange(record_->af.moveDelayed, 0)) focus_.settledRequestId = focus_.latestRequestId;
    UpdateMetaData(&update);
  }
  focus_.delayedCount = kept;
}

// Publishes a move as done: the record gets its target and sequence number and loses its move
// bits, and the flash state machine, if active, is told that the settings apply.
void CImageCaptureTq6::UpdateMetaData(const sTimeSensitiveUpdate* update) {
  if (!record_) return;
  record_->af.targetPosition = update->target;
  record_->af.moveSeq = update->moveSeq;
  record_->af.moveKind &= ~sAFMetaData::kMoveBits;
  flashFsm_.PostIfActive(eFlashEvent::SettingsApplied);
}

// Drops the waiting reports without applying them. The lens and its state machine are not
// affected; FocusAbort() ends those.
void CImageCaptureTq6::AFDelayedListFlush() { focus_.delayedCount = focus_.framesUntilValid = 0; }

std::uint32_t CImageCaptureTq6::AFDelayedUpdatesPending() const { return focus_.delayedCount; }

// The move

std::uint32_t CImageCaptureTq6::StartMoveToPosition(std::uint16_t target, bool standby) {
  // A lens on its way into standby takes no new target. The zero returned tells the caller that no
  // time is spent on a move.
  if (!devices_.focus || focusFsm_.Get() == kFocusParking) return 0;
  CAutoFocusDevice& focus = *devices_.focus;
  sSoftLanding& move = focus_.move;
  move.Begin(focus, target);
  // Parking needs both the target 0 and the caller's consent; a plain move to 0 leaves the
  // actuator awake.
  const bool parks = target == 0 && standby;

  std::uint32_t moveUs;
  if (timers_.focus) {
    // With a timer the move is only planned here. The event posted below makes the state machine
    // issue the steps, from the plan in `focus_.move`.
    moveUs = move.PrepareToMove(focus, MoveConditions(), parks);
    if (move.logEnable)
      CLogger::Print("AFSoftLandingVCM:tgt %d  delay %d  nextPos %d\n", move.targetPosition, move.stepDelayUs,
                     move.nextPosition);
    PositionReport(channel_, move.startPosition, move.nextPosition, _sLenPositionZ::kMoveStarted, move.stepDelayUs);
    if (IsInStandby(focus)) {
      focus.Standby(false);
      const bool ready = sSoftLanding::MovesFromStandby(MoveConditions().apsRunMode);
      // An actuator that cannot move straight out of standby goes through the waking state first,
      // and its first step follows on Awake.
      focusFsm_.Post(ready ? eFocusEvent::Move : eFocusEvent::Wake);
    } else if (parks) {
      // A lens that already stands at 0 needs no step, so ParkNow goes directly to the standby
      // request. Park first issues the planned step.
      focusFsm_.Post(move.startPosition == 0 ? eFocusEvent::ParkNow : eFocusEvent::Park);
    } else {
      // While a move is under way this event has no action. The running timer ends the current
      // step, and FSMFocusMovementDone() then continues toward the new target.
      focusFsm_.Post(eFocusEvent::Move);
    }
  } else {
    // Without a timer no state machine event would ever end the move, so the lens goes to the
    // target in one command and a parking move is announced at once.
    if (IsInStandby(focus) && !parks) focus.Standby(false);
    LensMove(target, 0);
    moveUs = focus.SettlingTimeGet();
    PositionReport(channel_, move.startPosition, target, _sLenPositionZ::kMoveStarted, moveUs);
    if (parks) fsm_.Post(IC_EVENT_LENS_PARKED);
  }

  if (move.logEnable)
    CLogger::Print("%s: (%s) targetPos = %d, settlingTime=%d, finalMove %d %p\n", Name(), "StartMoveToPosition", target,
                   moveUs, move.finalMove, timers_.focus);
  return moveUs;
}

// Asked anew for each step, so a change of the APS mode takes effect in the middle of a move.
sSoftLanding::Conditions CImageCaptureTq6::MoveConditions() const {
  return {.apsRunMode = CLensService::instance ? CLensService::instance->GetApsRunMode(channel_) : LC_APS_MODE_OFF,
          .fineStepEnable = focus_.multiStepAllowed,
          .wholeRange = focus_.moved};
}

// The lens controller gets the command if it runs this channel and has its driver; otherwise the
// focus device is driven directly. A fraction of 0 means a whole position and is left out of the
// call.
void CImageCaptureTq6::LensMove(std::uint16_t position, std::uint16_t fraction) {
  if (CLensController* lenses = devices_.lensController;
      lenses && lenses->IsChannelRunning(channel_) && lenses->HasDriver(channel_)) {
    lenses->MoveToPosition(channel_, position, fraction != 0 ? std::optional(fraction) : std::nullopt);
  } else if (fraction != 0) {
    devices_.focus->MoveToPosition(position, fraction);
  } else {
    devices_.focus->MoveToPosition(position);
  }
}

// Stopping first replaces a deadline that is still running, so a step planned earlier does not cut
// the new one short.
void CImageCaptureTq6::FocusTimerStart(std::uint32_t nanoseconds) {
  if (!timers_.focus) return;
  timers_.focus->Stop();
  timers_.focus->Start(nanoseconds, 1, TimerISRCallBack, this);
}

// Runs in interrupt context, so it only signals the trigger and leaves the state machine's work to
// a task. `filter` is the object that FocusTimerStart() passed.
void CImageCaptureTq6::TimerISRCallBack(std::uint64_t, void* filter) {
  KS_ISRsignal(static_cast<CImageCaptureTq6*>(filter)->Trigger(IC_TRIGGER_FOCUS_FSM));
}

void CImageCaptureTq6::FSMFocusMovement2Next() {
  const sSoftLanding& move = focus_.move;
  // Set before the lens command, so that it already applies to this step.
  devices_.focus->SlewRateControlEnable(move.finalMove);
  LensMove(move.nextPosition, move.nextFraction);
  // The product is formed in 64 bits and capped: a delay of 5000000 us would be 5000000000 ns,
  // beyond the 4294967295 that the timer's argument can hold.
  FocusTimerStart(Saturate<std::uint32_t>(std::uint64_t{move.stepDelayUs} * kNanosecondsPerUs));
}

// Plans the step but does not issue it: NextStep runs FSMFocusMovement2Next() in both the moving
// and the parking state. The flag is cleared first, so that one left from the previous plan does
// not carry over.
void CImageCaptureTq6::FocusStepRequest() {
  sSoftLanding& move = focus_.move;
  move.finalMove = false;
  move.GetNextMove(*devices_.focus, MoveConditions());
  PositionReport(channel_, devices_.focus->PositionGet(), move.nextPosition, _sLenPositionZ::kStep, move.stepDelayUs);
  focusFsm_.Post(eFocusEvent::NextStep);
}

// Returns the state machine to idle and then notifies the filter. The event is posted after
// ordinary moves too, not only after parking.
void CImageCaptureTq6::FocusSettle(std::uint16_t position, std::uint32_t durationUs) {
  PositionReport(channel_, focus_.move.targetPosition, position, _sLenPositionZ::kArrived, durationUs);
  focusFsm_.Post(eFocusEvent::Finished);
  fsm_.Post(IC_EVENT_LENS_PARKED);
}

void CImageCaptureTq6::FSMFocusMovementDone() {
  const std::uint16_t position = devices_.focus->PositionGet();
  if (focus_.move.StepsOn(position)) return FocusStepRequest();
  FocusSettle(position, 0);
}

// Runs again after each timer event until the lens is parked. It first issues the remaining steps,
// then has the driver asked for standby, and settles when that is done. While the task runs it
// does nothing, because the end of the task signals again.
void CImageCaptureTq6::FSMFocusMovement2ParkDone() {
  sSoftLanding& move = focus_.move;
  if (focus_.parkTask.IsRunning()) return;
  if (std::exchange(focus_.parkTask.state, eIcTaskState::Idle) == eIcTaskState::Done) {
    // The task state is Idle again by now. After this delay the next pass therefore looks at the
    // driver itself, and asks once more if it is not yet in standby.
    if (focus_.parkDelayNs != 0) return FocusTimerStart(focus_.parkDelayNs);
    return FocusSettle(move.nextPosition, move.stepDelayUs);
  }
  if (move.nextFraction == 0 && move.StepsOn(devices_.focus->PositionGet())) return FocusStepRequest();
  if (IsInStandby(*devices_.focus)) return FocusSettle(move.targetPosition, 0);
  LensStandbyStart();
}

// Some drivers lower the lens in steps of a millisecond, which would hold up the other camera of a pair. So this runs
// beside the filter's task, and its end counts as a timer event. Without a free task it runs here.
void CImageCaptureTq6::LensStandbyStart() {
  if (TransientTaskStart(focus_.parkTask, "Capture_park", LensStandbyTask)) return;
  LensStandbyExecute();
  // LensStandbyExecute() has left the state at Done, so this event takes the same path as the
  // signal of the task would.
  focusFsm_.Post(eFocusEvent::Timer);
}

void CImageCaptureTq6::LensStandbyTask() {
  auto& self = *static_cast<CImageCaptureTq6*>(KS_inqtask_arg(0));
  self.LensStandbyExecute();
  // The signal must follow LensStandbyExecute(), which sets the state to Done. An earlier one
  // would find the task still running and be ignored, leaving the parking without an end.
  KS_signal(self.Trigger(IC_TRIGGER_FOCUS_FSM));
  CTaskPool::instance->Terminate(0);
}

void CImageCaptureTq6::LensStandbyExecute() {
  std::uint32_t delayNs = 0;
  bool done = false;
  // Ends on success, on a delay that the driver wants to be waited out, or after the last try.
  for (int tries = 0; !done && delayNs == 0 && tries < kStandbyTriesMax; ++tries)
    done = devices_.focus->InfinityToStandby(&delayNs);
  if (!done && delayNs == 0 && LogsErrors()) FFW_ERROR("%s: focus actuator does not enter standby\n", Name());
  focus_.parkDelayNs = delayNs;
  // Set even if the driver never agreed, so that parking ends instead of hanging. The delay is
  // written before it, since Done is what makes FSMFocusMovement2ParkDone() read it.
  focus_.parkTask.state = eIcTaskState::Done;
}

// As the entry action of the waking state it runs again on each timer event. A Move that arrives
// meanwhile only renews the plan, so the first step after Awake goes toward the latest target. A
// driver that names no delay counts as awake.
void CImageCaptureTq6::FSMFocusStandby2Inf() {
  std::uint32_t delayNs = 0;
  if (!devices_.focus->StandbyToInfinity(&delayNs) && delayNs != 0) return FocusTimerStart(delayNs);
  focusFsm_.Post(eFocusEvent::Awake);
}

// The life cycle

void CImageCaptureTq6::AFMultistepVCMReset() {
  // This also clears what FocusInit() loaded, so the settings have to be loaded again before the
  // next move.
  focus_.move = {};
  handOver_.lensPosition = 0;
}

void CImageCaptureTq6::FocusInit() { focus_.move.SettingsLoad(*devices_.focus); }

void CImageCaptureTq6::FocusStart() {
  OisMountingSend();
  const std::uint16_t position = handOver_.lensPosition;
  // A handed-over position of 0 asks for no move by itself, but a lens in standby is still woken
  // by it.
  if (position != 0 || IsInStandby(*devices_.focus)) FocusPositionUpdate(position);
  if (record_) record_->af.startTarget = position;
}

// Returns where the lens stands once the queued updates have been applied. Those of a bracket sequence take it back in
// the end, which a stop in its midst would prevent.
std::uint16_t CImageCaptureTq6::LensPositionDue() const {
  sUpdateEntry entry;
  // Searches from the last entry backwards, since the last one with a focus unit decides where the
  // lens ends up. With 3 entries it looks at 2, 1 and 0; an empty queue leaves the present
  // position.
  for (std::uint32_t left = AEUpdatesPending(false); left > 0; --left)
    if (exposure_.mainQueue.UpdatePeek(entry, left - 1) && entry.Get<sFocusUnit>())
      return entry.Get<sFocusUnit>()->focusPosition;
  return devices_.focus->PositionGet();
}

// A driver that still lowers the lens would move it again after this.
void CImageCaptureTq6::FocusDeinit() {
  TransientTaskWait(focus_.parkTask);
  // A Done left behind would make the next parking settle without asking the driver.
  focus_.parkTask.state = eIcTaskState::Idle;
  devices_.focus->Standby(true);
}

// The timer stops first, so that it does not expire into the idle state. Unlike FocusSettle() this
// posts no event to the filter, and a running park task is left for FocusDeinit() to wait for.
void CImageCaptureTq6::FocusAbort() {
  if (timers_.focus) timers_.focus->Stop();
  focusFsm_.PostIfActive(eFocusEvent::Finished);
}

void CImageCaptureTq6::FocusDriverInitCheck() {
  if (devices_.focus && devices_.focus->InitFailureGet() != 0)
    DataPost(CIC_OUTPUT_NOTIFICATION, &kLensControllerReinit, sizeof kLensControllerReinit, ffwMsg::kDataMax);
}

// The controller answers the notification of a failure with a reset. If that did not help, a further one would go on
// for ever.
void CImageCaptureTq6::FocusDriverReset() {
  // Read before the reset, because afterwards the device shows the outcome of the new attempt,
  // which FocusDriverInitCheck() looks at.
  const bool hadFailed = devices_.focus->InitFailureGet() != 0;
  devices_.focus->Reset();
  devices_.focus->ControlRegSet();
  if (!hadFailed) FocusDriverInitCheck();
}

// The caller must keep `bytes` within the size of `message.data`, as the copy is not limited here.
// Without a pipe it fails before a message number is used up.
int CImageCaptureTq6::DataPost(eCICOutput output, const void* data, std::size_t bytes, std::uint8_t length) {
  CPipe* pipe = Output(output);
  if (!pipe) return kFailed;
  ffwMsg message = {};
  // The message number sits above the low byte, which holds the length: number 5 with length 16
  // gives 0x0510.
  message.WordSet(static_cast<std::uint16_t>(messagesDelivered_++) << 8 | length);
  message.kind = eMsgClass::Data;
  std::memcpy(message.data, data, bytes);
  return pipe->Post(&message, 0);
}
