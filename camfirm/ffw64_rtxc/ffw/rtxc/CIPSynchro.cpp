#include "camfirm/ffw64_rtxc/ffw/rtxc/CIPSynchro.h"

#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "interproc/HostHandshake.h"

constinit CIPSynchro* CIPSynchro::instance = nullptr;

CIPSynchro::CIPSynchro(const char* name, CObject* parent, bool available)
    : CObject(name, parent), semaphore_(CSemaphorePool::instance->ObjectAcquire()) {
  KS_pend(semaphore_);
  if (available) KS_signal(semaphore_);
  instance = this;
}

CIPSynchro::~CIPSynchro() {
  KS_wait(semaphore_);
  CSemaphorePool::instance->Return(semaphore_);
  instance = nullptr;
}

int CIPSynchro::Info() const {
  CObject::Info();
  outputter_("  semaphore = %#08x\n", static_cast<unsigned>(semaphore_));
  outputter_("  token semaphore = %#08x\n", static_cast<unsigned>(KS_inqsema(semaphore_)));
  return 0;
}

CIPSynchroReal::CIPSynchroReal(const char* name, CObject* parent, bool available)
    : CIPSynchro(name, parent, available) {
  CGPIOManager::instance->Write(GPR_TOKEN, 0);
}

void CIPSynchroReal::TokenGet() {
  while (CGPIOManager::instance->Read(GPR_TOKEN) != HostHandshake::kTokenWord) {
  }
  CGPIOManager::instance->Write(GPR_TOKEN, 0);
}

void CIPSynchroReal::TokenGive() {
  while (CGPIOManager::instance->Read(GPR_TOKEN) != 0) {
  }
  CGPIOManager::instance->Write(GPR_TOKEN, HostHandshake::kTokenWord);
}
