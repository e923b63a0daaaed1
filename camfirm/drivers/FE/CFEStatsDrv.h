#pragma once

#include "camfirm/bases/CDeviceDriver.h"

// What the drivers of the front-end statistics units have in common.
class CFEStatsDrv : public CDeviceDriver {
 public:
  // Restores the units' registers after a suspension, when no driver need exist. A generation's driver installs it.
  using Function = void (*)();
  inline static constinit Function resumeFunc = nullptr;
  // A frame that the units were measuring before the latest suspension never ends.
  inline static constinit std::uint32_t suspensions = 0;

 protected:
  CFEStatsDrv(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDeviceDriver(name, parent, bank0, bank1) {
    resumeFunc = nullptr;
  }
};
