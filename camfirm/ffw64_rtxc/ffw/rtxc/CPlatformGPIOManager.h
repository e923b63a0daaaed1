/*
 * Gives the base class eight registers, and the access to them that it leaves to the platform.
 */
#pragma once

#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"

class CPlatformGPIOManager : public CGPIOManager {
 public:
  static constexpr std::uint32_t kRegisters = 8;

  CPlatformGPIOManager(const char* name, CObject* parent) : CGPIOManager(name, parent, kRegisters) {}
  std::uint32_t Read(std::uint32_t index) override;
  void Write(std::uint32_t index, std::uint32_t value) override;
};
