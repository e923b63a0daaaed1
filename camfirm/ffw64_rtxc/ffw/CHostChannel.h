#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CChannelManager;
struct IOProcessorChannel;

// A host channel with a single user. Without a manager, nothing comes and nothing can be sent.
class CHostChannel {
 public:
  struct Message {
    std::uint64_t address;
    std::uint32_t first;
    std::uint32_t second;
  };

  CHostChannel(CChannelManager* manager, std::uint64_t index) : manager_(manager), index_(index) {}
  void Register(SemaphoreId semaphore);  // which is signalled while messages wait
  void Unregister();
  bool Receive(Message* message);     // false: none waits
  bool Send(const Message& message);  // false: the ring is full
  std::uint64_t Entries() const;
  void Info(CObject::Outputter to, const char* label) const;

 private:
  static void Signal(void* semaphore);

  CChannelManager* manager_;
  std::uint64_t index_;
  IOProcessorChannel* channel_ = nullptr;
};
