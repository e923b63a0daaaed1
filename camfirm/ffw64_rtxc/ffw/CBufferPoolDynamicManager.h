#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferMessages.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CBufferPool;
class CBufferPoolDynamic;

// What becomes of a buffer that comes back without having been delivered.
enum class eRecycleMode : std::uint32_t { GiveBack = 0, KeepEmpty = 1, KeepAll = 2 };

// Owns the two buffer channels: feeds the host's buffers into their pools and gives them back.
class CBufferPoolDynamicManager : public CObject {
 public:
  // The subclass calls Start when it is constructed, and End before it goes.
  CBufferPoolDynamicManager(const char* name, CObject* parent, int priority, CChannelManager* h2t,
                            std::uint64_t h2tIndex, CChannelManager* t2h, std::uint64_t t2hIndex, std::uint64_t pools,
                            bool fillEmptyDescriptors);
  ~CBufferPoolDynamicManager() override;
  using CObject::Info;
  int Info() const override;
  // Lets the host have the buffers once they have been released. For one task at a time.
  virtual void GiveAccessToHost(std::uint32_t pin, std::uint64_t count, CBuffer** buffers, std::uint32_t metadataLength,
                                const void* metadata) = 0;
  // What becomes of a host buffer after its last release; true when it went back into its pool. `keptFrom` is the first
  // recycle mode in which the pool keeps it; GiveBack: it never does.
  virtual bool Return(const CBufferPool* pool, std::uint64_t tag, std::uint64_t planes, const void** addresses,
                      eRecycleMode keptFrom);
  // A pool has got room again. For any task.
  void RoomMade();
  virtual void ProcessH2T(void* address, std::uint32_t word1, std::uint32_t word2) = 0;

  // Each is run by the manager's task. All ones: there is no such pool, or it can't do this.
  int Attach(std::uint64_t index, CBufferPoolDynamic* pool);
  int Detach(std::uint64_t index);
  int Recycle(std::uint64_t index, eRecycleMode mode);
  std::uint64_t InFlight(std::uint64_t index);  // received from the host and not given back

 protected:
  // In the second word of an entry on BUF_H2T: its address is a message's.
  static constexpr std::uint32_t kList = 1u << 28;

  void Start();
  void End();
  // For the manager's task. `addresses` has an entry for each possible plane. While the pool is full, the buffer waits.
  // One that no pool takes, or for which there is no room to wait, goes back to the host, with the `planes` addresses
  // that it came with.
  void AddBuffer(std::uint64_t index, std::uint64_t tag, std::uint64_t planes, const void* const* addresses);
  void DeliveryReturn(std::uint64_t index, std::uint64_t tag, std::uint64_t planes, const void* const* addresses);
  void CountReturned(std::uint64_t index);
  static void Describe(ffwInterProcBuffDescr* descriptor, std::uint64_t index, std::uint64_t tag, std::uint64_t planes,
                       const void* const* addresses);
  // As the host names memory, whichever view of it the firmware uses.
  static std::uint32_t AddressWord(const void* address) {
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(address));
  }
  const CBufferPoolDynamic* PoolGet(std::uint64_t index) const;  // null when there is none

  CBufferMessages messages_;
  ResourceId commandLock_;  // one command at a time: they share `done_`. While it is held no pool is detached
  const bool fillEmptyDescriptors_;

 private:
  struct Pool : ffwAllocated {
    CBufferPoolDynamic* pool = nullptr;
    eRecycleMode mode = eRecycleMode::GiveBack;
    std::uint64_t received = 0;
    std::uint64_t returned = 0;
  };
  enum class eCommand : std::uint32_t { Exit, Attach, Detach, Recycle, InFlight };
  struct Command;

  // A buffer that has come for a full pool. The other pools' buffers pass it.
  struct Waiting {
    std::uint64_t index;
    std::uint64_t tag;
    std::uint64_t planes;
    const void* addresses[CBuffer::kPlanesMax];
  };
  static constexpr std::uint32_t kWaitingMax = 128;

  static void TaskEntry();
  void Task();
  void Serve(SemaphoreId semaphore);
  void ProcessLent();
  bool Place(const Waiting& buffer);  // false: its pool is full
  void PlaceWaiting();
  std::uint64_t Run(eCommand code, std::uint64_t index, std::uint64_t argument);
  std::uint64_t Execute(const Command& command);
  std::uint64_t AttachNow(std::uint64_t index, Pool& entry, CBufferPoolDynamic* pool);
  std::uint64_t RecycleNow(std::uint64_t index, Pool& entry, eRecycleMode mode);
  void RefuseRecycling(std::uint64_t index) const;
  void PrintPool(std::uint64_t index) const;

  CHostChannel lending_;
  Pool* pools_;
  std::uint64_t poolTot_;
  int priority_;
  TaskId task_ = 0;
  bool running_ = false;
  Waiting waiting_[kWaitingMax];  // oldest first
  std::uint32_t waitingCount_ = 0;
  MailboxId mailbox_;
  SemaphoreId done_;
  SemaphoreId commanded_;
  SemaphoreId lent_;
  SemaphoreId returned_;
  std::uint64_t commands_ = 0;
  std::uint64_t entries_ = 0;  // received on BUF_H2T
};
