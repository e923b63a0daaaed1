#include "camfirm/ffw64_rtxc/ffw/CRoot.h"

constinit CRoot* CRoot::instance = nullptr;

CRoot::CRoot() : CObject("ROOT", nullptr) {}

CRoot::~CRoot() { instance = nullptr; }

CRoot* CRoot::Instance() {
  if (!instance) instance = new CRoot;
  return instance;
}
