// The main state machine. The generation controller lives as long as there is power; START and STOP set up and tear
// down the channels that they are for.

#include <utility>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CDualStreamControllerBase.h"
#include "camfirm/common/controller/target/ControllerEvents.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/util/CParallelTaskProc.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManagerSynch.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDualStreamControllerBase";

// How much more urgent than the controller's task these are.
constexpr int kPoolManagerUrgency = 16;
// Both values are subtracted from Priority(), so a lower number means a more urgent task. With 16
// against 11, the pool manager runs 5 steps ahead of the generation controller that it serves.
constexpr int kGenerationUrgency = 11;

constexpr std::uint32_t kKeepsItsSupply = 1u << 3;  // this channel's module

// From this mask on, two runners set all four channels up.
constexpr std::uint32_t kFourChannels = 15;

using Controller = CDualStreamControllerBase;

// The handler is a template argument, so each instantiation is a plain function whose address can
// stand in the constant table below. The machine must be given a pointer of exactly this class,
// because a void* carries no base-class adjustment.
template <int (Controller::*event)()>
int Do(void* controller) {
  return (static_cast<Controller*>(controller)->*event)();
}

}  // namespace

// A transition names the event, the next state and the action. STOP without an action is accepted
// where nothing runs. START and STOP both stay in MAIN_STARTED, since channels come and go one by
// one; power-off from there therefore has to stop them first.
constinit const sCFSMElem CDualStreamControllerBase::fsmMain[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(MAIN_OFF),
    sCFSMElem::Transition(MAIN_POWER_ON, MAIN_POWERED, Do<&Controller::PowerOnEvent>),

    sCFSMElem::State(MAIN_POWERED),
    sCFSMElem::Transition(MAIN_RESET, MAIN_POWERED, Do<&Controller::ResetEvent>),
    sCFSMElem::Transition(MAIN_STOP, MAIN_POWERED),
    sCFSMElem::Transition(MAIN_START, MAIN_STARTED, Do<&Controller::StartEvent>),
    sCFSMElem::Transition(MAIN_POWER_OFF, MAIN_OFF, Do<&Controller::PowerOffEvent>),

    sCFSMElem::State(MAIN_POWERED_IDLE),
    sCFSMElem::Transition(MAIN_RESET, MAIN_POWERED, Do<&Controller::ResetEvent>),
    sCFSMElem::Transition(MAIN_STOP, MAIN_POWERED_IDLE),
    sCFSMElem::Transition(MAIN_START, MAIN_STARTED, Do<&Controller::StartEvent>),
    sCFSMElem::Transition(MAIN_POWER_OFF, MAIN_OFF, Do<&Controller::PowerOffEvent>),

    sCFSMElem::State(MAIN_STARTED),
    sCFSMElem::Transition(MAIN_START, MAIN_STARTED, Do<&Controller::StartEvent>),
    sCFSMElem::Transition(MAIN_STOP, MAIN_STARTED, Do<&Controller::StopEvent>),
    sCFSMElem::Transition(MAIN_POWER_OFF, MAIN_OFF, Do<&Controller::ForcePowerOffEvent>),

    sCFSMElem::End(),
};

// Every code other than kPowerOn acts as power-off, so other codes have to be filtered out before
// this call.
void CDualStreamControllerBase::CmdInternalProcessor(std::uint32_t code) {
  PostMain(code == kPowerOn ? MAIN_POWER_ON : MAIN_POWER_OFF);
}

int CDualStreamControllerBase::PostMain(int event) {
  result_ = kFailed;  // when the machine has no room for the event, nobody calls back
  // result_ is read as soon as this returns, so the answer counts only if the machine has run the
  // transition and called back by then.
  CFSM::instance->PostCallback(fsm_, event, CmdQuickCallback);
  return result_;
}

void CDualStreamControllerBase::CmdQuickCallback(void* controller, int result) {
  static_cast<CDualStreamControllerBase*>(controller)->result_ = result;
}

int CDualStreamControllerBase::PowerOnEvent() {
  TracePoint(KTRACE_EVENT_POWER_ON_START);
  Print("[%s] POWERON (this=%p)\n", Name(), static_cast<void*>(this));
  char name[kNameBytes];
  // The pool manager comes first because the generation controller is created with a pointer to
  // it. The callback below needs both objects and so comes last.
  poolManager_ = new CBufferPoolDynamicManagerSynch(NameAppend(name, "PoolMan"), this, Priority() - kPoolManagerUrgency,
                                                    bufH2T_.manager, bufH2T_.index, bufT2H_.manager, bufT2H_.index,
                                                    channels_ * kPoolStride, fillEmptyDescriptors_);
  TracePoint(KTRACE_EVENT_DYNPOOL_CREATED);
  generation_ = ControllerCreate("MSC", Priority() - kGenerationUrgency, poolManager_, sharedCached_, channels_);
  poolManager_->InstallCallback(CDSControllerBase::BuffersToHost, generation_);
  // The mask covers the existing channels except channel 3. With four channels, 0xf & ~0x8 gives
  // 0x7; with two, 0x3 is unaffected.
  if (CPowerSupply::instance)
    CPowerSupply::instance->TurnOffSelRail(((1u << channels_) - 1) & ~kKeepsItsSupply, channels_);
  Print("[%s] CTRL READY\n", Name());
  TracePoint(KTRACE_EVENT_MSC_READY);
  CLogger::Log("[%s] CTRL READY\n", Name());
  return 0;
}

// Takes down in the reverse order of PowerOnEvent(): the generation controller holds the pool
// manager, so it has to go first.
int CDualStreamControllerBase::PowerOffEvent() {
  CObjectTree::Leave(*generation_);
  ControllerDelete(std::exchange(generation_, nullptr));
  CObjectTree::Delete(poolManager_);
  return 0;
}

int CDualStreamControllerBase::ForcePowerOffEvent() {
  // Must come before PowerOffEvent(), because stopping works through generation_, which is deleted
  // there. The power-off goes on whatever this returns.
  const int result = StopAll();
  PowerOffEvent();
  return result;
}

int CDualStreamControllerBase::ResetEvent() {
  generation_->Reset();
  return 0;
}

int CDualStreamControllerBase::StartEvent() {
  // Setup() and Start() of the generation controller enclose the first channels' set-up only. A
  // later START adds channels to a controller that is already running.
  const bool isFirst = !prepared_ && startMask_ != 0;
  const bool takesAll = startMask_ >= kFourChannels && channels_ >= 4;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    generation_->ChannelSensorInfoUpdate(channel);
    // A channel's set-up waits for its hardware, so every channel that will be set up needs this step.
    if (!IsSelected(channel) && !takesAll) continue;
    generation_->HardwareSetup(channel);
    TracePoint(KTRACE_EVENT_IMAGEFLOW_HW_STARTED);
  }

  int result = isFirst ? generation_->Setup(SelectedChannels()) : 0;
  // Set even if Setup() failed, since StopEvent() tears the generation controller down only when
  // it finds this flag.
  prepared_ |= isFirst;
  if (takesAll)
    SetUpInParallel();
  else
    SetUpSelected();
  const int started = isFirst ? generation_->Start() : 0;
  // The earliest failure is the one reported; a later step doesn't hide it.
  if (result == 0) result = started;
  if (result == 0 && !AreSelectedSetUp()) result = kFailed;
  // After a failed first start the machine does not count as started, and no stop would undo the rest.
  if (result != 0 && isFirst) StopAll();
  return result;
}

// A channel without a sensor is not expected to be.
bool CDualStreamControllerBase::AreSelectedSetUp() const {
  // Bit n of setUp_ belongs to channel n. With setUp_ at 0b0101, a selected channel 1 that has a
  // sensor makes the start fail.
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (IsSelected(channel) && !(setUp_ >> channel & 1) && generation_->ChannelSensorAvailableGet(channel))
      return false;
  return true;
}

void CDualStreamControllerBase::SetUpSelected() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    const bool isAvailable = generation_->ChannelSensorAvailableGet(channel);
    if (isAvailable && IsSelected(channel)) SetUp(channel);
    // A missing sensor is only worth a warning here, and it is given for channels that aren't
    // selected too.
    if (!isAvailable && LogsWarnings()) FFW_WARNING("\033[31m\"ch[%zu] sensor not available\"\033[39m", channel);
  }
}

void CDualStreamControllerBase::SetUpInParallel() {
  const auto self = reinterpret_cast<std::uint64_t>(this);
  // A runner that refuses the job leaves it to this task, so the pair is set up either way, just
  // not in parallel.
  if (channel_[0].runner->Submit(ChannelSetup01, self, 0) != 0) ChannelSetup01(self, 0);
  if (channel_[2].runner->Submit(ChannelSetup23, self, 0) != 0) ChannelSetup23(self, 0);
  // StartEvent() goes on to start the generation controller and to read setUp_, so both pairs must
  // be finished before this method returns.
  channel_[0].runner->Wait();
  channel_[2].runner->Wait();
}

// Runners pass two integers, so the controller travels as one of them; the second is unused.
void CDualStreamControllerBase::ChannelSetup01(std::uint64_t controller, std::uint64_t) {
  for (std::uint64_t channel : {0, 1}) reinterpret_cast<CDualStreamControllerBase*>(controller)->SetUp(channel);
}

void CDualStreamControllerBase::ChannelSetup23(std::uint64_t controller, std::uint64_t) {
  for (std::uint64_t channel : {2, 3}) reinterpret_cast<CDualStreamControllerBase*>(controller)->SetUp(channel);
}

void CDualStreamControllerBase::SetUp(std::uint64_t channel) {
  CFSM::instance->PostCallback(channel_[channel].fsm, CHANNEL_SETUP, nullptr);
  // The channel's state decides, not the result of the post. A channel that was already set up
  // before a repeated START has left CHANNEL_IDLE too and keeps its bit.
  if (CFSM::instance->Get(channel_[channel].fsm) != CHANNEL_IDLE) setUp_ |= 1u << channel;
}

// Channels in standby end too: the filters that they were set up with go with the last channel.
int CDualStreamControllerBase::StopEvent() {
  int result = 0;
  for (Channel& channel : Channels()) {
    // Once the last bit is cleared, the remaining channels are passed over. They still get their
    // tear-down event below.
    if (setUp_ == 0 || !IsSelected(channel.number)) continue;
    const int state = CFSM::instance->Get(channel.fsm);
    if (state == CHANNEL_STREAMING || state == CHANNEL_STANDBY)
      result = CFSM::instance->PostCallback(channel.fsm, CHANNEL_STOP, nullptr);
    // Cleared even if the stop failed, so that one bad channel can't keep the generation
    // controller from stopping.
    setUp_ &= ~(1u << channel.number);
  }

  // The exchange runs only when no channel is left. With setUp_ at 0b11, stopping channel 0 leaves
  // 0b10 and the generation controller runs on; stopping channel 1 then gives 0, and the next
  // START counts as a first one.
  const bool wasLast = setUp_ == 0 && std::exchange(prepared_, false);
  if (wasLast) generation_->Stop();
  // Tear-down waits until the channels, and after the last of them the generation controller, have
  // stopped.
  for (Channel& channel : Channels())
    if (IsSelected(channel.number)) result = CFSM::instance->PostCallback(channel.fsm, CHANNEL_TEAR_DOWN, nullptr);
  return wasLast ? generation_->TearDown(SelectedChannels()) : result;
}

int CDualStreamControllerBase::StopAll() {
  // StopEvent() acts on the selected channels, so the selection is widened for the call and put
  // back afterwards.
  const std::uint32_t selected = std::exchange(startMask_, kEveryChannel);
  const int result = StopEvent();
  startMask_ = selected;
  return result;
}
