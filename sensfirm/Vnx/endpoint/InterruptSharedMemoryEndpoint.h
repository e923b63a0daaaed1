#pragma once

#include "sensfirm/Vnx/endpoint/SharedMemoryEndpoint.h"
#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/Vnx/util/HostBuffer.h"
#include "sensfirm/kernel/MVK_interrupt.h"

// A link to another processor, with an interrupt line each way instead of messages. The service behind it sets it up
// when the host has told where the rings and lines are, then starts and activates it.
class InterruptSharedMemoryEndpoint : public SharedMemoryEndpoint {
 public:
  using SharedMemoryEndpoint::SharedMemoryEndpoint;
  using DoorbellAction = void (*)(void* context, std::uint32_t value);
  struct Range {
    std::uint64_t address;
    std::uint32_t size;  // 0: no such ring
  };

  // The line is closed until the endpoint is active.
  void initInterrupt(DoorbellAction doorbell, void* context, MVK_interrupt_id line);
  VnxStatus initSharedMemory(const Range& reports, const Range& requests);  // physical addresses
  void initOwnMemory(void* reports, std::uint32_t reportsSize, void* requests, std::uint32_t requestsSize);
  void resetRings();

  bool hasInterrupt() const { return doorbell_; }
  bool hasSharedMemory() const { return reports_.isAttached() || requests_.isAttached(); }
  bool isReady() const { return hasInterrupt() && hasSharedMemory(); }
  bool isStarted() const { return ready; }
  std::uint64_t lastInterrupt() const { return lastInterrupt_; }  // microseconds

  void start(RunLoop* runLoop) override;
  void wake(std::uint32_t) override {}
  bool enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags,
                     std::uint32_t wakeValue) override;
  void setActive(bool active) override;
  void notify(std::uint32_t value) override;

  // The link's service must use it as its own: it sends with its lock held and is called by the doorbell with this one.
  MVK_lock lock;

 private:
  RunLoopEventSource requestsWait_;
  DoorbellAction doorbell_ = nullptr;
  void* doorbellContext_ = nullptr;
  MVK_interrupt_id line_ = 0;
  std::uint64_t lastInterrupt_ = 0;
  HostBuffer reportMemory_;
  HostBuffer requestMemory_;
};
