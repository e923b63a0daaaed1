#include "standins/machine/I2CBus.h"

namespace machine {

void I2CRegisters::write(std::uint8_t byte) {
  if (numbered_) return writeRegister(number_++, byte);
  number_ = byte;
  numbered_ = true;
}

bool I2CBus::run(std::uint32_t command, std::deque<std::uint8_t>& received) {
  const std::uint8_t byte = command;
  if (command & kStart) {
    const auto found = slaves_.find(byte >> 1);
    selected_ = found == slaves_.end() || silent_[byte >> 1] ? nullptr : found->second;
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
