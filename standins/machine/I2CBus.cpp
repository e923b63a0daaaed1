/*
 * Carries out command words for the chips on a bus. A start selects a chip, which stays selected
 * over later commands until a stop or another start.
 */
#include "standins/machine/I2CBus.h"

namespace machine {

void I2CRegisters::write(std::uint8_t byte) {
  // The number is a byte, so register 255 is followed by 0.
  if (numbered_) return writeRegister(number_++, byte);
  number_ = byte;
  numbered_ = true;
}

void I2CBus::setPowered(std::uint8_t address, bool powered) {
  const auto found = slaves_.find(address);
  // Only the change from powered to dark loses the state; repeating the call does nothing more.
  if (!powered && !dark_[address] && found != slaves_.end()) found->second->losePower();
  dark_[address] = !powered;
}

bool I2CBus::run(std::uint32_t command, std::deque<std::uint8_t>& received) {
  // The low byte is an address with the read bit, a count to read, or data: 0x1a1 starts a read
  // from address 0x50.
  const std::uint8_t byte = command;
  if (command & kStart) {
    const std::uint8_t address = byte >> 1;
    const auto found = slaves_.find(address);
    transfersToDarkChips_ += found != slaves_.end() && dark_[address];
    selected_ = found == slaves_.end() || silent_[address] || dark_[address] ? nullptr : found->second;
    if (selected_) selected_->start(byte & 1);
  }
  if (!selected_) return false;
  if (command & kRead)
    for (unsigned i = 0; i < byte; ++i) received.push_back(selected_->read());
  else if (!(command & kStart))
    selected_->write(byte);
  if (command & kStop) selected_ = nullptr;
  return true;
}

}  // namespace machine
