#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Uses of the shared registers. Some serve for one thing after another.
enum eGPR : std::uint32_t {
  GPR_CHANNELS = 0,     // how many
  GPR_INFORMATION = 0,  // address, from the host
  GPR_TABLE = 0,        // address
  GPR_TOKEN = 0,
  GPR_POWER_DOWN = 0,  // the ready word: power may go
  GPR_TABLE_BYTES = 1,
  GPR_DESCRIPTOR_BYTES = 2,
  GPR_EXTRA_HEAP = 3,  // bytes wanted
  GPR_HOST_READY = 3,
  GPR_OPTION = 4,
  GPR_PROGRESS = 6,
  GPR_CORE_DUMP = 6,  // the ready word: the registers are recorded
  GPR_READY = 7,      // the host answers here
};

// The general-purpose registers shared with the host.
class CGPIOManager : public CObject {
 public:
  CGPIOManager(const char* name, CObject* parent, std::uint32_t registers);
  ~CGPIOManager() override;
  virtual std::uint32_t Read(std::uint32_t index) = 0;
  virtual void Write(std::uint32_t index, std::uint32_t value) = 0;
  static CGPIOManager* instance;

 protected:
  std::uint32_t registers_;
};
