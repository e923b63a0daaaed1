#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/IOProcessor.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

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
  void DoorBellSet(IOProcessorDoorbell doorbell, void* argument);  // for channels initialised from now on
  void Spawn(int priority, int irq);                               // negative: the host has no doorbell

  // The channel's control block, or null when it is taken or unknown. The callback runs in the manager's task while
  // messages wait, and should drain the channel; it is called at once if one waits now. Null: the caller polls.
  IOProcessorChannel* RegisterByIndex(std::uint64_t index, Callback callback, void* argument);
  void Unregister(IOProcessorChannel* channel);
  std::uint64_t Size(std::uint64_t index) const;
  void Start();
  void Stop();

  // How often the host hears of messages at most; 0: of each at once. All ones when the timer is refused: then it is 0.
  int DoorBellCadenceSet(std::uint32_t microseconds);

  static int Signal(void* manager);  // interrupt context: the host has rung
  static void TimerISRCallBack(std::uint64_t count, void* manager);

 protected:
  std::uint32_t DoorBellCadence() const { return cadence_; }
  void End();  // of the task

 private:
  struct Listener {
    Callback callback = nullptr;
    void* argument = nullptr;
  };
  struct Slot : ffwAllocated {
    char name[kNameBytes] = "";
    std::uint64_t entries = 0;
    std::uint32_t type = 0;
    bool registered = false;
    IOProcessorChannel* channel = nullptr;
    Listener listener;
  };

  static void TaskEntry();
  void Task();
  void Serve(const Slot& slot);
  void PrintSlot(std::uint64_t index) const;

  Slot* slots_;
  std::uint64_t channels_;
  TaskId task_ = 0;
  SemaphoreId startStop_;
  SemaphoreId running_ = 0;
  SemaphoreId signal_;
  SemaphoreId coalescing_;
  int irq_ = -1;
  IOProcessorDoorbell doorbell_ = nullptr;
  void* doorbellArgument_ = nullptr;
  CTimerManager* coalescingTimer_ = nullptr;
  std::uint32_t cadence_ = 0;  // microseconds
};
