// Prints what the task of an object waits for, what it has done so far, and what is bound to its pins.

#include <algorithm>
#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

namespace {

void SemaphoreInfo(CObject::Outputter to, const char* format, SemaphoreId semaphore) {
  to(format, static_cast<unsigned>(semaphore), CSemaphorePool::SemaStatus(semaphore, nullptr));
}

template <typename Bound>
void BoundInfo(CObject::Outputter to, const char* title, const char* kind, Bound* const* bound, std::uint64_t count) {
  to("  %s = %zu, max = %zu\n", title, count - std::count(bound, bound + count, nullptr), count);
  for (std::uint64_t i = 0; i < count; ++i)
    if (bound[i])
      to("    pin [%02d] - %s = %p (%s)\n", static_cast<int>(i), kind, static_cast<void*>(bound[i]), bound[i]->Name());
}

}  // namespace

int CIOObject::Info() const {
  CObject::Info();
  outputter_("  Thread = %#x, priority = %d\n", static_cast<unsigned>(task_), priority_);
  SemaphoreInfo(outputter_, "  Command Mailbox semaphore = %#04x [%s]\n", commands_.Semaphore());
  SemaphoreInfo(outputter_, "  Command reply semaphore = %#04x [%s]\n", replySemaphore_);
  outputter_("  Semaphores\n");
  for (const SemaphoreId* semaphore = waitList_ ? waitList_ + 1 : nullptr; semaphore && *semaphore; ++semaphore)
    SemaphoreInfo(outputter_, "    %#04x [%s]\n", *semaphore);
  outputter_("  Started = %s\n", stopped_ ? "NO" : "YES");
  CmdInfo();
  TrafficInfo();
  BoundInfo(outputter_, "inputs", "pipe", inputPipe_, inputs_);
  BoundInfo(outputter_, "outputs", "pipe", outputPipe_, outputs_);
  BoundInfo(outputter_, "buffer pools", "pool", pool_, pools_);
  return 0;
}

void CIOObject::CmdInfo() const {
  const std::uint64_t processed = statistics_.commands;
  outputter_("  Commands issued = %zu, processed = %zu %s\n", commandsIssued_, processed,
             processing_ ? "[currently processing one]" : "");
  outputter_("  Command log [Last issued first]:\n");
  if (processed == 0) outputter_("    No commands issued so far.\n");
  constexpr std::uint64_t kKept = std::size(Statistics{}.lastCommands);
  for (std::uint64_t i = processed; i > 0 && i + kKept > processed; --i)
    outputter_("    [%08u] -> %#08x\n", static_cast<unsigned>(i - 1), statistics_.lastCommands[(i - 1) % kKept]);
}

void CIOObject::TrafficInfo() const {
  outputter_("  Processed signals = %zu\n", statistics_.signals);
  outputter_("  Processed messages = %zu\n", statistics_.messages);
  outputter_("  Processed buffers = %zu\n", statistics_.buffers);
  outputter_("  Processed data messages = %zu\n", statistics_.dataMessages);
  outputter_("  Processed in-line commands = %zu\n", statistics_.inlineCommands);
  if (statistics_.droppedMessages) {
    outputter_("  Dropped messages = %zu\n", statistics_.droppedMessages);
    outputter_("  Dropped buffers = %zu\n", statistics_.droppedBuffers);
  }
  if (outputs_) outputter_("  Delivered Messages = %zu\n", messagesDelivered_);
}
