/*
 * Runs commands at once or keeps them in one of two queues, which share a pool, until a trigger
 * arrives.
 */
#include "camfirm/bases/CDeferredCommands.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"

CDeferredCommands::CDeferredCommands(void* filter)
    : filter_(filter),
      pool_(kDepth, sizeof(CMsgQueue::sEntry), alignof(CMsgQueue::sEntry)),
      running_(&pool_, filter, kDepth),
      deferred_(&pool_, filter, kDepth) {}

int CDeferredCommands::Dispatch(bool now, std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity,
                                void* data, Handler handler) {
  // The reply uses the same block as the parameters, so 8 bytes in and 32 out need 32.
  const std::uint64_t bytes = std::max(length, replyCapacity);
  if (!now) return deferred_.Put(code, bytes, data, handler);
  handler(filter_, code, bytes, data);
  return 0;
}

void CDeferredCommands::RunIfTriggered(std::uint64_t length, void* data) {
  if (!CIOObject::IsTrigger(length, data)) return;
  while (const CMsgQueue::sEntry* command = deferred_.GetCmd()) running_.Put(command);
  // Handlers run after the move, so what they defer lands in an emptied deferred_.
  running_.ProcessCmd();
}
