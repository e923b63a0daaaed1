#pragma once

#include "sensfirm/Audio/graph/SubPacket.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_queue.h"

struct VoiceTriggerMessage {
  std::int64_t timestamp;  // microseconds
  std::int64_t sampleTime;
  const SubPacket* packet;  // stays the audio graph's, which fills it again four packets later
  std::uint64_t length;
};
static_assert(sizeof(VoiceTriggerMessage) == 32);

// Takes the microphone's packets from the audio thread to the less urgent thread "voicetrigger", which does the
// detecting.
class VorteXWQVoiceTriggerMVKQueue {
 public:
  static constexpr std::uint32_t kStackSize = 6144;
  static constexpr std::uint32_t kPriority = 13;
  using Callback = void (*)(void* argument, const VoiceTriggerMessage* message);

  static VorteXWQVoiceTriggerMVKQueue& create();  // the one queue; the first call starts its thread

  void setCallback(Callback callback, void* argument);
  VnxStatus send(const VoiceTriggerMessage& message);  // never blocks; VNX_ST_NO_RESOURCE when eight are waiting
  std::uint32_t pendingCount() const;

 private:
  VorteXWQVoiceTriggerMVKQueue();
  static void threadMain(void* self);

  Callback mCallback = nullptr;
  void* mArgument = nullptr;
  MVK_queue mQueue;
};
