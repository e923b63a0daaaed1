#include "sensfirm/Vnx/board/PowerDomainHold.h"

#include "sensfirm/kernel/drivers/MVK_pmgr.h"

namespace {
enum State : std::uint32_t { kOff = 0, kOn = 2 };
}

void PowerDomainHold::hold() {
  if (!users_++) MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, domain_, kOn);
}

void PowerDomainHold::release() {
  if (users_ && !--users_) MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, domain_, kOff);
}
