#include "sensfirm/Audio/graph/CallbackQueue.h"

#include "sensfirm/Audio/graph/VorteXWQAudioNodeBase.h"

namespace {

// How the profiler tells the requests apart.
enum Kind : std::uint32_t { kPreWarm = 1, kPlay = 2 };

void dispatch(const CallbackQueue::Event& event, VnxStatus status) {
  event.node->handleCompletionEvent(event.type, status);
}

void dispatch(const HapticsPreWarmRequest& request, VnxStatus status) {
  if (!request.cb) return;
  recordAudioEvent(AudioEvent::kCallbackDispatched, kPreWarm, request.tag, request.enable);
  request.cb(status, request.context, &request);
}

void dispatch(const HapticsPlayRequest& request, VnxStatus status) {
  if (!request.cb) return;
  recordAudioEvent(AudioEvent::kCallbackDispatched, kPlay, request.tag, request.asset);
  request.cb(status, request.context, &request);
}

void dispatch(const ClientPowerRequest& request, VnxStatus status) {
  recordAudioEvent(AudioEvent::kPowerRequestDone, request.target, request.requester, 0, status);
  if (request.completion) request.completion(status, &request);
}

}  // namespace

bool CallbackQueue::Enqueue(const HapticsPreWarmRequest* request, VnxStatus status) {
  if (!request || !push({*request, status})) return false;
  recordAudioEvent(AudioEvent::kCallbackQueued, kPreWarm, request->tag, request->enable, status);
  return true;
}

bool CallbackQueue::Enqueue(const HapticsPlayRequest* request, VnxStatus status) {
  if (!request || !push({*request, status})) return false;
  recordAudioEvent(AudioEvent::kCallbackQueued, kPlay, request->tag, request->asset);
  return true;
}

void CallbackQueue::Drain() {
  for (Entry entry{}; pop(&entry);)
    std::visit([&](const auto& payload) { dispatch(payload, entry.status); }, entry.payload);
}

bool CallbackQueue::push(const Entry& entry) {
  const MVK_lock_guard locked(&lock_);
  if (count_ == kCapacity) return false;
  ring_[(oldest_ + count_++) % kCapacity] = entry;
  return true;
}

bool CallbackQueue::pop(Entry* entry) {
  const MVK_lock_guard locked(&lock_);
  if (!count_) return false;
  *entry = ring_[oldest_];
  oldest_ = (oldest_ + 1) % kCapacity;
  --count_;
  return true;
}
