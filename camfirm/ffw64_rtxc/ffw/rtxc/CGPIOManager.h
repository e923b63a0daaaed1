#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The shared registers by what they tell the host, and what the host answers there.
enum eGPR : std::uint32_t {
  GPR_CHANNELS = 0,  // number of channels; the boot information's address
  GPR_TABLE = 0,     // the channel table's address
  GPR_TOKEN = 0,     // once both sides run
  GPR_TABLE_BYTES = 1,
  GPR_DESCRIPTOR_BYTES = 2,
  GPR_EXTRA_HEAP = 3,  // bytes wanted; the ready word
  GPR_OPTION = 4,
  GPR_PROGRESS = 6,
  GPR_READY = 7,  // the ready word; its complement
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
