#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerMVKQueue.h"

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_thread.h"

namespace {
constexpr std::uint32_t kCapacity = 8;
[[gnu::section(".data._mvk_ext_stack")]] alignas(16) std::uint8_t
    _mvk_ext_stack[VorteXWQVoiceTriggerMVKQueue::kStackSize];
}  // namespace

VorteXWQVoiceTriggerMVKQueue& VorteXWQVoiceTriggerMVKQueue::create() {
  static VorteXWQVoiceTriggerMVKQueue queue;
  return queue;
}

VorteXWQVoiceTriggerMVKQueue::VorteXWQVoiceTriggerMVKQueue() {
  if (const MVK_status status = MVK_queue_create(&mQueue, kCapacity, sizeof(VoiceTriggerMessage)))
    MVK_panic("VorteXWQVoiceTriggerMVKQueue::ctor() failed to create MVK_queue, status: 0x%x", status);
  if (MVK_thread_create("voicetrigger", threadMain, this, _mvk_ext_stack, kStackSize, kPriority) != MVK_THREAD_NONE)
    return;
  MVK_queue_destroy(&mQueue);
  MVK_panic("VorteXWQVoiceTriggerMVKQueue::ctor() failed to create MVK_thread");
}

void VorteXWQVoiceTriggerMVKQueue::threadMain(void* self) {
  auto& queue = *static_cast<VorteXWQVoiceTriggerMVKQueue*>(self);
  for (VoiceTriggerMessage message;;)
    if (MVK_queue_receive(&queue.mQueue, &message) == MVK_ST_OK && queue.mCallback)
      queue.mCallback(queue.mArgument, &message);
}

void VorteXWQVoiceTriggerMVKQueue::setCallback(Callback callback, void* argument) {
  mArgument = argument;
  mCallback = callback;
}

VnxStatus VorteXWQVoiceTriggerMVKQueue::send(const VoiceTriggerMessage& message) {
  return MVK_queue_send(&mQueue, &message) == MVK_ST_OK ? VNX_ST_OK : VNX_ST_NO_RESOURCE;
}

std::uint32_t VorteXWQVoiceTriggerMVKQueue::pendingCount() const {
  std::uint32_t read = 0;
  std::uint32_t write = 0;
  MVK_queue_get_indices(&mQueue, &read, &write);
  return (write % mQueue.slots + mQueue.slots - read % mQueue.slots) % mQueue.slots;
}
