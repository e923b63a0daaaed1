#include "standins/camhost/InterruptController.h"

#include "hardware/GenericTimer.h"

namespace camhost {
namespace {

constexpr std::uint64_t kBase = 0x2'2B40'0000;
constexpr std::uint64_t kSize = 0x5000;
constexpr std::uint64_t kEvent = 0x81c;  // reading takes the next one
constexpr std::uint64_t kMaskSet = 0xa00;
constexpr std::uint64_t kMaskClear = 0xa80;
constexpr std::uint64_t kMaskWords = 0x10;
constexpr std::uint64_t kTimerMask = 0xc10;
constexpr std::uint64_t kTimerAcknowledge = 0xc18;  // unmasks as well
constexpr std::uint64_t kTimerWords = 8;
constexpr std::uint64_t kTimerBit = 2;
constexpr std::uint64_t kMailboxMaskSet = 0x4100;
constexpr std::uint64_t kMailboxMaskClear = 0x4104;
constexpr std::uint64_t kMailboxBits[] = {0x10, 0x1, 0x1000, 0x100};

constexpr unsigned kLines = 104;
constexpr unsigned kFirstTimer = 105;
constexpr unsigned kFirstMailbox = 107;

constexpr std::uint64_t event(std::uint64_t kind, std::uint64_t source) { return kind << 16 | source; }
constexpr std::uint64_t kExternal = 1;
constexpr std::uint64_t kMailbox = 4;
constexpr std::uint64_t kTimer = 7;
constexpr std::uint64_t kTimerSources[] = {1, 9};

// Doorbells and the ISP timers' status words keep these lines raised.
constexpr bool staysRaised(unsigned interrupt) { return interrupt >= 4 && interrupt < 12; }

}  // namespace

InterruptController::InterruptController(machine::Machine& machine)
    : machine_(machine), timers_(machine, [this](unsigned timer) { raise(kFirstTimer + timer); }) {
  masked_.set();
  machine.bus.attach(kBase, kSize, *this);
}

bool InterruptController::exists(std::uint64_t interrupt) { return interrupt < kInterrupts && interrupt != kLines; }

void InterruptController::raise(unsigned interrupt) {
  pending_.set(interrupt);
  update();
}

void InterruptController::lower(unsigned interrupt) {
  pending_.reset(interrupt);
  update();
}

std::uint64_t InterruptController::read(std::uint64_t offset, unsigned bytes) {
  if (offset == kEvent) return nextEvent();
  if (offset - kMaskSet < kMaskWords) return (masked_ >> (offset - kMaskSet) * 8 & Interrupts(0xffffffff)).to_ullong();
  return Cells::read(offset, bytes);
}

void InterruptController::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  if (offset - kMaskSet < kMaskWords) masked_ |= lines(offset - kMaskSet, value);
  if (offset - kMaskClear < kMaskWords) masked_ &= ~lines(offset - kMaskClear, value);
  if (offset == kMailboxMaskSet) masked_ |= mailboxes(value);
  if (offset == kMailboxMaskClear) masked_ &= ~mailboxes(value);
  if (offset - kTimerMask < kTimerWords && value & kTimerBit) masked_.set(kFirstTimer + (offset - kTimerMask) / 4);
  if (offset - kTimerAcknowledge < kTimerWords && value & kTimerBit) acknowledgeTimer((offset - kTimerAcknowledge) / 4);
  update();
  Cells::write(offset, bytes, value);
}

InterruptController::Interrupts InterruptController::lines(std::uint64_t offset, std::uint64_t value) {
  constexpr std::uint64_t kLinesOfLastWord = (std::uint64_t{1} << kLines % 32) - 1;
  const bool last = offset / 4 == kLines / 32;
  return Interrupts(last ? value & kLinesOfLastWord : value) << offset * 8;
}

InterruptController::Interrupts InterruptController::mailboxes(std::uint64_t value) {
  Interrupts result;
  for (unsigned i = 0; i < std::size(kMailboxBits); ++i) result[kFirstMailbox + i] = value & kMailboxBits[i];
  return result;
}

// Delivery masks a line or mailbox until the firmware opens it again; a timer is silent until it is started again.
std::uint64_t InterruptController::nextEvent() {
  const Interrupts open = pending_ & ~masked_;
  const auto interrupt = static_cast<unsigned>(open._Find_first());
  if (interrupt == kInterrupts) return 0;
  const bool isTimer = interrupt == kFirstTimer || interrupt == kFirstTimer + 1;
  if (!staysRaised(interrupt)) pending_.reset(interrupt);
  if (!isTimer) masked_.set(interrupt);
  update();
  if (isTimer) return event(kTimer, kTimerSources[interrupt - kFirstTimer]);
  return interrupt < kLines ? event(kExternal, interrupt) : event(kMailbox, interrupt - kFirstMailbox);
}

void InterruptController::acknowledgeTimer(unsigned timer) {
  constexpr std::uint32_t kRunOut = GenericTimer::kEnable | GenericTimer::kExpired;
  const std::uint64_t control = machine_.bus.read(GenericTimer::Control(timer), 4);
  masked_.reset(kFirstTimer + timer);
  pending_[kFirstTimer + timer] = (control & kRunOut) == kRunOut;
}

}  // namespace camhost
