#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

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
