#include "sensfirm/Vnx/board/PowerDomainHold.h"

#include "sensfirm/kernel/drivers/MVK_pmgr.h"

void PowerDomainHold::hold() {
  if (!users_++) MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, domain_, MVK_PMGR_ON);
}

void PowerDomainHold::release() {
  if (users_ && !--users_) MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, domain_, MVK_PMGR_OFF);
}
