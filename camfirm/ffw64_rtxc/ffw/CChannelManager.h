#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/IOProcessor.h"

class CTimerManager;

// Serves the host channels of one group with one task, which wakes on the host's doorbell.
class CChannelManager : public CObject {
 public:
  using Callback = void (*)(void* argument);

  CChannelManager(const char* name, CObject* parent, std::uint64_t channels);
  ~CChannelManager() override;
  using CObject::Info;
  int Info() const override;
  virtual void SignalManage() = 0;  // interrupt context: acknowledges the host's doorbell
  virtual void DoorBellCoalesce();

  void Init(std::uint64_t index, const char* name, std::uint32_t type, void* ring, std::uint64_t entries);
  void DoorBellSet(IOProcessorDoorbell doorbell, void* argument);
  void Spawn(int priority, int irq);

  // The channel's control block, or null when it is taken or unknown. The callback runs in the manager's task while
  // messages wait, and should drain the channel; it is called at once if one waits now. Null: the caller polls.
  IOProcessorChannel* RegisterByIndex(std::uint64_t index, Callback callback, void* argument);
  void Unregister(IOProcessorChannel* channel);
  std::uint64_t Size(std::uint64_t index) const;
  void Start();
  void Stop();
  int DoorBellCadenceSet(std::uint32_t microseconds);  // 0: the host hears of every message at once
};
