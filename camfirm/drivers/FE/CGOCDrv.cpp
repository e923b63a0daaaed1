#include "camfirm/drivers/FE/CGOCDrv.h"

int CGOCDrv::Info() const {
  CObject::Info();
  outputter_("  Base addr: %p (bank0 %p, bank1 %p)\n", reinterpret_cast<void*>(Registers().base),
             reinterpret_cast<void*>(banks_[0]), reinterpret_cast<void*>(banks_[1]));
  outputter_("  Register bank in use: %d\n", bankInUse_);
  return 0;
}
