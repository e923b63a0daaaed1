#pragma once

#include <span>

#include "sensfirm/Vnx/serial/SyncFramedPacket.h"
#include "sensfirm/Vnx/serial/TransportController.h"
#include "sensfirm/Vnx/service/VnxBuffer.h"

// Delivers packets in order and once in each of 16 channels of a link: every packet is acknowledged before the next one
// goes out, and repeated when it isn't. It belongs to the link's run loop.
class UartTransport {
 public:
  static constexpr std::uint32_t kChannels = 16;

  // Each in whatever order suits the user; the observer sees every transport that it is given to.
  class Listener {
   public:
    virtual void data(std::uint8_t /*channel*/, std::uint8_t /*type*/, std::span<const std::uint8_t> /*payload*/) {}
    virtual void error(std::uint8_t /*channel*/, VnxStatus) {}
    virtual void sent(std::uint8_t /*channel*/, VnxStatus) {}
    virtual void sentWithContext(std::uint8_t /*channel*/, VnxStatus, void* /*context*/) {}
  };
  class Observer {
   public:
    virtual void data(UartTransport*, std::uint8_t /*channel*/, std::uint8_t /*type*/, std::uint8_t /*flags*/,
                      std::span<const std::uint8_t> /*payload*/) {}
    virtual void error(UartTransport*, std::uint8_t /*channel*/, VnxStatus) {}
    virtual void sent(UartTransport*, std::uint8_t /*channel*/, VnxStatus, void* /*context*/) {}
    virtual void queueEmpty(UartTransport*) {}
  };

  class Node : public SyncFramedPacket {
   public:
    Node() : SyncFramedPacket(storage_) {}

    std::uint32_t retries = 0;
    void* userContext = nullptr;

   private:
    std::uint8_t storage_[24];
  };

  enum Parameter : std::uint32_t {
    kMaximumRetries = 0,
    kAcknowledgementTimeout = 1,  // microseconds
    kFirstOption = 2,             // these two are only kept
    kSecondOption = 3,
    kSubmitted = 256,
    kFailedSubmissions = 257,
    kRetries = 258,
    kTimeouts = 259,
  };

  UartTransport(TransportController* device, SyncFramedPacket* receivePacket, SyncFramedPacket* controlPacket,
                std::span<Node> nodes);

  void start(RunLoop* runLoop);
  void reset();  // the next packet of each channel begins anew, on both sides

  VnxStatus send(std::uint8_t channel, std::uint8_t type, const void* data, std::uint32_t length,
                 std::uint8_t flags = 0, void* context = nullptr);
  VnxStatus send(std::uint8_t channel, std::uint8_t type, VnxBuffers buffers, std::uint8_t flags, void* context);

  // Others than the above are the device's.
  VnxStatus setParameter(std::uint32_t key, std::uint32_t value);
  VnxStatus getParameter(std::uint32_t key, std::uint32_t* value);
  VnxStatus setExtendedParameter(std::uint32_t key, const void* data, std::uint32_t length) {
    return device_->setExtendedParameter(key, data, length);
  }
  VnxStatus getExtendedParameter(std::uint32_t key, void* out, std::uint32_t* length) {
    return device_->getExtendedParameter(key, out, length);
  }

  Listener* listener = nullptr;
  Observer* observer = nullptr;

 private:
  struct Channel {
    std::uint8_t transmitSequence = 0;
    std::uint8_t lastReceived = 0;
    bool acceptNext = true;
    bool resetPending = true;
  };

  VnxStatus queue(std::uint8_t channel, std::uint8_t type, VnxBuffers buffers, std::uint8_t flags, void* context);
  Node* takeNode() { return static_cast<Node*>(pool_.dequeue()); }
  void returnNode(Node* node) { pool_.enqueue(node); }

  void transmitNext();
  void transmit(Node* node);
  void transmitted(Node* node, VnxStatus status);
  void acknowledgementMissing();
  void fail(Node* node, VnxStatus status);
  void finish(Node* node, VnxStatus status);
  void reportSent(std::uint8_t channel, VnxStatus status, void* context);
  void reportError(std::uint8_t channel, VnxStatus status);

  void received(const SyncFramedPacket& packet);
  void receivedData(const SyncFramedPacket& packet);
  void receivedAcknowledgement(const SyncFramedPacket& packet);
  bool acknowledge(const SyncFramedPacket& packet);
  bool accept(const SyncFramedPacket& packet);

  std::uint32_t* find(std::uint32_t key);

  TransportController* const device_;
  SyncFramedPacket* const receivePacket_;
  SyncFramedPacket* const controlPacket_;
  RequestQueue pool_;

  RequestQueue queue_;
  Node* inFlight_ = nullptr;
  Node* unacknowledged_ = nullptr;
  std::uint32_t acknowledgements_ = 0;  // of ours, on their way
  Channel channels_[kChannels];

  RunLoopEventSource transmitSource_;
  TimerRunLoopEventSource acknowledgementTimer_;

  std::uint32_t settings_[4] = {10, 1'000'000, 0, 0};  // in the order of their keys, as the counters
  std::uint32_t counters_[4] = {};
};
