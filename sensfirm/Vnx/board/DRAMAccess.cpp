#include "sensfirm/Vnx/board/DRAMAccess.h"

#include <cstdint>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_mmu.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"

namespace {

constexpr char kSource[] = "DRAMAccess";

constexpr std::uint32_t kMappedForUse = 1 << 24;  // tells a debugger that the pages come and go

MVK_lock lock;
std::uint32_t references = 0;
bool isMapped = false;

MVK_lock usageLock;
std::uint32_t usage = 0;
constexpr std::uint32_t kHeld = 1;

void setMapped(bool mapped) {
  if (mapped == isMapped) Vnx_panic_assert(kSource, 164);
  const MVK_status status = MVK_vm_map_init_code(mapped ? MVK_PAGE_CODE | kMappedForUse : MVK_PAGE_NONE);
  if (status != MVK_ST_OK) Vnx_panic_assert(kSource, 186, status);
  isMapped = mapped;
}

void setWatchdog(bool on, int line) {
  const MVK_status status = MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_WATCHDOG, on);
  if (MVK_ST_IS_ERROR(status)) Vnx_panic_assert(kSource, line, status);
}

}  // namespace

void DRAMAccess::retain() {
  const MVK_lock_guard guard(&lock);
  if (!references++) setMapped(true);
}

void DRAMAccess::release() {
  const MVK_lock_guard guard(&lock);
  if (!references) MVK_panic("unbalanced refcount");
  if (!--references) setMapped(false);
}

void DRAMAccess::setReleased(bool released) {
  const MVK_lock_guard guard(&usageLock);
  if (released) {
    if (!(usage & kHeld)) Vnx_panic_assert(kSource, 92);
    usage &= ~kHeld;
    if (!usage) setWatchdog(true, 98);
  } else {
    if (usage & kHeld) Vnx_panic_assert(kSource, 102);
    if (!usage) setWatchdog(false, 106);
    usage |= kHeld;
  }
}

bool DRAMAccess::isHeld() { return usage & kHeld; }
