#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/drivers/FE/RegisterBlock.h"

// A sub-block of the front end with a copy of its registers in each bank. Setters write the selected copy, or the image
// of the statistics that it belongs to.
class CBankedBlockDrv : public CObject {
 public:
  // Any value but bank 0 and 1 is ignored.
  virtual void RegisterBankSelect(eRegisterBankSelection bank) {
    if (static_cast<std::uint32_t>(bank) < 2) bankInUse_ = static_cast<std::uint32_t>(bank);
  }

 protected:
  CBankedBlockDrv(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1,
                  FEStatsImage* image = nullptr)
      : CObject(name, parent), banks_{bank0, bank1}, image_(image) {}

  RegisterBlock Registers() const { return {banks_[bankInUse_], image_}; }

  const std::uint64_t banks_[2];
  std::uint32_t bankInUse_ = 0;
  FEStatsImage* const image_;
};
