#include "standins/senshost/Uart.h"

#include <algorithm>

namespace senshost {
namespace {

constexpr std::uint64_t kSize = 64;
constexpr std::uint64_t kControl = 0x04;
constexpr std::uint64_t kFifoControl = 0x08;
constexpr std::uint64_t kStatus = 0x10;
constexpr std::uint64_t kErrors = 0x14;
constexpr std::uint64_t kFifoStatus = 0x18;
constexpr std::uint64_t kTransmit = 0x20;
constexpr std::uint64_t kReceive = 0x24;
constexpr std::uint64_t kDivisor = 0x28;

constexpr std::size_t kFifoBytes = 16;
constexpr unsigned kReceiveMode = 0;  // their places in the control register
constexpr unsigned kTransmitMode = 2;
constexpr unsigned kByDma = 3;

// Events in the status register, and what enables them in the control register.
constexpr std::uint32_t kIdle = 1u << 3;
constexpr std::uint32_t kFilled = 1u << 4;
constexpr std::uint32_t kDrained = 1u << 5;
constexpr std::uint32_t kError = 1u << 6;
constexpr struct {
  std::uint32_t event, enable;
} kInterrupts[] = {
    {kIdle, 1u << 7 | 1u << 9 | 1u << 11}, {kFilled, 1u << 12}, {kDrained, 1u << 13}, {kError, 1u << 14}};

}  // namespace

Uart::Uart(machine::Machine& machine, PowerManager& power, PowerManager::Domain domain, InterruptController& interrupts,
           std::uint64_t base, std::uint32_t line, ShimChannel* dma)
    : machine_(machine), interrupts_(interrupts), line_(line), dma_(dma) {
  power.attach(domain, base, kSize, *this);
  if (!dma_) return;
  dma_->onFilled = [this] { transmit(); };
  dma_->isIdle = [this] { return idle_ && (!received_.empty() || dma_->holds()); };
}

std::uint64_t Uart::byteTicks() {
  constexpr std::uint64_t kBits = 10;
  const std::uint32_t divisor = Cells::read(kDivisor, 4);
  return kBits * (16 - (divisor >> 16 & 15)) * ((divisor & 0xffff) + 1);
}

std::uint32_t Uart::baud() { return 10 * machine::Clock::kHz / byteTicks(); }

unsigned Uart::mode(unsigned shift) { return Cells::read(kControl, 4) >> shift & 3; }

void Uart::update() {
  const std::uint32_t control = Cells::read(kControl, 4);
  bool raised = false;
  for (const auto& [event, enable] : kInterrupts) raised |= events_ & event && control & enable;
  interrupts_.setLevel(line_, raised);
}

void Uart::set(std::uint32_t events) {
  events_ |= events;
  update();
}

void Uart::report(std::uint32_t errors) {
  errors_ |= errors;
  set(kError);
}

bool Uart::next(std::uint8_t& byte) {
  if (queued_.empty()) return dma_ && mode(kTransmitMode) == kByDma && dma_->take(byte);
  byte = queued_.front();
  queued_.pop_front();
  if (queued_.size() == (Cells::read(kFifoControl, 4) >> 6 & 3) * 4) set(kDrained);
  return true;
}

void Uart::transmit() {
  std::uint8_t byte;
  if (sending_ || !mode(kTransmitMode) || !next(byte)) return;
  sending_ = true;
  machine_.clock.after(byteTicks(), [this, byte] {
    sending_ = false;
    if (onSent) onSent(byte);
    transmit();
  });
}

void Uart::send(std::string_view bytes) {
  const bool starts = coming_.empty();
  coming_.insert(coming_.end(), bytes.begin(), bytes.end());
  if (starts && !bytes.empty()) machine_.clock.after(byteTicks(), [this] { arrive(); });
}

void Uart::arrive() {
  const std::uint8_t byte = coming_.front();
  coming_.pop_front();
  if (!coming_.empty()) machine_.clock.after(byteTicks(), [this] { arrive(); });
  if (mode(kReceiveMode)) keep(byte);
}

void Uart::keep(std::uint8_t byte) {
  constexpr std::uint32_t kOverrun = 1;
  constexpr unsigned kIdleBytes = 4;
  if (received_.size() == kFifoBytes) return report(kOverrun);
  received_.push_back(byte);
  idle_ = false;
  if (idleAlarm_) machine_.clock.cancel(*idleAlarm_);
  idleAlarm_ = machine_.clock.after(kIdleBytes * byteTicks(), [this] { fallIdle(); });

  const std::size_t level = (Cells::read(kFifoControl, 4) >> 4 & 3) * 4 + 4;
  if (received_.size() < level) return;
  set(kFilled);
  if (!dma_ || mode(kReceiveMode) != kByDma) return;
  for (const std::uint8_t held : std::exchange(received_, {})) dma_->give(held);
}

void Uart::fallIdle() {
  idle_ = true;
  if (!received_.empty()) set(kIdle);
  if (dma_) dma_->onChange();
}

std::uint64_t Uart::read(std::uint64_t offset, unsigned bytes) {
  switch (offset) {
    case kStatus:
      return events_ | !received_.empty() | queued_.empty() << 1 | (queued_.empty() && !sending_) << 2;
    case kErrors:
      return std::exchange(errors_, 0);
    case kFifoStatus:
      return (received_.size() & 15) | (received_.size() >> 4) << 8 | (queued_.size() & 15) << 4 |
             (queued_.size() >> 4) << 9;
    case kReceive: {
      if (received_.empty()) return 0;
      const std::uint8_t byte = received_.front();
      received_.pop_front();
      return byte;
    }
    default:
      return Cells::read(offset, bytes);
  }
}

void Uart::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  constexpr std::uint64_t kResetReceived = 1u << 1;
  constexpr std::uint64_t kResetQueued = 1u << 2;
  if (offset == kTransmit) {
    if (queued_.size() < kFifoBytes) queued_.push_back(value);
  } else if (offset == kStatus) {
    events_ &= ~value;
  } else {
    if (offset == kFifoControl && value & kResetReceived) received_.clear();
    if (offset == kFifoControl && value & kResetQueued) queued_.clear();
    Cells::write(offset, bytes, offset == kFifoControl ? value & ~(kResetReceived | kResetQueued) : value);
  }
  transmit();
  update();
}

}  // namespace senshost
