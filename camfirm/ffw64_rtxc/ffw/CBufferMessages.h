#pragma once

#include <atomic>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CHostChannel.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
#include "interproc/BufferMessage.h"

// The messages that tell the host of buffers. From Send until it returns them they are the host's. It can write there
// at any time, so nothing depends on what is read back.
class CBufferMessages {
 public:
  CBufferMessages(CObject* owner, CChannelManager* channels, std::uint64_t index);
  ~CBufferMessages();
  CBufferMessages(const CBufferMessages&) = delete;
  CBufferMessages& operator=(const CBufferMessages&) = delete;

  // An empty one. Waits while all are in use; null when the host has granted no memory for them.
  ffwInterProcMsg* Take(std::uint32_t kind);
  void Send(ffwInterProcMsg* message, std::uint32_t word);  // waits while the channel is full
  void PutBack(ffwInterProcMsg* message);                   // one that isn't sent
  void Collect();                                           // those that the host has returned

  std::uint64_t Count() const { return count_; }
  std::uint64_t IndexOf(const ffwInterProcMsg* message) const { return message - messages_; }

  CHostChannel channel;

 private:
  bool TakeBack(std::uint64_t address);  // false: the host doesn't have it
  void WaitForHost();

  ffwInterProcMsg* messages_ = nullptr;
  std::uint64_t count_;
  std::atomic<bool>* out_;  // by index: the host has it
  QueueId free_;            // queue of messages
  ffwInterProcMsg** freeStorage_;
};
