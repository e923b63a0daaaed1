#include "camfirm/IspEngine/Tq11/CIspHwResourceServiceTq11.h"

#include <algorithm>
#include <utility>

#include "camfirm/IspEngine/EngineMessage.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspHwResourceServiceTq11";

constexpr std::uint64_t kStackBytes = 4096;
constexpr std::uint64_t kEvents = 100;

}  // namespace

CIspHwResourceServiceTq11::CIspHwResourceServiceTq11(const char* name, CObject* parent, int priority, bool twoBanks)
    : CIspHwResourceService(name, parent, priority),
      state_("Tq11Aisp", this, twoBanks ? 2 : 1),
      userIndices_(kUsers),
      events_(name, this, kEvents),
      eventSemaphore_(CSemaphorePool::instance->ObjectAcquire()),
      pipe_("CIspEngineExeLoopTq11Pipe", this, kEnginePipeDepth) {
  std::ranges::fill(owners_, kNoUser);
  CSignalPool::instance->Acquire();
  Spawn(kStackBytes, 1, &eventSemaphore_, false);
  interruptHandle_ = CConfigDrv::Instance()->InterruptRegister(eAispInterruptSource::SourceDone, SourceDoneISR2, this);
  CConfigDrv::Instance()->Unmask(eAispInterruptSource::SourceDone);
  BindInput(0, &pipe_);
  Start();
}

CIspHwResourceServiceTq11::~CIspHwResourceServiceTq11() {
  CConfigDrv::Instance()->Mask(eAispInterruptSource::SourceDone);
  CConfigDrv::Instance()->InterruptUnregister(interruptHandle_);
  Stop();
  BindInput(0, nullptr);
}

// Users

std::uint32_t CIspHwResourceServiceTq11::RegisterOneUser(const _sUserRegInfo& info) {
  const CResourceLock locked(lock_);
  const std::int64_t index = userIndices_.Get();
  if (index < 0) return kNoUser;
  User& user = users_[index];
  user.active = true;
  user.waiting = user.notifyOnRelease = false;
  user.info = info;
  return static_cast<std::uint32_t>(index);
}

void CIspHwResourceServiceTq11::UnRegisterOneUser(std::uint32_t user) {
  const CResourceLock locked(lock_);
  if (!Find(user)) return;
  users_[user].active = false;
  userIndices_.Return(user);
}

// Holds

template <typename Attempt>
bool CIspHwResourceServiceTq11::Hold(std::uint32_t index, eHoldMode mode, Attempt attempt) {
  for (bool first = true;; first = false) {
    {
      const CResourceLock locked(lock_);
      User* user = Find(index);
      if (!user || (first && user->waiting)) return false;
      const bool held = attempt();
      user->waiting = !held && mode == eHoldMode::Block;
      if (!held && mode == eHoldMode::Notify) user->notifyOnRelease = true;
      if (!user->waiting) return held;
    }
    KS_wait(users_[index].released);
  }
}

bool CIspHwResourceServiceTq11::BankHold(const SectionList& sections, std::uint32_t& bank, std::uint32_t user,
                                         eHoldMode mode) {
  return Hold(user, mode, [&] { return state_.BankHold(sections, user, bank); });
}

bool CIspHwResourceServiceTq11::ExecutionHold(const SectionList& sections, std::uint32_t user, eHoldMode mode) {
  return Hold(user, mode, [&] { return state_.ExecutionHold(sections, user); });
}

void CIspHwResourceServiceTq11::BankRelease(const SectionList& sections, std::uint32_t bank, std::uint32_t user) {
  const CResourceLock locked(lock_);
  if (!Find(user)) return;
  state_.BankRelease(sections, bank);
  ReleaseAnnounce();
}

void CIspHwResourceServiceTq11::ExecutionRelease(const SectionList& sections, std::uint32_t user) {
  const CResourceLock locked(lock_);
  if (!Find(user)) return;
  state_.ExecutionRelease(sections);
  ReleaseAnnounce();
}

void CIspHwResourceServiceTq11::ReleaseAnnounce() {
  for (User& user : users_) {
    if (!user.active) continue;
    if (std::exchange(user.waiting, false)) KS_signal(user.released);
    if (user.info.notificationSemaphore && std::exchange(user.notifyOnRelease, false))
      KS_signal(user.info.notificationSemaphore);
  }
}

// Sources

bool CIspHwResourceServiceTq11::OwnerSet(eDataSource source, std::uint32_t user) {
  FFW_ASSERT(IsEngineSource(source));
  if (!Find(user)) return false;
  owners_[Number(source) - kFirstEngineSource] = user;
  return true;
}

void CIspHwResourceServiceTq11::SourceGo(std::uint32_t user, eDataSource source, eRegisterBank bank) {
  const CResourceLock locked(lock_);
  if (OwnerSet(source, user)) CConfigDrv::Instance()->SourceGo(source, bank);
}

void CIspHwResourceServiceTq11::DataDestinationConfig(std::uint32_t user, eDataSource source,
                                                      eDataDestination destination, eRegisterBank bank) {
  const CResourceLock locked(lock_);
  if (OwnerSet(source, user)) CConfigDrv::Instance()->DataDestinationConfig(source, destination, bank);
}

int CIspHwResourceServiceTq11::SourceDoneISR2(void* service, std::uint32_t bits, eAispInterruptSource source) {
  auto& self = *static_cast<CIspHwResourceServiceTq11*>(service);
  self.events_.Write({Number(source), bits, 0});
  KS_ISRsignal(self.eventSemaphore_);
  return 1;
}

int CIspHwResourceServiceTq11::SignalProcessor(SemaphoreId) {
  for (CInterruptBuffer::Record event; events_.Read(&event);) Forward(event);
  return 0;
}

// Capture shares the interrupt. The bits of its sources have no owner here and are dropped.
void CIspHwResourceServiceTq11::Forward(const CInterruptBuffer::Record& event) {
  const CResourceLock locked(lock_);
  for (std::uint32_t bit = 0; bit < kEngineSources; ++bit) {
    if (!(event.causes >> bit & 1)) continue;
    const User* owner = Find(std::exchange(owners_[bit], kNoUser));
    if (!owner || !owner->info.events || !owner->info.eventSemaphore) continue;
    owner->info.events->Write({event.source, 1u << bit, event.value});
    KS_signal(owner->info.eventSemaphore);
  }
}
