#pragma once

#include "sensfirm/Vnx/board/PowerStateManager.h"
#include "sensfirm/Vnx/endpoint/EndpointRunLoopEventSource.h"
#include "sensfirm/Vnx/endpoint/SharedMemoryEndpoint.h"
#include "sensfirm/Vnx/util/HostBuffer.h"

class EndpointSharedMemoryAllocator;

// An endpoint of the host. Both sides agree on the memory by messages, which also tell of records and of the host's
// sleep.
class MailboxSharedMemoryEndpoint : public SharedMemoryEndpoint {
 public:
  // Without an allocator the host gives the memory.
  MailboxSharedMemoryEndpoint(const char* endpointName, std::uint32_t endpointFlags,
                              EndpointSharedMemoryAllocator* allocator = nullptr)
      : SharedMemoryEndpoint(kHost, endpointName, endpointFlags), allocator_(allocator) {}

  void open() override;
  void start(RunLoop* runLoop) override;
  void wake(std::uint32_t value) override;
  void notify(std::uint32_t value) override;

 private:
  enum class Step { kGreet, kAwaitGreeting, kAwaitMemory, kAwaitEnabling, kDone };

  bool handleMessages();
  void readMessages();
  void handle(std::uint64_t message);
  void setUp(std::uint64_t message);
  void setUpMemory();
  bool mapMemory(std::uint64_t hostAddress);
  void placeRings(std::uint8_t* memory, std::uint32_t offset);
  void suspend();
  void resume();
  void send(std::uint8_t type, std::uint64_t payload);
  void sendOrOwe(std::uint64_t message, std::atomic<std::uint64_t>* owed);
  void payBack(std::atomic<std::uint64_t>* owed);
  void holdPower(bool hold);

  EndpointRunLoopEventSource messages_;
  EndpointSharedMemoryAllocator* allocator_;
  Step step_ = Step::kGreet;
  RingSizes sizes_{};
  HostBuffer memory_;
  // The first messages that found the endpoint stopped, or 0.
  std::atomic<std::uint64_t> owedAnswer_ = 0;  // to a suspension or resumption; the host's next messages wait for it
  std::atomic<std::uint64_t> owedNotification_ = 0;

  MVK_lock powerLock_;
  std::uint8_t powerClient_ = PowerStateManager::kNoClient;
  bool holdsPower_ = false;
};
