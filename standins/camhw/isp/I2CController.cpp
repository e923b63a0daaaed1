/*
 * Models an I2C master as a command FIFO and a receive FIFO in front of a bus. Register writes
 * queue commands and call update(), which drives the interrupt line and, once a stop is queued,
 * sets an alarm for the length of the transaction. The alarm calls endTransaction(), which runs
 * the commands and calls update() again. The next transaction waits until software clears the end
 * event by writing its bit to the status register.
 */
#include "standins/camhw/isp/I2CController.h"

#include <utility>

namespace camhw {
namespace {

using machine::I2CBus;

constexpr std::uint64_t kCommand = 0x00;
constexpr std::uint64_t kReceive = 0x04;
constexpr std::uint64_t kLevels = 0x08;
constexpr std::uint64_t kTransferStatus = 0x0C;
constexpr std::uint64_t kStatus = 0x14;
constexpr std::uint64_t kInterruptEnable = 0x18;
constexpr std::uint64_t kControl = 0x1C;

constexpr std::size_t kCommandWords = 120;
constexpr std::uint32_t kReceiveEmpty = 0x100;
constexpr std::uint32_t kBusy = 1u << 28;
constexpr std::uint32_t kSdaHigh = 1u << 3;
constexpr std::uint32_t kSclHigh = 1u << 4;
constexpr std::uint32_t kOverflow = 1u << 17;
constexpr std::uint32_t kReceived = 1u << 19;
constexpr std::uint32_t kNack = 1u << 21;
constexpr std::uint32_t kEnded = 1u << 27;
constexpr std::uint32_t kFlush = 0x700;  // these bits act once and read 0

// Eight data bits and the acknowledge, at a microsecond each.
constexpr std::uint64_t kTicksPerByte = 9 * machine::Clock::kTicksPerMicrosecond;

}  // namespace

I2CController::I2CController(machine::Machine& machine, unsigned index, InterruptLines lines)
    : clock_(machine.clock), index_(index), lines_(std::move(lines)) {
  machine.bus.attach(kFirstBase + index * kBytes, kBytes, *this);
}

void I2CController::holdClock(bool held) {
  clockHeld_ = held;
  update();
}

std::uint64_t I2CController::read(std::uint64_t offset, unsigned bytes) {
  switch (offset) {
    case kReceive: {
      if (received_.empty()) return kReceiveEmpty;
      const std::uint8_t byte = received_.front();
      received_.pop_front();
      return byte;
    }
    case kLevels:
      return commands_.size() << 8 | commands_.size();
    case kTransferStatus:
      return running_ ? kBusy : 0;
    case kStatus:
      // kReceived is worked out here and isn't kept in events_, so it can't raise the interrupt
      // line.
      return events_ | kSdaHigh | (clockHeld_ ? 0 : kSclHigh) | (received_.empty() ? 0 : kReceived);
  }
  return Cells::read(offset, bytes);
}

void I2CController::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  // Tested before the push below, or the write that fills the last place would count as an
  // overflow.
  if (offset == kCommand && commands_.size() == kCommandWords) events_ |= kOverflow;
  if (offset == kCommand && commands_.size() < kCommandWords) commands_.push_back(value);
  if (offset == kStatus) events_ &= ~value;
  if (offset == kInterruptEnable) enabled_ = value;
  if (offset == kControl && (value & kFlush)) flush();
  Cells::write(offset, bytes, offset == kControl ? value & ~kFlush : value);
  update();
}

void I2CController::flush() {
  // An alarm left running would report the end of a transaction whose commands are gone.
  if (running_) clock_.cancel(*std::exchange(running_, std::nullopt));
  commands_.clear();
  received_.clear();
}

void I2CController::update() {
  lines_(index_, events_ & enabled_);
  if (running_ || clockHeld_ || (events_ & kEnded)) return;
  std::uint64_t bytes = 0;
  for (const std::uint32_t command : commands_) {
    // A read command carries its byte count in the low 8 bits, any other command is one byte. Two
    // written bytes and a stopping read of 4 make 6 bytes, or 54 microseconds.
    bytes += command & I2CBus::kRead ? command & 0xFF : 1;
    if (!(command & I2CBus::kStop)) continue;
    running_ = clock_.after(bytes * kTicksPerByte, [this] { endTransaction(); });
    return;
  }
}

// When no chip answers, everything that waits in the FIFO is thrown away.
void I2CController::endTransaction() {
  // Comes first because update() below starts nothing while running_ is set.
  running_.reset();
  // Commands behind the first stop stay queued for the next transaction.
  for (bool stopped = false; !stopped && !commands_.empty();) {
    const std::uint32_t command = commands_.front();
    commands_.pop_front();
    stopped = command & I2CBus::kStop;
    if (bus.run(command, received_)) continue;
    events_ |= kNack;
    commands_.clear();
  }
  events_ |= kEnded;
  update();
}

}  // namespace camhw
