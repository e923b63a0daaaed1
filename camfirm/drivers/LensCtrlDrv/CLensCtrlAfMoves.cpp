// Steps the lens towards its target, parks it and wakes it.

#include <algorithm>
#include <bit>
#include <utility>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/service/CLensService.h"

namespace {

constexpr char kLogSource[] = "drivers/LensCtrlDrv/CLensCtrlAfDrv";

constexpr std::uint32_t kNanosecondsPerUs = 1000;
constexpr std::uint32_t kNanosecondsPerMs = 1'000'000;
constexpr std::uint32_t kParkWaitsMax = 2000;  // a stepped park takes up to 350
constexpr std::uint8_t kLensParked = 8;        // an sMetaData::lensControlState

}  // namespace

constinit const sCFSMElem CLensCtrlAfDrv::icFSMDefinitionFocus[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(kFocusIdle),
    On(eFocusEvent::Move, kFocusMoving, Action<&CLensCtrlAfDrv::FSMFocusMovement2Next>),
    On(eFocusEvent::Wake, kFocusWaking),
    On(eFocusEvent::ParkNow, kFocusParking, Action<&CLensCtrlAfDrv::FSMFocusMovement2ParkDone>),
    On(eFocusEvent::Park, kFocusParking, Action<&CLensCtrlAfDrv::FSMFocusMovement2Next>),

    sCFSMElem::State(kFocusMoving),
    On(eFocusEvent::Move, kFocusMoving),
    On(eFocusEvent::Timer, kFocusMoving, Action<&CLensCtrlAfDrv::FSMFocusMovementDone>),
    On(eFocusEvent::NextStep, kFocusMoving, Action<&CLensCtrlAfDrv::FSMFocusMovement2Next>),
    On(eFocusEvent::Park, kFocusParking),
    On(eFocusEvent::ParkNow, kFocusParking),
    On(eFocusEvent::Finished, kFocusIdle),

    sCFSMElem::State(kFocusParking),
    On(eFocusEvent::NextStep, kFocusParking, Action<&CLensCtrlAfDrv::FSMFocusMovement2Next>),
    On(eFocusEvent::Timer, kFocusParking, Action<&CLensCtrlAfDrv::FSMFocusMovement2ParkDone>),
    On(eFocusEvent::Park, kFocusParking),
    On(eFocusEvent::Finished, kFocusIdle),

    sCFSMElem::State(kFocusWaking, Entry<&CLensCtrlAfDrv::FSMFocusStandby2Inf>),
    On(eFocusEvent::Timer, kFocusWaking),
    On(eFocusEvent::ParkNow, kFocusParking),
    On(eFocusEvent::Move, kFocusWaking),
    On(eFocusEvent::Awake, kFocusMoving, Action<&CLensCtrlAfDrv::FSMFocusMovement2Next>),

    sCFSMElem::End(),
};

bool CLensCtrlAfDrv::IsInStandby() const { return focus_.StateGet() == DEVICE_STANDBY; }

eFocusState CLensCtrlAfDrv::State() const {
  return focusFsm_ ? static_cast<eFocusState>(CFSM::instance->Get(focusFsm_)) : kFocusIdle;
}

void CLensCtrlAfDrv::Post(eFocusEvent event) {
  if (focusFsm_) CFSM::instance->PostCallback(focusFsm_, static_cast<int>(event), nullptr);
}

sSoftLanding::Conditions CLensCtrlAfDrv::MoveConditions() const {
  return {.apsRunMode = lensCtrlDrv_.ApsModeGet(), .fineStepEnable = fineStepEnable, .wholeRange = multiStepActive_};
}

std::uint32_t CLensCtrlAfDrv::StartMoveToPosition(std::uint16_t target, bool park) {
  if (State() == kFocusParking) return 0;
  move_.Begin(focus_, target);
  parkMove_ = park;
  parkWaits_ = 0;
  const bool parks = park && target == 0;

  if (!stepTimer_) {
    if (IsInStandby() && !parks) focus_.Standby(false);
    lensCtrlDrv_.MoveToPosition(target);
    const std::uint32_t settleUs = focus_.SettlingTimeGet();
    PositionReport(_sLenPositionZ::kMoveStarted, move_.startPosition, target, settleUs);
    return settleUs;
  }

  const std::uint32_t delayUs = move_.PrepareToMove(focus_, MoveConditions(), parks);
  move_.stepDelayUs = delayUs;
  if (move_.logEnable)
    CLogger::Print("%s: %s: AFSoftLandingVCM:tgt %d  delay %d  nextPos %d\n", Name(), "PrepareToMove", target, delayUs,
                   move_.nextPosition);
  PositionReport(_sLenPositionZ::kMoveStarted, move_.startPosition, move_.nextPosition, delayUs);
  if (IsInStandby()) {
    focus_.Standby(false);
    Post(sSoftLanding::MovesFromStandby(lensCtrlDrv_.ApsModeGet()) ? eFocusEvent::Move : eFocusEvent::Wake);
  } else if (parks) {
    Post(move_.startPosition == 0 ? eFocusEvent::ParkNow : eFocusEvent::Park);
  } else {
    Post(eFocusEvent::Move);
  }
  return delayUs;
}

// While the stream stops, the task itself waits: its timer events would come too late.
void CLensCtrlAfDrv::TimerEventAfter(std::uint64_t nanoseconds) {
  if (parkMove_) {
    ++parkWaits_;
    KS_delay(0, std::max<Ticks>(1, static_cast<Ticks>(nanoseconds / kNanosecondsPerMs)));
    Post(eFocusEvent::Timer);
  } else if (stepTimer_) {
    stepTimer_->Stop();
    stepTimer_->Start(Saturate<std::uint32_t>(nanoseconds), 1, TimerISRCallBack, this, CISPTimer::TRIGGER_SOFTWARE,
                      CISPTimer::SOURCE_SENSOR0, CISPTimer::EDGE_RISING);
  }
}

void CLensCtrlAfDrv::TimerISRCallBack(std::uint64_t, void* driver) {
  KS_ISRsignal(static_cast<CLensCtrlAfDrv*>(driver)->stepSignal_);
}

// An actuator that never arrives must not hold the task for ever.
bool CLensCtrlAfDrv::IsParkOverdue() const { return parkMove_ && parkWaits_ >= kParkWaitsMax; }

void CLensCtrlAfDrv::NextStepRequest() {
  move_.finalMove = false;
  move_.GetNextMove(focus_, MoveConditions());
  PositionReport(_sLenPositionZ::kStep, focus_.PositionGet(), move_.nextPosition, move_.stepDelayUs);
  Post(eFocusEvent::NextStep);
}

void CLensCtrlAfDrv::FSMFocusMovement2Next() {
  focus_.SlewRateControlEnable(move_.finalMove);
  move_.IsShort() ? lensCtrlDrv_.MoveToPosition(move_.nextPosition, move_.nextFraction)
                  : lensCtrlDrv_.MoveToPosition(move_.nextPosition);
  TimerEventAfter(std::uint64_t{move_.stepDelayUs} * kNanosecondsPerUs);
}

void CLensCtrlAfDrv::FSMFocusMovementDone() {
  const std::uint16_t position = focus_.PositionGet();
  if (move_.StepsOn(position) && !IsParkOverdue()) return NextStepRequest();
  PositionReport(_sLenPositionZ::kArrived, position, position, 0);
  Post(eFocusEvent::Finished);
}

void CLensCtrlAfDrv::FSMFocusMovement2ParkDone() {
  if (move_.nextFraction == 0 && move_.StepsOn(focus_.PositionGet()) && !IsParkOverdue()) return NextStepRequest();
  if (IsInStandby()) {
    PositionReport(_sLenPositionZ::kArrived, move_.targetPosition, move_.targetPosition, 0);
  } else {
    std::uint32_t delayNs = 0;
    const bool done = focus_.InfinityToStandby(&delayNs);
    if ((!done || delayNs != 0) && !IsParkOverdue()) return TimerEventAfter(delayNs);
    if (!done && LogsErrors()) FFW_ERROR("%s: focus actuator does not enter standby\n", Name());
    PositionReport(_sLenPositionZ::kArrived, move_.targetPosition, move_.nextPosition, move_.stepDelayUs);
  }
  Post(eFocusEvent::Finished);
  delayedCount_ = 0;
  settleFramesLeft_ = 0;
  inVBlank_ = false;
  if (metaData_) metaData_->lensControlState = kLensParked;
  StepTimerReturn();
}

void CLensCtrlAfDrv::FSMFocusStandby2Inf() {
  std::uint32_t delayNs = 0;
  if (!focus_.StandbyToInfinity(&delayNs) && delayNs != 0 && !IsParkOverdue()) return TimerEventAfter(delayNs);
  Post(eFocusEvent::Awake);
}

void CLensCtrlAfDrv::StepTimerReturn() {
  if (!stepTimer_) return;
  stepTimer_->Stop();
  CSystemConfigurator::instance->ISPTimerReturn(std::exchange(stepTimer_, nullptr));
}

void CLensCtrlAfDrv::PositionReport(_sLenPositionZ::eKind kind, std::uint16_t from, std::uint16_t to,
                                    std::uint32_t delayUs) const {
  _sLenPositionZ report = {.startPosition = from,
                           .endPosition = to,
                           .kind = kind,
                           .timeCode = IspTimeCodeGet(),
                           .duration = delayUs,
                           .valid = 1};
  if (metaData_ && metaData_->af.afValid) {
    const sAFMetaData& af = metaData_->af;
    report.focusMethod = af.activityCode;
    report.focusMapRequest = af.pdafDebugPresent;
    report.flashFocus = af.flashScanRequest;
    report.targetPosition = af.pdafTarget;
    report.moveInProgress = af.moveInProgress;
    report.status[0] = af.moveDelayed;
    report.status[1] = af.flashFocusRequest;
    report.afSensitivity = std::bit_cast<std::uint32_t>(af.afSensitivity);
  }
  if (CLensService::instance && CLensService::instance->AddLenZPos(&report, channel_) != 0)
    CLogger::Log("%s: %s: Failed to add to lens service\n", Name(), __func__);
}
