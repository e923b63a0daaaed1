#include "camfirm/drivers/FE/CConfigDrv.h"

#include "camfirm/ffw64_rtxc/ffw/CRoot.h"

constinit CConfigDrv* CConfigDrv::instance = nullptr;

CConfigDrv* CConfigDrv::Instance(CObject* parent) {
  if (!instance) instance = CConfigDrvTqxInit(parent ? parent : CRoot::Instance());
  return instance;
}

CConfigDrv::~CConfigDrv() { instance = nullptr; }
