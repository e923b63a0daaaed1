#include "camfirm/common/controller/target/CDualStreamControllerBase.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <utility>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/ControllerEvents.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/ISPCTimeProfiler.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDualStreamControllerBase";

constexpr int kProfiledEvents = 256;
constexpr std::uint64_t kCommandBlockBytes = 2716;

// The first word of a notification.
enum eNotification : std::uint32_t { kFrameDoneTimeOut, kContextSwitch, kFocusDriverFailed };

}  // namespace

CDualStreamControllerBase::CDualStreamControllerBase(const char* name, CObject* parent, int priority,
                                                     std::uint64_t stack, const HostChannels& host, bool sharedCached,
                                                     bool fillEmptyDescriptors, std::uint64_t channels, bool fixedClock)
    : CController(name, parent, priority, true, host.io.manager, host.io.index, nullptr, 0),
      fixedClock_(fixedClock),
      sharedCached_(sharedCached),
      fillEmptyDescriptors_(fillEmptyDescriptors),
      channels_(channels),
      bufH2T_(host.bufH2T),
      bufT2H_(host.bufT2H) {
  FFW_ASSERT(channels <= kChannelsMax);
  CEnvironment::instance->SuspendHookSet(suspendWrapper, this);
  profiler_ = new ISPCTimeProfiler("TimeProfiler", this, kProfiledEvents);
  profiler_->ProfilingBegin();
  TracePoint(KTRACE_EVENT_PROFILE_START);
  backChannel_ = new CRPCClient("RPCDaemon", this, priority, host.ioT2H.manager, host.ioT2H.index);
  commandBlock_ = CSharedMemory::Malloc(kCommandBlockBytes, SharedMemoryTag("CCMD"), this, nullptr, CACHE_MODE_LEGACY,
                                        kLogSource, __LINE__);

  char label[kNameBytes];
  fsm_ = CFSM::instance->Create(fsmMain, NameAppend(label, "FSM"), this, MAIN_OFF, kEventRing, 0, kDbgErrors);
  SemaphoreId notified[kChannelsMax];
  for (std::uint64_t channel = 0; channel < channels; ++channel) {
    ChannelCreate(channel);
    notified[channel] = channel_[channel].notified;
  }
  Spawn(stack, channels, notified, true);
  requestDone_ = TriggerAcquire();
}

CDualStreamControllerBase::~CDualStreamControllerBase() {
  End();
  CEnvironment::instance->SuspendHookSet(nullptr, nullptr);
  delete profiler_;
  TriggerReturn(requestDone_);
  delete backChannel_;
  for (Channel& channel : Channels()) ChannelDelete(channel);
  CFSM::instance->Delete(fsm_);
  CSharedMemory::Free(commandBlock_);
}

int CDualStreamControllerBase::CmdProcessor(void* record, std::uint32_t length, std::uint32_t* replyLength) {
  current_ = {static_cast<uCIspCmd*>(record), std::exchange(*replyLength, 0), 0, CHostCommand::kNoCode};
  command_ = {current_.record, length, &current_.replyLength, &current_.auxiliary};
  current_.code = command_.Code();
  command_.SetStatus(CISP_STATUS_DONE);
  history_.Add(current_.code);
  Trace(current_.code);
  Answer(Execute(command_));
  return 0;
}

void CDualStreamControllerBase::Trace(std::uint16_t code) {
  constexpr int kTraceKind = 8;
  constexpr int kTraceCommand = 9;
  const char* name = GetString_eCIspCmdID(code);
  profiler_->Profiling(name ? name : "UNKNOWN_COMMAND");
  backChannel_->TracePost2Host(kTraceKind, kTraceCommand, code, static_cast<std::uint32_t>(KS_inqtask()), 0, 0);
}

int CDualStreamControllerBase::Execute(CHostCommand& command) {
  if (!generation_) {
    if (LogsErrors()) FFW_ERROR("[%s] CMD = %#04x [%s]: Received at wrong status\n", Name(), Code(), CodeName());
    return FSM_NO_TRANSITION;
  }
  generation_->CommandPrepare(Code());
  if (const CmdResult result = GlobalCommand(command)) return *result;
  if (const CmdResult result = DeviceCommand(command)) return *result;
  return ChannelCommand(command);
}

// A record must go back exactly once: each answer takes the place of the oldest record that the host waits for.
void CDualStreamControllerBase::Answer(int result) {
  if (!current_.record) return;
  if (result != 0) command_.SetStatus(result == FSM_NO_TRANSITION ? CISP_STATUS_NOT_ALLOWED_NOW : CISP_STATUS_FAILED);
  Post(std::exchange(current_.record, nullptr), current_.replyLength);
}

int CDualStreamControllerBase::SignalProcessor(SemaphoreId semaphore) {
  const Channel* channel = std::ranges::find(channel_, semaphore, &Channel::notified);
  ffwMsg message;
  if (channel == std::end(channel_) || !generation_ || channel->notifications->Pend(&message, 0) != 0) return kFailed;
  return NotificationProcessor(channel->number, message);
}

int CDualStreamControllerBase::NotificationProcessor(std::uint64_t channel, const ffwMsg& message) {
  std::uint32_t kind;
  std::memcpy(&kind, message.data, sizeof kind);
  switch (kind) {
    case kFrameDoneTimeOut:
      NotifyHost(channel, kind, CISP_CMD_CH_FRAMEDONE_TIMEOUT);
      return 0;
    case kFocusDriverFailed:
      if (!NotifyHost(channel, kind, CISP_CMD_CH_FOCUS_DRIVER_INIT_FAILED)) return 1;
      generation_->NotificationAckProcess(channel, kind);
      return 0;
    case kContextSwitch: {
      sContextSwitchParams params;
      std::memcpy(&params, message.data + sizeof kind, sizeof params);
      generation_->ContextSwitchNotificaiton(channel, &params);
    }
  }
  return 0;
}

bool CDualStreamControllerBase::NotifyHost(std::uint64_t channel, std::uint32_t kind, std::uint16_t code) {
  if (LogsErrors()) FFW_ERROR("%s: Notification (%d) sent back to the host.\n", Name(), static_cast<int>(kind));
  return backChannel_->ControllerNotification(code, static_cast<std::uint32_t>(channel)) == 0;
}

CSystemConfigurator* CDualStreamControllerBase::Board() const {
  if (!CSystemConfigurator::instance && LogsErrors()) FFW_ERROR("No CSystemConfigurator is created yet!");
  return CSystemConfigurator::instance;
}

double CDualStreamControllerBase::SecondsSinceBoot() {
  return static_cast<double>(IspTimeCodeGet()) / static_cast<double>(IspTimestampFrequency());
}

void CDualStreamControllerBase::Print(const char* format, ...) const {
  if (!print_) return;
  va_list arguments;
  va_start(arguments, format);
  CLogger::VPrint(format, arguments);
  va_end(arguments);
}

int CDualStreamControllerBase::Info() const {
  CController::Info();
  outputter_("  Streams = %d\n", static_cast<int>(channels_));
  outputter_("  Controller = %p\n", static_cast<void*>(generation_));
  outputter_("  Command log [Last issued first]:\n");
  history_.Print(outputter_);
  if (generation_) generation_->Info(outputter_);
  return 0;
}
