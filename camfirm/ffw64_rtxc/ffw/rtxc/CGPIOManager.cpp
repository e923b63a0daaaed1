#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"

constinit CGPIOManager* CGPIOManager::instance = nullptr;

CGPIOManager::CGPIOManager(const char* name, CObject* parent, std::uint32_t registers)
    : CObject(name, parent), registers_(registers) {
  instance = this;
}

CGPIOManager::~CGPIOManager() { instance = nullptr; }
