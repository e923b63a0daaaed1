#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Switches the ISP's power domains. There is none yet.
class CPowerControlService : public CObject {
 public:
  using CObject::CObject;

  virtual void SetPMUBaseAddress(std::uint64_t address) = 0;  // of the power management unit
  virtual void Resume() = 0;

  inline static constinit CPowerControlService* instance = nullptr;
};
