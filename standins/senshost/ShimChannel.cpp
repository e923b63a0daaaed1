/*
 * Models two byte queues behind a block of registers. The firmware fills and empties them through
 * two data ports, while the serial port uses take() and give(). Both sides call onChange after
 * moving data, so it must be set before then; onFilled may stay empty.
 */
#include "standins/senshost/ShimChannel.h"

namespace senshost {
namespace {

constexpr std::uint64_t kSize = 0x3000;
constexpr std::uint64_t kDirectionBytes = 0x800;
constexpr std::uint64_t kPlacement = 0x08;
constexpr std::uint64_t kThreshold = 0x0c;
constexpr std::uint64_t kRun = 0x10;
constexpr std::uint64_t kReadyOn = 0x14;
constexpr std::uint64_t kRoom = 0x01c;
constexpr std::uint64_t kHeld = 0x81c;
constexpr std::uint64_t kTransmitPort = 0x1000;
constexpr std::uint64_t kReceivePort = 0x2000;

}  // namespace

ShimChannel::ShimChannel(machine::Machine& machine, std::uint64_t base) { machine.bus.attach(base, kSize, *this); }

// The receive registers repeat the transmit ones 0x800 higher, so kRun is at 0x10 and 0x810.
std::uint32_t ShimChannel::reg(Direction direction, std::uint64_t offset) {
  return Cells::read(kDirectionBytes * direction + offset, 4);
}

// The upper 16 bits count 4-byte words: 0x100 there means 1024 bytes.
std::size_t ShimChannel::size(Direction direction) { return reg(direction, kPlacement) >> 16 << 2; }

bool ShimChannel::take(std::uint8_t& byte) {
  auto& fifo = fifos_[kTransmit];
  if (fifo.empty() || !reg(kTransmit, kRun)) return false;
  byte = fifo.front();
  fifo.pop_front();
  onChange();
  return true;
}

bool ShimChannel::give(std::uint8_t byte) {
  auto& fifo = fifos_[kReceive];
  if (!reg(kReceive, kRun) || fifo.size() >= size(kReceive)) return false;
  fifo.push_back(byte);
  onChange();
  return true;
}

bool ShimChannel::isReady(Direction direction) {
  if (!reg(direction, kReadyOn) || !reg(direction, kRun)) return false;
  const std::size_t held = fifos_[direction].size();
  const std::size_t threshold = reg(direction, kThreshold);
  // Transmit looks at free space: 1000 of 1024 bytes held leave 24, enough for a threshold of 16.
  // Receive looks at bytes held, or is ready below the threshold once the port is idle.
  return direction == kTransmit ? size(kTransmit) - held >= threshold : held >= threshold || isIdle();
}

std::uint64_t ShimChannel::read(std::uint64_t offset, unsigned bytes) {
  if (offset == kRoom) return size(kTransmit) - fifos_[kTransmit].size();
  if (offset == kHeld) return fifos_[kReceive].size();
  if (offset != kReceivePort) return Cells::read(offset, bytes);
  widths.push_back(bytes);
  std::uint64_t value = 0;
  // The oldest byte lands lowest: 0x12 then 0x34 read as 0x3412. Bytes that are missing read as 0.
  for (unsigned i = 0; i < bytes && !fifos_[kReceive].empty(); ++i) {
    value |= std::uint64_t{fifos_[kReceive].front()} << 8 * i;
    fifos_[kReceive].pop_front();
  }
  onChange();
  return value;
}

void ShimChannel::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  if (offset != kTransmitPort) {
    Cells::write(offset, bytes, value);
    // Writing 0 to a direction's run register discards what its queue holds.
    for (const Direction direction : {kTransmit, kReceive})
      if (offset == kDirectionBytes * direction + kRun && !value) fifos_[direction].clear();
    return onChange();
  }
  widths.push_back(bytes);
  for (unsigned i = 0; i < bytes; ++i) fifos_[kTransmit].push_back(value >> 8 * i & 0xff);
  // Comes before onChange, so bytes that the port takes at once are already gone when readiness is
  // judged.
  if (onFilled) onFilled();
  onChange();
}

}  // namespace senshost
