#pragma once

#include <cstdint>

#include "camfirm/bases/CGPIODriver.h"

// The lines of the ISP's own GPIO block: four sensor clocks, then ten general lines. One line must not be changed from
// two tasks at once.
class CGPIODriverISP : public CGPIODriver {
 public:
  static constexpr std::uint64_t kBlock = 0x2'2BAA'4000;  // also holds the ISP timers
  static constexpr std::uint8_t kDriveHigh = 0x41;        // the value of a general line's register

  CGPIODriverISP(const char* name, CObject* parent);
  ~CGPIODriverISP() override;
  static CGPIODriverISP* Instance() { return instance; }

  bool GpioSet(std::uint32_t line, bool on) override;
  std::uint32_t GpioRead(std::uint32_t line) override;

 private:
  static CGPIODriverISP* instance;
};
