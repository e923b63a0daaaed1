#include "camfirm/ffw64_rtxc/ffw/CDebugAgent.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CWired.h"
#include "camfirm/ffw64_rtxc/ffw/DebugCommand.h"
#include "camfirm/ffw64_rtxc/ffw/DebugCommands.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

constinit char* CDebugAgent::debugBuffer = nullptr;
constinit int CDebugAgent::debugBufferAvailable = 0;
constinit int CDebugAgent::debugBufferFilled = 0;

namespace {
constexpr char kLogSource[] = "ffw64_rtxc/ffw/CDebugAgent";
constexpr std::uint64_t kStack = 1536;
}  // namespace

CDebugAgent::CDebugAgent(const char* name, CObject* parent, int priority, CChannelManager* channels,
                         std::uint64_t index)
    : CObject(name, parent),
      channel_(channels, index),
      data_(CSemaphorePool::instance->ObjectAcquire()),
      stop_(CSemaphorePool::instance->ObjectAcquire()) {
  task_ = CTaskPool::instance->Spawn(name, priority, kStack, Task, this, false);
}

CDebugAgent::~CDebugAgent() {
  KS_signal(stop_);
  while (task_ && CTaskPool::instance->IsAlive(task_)) KS_delay(0, 2);
  CSemaphorePool::instance->Return(data_);
  CSemaphorePool::instance->Return(stop_);
}

std::uint16_t CDebugAgent::CustomCmdProcess(void*, std::uint32_t, std::uint32_t&) { return DEBUG_UNKNOWN; }

void CDebugAgent::Task() {
  static_cast<CDebugAgent*>(KS_inqtask_arg(0))->Run();
  CTaskPool::instance->Terminate(0);
}

void CDebugAgent::Run() {
  const SemaphoreId awaited[] = {data_, stop_, 0};
  channel_.Register(data_);
  while (KS_waitm(awaited) != stop_) {
    CHostChannel::Message message;
    while (channel_.Receive(&message)) Serve(message);
  }
  channel_.Unregister();
}

void CDebugAgent::Serve(CHostChannel::Message message) {
  const std::uint32_t length = message.first;
  if (length < sizeof(sCDebugAgentCmdHdr) || !InSharedWindow(message.address, length)) {
    FFW_ERROR("record %#zx of %u bytes is no debug command\n", message.address, length);
    channel_.Send(message);
    return;
  }

  auto* record = reinterpret_cast<void*>(message.address);
  std::uint32_t toBePrinted;
  {
    const CWired wired(record, length);
    InvalidateDataCacheRange(record, length);
    CDebugCommand command(record, length, Name());
    std::uint16_t status;
    if (command.IsBuiltIn())
      status = command.Run();
    else
      status = CustomCmdProcess(record, length, message.second);
    command.Answer(status);
    WriteBackDataCacheRange(record, length);
    toBePrinted = command.printAfterwards;
  }
  debugBufferAvailable = debugBufferFilled = 0;
  channel_.Send(message);
  if (toBePrinted) DebugCommands::ObjectInfoLog(toBePrinted);
}

int CDebugAgent::Print(const char* format, ...) {
  if (debugBufferAvailable == 0) return 0;
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(debugBuffer + debugBufferFilled, debugBufferAvailable, format, arguments);
  va_end(arguments);
  const int used = std::clamp(length, 0, debugBufferAvailable);
  debugBufferFilled += used;
  debugBufferAvailable -= used;
  return length;
}

void CDebugAgent::ObjectListInternal(CObject& object, int& counter, int depth, char* prefix, Outputter printer) {
  const int bars = std::min(depth, kPrefixBytes - 1);
  std::fill_n(prefix, bars, '|');
  prefix[bars] = '\0';
  printer("  [%03d] %s+ %p - %s\n", counter++, prefix, static_cast<void*>(&object), object.Name());
  for (int i = 0; CObject* child = object.Child(i); ++i)
    ObjectListInternal(*child, counter, depth + 1, prefix, printer);
}
