/*
 * Carries entries between host and firmware in two bounded queues, with registers for each side
 * that act on the same queues. What the host sends is pushed to one queue, raises a firmware
 * interrupt and leaves when the firmware reads its second word. The other way, the firmware writes
 * two words, and the host is called back and takes the entry out. Each push, pop and register
 * write ends in update(), which derives the interrupt levels afresh from queues, masks and enable
 * bits. The callbacks run inside these calls, so they can reenter the mailbox.
 */
#include "standins/senshost/Mailbox.h"

#include <algorithm>

namespace senshost {
namespace {

constexpr std::uint64_t kFirmwareBase = InterruptController::kBase + 0x4000;
constexpr std::uint64_t kHostBase = InterruptController::kBase + 0x8000;
constexpr std::uint64_t kSize = 0x4000;

constexpr std::uint64_t kMaskSet = 0x100;
constexpr std::uint64_t kMaskClear = 0x104;
constexpr std::uint64_t control(unsigned direction) { return 0x108 + 4 * direction; }
constexpr std::uint64_t input(unsigned direction) { return 0x800 + 0x20 * direction; }
constexpr std::uint64_t output(unsigned direction) { return 0x810 + 0x20 * direction; }

constexpr std::uint32_t kEnable = 1;
constexpr std::uint32_t kFull = 1u << 16;
constexpr std::uint32_t kEmpty = 1u << 17;
constexpr std::uint32_t kOverflow = 1u << 18;
constexpr std::uint32_t kUnderflow = 1u << 19;
// Each direction has a byte of the mask: space is 1 and data 0x10 to the firmware, 0x100 and
// 0x1000 to the host. Together they make kAllSources.
constexpr std::uint32_t spaceSource(unsigned direction) { return 1u << 8 * direction; }
constexpr std::uint32_t dataSource(unsigned direction) { return 0x10u << 8 * direction; }

// Interrupts of the firmware.
constexpr std::uint32_t dataLine(unsigned direction) { return 2 * direction; }
constexpr std::uint32_t spaceLine(unsigned direction) { return 2 * direction + 1; }
// Overflow and underflow alternate: 101 and 102 for the queue to the firmware, 103 and 104 for the
// queue to the host.
constexpr std::uint32_t errorLine(unsigned direction, std::uint32_t error) {
  return InterruptController::line(101 + 2 * direction + (error == kUnderflow));
}

}  // namespace

Mailbox::Mailbox(machine::Machine& machine, InterruptController& interrupts) : interrupts_(interrupts) {
  machine.bus.attach(kFirmwareBase, kSize, firmware_);
  machine.bus.attach(kHostBase, kSize, host_);
  // Taking an interrupt masks its source, so its level falls although the queue has not changed.
  // It rises again only after the firmware clears the mask, if the condition still holds.
  interrupts.onLocalTaken = [this](unsigned line) {
    for (const unsigned direction : {kToFirmware, kToHost}) {
      if (line == dataLine(direction)) firmware_.mask(dataSource(direction));
      if (line == spaceLine(direction)) firmware_.mask(spaceSource(direction));
    }
    update();
  };
}

// Uses the host's registers just as a driver would. The update() at the end of the second write
// reports entries that were already waiting, so none is missed by listening late.
void Mailbox::listen() {
  host_.write(control(kToHost), 4, kEnable);
  host_.write(kMaskClear, 4, dataSource(kToHost));
}

std::optional<Mailbox::Entry> Mailbox::receive() {
  std::deque<Entry>& entries = queues_[kToHost].entries;
  if (entries.empty()) return std::nullopt;
  // Copied before pop() removes it. While more entries remain, pop() leads to onEntry again,
  // before this call has returned.
  const Entry entry = entries.front();
  pop(kToHost);
  return entry;
}

void Mailbox::send(const Entry& entry) { push(kToFirmware, entry); }

std::uint32_t Mailbox::status(Direction direction) const {
  const Queue& queue = queues_[direction];
  // Errors are kept apart from the state of the queue and stay set once they have occurred, while
  // empty and full follow the current number of entries.
  return queue.errors | (queue.entries.empty() ? kEmpty : 0) | (queue.entries.size() == kCapacity ? kFull : 0);
}

void Mailbox::push(Direction direction, const Entry& entry) {
  // The queue stays as it is, and the new entry is dropped.
  if (status(direction) & kFull) return fail(direction, kOverflow);
  queues_[direction].entries.push_back(entry);
  update();
}

// Its highest bits tell how many entries follow.
std::uint64_t Mailbox::pop(Direction direction) {
  std::deque<Entry>& entries = queues_[direction].entries;
  if (entries.empty()) {
    fail(direction, kUnderflow);
    return 0;
  }
  const std::uint64_t endpoint = entries.front().endpoint;
  entries.pop_front();
  // Counted before update() and onRoom, whose callbacks may change the queue. The field starts at
  // bit 53 and stops at 7: with three entries queued, the first pop returns 2 << 53 together with
  // the endpoint.
  const std::uint64_t following = std::min<std::size_t>(entries.size(), 7);
  update();
  if (direction == kToFirmware && onRoom) onRoom();
  return following << 53 | endpoint;
}

void Mailbox::fail(Direction direction, std::uint32_t error) {
  queues_[direction].errors |= error;
  interrupts_.raise(errorLine(direction, error));
}

void Mailbox::update() {
  for (const Direction direction : {kToFirmware, kToHost}) {
    interrupts_.setLevel(InterruptController::localLine(dataLine(direction)), firmware_.hasData(direction));
    interrupts_.setLevel(InterruptController::localLine(spaceLine(direction)), firmware_.hasSpace(direction));
  }
  // This is repeated at each update while data waits and the host's interrupt is open, not just
  // when an entry arrives.
  if (host_.hasData(kToHost) && onEntry) onEntry();
}

bool Mailbox::Registers::hasData(Direction direction) const {
  return enabled_[direction] && !(mailbox_.status(direction) & kEmpty) && !(masked_ & dataSource(direction));
}

bool Mailbox::Registers::hasSpace(Direction direction) const {
  return !(mailbox_.status(direction) & kFull) && !(masked_ & spaceSource(direction));
}

// A queue gives its entries only while it is enabled.
std::uint64_t Mailbox::Registers::read(std::uint64_t offset, unsigned) {
  if (offset == kMaskSet || offset == kMaskClear) return masked_;
  for (const Direction direction : {kToFirmware, kToHost}) {
    const Queue& queue = mailbox_.queues_[direction];
    if (offset == control(direction)) return mailbox_.status(direction) | enabled_[direction];
    if (!enabled_[direction]) continue;
    // Reading the payload leaves the entry in place, and reading the second word removes it. The
    // payload therefore has to be read first. On an empty queue the payload reads 0 without an
    // error, but the second word counts as an underflow.
    if (offset == output(direction)) return queue.entries.empty() ? 0 : queue.entries.front().payload;
    if (offset == output(direction) + 8) return mailbox_.pop(direction);
  }
  return 0;
}

void Mailbox::Registers::write(std::uint64_t offset, unsigned, std::uint64_t value) {
  if (offset == kMaskSet) masked_ |= value & kAllSources;
  if (offset == kMaskClear) masked_ &= ~value;
  for (const Direction direction : {kToFirmware, kToHost}) {
    if (offset == control(direction)) enabled_[direction] = value & kEnable;
    if (offset == input(direction)) firstWord_ = value;
    // The second word completes the entry, so the payload has to be written before it. A side has
    // one firstWord_ for both directions.
    if (offset == input(direction) + 8) mailbox_.push(direction, {firstWord_, static_cast<std::uint32_t>(value)});
  }
  // A write may have changed a mask or an enable bit, which alters the levels without any entry
  // moving.
  mailbox_.update();
}

}  // namespace senshost
