#include "camfirm/ffw64_rtxc/ffw/CHostChannel.h"

#include "camfirm/ffw64_rtxc/ffw/CChannelManager.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

void CHostChannel::Signal(void* semaphore) { KS_signal(reinterpret_cast<long>(semaphore)); }

void CHostChannel::Register(SemaphoreId semaphore) {
  if (manager_) channel_ = manager_->RegisterByIndex(index_, Signal, reinterpret_cast<void*>(semaphore));
}

void CHostChannel::Unregister() {
  if (manager_) manager_->Unregister(channel_);
}

bool CHostChannel::Receive(Message* message) {
  return channel_ && IOProcessorChannelReceive(channel_, &message->address, &message->first, &message->second) == 0;
}

bool CHostChannel::Send(const Message& message) {
  return channel_ && IOProcessorChannelSend(channel_, message.address, message.first, message.second) == 0;
}

std::uint64_t CHostChannel::Entries() const { return manager_ ? manager_->Size(index_) : 0; }

void CHostChannel::Info(CObject::Outputter to, const char* label) const {
  to("  %s = %p, [%s], index = %d\n", label, static_cast<const void*>(manager_), manager_ ? manager_->Name() : "NULL",
     static_cast<int>(index_));
}
