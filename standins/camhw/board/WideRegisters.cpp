/*
 * Stores bytes by 16-bit register number and joins neighbouring ones into values, high byte first.
 */
#include "standins/camhw/board/WideRegisters.h"

namespace camhw {

std::uint32_t WideRegisters::value(std::uint16_t first, unsigned bytes) const {
  std::uint32_t result = 0;
  while (bytes--) result = result << 8 | registers[first++];
  return result;
}

void WideRegisters::setValue(std::uint16_t first, unsigned bytes, std::uint32_t value) {
  while (bytes--) registers[first++] = value >> 8 * bytes;
}

void WideRegisters::write(std::uint8_t byte) {
  // Bytes 01 23 45 67 put 0x45 in register 0x0123 and 0x67 in 0x0124.
  if (numberBytes_ < 2) {
    number_ = number_ << 8 | byte;
    ++numberBytes_;
    return;
  }
  if (onWrite) onWrite(number_, byte);
  writeRegister(number_++, byte);
}

}  // namespace camhw
