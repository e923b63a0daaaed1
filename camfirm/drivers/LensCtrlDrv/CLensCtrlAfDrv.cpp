// What is asked of the lens, and what the frames report about it.

#include "camfirm/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"

#include <algorithm>
#include <span>
#include <utility>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/sMotionDataMeta.h"

namespace {

constexpr char kLogSource[] = "drivers/LensCtrlDrv/CLensCtrlAfDrv";

constexpr std::uint32_t kActivityPhaseDetection = 4;  // an `activityCode`; its large moves are timed by their settling

constexpr const char* kHelp[] = {
    "    [0] [limit] [stepsize] [delay << 32 | stepdelay]: Set soft landing limit, step size and delays to infinity\n",
    "    [0] [300] [stepsize] [stepdelay]: Set soft landing step size and delay for vcm moving to infinity\n",
    "    [0] [301] [stepsize] [stepdelay]: Set soft landing step size and delay for vcm moving to macro\n",
    "    [0] [302] [stepsize] [stepdelay]: Set soft landing step size and delay for slr moving to infinity\n",
    "    [0] [303] [stepsize] [stepdelay]: Set soft landing step size and delay for slr moving to macro\n",
    "    [0] [304] [en] [-]: Enable/disable step control for moving to infinity\n",
    "    [0] [305] [en] [-]: Enable/disable step control for moving to macro\n",
    "    [0] [306] [step] [-]: Set max step for moving to infinity\n",
    "    [0] [307] [step] [-]: Set max step for moving to macro\n",
    "    [0] [308] [rate] [-]: Set rate for moving to infinity\n",
    "    [0] [309] [rate] [-]: Set rate for moving to macro\n",
    "    [0] [310] [buffer] [-]: Set buffer for moving to infinity\n",
    "    [0] [311] [buffer] [-]: Set buffer for moving to macro\n",
    "    [0] [511] [en] [-]: Enable/disable multi step debug\n",
    "    [0] [512] [en] [-]: Enable/disable extra frame delay for exposure/af window size\n",
    "    [1] [-] [-] [-]: Print soft landing limit, size, step size, step delay\n",
};

std::uint32_t MicrosecondsSince(std::uint64_t time) {
  return ClockToMicroSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet() - time));
}

}  // namespace

CLensCtrlAfDrv::CLensCtrlAfDrv(const char* name, CObject* parent, std::uint32_t channel, CLensCtrlDrv* lensCtrlDrv,
                               SemaphoreId stepSignal)
    : CObject(name, parent),
      lensCtrlDrv_(*lensCtrlDrv),
      focus_(lensCtrlDrv->FocusDevice()),
      channel_(channel),
      stepSignal_(stepSignal) {
  constexpr std::uint32_t kEvents = 8, kSpare = 32;
  char machineName[kNameBytes];
  focusFsm_ = CFSM::instance->Create(icFSMDefinitionFocus, NameAppend(machineName, "FSMFocus"), this, kFocusIdle,
                                     kEvents, kSpare, kDbgErrors);
}

CLensCtrlAfDrv::~CLensCtrlAfDrv() {
  StepTimerReturn();
  UpdatesDrop();
  if (focusFsm_) CFSM::instance->Delete(focusFsm_);
}

// The stream

int CLensCtrlAfDrv::Start() {
  if (!stepTimer_ && CSystemConfigurator::instance) stepTimer_ = CSystemConfigurator::instance->ISPTimerGet();
  if (!stepTimer_) CLogger::Log("%s: %s: Could not get AF step timer\n", Name(), __func__);
  MetaDataRelease();
  reportedPosition_ = pendingPosition_ = sAFMetaData::kNoRequest;
  FocusRunTimeInit();
  return stepTimer_ ? 0 : 1;
}

void CLensCtrlAfDrv::FocusRunTimeInit() {
  move_.SettingsLoad(focus_);
  UpdatesDrop();
  metaDataTime_ = updateTime_ = 0;
  usPerFrame_ = 0;
  frameStartTime_ = IspTimeCodeGet();
}

void CLensCtrlAfDrv::UpdatesDrop() {
  for (const sLCTimeSensitiveUpdate& update : std::span(delayed_, std::exchange(delayedCount_, 0)))
    if (LogsWarnings()) FFW_WARNING("%s: %s: Drop residule AF queue entry tgt %u", Name(), __func__, update.target);
}

void CLensCtrlAfDrv::MetaDataRelease() {
  metaData_ = nullptr;
  metaDataBuffer_.Reset();
}

// Begins the stream's record of the lens. What auto-focus reported in an earlier stream no longer holds.
void CLensCtrlAfDrv::MetaDataStart(CBuffer* buffer, sMetaData* record) {
  metaDataBuffer_ = CBufferRef::Share(buffer);
  metaData_ = record;
  sAFMetaData& af = record->af;
  static_cast<sAFReport&>(af) = {};
  af.slaveWindowId = -1;
  af.requestMask = af.moveKind = 0;
  af.moveInProgress = af.moveDelayed = 0;
  af.manualRequestId = sAFMetaData::kNoRequest;
  af.stopPosition = stopPosition_;
  af.targetPosition = af.startTarget = focus_.PositionGet();
}

int CLensCtrlAfDrv::FocusStart(CBuffer* metadata) {
  sMetaData* const record = BufferRecord<sMetaData>(metadata);
  if (!record) return 1;
  MetaDataStart(metadata, record);
  afStarted_ = true;
  const bool isThere = stopPosition_ == 0 || stopPosition_ == focus_.PositionGet();
  if (isThere && !IsInStandby()) return 0;
  const int result = FocusPositionUpdate(stopPosition_);
  if (result != 0 && LogsErrors()) FFW_ERROR("%s: %s: focus position update failed", Name(), __func__);
  return result;
}

int CLensCtrlAfDrv::PrepareToStop() {
  const bool moves = State() != kFocusIdle;
  if (!moves && IsInStandby()) return 0;  // it is parked, and its last position is kept
  stopPosition_ = focus_.PositionGet();
  if (moves) {
    if (stepTimer_) stepTimer_->Stop();
    parkMove_ = true;
    parkWaits_ = 0;
    Post(eFocusEvent::Timer);
  }
  StartMoveToPosition(0, true);
  return 0;
}

int CLensCtrlAfDrv::Stop() {
  const bool parks = State() == kFocusParking;
  if (parks && LogsErrors()) FFW_ERROR("%s: %s: Unexpected focus still parking", Name(), __func__);
  if (!parks && State() != kFocusIdle) PrepareToStop();
  afStarted_ = false;
  MetaDataRelease();
  return parks;
}

// Requests

int CLensCtrlAfDrv::AfControl(const sAFMetaData* control) {
  if (!metaData_) {
    if (LogsErrors()) FFW_ERROR("%s: %s: MetaData pointer not initialized", Name(), __func__);
    return 1;
  }
  if (!control || !afStarted_ || metaData_->rawPixelInfo.frameOrigin == STREAMING_STANDBY) return 1;
  TracePoint(KTRACE_EVENT_GETAFIRQ);
  if (metaData_->rawPixelInfo.FromHost()) return 0;

  sAFMetaData& af = metaData_->af;
  const std::uint16_t requests = control->requestMask | control->moveKind;
  if (requests & af.moveKind) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Old request not complete! %u %u", Name(), __func__, af.moveKind, requests);
    return 1;
  }
  static_cast<sAFReport&>(af) = *control;
  af.requestMask |= requests;
  af.moveKind |= requests;
  const bool atTarget = af.targetPosition == control->targetPosition;
  if (control->manualRequestId != af.manualRequestId) {
    pendingPosition_ = control->manualRequestId;
    if (atTarget) reportedPosition_ = af.manualRequestId = control->manualRequestId;
  }
  if (af.requestMask == 0) return 0;

  multiStepActive_ = std::exchange(multiStepRequest, false) || control->bracketHoldReport;
  af.afValid = 1;
  if (!atTarget && !multiStepActive_)
    return UpdateSubmit({{.moveSeq = control->moveSeq,
                          .target = control->targetPosition,
                          .multiStep = control->multiStep != 0,
                          .finalSearchStep = control->oneShotState == sAFMetaData::kFinalSearch}});
  af.moveKind &= ~sAFMetaData::kMoveBits;
  af.moveSeq = control->moveSeq;
  PositionReport(_sLenPositionZ::kControlWithoutMove, control->targetPosition, control->targetPosition, 0);
  return 0;
}

int CLensCtrlAfDrv::FocusPositionSet(std::uint32_t requestId, std::uint16_t position) {
  pendingPosition_ = requestId;
  if (focus_.PositionGet() == position) {
    reportedPosition_ = requestId;
    if (!IsInStandby()) return 0;
  }
  return FocusPositionUpdate(position);
}

// The move is not one of auto-focus, so it leaves the sequence number that auto-focus is waiting for.
int CLensCtrlAfDrv::FocusPositionUpdate(std::uint16_t target) {
  const std::uint16_t moveSeq = delayedCount_ != 0 ? delayed_[delayedCount_ - 1].moveSeq
                                : metaData_        ? metaData_->af.moveSeq
                                                   : std::uint16_t{0};
  return UpdateSubmit({{.moveSeq = moveSeq, .target = target, .multiStep = move_.multiStepEnable}});
}

int CLensCtrlAfDrv::UpdateSubmit(const sLCTimeSensitiveUpdate& update) {
  if (delayedCount_ == kUpdatesMax) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Update rejected, update queue returned NULL", Name(), "FocusPositionUpdate");
    return 1;
  }
  ProcessAFSensitiveUpdate(update);
  return 0;
}

int CLensCtrlAfDrv::FocusGravityZOverride(bool enable, std::int16_t gravityZ) {
  return focus_.GravityZImpose(enable, gravityZ, State() == kFocusIdle);
}

int CLensCtrlAfDrv::MotionDataProcess(const sMotionDataMeta* motion) {
  if (!motion || !motion->IsValid()) return 0;
  return focus_.UpdateZGravity(motion->gravity.z, State() == kFocusIdle && !lensCtrlDrv_.IsLensHeldByLoop());
}

// Starts the move, and either reports it at once or holds its report back.
void CLensCtrlAfDrv::ProcessAFSensitiveUpdate(sLCTimeSensitiveUpdate update) {
  if (!metaData_) {
    if (LogsErrors()) FFW_ERROR("%s: %s: MetaData pointer not initialized", Name(), __func__);
    return;
  }
  if (metaData_->rawPixelInfo.FromHost()) return;

  sAFMetaData& af = metaData_->af;
  updateTime_ = update.timeCode = IspTimeCodeGet();
  update.settleUs = StartMoveToPosition(update.target, update.multiStep && move_.multiStepEnable);
  const bool large = af.activityCode == kActivityPhaseDetection &&
                     AbsoluteDifference<std::uint32_t>(af.previousTarget, update.target) > af.largeMoveThreshold;
  const std::uint32_t frames = large ? std::max(QuotientUp(update.settleUs, usPerFrame_), 1u) : BlurredFrames(update);
  update.framesToWait = Saturate<std::uint16_t>(std::max(frames, 1u) - 1);
  settleFramesLeft_ = Saturate<std::uint16_t>(frames + large);
  af.moveInProgress = settleFramesLeft_ != 0;
  af.targetPosition = update.target;

  const bool inTime = SettlesInTime(update) && earlyCompletion;
  if (frames == 0 || inTime) {
    delayedCount_ = 0;
    return MoveReport(update);
  }
  af.moveDelayed = 1;
  delayed_[delayedCount_++] = update;
}

// Returns how many frames a move spoils: those that it fills, and one more if it ends after the first line of the focus
// window has begun to expose.
std::uint32_t CLensCtrlAfDrv::BlurredFrames(sLCTimeSensitiveUpdate& update) const {
  const CProcWindowService* const windows = CProcWindowService::instance;
  const std::uint32_t height = windows ? windows->ProcWindowOutputSizeGet(channel_, PROC_SIZE_SENSOR, 0)->height : 0;
  if (height == 0 && LogsErrors()) FFW_ERROR("%s: Image height is reported 0!", Name());
  const std::uint32_t lineUs = Quotient(usPerFrame_, height);
  const std::uint32_t lines = Saturate<std::uint32_t>(std::uint64_t{height} * metaData_->af.topWindowY / 1000);
  update.lineMarginUs = Saturate<std::uint32_t>(std::uint64_t{lineUs} * lines);

  std::uint32_t frames = Quotient(update.settleUs, usPerFrame_) + (Quotient(update.settleUs, lineUs) > lines);
  frames += update.multiStep;
  if (update.settleUs != 0) frames = std::max(frames, 1u);
  frames += update.finalSearchStep;
  if (frames != 0 && !inVBlank_) ++frames;
  update.settleUs += usPerFrame_ * (update.multiStep + update.finalSearchStep);
  return frames;
}

// Tells whether the move ends before the next exposure that will be reported begins.
bool CLensCtrlAfDrv::SettlesInTime(const sLCTimeSensitiveUpdate& update) const {
  const std::uint32_t frameUs = MicrosecondsSince(frameStartTime_);
  if (frameUs > usPerFrame_ && LogsWarnings())
    FFW_WARNING("%s: %s : deltaTimeFromStartOfFrame > usPerFrame", Name(), "ProcessAFSensitiveUpdate");
  std::uint64_t us = std::uint64_t{MicrosecondsSince(updateTime_)} + update.lineMarginUs;
  if (frameUs < usPerFrame_) us += usPerFrame_ - frameUs;
  if (metaDataTime_ > frameStartTime_) us += usPerFrame_;
  return us >= update.settleUs;
}

void CLensCtrlAfDrv::MoveReport(const sLCTimeSensitiveUpdate& update) {
  reportedPosition_ = pendingPosition_;
  sAFMetaData& af = metaData_->af;
  af.moveDelayed = 0;
  af.moveSeq = update.moveSeq;
  af.moveKind &= ~sAFMetaData::kMoveBits;
}

// The frames

void CLensCtrlAfDrv::VBlankProcessingSet(bool inVBlank, std::uint64_t time) {
  inVBlank_ = inVBlank;
  if (inVBlank) return;
  usPerFrame_ = ClockToMicroSecondConvert(static_cast<std::uint32_t>(time - frameStartTime_));
  frameStartTime_ = time;
}

int CLensCtrlAfDrv::UpdateInternalMetaData(const CBuffer* frame, CBuffer* metadata) {
  sMetaData* const record = BufferRecord<sMetaData>(metadata);
  if (!frame || !frame->address[0] || !record) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Invalid NULL metadata input!", Name(), __func__);
    return 1;
  }
  if (!metaData_) {
    MetaDataStart(metadata, record);
    if (LogsErrors()) FFW_ERROR("%s: %s: Unexpected NULL metadata ptr!", Name(), __func__);
    return 1;
  }

  metaDataTime_ = IspTimeCodeGet();
  const sAFMetaData& previous = metaData_->af;
  // The frame's record was copied before the last move was complete.
  if (record->marker != 0 && record->af.moveKind != previous.moveKind &&
      (previous.moveKind & sAFMetaData::kMoveBits) == 0) {
    const auto [scan, focus] = std::pair(record->af.flashScanRequest, record->af.flashFocusRequest);
    record->af = previous;
    record->af.flashScanRequest = scan;
    record->af.flashFocusRequest = focus;
  }
  metaDataBuffer_ = CBufferRef::Share(metadata);
  metaData_ = record;
  UpdateAFDelayedList();
  FocusDefaultsFill(focus_, lensCtrlDrv_.ApsModeGet(), record->af);
  return 0;
}

// Once a move has been reported, older ones that still wait are out of date.
void CLensCtrlAfDrv::UpdateAFDelayedList() {
  const std::int64_t frameUs = MicrosecondsSince(frameStartTime_);
  std::uint32_t kept = 0;
  for (sLCTimeSensitiveUpdate update : std::span(delayed_, delayedCount_)) {
    if (update.framesToWait != 0) --update.framesToWait;
    const std::int64_t us =
        MicrosecondsSince(update.timeCode) - frameUs + update.lineMarginUs + 2 * std::int64_t{usPerFrame_};
    if (update.framesToWait != 0 && !(earlyCompletion && us >= update.settleUs)) {
      delayed_[kept++] = update;
      continue;
    }
    kept = 0;
    MoveReport(update);
  }
  delayedCount_ = kept;
  if (settleFramesLeft_ != 0) --settleFramesLeft_;
  metaData_->af.moveInProgress = settleFramesLeft_ != 0;
}

int CLensCtrlAfDrv::UpdateHostMetaData(HostMetaData host) const {
  if (!host) {
    if (LogsErrors()) FFW_ERROR("%s: %s: NULL host metadata pointer!", Name(), __func__);
    return 1;
  }
  if (!metaData_) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Current metadata setting not avaliable.", Name(), __func__);
    return 1;
  }
  auto* const section = host.Get<sCIspMetaDataSharedAF>();
  if (!section) return 0;
  const sAFMetaData& af = metaData_->af;
  const CLensService* const lens = CLensService::instance;
  const bool logical = lens && lens->GetApsType(channel_) == LENS_APS_TYPE_LOGICAL;
  section->logicalPosition = logical ? lens->GetLogicalOLPosFromDAC(channel_) : af.targetPosition;
  section->lensPosition = reportLogicalPosition ? section->logicalPosition : af.targetPosition;
  section->moveInProgress = af.moveInProgress;
  section->settledRequestId = reportedPosition_;
  return 0;
}

int CLensCtrlAfDrv::CopyHostMetaData(HostMetaData copy, HostMetaData host) const {
  if (!copy || !host) {
    if (LogsErrors()) FFW_ERROR("%s: %s: NULL host metadata pointer!", Name(), __func__);
    return 1;
  }
  auto* const to = copy.Get<sCIspMetaDataSharedAF>();
  const auto* const from = host.Get<sCIspMetaDataSharedAF>();
  if (!to || !from) return 0;
  to->logicalPosition = from->logicalPosition;
  to->lensPosition = from->lensPosition;
  to->moveInProgress = from->moveInProgress;
  to->settledRequestId = from->settledRequestId;
  return 0;
}

// Debugging

void CLensCtrlAfDrv::HelpPrint() const {
  outputter_("%s: %s Help [param] [arg1] [arg2] [arg3]\n", Name(), "SpecialFn");
  for (const char* line : kHelp) outputter_("%s", line);
}

int CLensCtrlAfDrv::Info() const {
  CObject::Info();
  HelpPrint();
  return 0;
}

std::uint64_t CLensCtrlAfDrv::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) {
  enum { kConfigure, kPrint };
  if (a == kPrint) {
    const sSoftLandingDirection& infinity = move_.infinity;
    outputter_("%s: infinitySettings vcmSoftLandingStepSize  %u\n", Name(), infinity.vcmSoftLandingStepSize);
    outputter_("%s: infinitySettings vcmSoftLandingLimit     %u\n", Name(), infinity.vcmSoftLandingLimit);
    outputter_("%s: infinitySettings vcmSoftLandingDelay     %u\n", Name(), infinity.vcmSoftLandingDelay);
    outputter_("%s: infinitySettings vcmSoftLandingStepDelay %u\n", Name(), infinity.vcmSoftLandingStepDelay);
    return 0;
  }
  const bool asksForHelp = a == kConfigure && b == 0 && c == 0 && d == 0;
  if (a == kConfigure && !asksForHelp &&
      move_.Configure(Saturate<std::uint32_t>(b), Saturate<std::uint32_t>(c), static_cast<std::uint32_t>(d >> 32),
                      static_cast<std::uint32_t>(d)))
    return 0;
  if (a != kConfigure) outputter_("%s: %s: Unsupported args %#lx %#lx %#lx %#lx\n", Name(), __func__, a, b, c, d);
  if (a == kConfigure && !asksForHelp) outputter_("%s: %s: Unsupported parameter %lu %lu\n", Name(), __func__, b, c);
  HelpPrint();
  return asksForHelp ? 0 : 1;
}
