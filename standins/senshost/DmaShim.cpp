/*
 * Models the registers and the three interrupt lines of the controller for channels 0, 3 and 5.
 * Ready bits are worked out from the channels each time, while lost and expired bits stay set
 * until the firmware clears them. Changes to any of these end in update(), which sets the lines to
 * match, so a line falls again when its last cause is gone.
 */
#include "standins/senshost/DmaShim.h"

namespace senshost {
namespace {

constexpr std::uint64_t kBase = 0x2'4AAF'C000;
constexpr std::uint64_t kSize = 0x3000;
constexpr std::uint32_t kReadyLine = InterruptController::line(25);
constexpr std::uint32_t kTimeoutLine = InterruptController::line(26);
constexpr std::uint32_t kLostLine = InterruptController::line(27);

// A pair of registers each, for the directions.
constexpr std::uint64_t kReadyOff = 0x1108;
constexpr std::uint64_t kReadyOn = 0x1110;
constexpr std::uint64_t kReadyPending = 0x1118;
constexpr std::uint64_t kLostClear = 0x1148;
constexpr std::uint64_t kLostPending = 0x1158;
constexpr std::uint64_t kTimeoutClear = 0x1188;
constexpr std::uint64_t kTimeoutPending = 0x1198;

}  // namespace

DmaShim::DmaShim(machine::Machine& machine, InterruptController& interrupts)
    : serial(machine, 0x2'4AA0'1000),
      audioIn(machine, 0x2'4AA0'D000),
      audioOut(machine, 0x2'4AA1'5000),
      interrupts_(interrupts),
      channels_{{0, &serial}, {3, &audioIn}, {5, &audioOut}} {
  machine.bus.attach(kBase, kSize, *this);
  // A channel's change can move the ready line without any register access. The callback holds
  // this, so the object must stay where it is.
  for (const auto& [number, channel] : channels_) channel->onChange = [this] { update(); };
}

// Each channel's bit is its number, so audioIn alone gives 1 << 3 = 8. A channel that isn't
// enabled neither raises the line nor shows as pending.
std::uint32_t DmaShim::ready(ShimChannel::Direction direction) {
  std::uint32_t ready = 0;
  for (const auto& [number, channel] : channels_) ready |= channel->isReady(direction) << number;
  return ready & enabled_[direction];
}

// Both directions share each line, so the firmware has to read both pending registers to find the
// cause.
void DmaShim::update() {
  interrupts_.setLevel(kReadyLine, ready(ShimChannel::kTransmit) | ready(ShimChannel::kReceive));
  interrupts_.setLevel(kTimeoutLine, expired_[0] | expired_[1]);
  interrupts_.setLevel(kLostLine, lost_[0] | lost_[1]);
}

void DmaShim::lose(ShimChannel::Direction direction, unsigned channel) {
  lost_[direction] |= 1u << channel;
  update();
}

void DmaShim::expire(ShimChannel::Direction direction, unsigned channel) {
  expired_[direction] |= 1u << channel;
  update();
}

std::uint64_t DmaShim::read(std::uint64_t offset, unsigned bytes) {
  // Bit 2 of the offset picks the direction and the rest the register: 0x111c is kReadyPending for
  // direction 1.
  const auto direction = static_cast<ShimChannel::Direction>(offset >> 2 & 1);
  switch (offset & ~std::uint64_t{4}) {
    case kReadyOn:
      return enabled_[direction];
    case kReadyPending:
      return ready(direction);
    case kLostPending:
      return lost_[direction];
    case kTimeoutPending:
      return expired_[direction];
    default:
      return Cells::read(offset, bytes);
  }
}

void DmaShim::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  const unsigned direction = offset >> 2 & 1;
  const std::uint64_t which = offset & ~std::uint64_t{4};
  // Only the bits written as 1 count, so writing 0x20 here disables channel 5 and leaves the
  // others as they are.
  if (which == kReadyOff) enabled_[direction] &= ~value;
  if (which == kReadyOn) enabled_[direction] |= value;
  if (which == kLostClear) lost_[direction] &= ~value;
  if (which == kTimeoutClear) expired_[direction] &= ~value;
  Cells::write(offset, bytes, value);
  // Needed after register writes too: a clear may lower a line, and enabling a channel that is
  // already ready raises one at once.
  update();
}

}  // namespace senshost
