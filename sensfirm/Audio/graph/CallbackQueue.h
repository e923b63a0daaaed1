#pragma once

#include <cstdint>
#include <variant>

#include "sensfirm/Audio/graph/AudioRequests.h"
#include "sensfirm/kernel/MVK_lock.h"

class VorteXWQAudioNodeBase;

// Holds completions back until their producer has released its node's lock, so that they may call into any node.
// Producers enqueue while they hold the lock, and the queue's owner drains afterwards. Requests are copied.
class CallbackQueue {
 public:
  static constexpr std::uint32_t kCapacity = 13;

  struct Event {
    CompletionEvent type;
    VorteXWQAudioNodeBase* node;  // that handles it
  };

  // False, and nothing is queued, when the queue is full or there is no request.
  bool Enqueue(const HapticsPreWarmRequest* request, VnxStatus status);
  bool Enqueue(const HapticsPlayRequest* request, VnxStatus status);
  // These are dropped silently when the queue is full.
  void Enqueue(const ClientPowerRequest& request, VnxStatus status) { push({request, status}); }
  void Enqueue(const Event& event) { push({event, VNX_ST_OK}); }

  // Queues a stored request that still has its callback, and clears that, so that it is called only once. False when
  // the completion was lost.
  template <typename Request>
  bool finish(Request* stored, VnxStatus status) {
    const bool isQueued = !stored->cb || Enqueue(stored, status);
    stored->cb = nullptr;
    return isQueued;
  }

  void Drain();  // in order, including what the callbacks enqueue

 private:
  struct Entry {
    std::variant<Event, HapticsPreWarmRequest, HapticsPlayRequest, ClientPowerRequest> payload;
    VnxStatus status;
  };

  bool push(const Entry& entry);
  bool pop(Entry* entry);

  Entry ring_[kCapacity] = {};
  std::uint32_t oldest_ = 0;
  std::uint32_t count_ = 0;
  MVK_lock lock_;
};
