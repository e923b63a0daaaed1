#pragma once

#include <cstdint>

#include "camfirm/IspEngine/CIspEngineExeLoop.h"
#include "camfirm/IspEngine/CJobQueues.h"
#include "camfirm/ffw64_rtxc/ffw/CInterruptBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"

class CIspEngineServerTq11;
class CIspHwResourceServiceTq11;

// The processing blocks exist once, although their registers exist twice. So a committed job waits here until none of
// its sections is executing. When its source is done the loop reads the results, calls the client, and only then tells
// the server that the bank may be overwritten.
class CIspEngineExeLoopTq11 : public CIspEngineExeLoop {
 public:
  CIspEngineExeLoopTq11(const char* name, CObject* parent, int priority, CIspEngineServerTq11& server,
                        CIspHwResourceServiceTq11& resources, std::uint32_t rows, std::uint32_t columns,
                        std::uint32_t depth);
  ~CIspEngineExeLoopTq11() override;
  using CObject::Info;
  int Info() const override;

  int SendHWRequest(const _sIspRequest& request) override;
  // Returns when no job of a client that has gone is running, so that its buffers can be freed. If one still is, or if
  // another client's job is stuck, the blocks are reset. That aborts the jobs that all clients have in the banks.
  void AbandonedJobsEnd();

  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  int SignalProcessor(SemaphoreId trigger) override;

 private:
  using Event = CInterruptBuffer::Record;

  // Each of the first triggers aborts the job in its slot. The last one announces events.
  static constexpr std::uint32_t kTriggers = 30;
  static constexpr std::uint32_t kAbortTriggers = 18;
  static constexpr std::uint32_t kAbandonedTrigger = kTriggers - 2;
  static constexpr std::uint32_t kEventTrigger = kTriggers - 1;

  struct Item {
    _sIspRequest request;
    std::uint32_t resets = 0;  // of the blocks, before it was committed
    // ISP time codes, for a debugger.
    std::uint64_t arrived = 0;
    std::uint64_t started = 0;
    std::uint64_t done = 0;
    std::uint64_t reported = 0;
  };
  // The job that a source is running.
  struct Slot {
    bool busy = false;
    Item item;
  };

  Slot& SlotOf(eDataSource source) { return slots_[Number(source) - kFirstEngineSource]; }
  bool TryStart(Item* item);
  void SourceStart(const _sIspRequest& request);
  void WaitingItemsStart();
  void EventsServe();
  bool SourceDoneHandler(const Event& event);
  bool HandleOneSourceDone(std::uint32_t slot, const Event& event);
  void SlotAbort(std::uint32_t slot);
  void JobAbort(const _sIspRequest& request);
  bool MustEnd(const Slot& slot) const;
  void AllJobsAbort();

  CIspEngineServerTq11& server_;
  CIspHwResourceServiceTq11& resources_;
  CPool items_;
  CJobQueues<Item> queues_;
  CInterruptBuffer events_;
  CPipe pipe_;
  SemaphoreId triggers_[kTriggers];
  Slot slots_[kEngineSources];
  std::uint32_t user_;
  CPooledLock abandonLock_;  // one client at a time waits for the end of its jobs
  CPooledSemaphore abandonedEnded_;
};
