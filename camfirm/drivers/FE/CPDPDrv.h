#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

// The base of the drivers of the block that processes phase-detection pixels. The block has two register banks.
class CPDPDrv : public CDeviceDriver {
 public:
  CPDPDrv(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDeviceDriver(name, parent, bank0, bank1) {}
};
