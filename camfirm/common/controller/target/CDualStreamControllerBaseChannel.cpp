// The state machine of each channel. A command, a start or a stop gets through to the generation controller only in the
// states that allow it.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CDualStreamControllerBase.h"
#include "camfirm/common/controller/target/ControllerEvents.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/common/util/CParallelTaskProc.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDualStreamControllerBase";

constexpr int kNotificationDepth = 10;
constexpr int kRunnerPriority = 110;

}  // namespace

constinit const sCFSMElem CDualStreamControllerBase::fsmChannel[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(CHANNEL_IDLE),
    sCFSMElem::Transition(CHANNEL_COMMAND_ANY_TIME, CHANNEL_IDLE, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_COMMAND, CHANNEL_IDLE, ChannelCmdInvalid),
    sCFSMElem::Transition(CHANNEL_STOP, CHANNEL_IDLE),
    sCFSMElem::Transition(CHANNEL_SETUP, CHANNEL_SET_UP, ChannelSetup),

    sCFSMElem::State(CHANNEL_SET_UP),
    sCFSMElem::Transition(CHANNEL_RESET, CHANNEL_SET_UP, ChannelReset),
    sCFSMElem::Transition(CHANNEL_COMMAND_ANY_TIME, CHANNEL_CONFIGURED, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_COMMAND, CHANNEL_CONFIGURED, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_STOP, CHANNEL_SET_UP),
    sCFSMElem::Transition(CHANNEL_START, CHANNEL_STREAMING, ChannelStart),
    sCFSMElem::Transition(CHANNEL_TEAR_DOWN, CHANNEL_IDLE, ChannelTearDown),

    sCFSMElem::State(CHANNEL_CONFIGURED),
    sCFSMElem::Transition(CHANNEL_RESET, CHANNEL_SET_UP, ChannelReset),
    sCFSMElem::Transition(CHANNEL_COMMAND_ANY_TIME, CHANNEL_CONFIGURED, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_COMMAND, CHANNEL_CONFIGURED, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_STOP, CHANNEL_CONFIGURED),
    sCFSMElem::Transition(CHANNEL_START, CHANNEL_STREAMING, ChannelStart),
    sCFSMElem::Transition(CHANNEL_TEAR_DOWN, CHANNEL_IDLE, ChannelTearDown),

    sCFSMElem::State(CHANNEL_STANDBY),
    sCFSMElem::Transition(CHANNEL_STOP, CHANNEL_CONFIGURED, ChannelStop),
    sCFSMElem::Transition(CHANNEL_START, CHANNEL_STREAMING, ChannelStart),
    sCFSMElem::Transition(CHANNEL_COMMAND_ANY_TIME, CHANNEL_STANDBY, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_COMMAND, CHANNEL_STANDBY, ChannelCmd),

    sCFSMElem::State(CHANNEL_STREAMING),
    sCFSMElem::Transition(CHANNEL_START, CHANNEL_STREAMING),
    sCFSMElem::Transition(CHANNEL_COMMAND_ANY_TIME, CHANNEL_STREAMING, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_COMMAND, CHANNEL_STREAMING, ChannelCmd),
    sCFSMElem::Transition(CHANNEL_TO_STANDBY, CHANNEL_STANDBY, ChannelStandby),
    sCFSMElem::Transition(CHANNEL_STOP, CHANNEL_CONFIGURED, ChannelStop),

    sCFSMElem::End(),
};

void CDualStreamControllerBase::ChannelCreate(std::uint64_t number) {
  Channel& channel = channel_[number];
  const int suffix = static_cast<int>(number);
  char name[kNameBytes];
  channel.owner = this;
  channel.number = number;
  channel.fsm = CFSM::instance->Create(fsmChannel, NameAppend(name, "FSMCh", suffix), &channel, CHANNEL_IDLE,
                                       kEventRing, 0, kDbgErrors);
  channel.notified = TriggerAcquire();
  channel.notifications = new CPipe(NameAppend(name, "NotifCh", suffix), this, kNotificationDepth);
  channel.notifications->AttachFilter(this);
  channel.notifications->AttachSemaphore(channel.notified);
  channel.runner = new CParallelTaskProc(NameAppend(name, "ParallelTask", suffix), this, kRunnerPriority);
}

// The semaphore is one of the task's triggers, which the base class gives back.
void CDualStreamControllerBase::ChannelDelete(Channel& channel) {
  delete channel.runner;
  channel.notifications->AttachFilter(nullptr);
  channel.notifications->AttachSemaphore(0);
  KS_pend(channel.notified);
  delete channel.notifications;
  CFSM::instance->Delete(channel.fsm);
}

// A command for several channels has the last one's result, unless an earlier one refused it.
int CDualStreamControllerBase::ChannelCommand(CHostCommand& command) {
  history_.ChannelSet(command.ChannelWord());
  const bool isI2C = current_.code == CISP_CMD_CH_I2C_READ || current_.code == CISP_CMD_CH_I2C_WRITE;
  if (isI2C && command.Channel() >= channels_) return GenerationCommand();  // the bus has no camera

  std::uint16_t channels[CDSControllerBase::kChannelsPerCommand];
  const std::uint32_t count = generation_->MultiChannelCommandCheck(command, channels);
  int result = kFailed;
  bool refused = false;
  for (std::uint32_t i = 0; i < count; ++i) {
    command.SetChannel(channels[i]);
    generation_->CurrentChannelSet(channels[i]);
    result = ChannelCommand(command, channel_[channels[i]]);
    refused |= result == FSM_NO_TRANSITION;
  }
  return refused && result == FSM_DONE ? FSM_NO_TRANSITION : result;
}

int CDualStreamControllerBase::ChannelCommand(const CHostCommand& command, const Channel& channel) {
  const std::uint16_t code = current_.code;
  const auto number = static_cast<unsigned>(channel.number);
  if (CFSM::instance->Get(fsm_) != MAIN_STARTED) {
    if (const auto event = EventWhenPowered(code)) return PostChannel(channel, *event);
    if (LogsErrors())
      FFW_ERROR("[%s] CH = 0x%x CMD = %#04x [%s]: INVALID AT THIS TIME\n", Name(), number, code, CmdStringGet(code));
    return FSM_NO_TRANSITION;
  }

  if (code == CISP_CMD_CH_START) TracePoint(KTRACE_EVENT_CISP_CMD_CH_START);
  if (code == CISP_CMD_CH_START || code == CISP_CMD_CH_STOP)
    Print("[%s: %.6f] CH = 0x%x CMD = %#04x [%s]\n", Name(), SecondsSinceBoot(), number, code, CmdStringGet(code));
  if (code == CISP_CMD_CH_RESET) Print("[%s] CH = 0x%x CMD = %#04x [%s]\n", Name(), number, code, CmdStringGet(code));
  const auto event = EventWhenStarted(code, command.Word(1) != 0, CFSM::instance->Get(channel.fsm));
  return event ? PostChannel(channel, *event) : FSM_NO_TRANSITION;
}

int CDualStreamControllerBase::GenerationCommand() { return generation_->ChannelCommand(command_, false); }

int CDualStreamControllerBase::PostChannel(const Channel& channel, int event) {
  result_ = kFailed;  // when the machine has no room for the event, nobody calls back
  CFSM::instance->PostCallback(channel.fsm, event, ChCmdQuickCallback);
  return result_;
}

void CDualStreamControllerBase::ChCmdQuickCallback(void* context, int result) {
  static_cast<Channel*>(context)->owner->result_ = result;
}

int CDualStreamControllerBase::ChannelCmd(void* context) {
  CDualStreamControllerBase& owner = *static_cast<Channel*>(context)->owner;
  if (owner.print_)
    CLogger::Print("[%s: %.6f] CH = %zx CMD = %#04x [%s]\n", owner.Name(), SecondsSinceBoot(),
                   std::size_t{owner.command_.ChannelWord()}, owner.Code(), owner.CodeName());
  return owner.GenerationCommand();
}

int CDualStreamControllerBase::ChannelCmdInvalid(void* context) {
  CDualStreamControllerBase& owner = *static_cast<Channel*>(context)->owner;
  if (owner.print_)
    CLogger::Print("CH = %zx NOT READY, CMD = %#04x [%s]\n", std::size_t{owner.command_.ChannelWord()}, owner.Code(),
                   owner.CodeName());
  return kFailed;
}

// After a failure the machine stays idle, where nobody tears the channel down.
int CDualStreamControllerBase::ChannelSetup(void* context) {
  const Channel& channel = *static_cast<Channel*>(context);
  const int result = channel.Generation().ChannelSetup(channel.number);
  if (result == 0)
    channel.Generation().NotificationPipeInstall(channel.number, channel.notifications);
  else
    channel.Generation().ChannelTearDown(channel.number);
  return result;
}

int CDualStreamControllerBase::ChannelTearDown(void* context) {
  const Channel& channel = *static_cast<Channel*>(context);
  const int result = channel.Generation().ChannelTearDown(channel.number);
  channel.Generation().NotificationPipeInstall(channel.number, nullptr);
  return result;
}

int CDualStreamControllerBase::ChannelReset(void* context) {
  const Channel& channel = *static_cast<Channel*>(context);
  return channel.Generation().ChannelReset(channel.number, 0);
}

int CDualStreamControllerBase::ChannelStart(void* context) {
  const Channel& channel = *static_cast<Channel*>(context);
  return channel.Generation().ChannelStart(channel.number);
}

int CDualStreamControllerBase::ChannelStop(void* context) {
  const Channel& channel = *static_cast<Channel*>(context);
  return channel.Generation().ChannelStop(channel.number, false);
}

int CDualStreamControllerBase::ChannelStandby(void* context) {
  const Channel& channel = *static_cast<Channel*>(context);
  return channel.Generation().ChannelStop(channel.number, true);
}
