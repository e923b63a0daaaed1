/*
 * Gathers single events, lasting levels and expired timers into one set of pending sources, less
 * the masked ones, and holds the processor's interrupt line up while that set isn't empty. The
 * firmware reads one register to take the highest pending source. Whatever changes events, levels
 * or masks must end in update(), or the processor's line goes stale.
 */
#include "standins/senshost/InterruptController.h"

#include <cstdio>
#include <cstdlib>

#include "hardware/GenericTimer.h"

namespace senshost {
namespace {

constexpr std::uint64_t kTake = 0x81c;
constexpr std::uint64_t kTriggerSet = 0x900;
constexpr std::uint64_t kTriggerClear = 0x980;
constexpr std::uint64_t kMaskSet = 0xa00;
constexpr std::uint64_t kMaskClear = 0xa80;
constexpr std::uint64_t kLineBytes = 0x10;  // 128 bits
constexpr std::uint64_t kTimerControl = 0xc00;
constexpr std::uint64_t kTimerMaskSet = 0xc10;
constexpr std::uint64_t kTimerMaskClear = 0xc18;
constexpr std::uint64_t kTimerBytes = 8;  // a word for each
constexpr std::uint64_t kTimerBit = 2;

constexpr std::uint32_t kTimers[] = {0x70001, 0x70009};

}  // namespace

InterruptController::InterruptController(machine::Machine& machine)
    : machine_(machine), timers_(machine, [this](unsigned) { update(); }) {
  machine.bus.attach(kBase, kSize, *this);
}

// Gives a source its place in the bit sets: 0x10005 becomes 5 and 0x40002 becomes 130. Any other
// identifier, also that of a timer, aborts.
unsigned InterruptController::index(std::uint32_t identifier) {
  const unsigned number = identifier & 0xffff;
  if (identifier == line(number) && number < kFirstLocal) return number;
  if (identifier == localLine(number) && number < kFirstTimer - kFirstLocal) return kFirstLocal + number;
  std::fprintf(stderr, "no interrupt source has the identifier %#x\n", identifier);
  std::abort();
}

void InterruptController::raise(std::uint32_t identifier) {
  events_.set(index(identifier));
  update();
}

void InterruptController::setLevel(std::uint32_t identifier, bool raised) {
  levels_[index(identifier)] = raised;
  update();
}

InterruptController::Sources InterruptController::pending() {
  // Compared for equality below, so a timer with any further control bit set isn't pending.
  constexpr std::uint64_t kRunOut = GenericTimer::kEnable | GenericTimer::kExpired;
  Sources raised = events_ | levels_;
  for (unsigned i = 0; i < std::size(kTimers); ++i)
    raised[kFirstTimer + i] = machine_.bus.read(GenericTimer::Control(i), 4) == kRunOut;
  return raised & ~masked_;
}

std::uint64_t InterruptController::takeHighest() {
  const Sources candidates = pending();
  // One more than the source's index, so that 0 can mean none. The search goes down from the top:
  // timers come before local sources, and these before peripherals' lines.
  unsigned source = kSources;
  while (source && !candidates[source - 1]) --source;
  if (!source) return 0;
  --source;
  // Taking uses up an event but not a level. Lines and timers are therefore masked too, or a
  // lasting cause would be pending again at once; the firmware clears the mask when it is ready
  // for the next.
  events_.reset(source);
  if (source >= kFirstTimer) {
    masked_.set(source);
    return kTimers[source - kFirstTimer];
  }
  if (source < kFirstLocal) {
    masked_.set(source);
    return line(source);
  }
  // Nothing is masked here, so a local source whose level lasts stays pending unless this callback
  // sees to it.
  if (onLocalTaken) onLocalTaken(source - kFirstLocal);
  return localLine(source - kFirstLocal);
}

std::uint64_t InterruptController::read(std::uint64_t offset, unsigned bytes) {
  if (offset == kTake) {
    const std::uint64_t taken = takeHighest();
    // The source just taken may have been the last one, and then the line must fall.
    update();
    return taken;
  }
  // Both banks read as the current mask. An offset below a bank wraps around to a huge number and
  // so fails the one comparison.
  for (const std::uint64_t bank : {kMaskSet, kMaskClear})
    if (offset - bank < kLineBytes) return (masked_ >> (offset - bank) * 8 & Sources(0xffffffff)).to_ullong();
  for (const std::uint64_t bank : {kTimerMaskSet, kTimerMaskClear})
    if (offset - bank < kTimerBytes) return masked_[kFirstTimer + (offset - bank) / 4] ? kTimerBit : 0;
  return Cells::read(offset, bytes);
}

void InterruptController::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  const auto lines = [&](std::uint64_t bank) {
    return offset - bank < kLineBytes ? Sources(value) << (offset - bank) * 8 : Sources();
  };
  const auto timer = [&](std::uint64_t bank) {
    return offset - bank < kTimerBytes && value & kTimerBit ? Sources(1) << (kFirstTimer + (offset - bank) / 4)
                                                            : Sources();
  };
  // A line triggered by the firmware is a level, and stays until it is cleared the same way.
  levels_ = (levels_ | lines(kTriggerSet)) & ~lines(kTriggerClear);
  masked_ |= lines(kMaskSet) | timer(kTimerMaskSet);
  masked_ &= ~(lines(kMaskClear) | timer(kTimerMaskClear) | timer(kTimerControl));  // switching one on opens it
  Cells::write(offset, bytes, value);
  update();
}

}  // namespace senshost
