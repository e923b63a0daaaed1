#pragma once

#include <cstdint>

#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/kernel/MVK_lock.h"

// What a service asks of the system management controller: the data of SMCLink::kRequest.
struct SMCRequest {
  // Called once, with what was read. It must not ask for anything itself.
  using Completion = void (*)(void* context, VnxStatus status, const void* data, std::uint32_t length);

  void complete(VnxStatus status, const void* answer = nullptr, std::uint32_t answerLength = 0) const {
    if (completion) completion(context, status, answer, answerLength);
  }

  Completion completion;  // or null
  void* context;
  std::uint32_t key;  // an MVK_tag
  std::uint32_t isWrite;
  std::uint8_t data[8];
  std::uint64_t length;
};
static_assert(sizeof(SMCRequest) == 40);

// The service "smc": the link to the system management controller. It answers one request after the other, and waits
// for that processor to come up.
class SMCLink : public VnxService {
 public:
  enum Command : std::uint32_t { kRequest = 32 };  // within the firmware only; the completion tells the result

  // `level` is 0 or 1; bit 8 may go with 1.
  static void writeGpio(std::uint8_t pin, std::uint32_t level, SMCRequest::Completion completion, void* context);

  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void endpointEvent(HostEndpoint* endpoint, std::uint32_t type, MVK_argument argument) override;
  void dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                       VnxRequest* request, void* extra) override;

 private:
  // Doesn't nest: completions run with it held, and one that asked for something would spoil the queue.
  class Lock {
   public:
    Lock(MVK_lock* lock, int line);
    ~Lock() { MVK_lock_release(lock_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

   private:
    MVK_lock* lock_;
  };
  static constexpr std::uint32_t kQueue = 4;

  void queue(const SMCRequest& request);
  void sendNext();
  void send(std::uint16_t code, std::uint32_t key, bool isWrite, VnxBuffer data);
  void timedOut();
  void takeResponse(const VnxPacketHeader& packet);
  void finish(VnxStatus status, const void* data = nullptr, std::uint32_t length = 0);

  void takeNotice(const VnxPacketHeader& packet);
  void peerReady();
  void chargerChanged(const void* payload, std::uint32_t length) const;
  void powerChanges(const void* payload, std::uint32_t length);

  VnxServiceRow* compass_ = nullptr;
  VnxServiceRow* motionLibrary_ = nullptr;

  MVK_lock lock_;  // guards the rest
  SMCRequest queue_[kQueue] = {};
  std::uint32_t queued_ = 0;
  std::uint16_t index_ = 0;      // of the last packet
  std::uint16_t sentIndex_ = 0;  // ... of the request in flight, the first of the queue
  bool isInFlight_ = false;
  bool isPeerReady_ = false;
  bool isWaitingForPeer_ = false;
  TimerRunLoopEventSource timeout_;
};
