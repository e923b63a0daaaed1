/*
 * Maps each line to a register of the ISP's GPIO block and reads or writes its level there. Clock
 * lines are active low, so both directions invert their bit and callers see 1 for on.
 */
#include "camfirm/drivers/GPIO/CGPIODriverISP.h"

#include "hardware/RegisterField.h"

namespace {

constexpr std::uint16_t kLines = 14;
constexpr std::uint32_t kClockLines = 4;  // active low
constexpr RegisterField kLevel = FieldBit(0);

constexpr std::uint32_t Offset(std::uint32_t line) {
  return line < kClockLines ? 0x200 + 0x20 * line : 0x4000 + 4 * (line - kClockLines);
}

}  // namespace

constinit CGPIODriverISP* CGPIODriverISP::instance = nullptr;

CGPIODriverISP::CGPIODriverISP(const char* name, CObject* parent) : CGPIODriver(name, parent, 0, kLines) {
  registerBase_ = kBlock;
  instance = this;
}

CGPIODriverISP::~CGPIODriverISP() { instance = nullptr; }

bool CGPIODriverISP::GpioSet(std::uint32_t line, bool on) {
  if (!IsValidLine(line)) return false;
  if (line < kClockLines)
    HwFieldWrite(registerBase_ + Offset(line), kLevel, !on);
  else
    HwWrite32(registerBase_ + Offset(line), on ? kDriveHigh : 0);
  return true;
}

std::uint32_t CGPIODriverISP::GpioRead(std::uint32_t line) {
  if (!IsValidLine(line)) return 0;
  return HwFieldRead(registerBase_ + Offset(line), kLevel) ^ (line < kClockLines);
}
