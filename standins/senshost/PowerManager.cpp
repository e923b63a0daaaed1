/*
 * Keeps the power manager's registers and stands between the bus and the blocks that depend on a
 * power domain. Accesses to such a block pass through a Supplied, which asks isOn() each time.
 * Writes to a domain's register store the requested state, and reads move the reached state after
 * it. Switching a domain off also blanks its blocks.
 */
#include "standins/senshost/PowerManager.h"

namespace senshost {
namespace {

constexpr std::uint64_t kBase = 0x2'3D20'0000;
constexpr std::uint64_t kSize = 0x200000;

constexpr std::uint64_t kStates = 0x84000;  // a register for each power domain
constexpr std::uint64_t kStatesSize = 0x100;
constexpr std::uint64_t kRequested = 0xf;
constexpr std::uint64_t kReached = 0xf0;
constexpr std::uint64_t kEvents = 3 << 8;  // cleared by writing 1

constexpr std::uint64_t kClocks = 0x40000;
constexpr std::uint64_t kClocksSize = 0x20;
constexpr std::uint64_t kChanging = 1 << 30;

}  // namespace

PowerManager::PowerManager(machine::Machine& machine) : bus_(machine.bus) { bus_.attach(kBase, kSize, *this); }

void PowerManager::attach(Domain domain, std::uint64_t base, std::uint64_t size, machine::Cells& block) {
  // A list keeps its elements in place as more are added, so the reference handed to the bus stays
  // valid.
  bus_.attach(base, size, supplied_.emplace_back(*this, domain, block));
}

// A domain that nobody has switched yet is on.
bool PowerManager::isOn(Domain domain) {
  // An untouched register holds 0, which would otherwise look like off. Once written, only a
  // request of 0xf counts as on.
  return !switched_.contains(domain) || (Cells::read(domain, 4) & kRequested) == kRequested;
}

std::uint64_t PowerManager::Supplied::read(std::uint64_t offset, unsigned bytes) {
  return power.isOn(domain) ? block.read(offset, bytes) : 0;
}

void PowerManager::Supplied::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  if (power.isOn(domain)) block.write(offset, bytes, value);
}

// A domain reaches its state while the firmware looks.
std::uint64_t PowerManager::read(std::uint64_t offset, unsigned bytes) {
  const std::uint64_t value = Cells::read(offset, bytes);
  // The value from before the change is returned, so the firmware sees the transition: after a
  // request of 0xf the first read can give 0x0f and the next gives 0xff. Offsets below kStates
  // wrap to huge numbers, so one comparison checks both ends.
  if (offset - kStates < kStatesSize) Cells::write(offset, bytes, (value & ~kReached) | (value & kRequested) << 4);
  return value;
}

void PowerManager::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  const std::uint64_t before = Cells::read(offset, bytes);
  if (offset - kStates < kStatesSize) {
    constexpr std::uint64_t kReadOnly = kReached | kEvents;
    // The reached state survives the write, and an event bit survives unless 1 is written to it.
    // With 0x3f0 before, writing 0x10f leaves 0x2ff.
    value = (value & ~kReadOnly) | (before & kReadOnly & ~(value & kEvents));
  }
  // The bit is never stored, so a clock change reads as finished at once.
  if (offset - kClocks < kClocksSize) value &= ~kChanging;
  Cells::write(offset, bytes, value);
  switched_.insert(offset);
  // This has to follow the store, because isOn() looks at the new value.
  for (const Supplied& each : supplied_)
    if (each.domain == offset && !isOn(each.domain)) each.block.Cells::operator=({});
}

}  // namespace senshost
