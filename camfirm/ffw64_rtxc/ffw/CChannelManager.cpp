#include "camfirm/ffw64_rtxc/ffw/CChannelManager.h"

#include <algorithm>
#include <cstdio>
#include <limits>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerManager.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "interproc/HostHandshake.h"

namespace {

constexpr std::uint64_t kStack = 384;
constexpr std::uint64_t kNanosecondsPerMicrosecond = 1000;

}  // namespace

CChannelManager::CChannelManager(const char* name, CObject* parent, std::uint64_t channels)
    : CObject(name, parent),
      slots_(new Slot[channels]),
      channels_(channels),
      startStop_(CSemaphorePool::instance->ObjectAcquire()),
      signal_(CSemaphorePool::instance->ObjectAcquire()),
      coalescing_(CSemaphorePool::instance->ObjectAcquire()) {}

CChannelManager::~CChannelManager() {
  End();
  for (const SemaphoreId semaphore : {startStop_, signal_, coalescing_}) CSemaphorePool::instance->Return(semaphore);
  for (Slot* slot = slots_; slot < slots_ + channels_; ++slot)
    if (slot->channel) IOProcessorChannelDelete(slot->channel);
  delete[] slots_;
}

void CChannelManager::DoorBellCoalesce() {}

void CChannelManager::DoorBellSet(IOProcessorDoorbell doorbell, void* argument) {
  doorbell_ = doorbell;
  doorbellArgument_ = argument;
}

void CChannelManager::Init(std::uint64_t index, const char* name, std::uint32_t type, void* ring,
                           std::uint64_t entries) {
  Slot& slot = slots_[index];
  std::snprintf(slot.name, sizeof slot.name, "%s", name);
  slot.entries = entries;
  slot.type = type;
  slot.channel =
      IOProcessorChannelCreate(sRingEntry::Flags(type), ring, static_cast<int>(entries), doorbell_, doorbellArgument_);
}

void CChannelManager::Spawn(int priority, int irq) {
  irq_ = irq;
  running_ = CSemaphorePool::instance->ObjectAcquire();
  task_ = CTaskPool::instance->Spawn(Name(), priority, kStack, TaskEntry, this, false);
  if (!task_) return;
  KS_wait(startStop_);
  KS_signal(running_);
}

void CChannelManager::End() {
  if (!task_) return;
  KS_signal(startStop_);
  while (CTaskPool::instance->IsAlive(task_)) KS_delay(0, 1);
  task_ = 0;
}

void CChannelManager::TaskEntry() {
  static_cast<CChannelManager*>(KS_inqtask_arg(0))->Task();
  CTaskPool::instance->Terminate(0);
}

void CChannelManager::Task() {
  const int interrupt = irq_ < 0 ? 0 : CISRManager::instance->Register(irq_, Signal, this);
  KS_signal(startStop_);
  KS_wait(running_);

  const SemaphoreId awaited[] = {signal_, startStop_, coalescing_, 0};
  for (SemaphoreId semaphore; (semaphore = KS_waitm(awaited)) != startStop_;) {
    if (semaphore == coalescing_ && doorbell_) DoorBellCoalesce();
    if (semaphore == signal_) std::for_each_n(slots_, channels_, [this](const Slot& slot) { Serve(slot); });
  }

  if (cadence_) coalescingTimer_->Stop();
  CSemaphorePool::instance->Return(running_);
  if (interrupt) CISRManager::instance->Unregister(interrupt);
}

// The listener may go while this runs, so both of its halves are taken at once.
void CChannelManager::Serve(const Slot& slot) {
  Listener listener;
  {
    CInterruptLock lock;
    listener = slot.listener;
  }
  if (listener.callback && IOProcessorChannelMessageAvailable(slot.channel)) listener.callback(listener.argument);
}

IOProcessorChannel* CChannelManager::RegisterByIndex(std::uint64_t index, Callback callback, void* argument) {
  if (index >= channels_) return nullptr;
  Slot& slot = slots_[index];
  {
    CInterruptLock lock;
    if (!slot.channel || slot.registered) return nullptr;
    slot.registered = true;
    slot.listener = {callback, argument};
  }
  Serve(slot);
  return slot.channel;
}

void CChannelManager::Unregister(IOProcessorChannel* channel) {
  if (!channel) return;
  CInterruptLock lock;
  Slot* const end = slots_ + channels_;
  Slot* slot = std::find_if(slots_, end, [channel](const Slot& known) { return known.channel == channel; });
  if (slot == end) return;
  slot->registered = false;
  slot->listener = {};
}

std::uint64_t CChannelManager::Size(std::uint64_t index) const { return index < channels_ ? slots_[index].entries : 0; }

void CChannelManager::Start() {
  if (irq_ >= 0) CISRManager::instance->Unmask(irq_);
}

void CChannelManager::Stop() {
  if (irq_ >= 0) CISRManager::instance->Mask(irq_);
}

int CChannelManager::Signal(void* argument) {
  auto* manager = static_cast<CChannelManager*>(argument);
  manager->SignalManage();
  KS_ISRsignal(manager->signal_);
  return 1;
}

void CChannelManager::TimerISRCallBack(std::uint64_t, void* manager) {
  KS_ISRsignal(static_cast<CChannelManager*>(manager)->coalescing_);
}

int CChannelManager::DoorBellCadenceSet(std::uint32_t microseconds) {
  if (microseconds == cadence_) return 0;
  if (coalescingTimer_) coalescingTimer_->Stop();
  CTimerManager* timer = microseconds ? CEnvironment::instance->GPTimerGet(0) : nullptr;
  const std::uint64_t period = microseconds * kNanosecondsPerMicrosecond;
  const bool started =
      timer && period <= std::numeric_limits<std::uint32_t>::max() &&
      timer->Start(static_cast<std::uint32_t>(period), CTimerManager::kIndefinitely, TimerISRCallBack, this) == 0;
  coalescingTimer_ = started ? timer : nullptr;
  cadence_ = started ? microseconds : 0;
  if (!started) DoorBellCoalesce();  // no tick will come for what was held back
  return started || !microseconds ? 0 : kFailed;
}

int CChannelManager::Info() const {
  CObject::Info();
  outputter_("  Max channels = %d\n", static_cast<int>(channels_));
  outputter_("  Thread priority = %d\n", task_ ? KS_inqpriority(task_) : 0);
  outputter_("  Signal semaphore = %#x\n", static_cast<unsigned>(signal_));
  outputter_("  Die request semaphore = %#x\n", static_cast<unsigned>(startStop_));
  outputter_("  Doorbell cadence = %d us\n", static_cast<int>(cadence_));
  for (std::uint64_t index = 0; index < channels_; ++index) PrintSlot(index);
  return 0;
}

void CChannelManager::PrintSlot(std::uint64_t index) const {
  const Slot& slot = slots_[index];
  outputter_("  [%04x]: %s %s\n", static_cast<unsigned>(index), slot.name,
             slot.type == sChannelDescriptor::OneWay ? "[UNIDIRECTIONAL]" : "");
  if (!slot.channel) return;
  std::uint32_t sent, received, pending, free;
  IOProcessorChannelStats(slot.channel, &sent, &received, &pending, &free);
  outputter_("    IOP ch = %p, slots = %d\n", static_cast<const void*>(slot.channel), static_cast<int>(slot.entries));
  outputter_("    tx = %ld [out = %d]\n", static_cast<long>(sent), static_cast<int>(free));
  outputter_("    rx = %ld [in = %d]\n", static_cast<long>(received), static_cast<int>(pending));
}
