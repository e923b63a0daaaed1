// Carries a command to the filter's task and its status back. Some callers wait on until a frame has come.

#include <cstring>
#include <utility>

#include "camfirm/bases/FrameWait.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControlCmd";

// The payload of every command. The handler and the status live on the stack of the waiting caller.
struct Call {
  sAlgoControlChDescr* channel;
  void* handler;
  int (*thunk)(void* handler, sAlgoControlChDescr& ch);
  int* status;
};

}  // namespace

int CAlgoControl::Submit(eAlgoControlCmd code, std::uint64_t channel, void* handler, Thunk thunk) {
  constexpr std::uint64_t kChannelMask = 0xFFFF;  // some host commands pass their whole channel word
  Channel* ch = ChannelAt(channel & kChannelMask);
  if (!ch) return kFailed;
  int status = kFailed;
  sCIOObjectCmd command;
  command.code = static_cast<std::int32_t>(code);
  command.word = MsgWord(sizeof command.code + sizeof(Call), commandsIssued_++, eMsgClass::Command);
  command.Set(0, Call{ch, handler, thunk, &status});
  if (Cmd(&command, kForEver) != 0) return kFailed;
  const bool deferred = ch->awaited.done && ch->awaited.code == code;
  return !deferred || FrameAwait(*ch) ? status : kFailed;
}

// The command itself is over by now, so that nobody writes to the caller's stack when the time is up.
bool CAlgoControl::FrameAwait(Channel& ch) {
  const bool came = KS_waitt(ch.awaited.done, kFrameWaitTicks) == RC_GOOD;
  CInterruptLock lock;
  CSemaphorePool::instance->Return(std::exchange(ch.awaited, {}).done);
  return came;
}

int CAlgoControl::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t, void* data) {
  if (code < 0 || code > static_cast<std::int32_t>(eAlgoControlCmd::Last) || length != sizeof(Call)) {
    ALGO_ERROR("unexpted command=%ld", static_cast<long>(code));
    return 0;
  }
  Call call;
  std::memcpy(&call, data, sizeof call);
  *call.status = call.thunk(call.handler, *call.channel);
  return 0;
}

void CAlgoControl::ReplyDefer(eAlgoControlCmd code, Channel& ch) {
  ch.awaited = {code, CSemaphorePool::instance->ObjectAcquire()};
}

void CAlgoControl::ReplyRelease(eAlgoControlCmd code, const Channel& ch) {
  CInterruptLock lock;
  if (ch.awaited.done && ch.awaited.code == code) KS_signal(ch.awaited.done);
}
