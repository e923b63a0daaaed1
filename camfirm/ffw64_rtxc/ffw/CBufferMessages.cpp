/*
 * Passes messages about buffers to the host and recycles them. Take gets a free one, Send marks it
 * as out and puts its address on the channel, and Collect accepts returned addresses and queues
 * those messages as free again. When no message is free or the channel is full, the caller
 * collects and sleeps in turn until there is room.
 */
#include "camfirm/ffw64_rtxc/ffw/CBufferMessages.h"

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CBufferMessages";

}  // namespace

// One more than the channel takes, so that one can be filled while the host has the others.
CBufferMessages::CBufferMessages(CObject* owner, CChannelManager* channels, std::uint64_t index)
    : channel(channels, index),
      count_(channel.Entries() + 1),
      out_(static_cast<std::atomic<bool>*>(_ffwCalloc(count_, sizeof(std::atomic<bool>)))),
      free_(CQueuePool::instance->ObjectAcquire()),
      freeStorage_(static_cast<ffwInterProcMsg**>(_ffwCalloc(count_, sizeof(ffwInterProcMsg*)))) {
  if (out_ && free_ && freeStorage_)
    messages_ =
        static_cast<ffwInterProcMsg*>(CSharedMemory::Malloc(count_ * sizeof(ffwInterProcMsg), SharedMemoryTag("MISC"),
                                                            owner, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__));
  // A failed allocation ends in count 0: Take then returns null and TakeBack refuses any address.
  if (!messages_) count_ = 0;
  KS_defqueue(free_, sizeof(ffwInterProcMsg*), count_, freeStorage_);
  for (std::uint64_t i = 0; i < count_; ++i) PutBack(messages_ + i);
}

CBufferMessages::~CBufferMessages() {
  // The queue goes back before the storage that it uses is freed.
  CQueuePool::instance->Return(free_);
  _ffwFree(freeStorage_);
  _ffwFree(out_);
  CSharedMemory::Free(messages_);
}

ffwInterProcMsg* CBufferMessages::Take(std::uint32_t kind) {
  if (count_ == 0) return nullptr;
  ffwInterProcMsg* message;
  while (KS_dequeue(free_, &message) != RC_GOOD) WaitForHost();
  *message = {};
  message->kind = kind;
  return message;
}

void CBufferMessages::PutBack(ffwInterProcMsg* message) { KS_enqueue(free_, &message); }

void CBufferMessages::Send(ffwInterProcMsg* message, std::uint32_t word) {
  // The host reads memory and not this processor's cache, so the content must get there before the
  // address is sent.
  WriteBackDataCacheRange(message, sizeof *message);
  out_[IndexOf(message)] = true;  // the host may return it before this task goes on
  while (!channel.Send({reinterpret_cast<std::uintptr_t>(message), sizeof *message, word})) WaitForHost();
}

// The task that collects may be the one that waits.
void CBufferMessages::WaitForHost() {
  Collect();
  KS_delay(0, 1);
}

void CBufferMessages::Collect() {
  // Address 0 is passed over without an error.
  CHostChannel::Message returned;
  while (channel.Receive(&returned))
    if (returned.address && !TakeBack(returned.address))
      FFW_ERROR("the host returns message %#zx, which it does not have\n", returned.address);
}

bool CBufferMessages::TakeBack(std::uint64_t address) {
  // An address below the array wraps to a huge offset and fails the index check; one inside a
  // message leaves a remainder.
  const std::uint64_t offset = address - reinterpret_cast<std::uintptr_t>(messages_);
  const std::uint64_t index = offset / sizeof(ffwInterProcMsg);
  // Clearing the mark in the same step refuses a second return, which would queue the message
  // twice and give it to two users.
  if (offset % sizeof(ffwInterProcMsg) || index >= count_ || !out_[index].exchange(false)) return false;
  PutBack(messages_ + index);
  return true;
}
