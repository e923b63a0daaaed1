#include "sensfirm/Vnx/board/HostMemoryObserver.h"

#include "sensfirm/Vnx/board/DRAMAccess.h"
#include "sensfirm/kernel/MVK_power.h"

namespace {

bool isHeld = true;

void hostChanged(void*, std::uint32_t, std::uint32_t state) {
  const bool isAwake = state == MVK_POWER_ON;
  if (isAwake == isHeld) return;
  isHeld = isAwake;
  if (isAwake)
    DRAMAccess::retain();
  else
    DRAMAccess::release();
  if (DRAMAccess::isHeld() != isAwake) DRAMAccess::setReleased(!isAwake);
}

}  // namespace

void HostMemoryObserver::start() {
  DRAMAccess::retain();
  MVK_power_register_host_handler(hostChanged, nullptr);
}
