#pragma once

#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"

// The commands that a filter holds back until its next trigger. Only the filter's task may use it.
class CDeferredCommands {
 public:
  static constexpr int kDepth = 16;
  using Handler = CMsgQueue::Callback;

  explicit CDeferredCommands(void* filter);  // handlers receive `filter` as their first argument

  // Runs the handler on the parameter block if `now` is set. Otherwise keeps a copy of the block for the next trigger;
  // it returns kFailed if kDepth others are waiting. The other arguments are CmdProcessor's.
  int Dispatch(bool now, std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data,
               Handler handler);

  // Runs the waiting commands in posting order if the data message is a trigger. Commands that their handlers defer
  // wait for the following trigger.
  void RunIfTriggered(std::uint64_t length, void* data);

 private:
  void* filter_;
  CPool pool_;
  CMsgQueue running_;
  CMsgQueue deferred_;
};
