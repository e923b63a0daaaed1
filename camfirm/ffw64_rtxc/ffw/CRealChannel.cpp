#include "camfirm/ffw64_rtxc/ffw/CRealChannel.h"

#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CIPIManager.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

namespace {
constexpr int kFirstDoorbellInterrupt = 4;
}

CRealChannel::CRealChannel(const char* name, CObject* parent, int priority, int ipi, const chDescriptor* channels,
                           std::uint64_t count)
    : CChannelManager(name, parent, count), lock_(CResourcePool::instance->ObjectAcquire()), ipi_(ipi) {
  KS_defres(lock_, 1);
  DoorBellSet(DoorBellRingThrottled, this);
  for (std::uint64_t i = 0; i < count; ++i)
    Init(i, channels[i].name, channels[i].type, channels[i].ring, channels[i].entries);
  Spawn(priority, ipi + kFirstDoorbellInterrupt);
  Start();
}

// The task may ring until it has ended.
CRealChannel::~CRealChannel() {
  Stop();
  End();
  CResourcePool::instance->Return(lock_);
}

void CRealChannel::SignalManage() { CIPIManager::instance->Clear(ipi_); }

void CRealChannel::DoorBellCoalesce() {
  CResourceLock lock(lock_);
  if (std::exchange(deferred_, 0)) DoorBellRing(this);
}

void CRealChannel::DoorBellRing(void* manager) {
  CIPIManager::instance->Set(static_cast<CRealChannel*>(manager)->ipi_);
}

void CRealChannel::DoorBellRingThrottled(void* argument) {
  auto* manager = static_cast<CRealChannel*>(argument);
  CResourceLock lock(manager->lock_);
  ++manager->deferred_;
  if (manager->DoorBellCadence()) return;
  manager->deferred_ = 0;
  DoorBellRing(manager);
}
