#include "camfirm/drivers/FE/CConfigDrv.h"

#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

constinit CConfigDrv* CConfigDrv::instance = nullptr;

CConfigDrv* CConfigDrv::Instance(CObject* parent) {
  if (!instance) instance = CConfigDrvTqxInit(parent ? parent : CRoot::Instance());
  return instance;
}

// The time code may be asked for before the kernel's objects are pooled; such a driver serves no interrupts.
CConfigDrv::CConfigDrv(const char* name, CObject* parent, std::uint64_t registers)
    : CDeviceDriver(name, parent, registers) {
  if (CResourcePool::instance) {
    lock_ = CResourcePool::instance->ObjectAcquire();
    KS_defres(lock_, 1);
  }
  instance = this;
}

CConfigDrv::~CConfigDrv() {
  if (CResourcePool::instance) CResourcePool::instance->Return(lock_);
  instance = nullptr;
}

int CConfigDrv::ISRCallbackWithSource(void* driver, int line) {
  static_cast<CConfigDrv*>(driver)->ServiceRoutine(line);
  return 1;
}

int CConfigDrv::InterruptRegister(eAispInterruptSource source, InterruptHandler handler, void* context) {
  return handlers_.Add(source, handler, context);
}

void CConfigDrv::InterruptUnregister(int handle) { handlers_.Remove(handle); }
