/*
 * Emulates a block of registers on the machine's bus, seen from two sides. read and write serve
 * the firmware and report its doorbells and shared writes through callbacks, while ring, shared
 * and setShared serve the host and don't set those callbacks off.
 */
#include "standins/camhost/HostPort.h"

namespace camhost {
namespace {

constexpr std::uint64_t kBase = 0x2'2BAA'4000;
constexpr std::uint64_t kSize = 0x1000;
constexpr std::uint64_t kShared = 0x100;
constexpr std::uint64_t kDoorbellsIn = 0xa04;  // writing clears
constexpr std::uint64_t kDoorbellsOut = 0xa08;

}  // namespace

HostPort::HostPort(machine::Machine& machine, InterruptController& interrupts) : interrupts_(interrupts) {
  machine.bus.attach(kBase, kSize, *this);
}

void HostPort::ring(unsigned group) {
  // Group 2 sets bit 2 and raises interrupt 4 + 2 = 6.
  doorbells_ |= 1u << group;
  interrupts_.raise(kFirstDoorbell + group);
}

std::uint32_t HostPort::shared(unsigned index) { return Cells::read(kShared + 4 * index, 4); }

void HostPort::setShared(unsigned index, std::uint32_t value) { Cells::write(kShared + 4 * index, 4, value); }

void HostPort::hear(std::uint64_t groups) {
  for (unsigned group = 0; group < kGroups; ++group) {
    if (!(groups >> group & 1)) continue;
    ++heard_[group];
    if (onDoorbell) onDoorbell(group);
  }
}

std::uint64_t HostPort::read(std::uint64_t offset, unsigned bytes) {
  if (offset == kDoorbellsIn) return doorbells_;
  return Cells::read(offset, bytes);
}

void HostPort::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  if (offset == kDoorbellsIn) {
    // Ones clear: writing 0b0101 forgets groups 0 and 2 and lowers interrupts 4 and 6, while
    // groups 1 and 3 stay as they were.
    doorbells_ &= ~value;
    for (unsigned group = 0; group < kGroups; ++group)
      if (value >> group & 1) interrupts_.lower(kFirstDoorbell + group);
    return;
  }
  // Stored first, so that a callback already reads the new value.
  Cells::write(offset, bytes, value);
  if (offset == kDoorbellsOut) hear(value);
  // Offset 0x11c gives index 7. Below kShared the subtraction wraps around, so the offset is
  // tested as well.
  const std::uint64_t index = (offset - kShared) / 4;
  if (offset >= kShared && index < kSharedRegisters && onSharedWrite) onSharedWrite(index, value);
}

}  // namespace camhost
