/*
 * Carries out the command words that the firmware writes, one at a time and at once, and queues
 * the bytes read from the bus until the firmware fetches them. Results gather as status bits, and
 * the interrupt line follows those that are enabled. The sequencer calls run() directly with a
 * queue of its own, past the checks for a failed or stuck controller.
 */
#include "standins/senshost/I2CController.h"

namespace senshost {
namespace {

constexpr std::uint64_t kSize = 0x48;
constexpr std::uint64_t kCommands = 0x00;
constexpr std::uint64_t kReceived = 0x04;
constexpr std::uint64_t kTransfer = 0x08;
constexpr std::uint64_t kStatus = 0x14;
constexpr std::uint64_t kEnable = 0x18;
constexpr std::uint64_t kControl = 0x1c;
constexpr std::uint64_t kFlush = 0x600;

constexpr std::uint64_t kThresholds = 0x2c;  // bits 8-15 of received bytes

constexpr std::uint32_t kAllSent = 1u << 16;
constexpr std::uint32_t kThresholdReached = 1u << 20;
constexpr std::uint32_t kByteReceived = 1u << 19;
constexpr std::uint32_t kNotAcknowledged = 1u << 21;
constexpr std::uint32_t kComplete = 1u << 27;

}  // namespace

I2CController::I2CController(PowerManager& power, PowerManager::Domain domain, InterruptController& interrupts,
                             std::uint64_t base, std::uint32_t line)
    : interrupts_(interrupts), line_(line) {
  power.attach(domain, base, kSize, *this);
}

void I2CController::report(std::uint32_t added) {
  status_ |= added;
  // The line is a level: it stays up until the firmware clears the enabled bits or disables them.
  interrupts_.setLevel(line_, status() & Cells::read(kEnable, 4));
}

std::uint32_t I2CController::status() {
  // With 0x0400 in the register the threshold is 4 bytes; with 0 it is reached even by an empty
  // queue.
  const bool isFull = received_.size() >= (Cells::read(kThresholds, 4) >> 8 & 0xff);
  // These two bits are worked out afresh each time, so writing them to the status register doesn't
  // clear them.
  return status_ | (stuck ? 0 : kAllSent) | (isFull ? kThresholdReached : 0);
}

bool I2CController::run(std::uint32_t command, std::deque<std::uint8_t>& received) {
  if (bus.run(command, received)) return true;
  report(kNotAcknowledged);
  return false;
}

void I2CController::execute(std::uint32_t command) {
  // After a failure the rest of a transaction is dropped, until a flush resets failed_.
  if (failed_ || stuck) return;
  failed_ = !run(command, received_);
  if (failed_) return report(kComplete);
  if (command & machine::I2CBus::kRead) report(kByteReceived);
  if (command & (machine::I2CBus::kRead | machine::I2CBus::kStop)) report(kComplete);
}

std::uint64_t I2CController::read(std::uint64_t offset, unsigned bytes) {
  // The number of waiting bytes stands from bit 8 up: three bytes read as 0x300.
  if (offset == kTransfer) return received_.size() << 8;
  if (offset == kStatus) return status();
  if (offset != kReceived) return Cells::read(offset, bytes);
  if (received_.empty()) return 0;
  const std::uint8_t byte = received_.front();
  received_.pop_front();
  return byte;
}

void I2CController::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  if (offset == kCommands) return execute(value);
  // Writing a one clears that latched bit.
  if (offset == kStatus) status_ &= ~value;
  if (offset == kControl && value & kFlush) {
    received_.clear();
    failed_ = false;
  }
  Cells::write(offset, bytes, value);
  // Adds no status, but sets the line again, which a write to the enable, status or threshold
  // register may have changed. The cells must hold the new value by then.
  report(0);
}

}  // namespace senshost
