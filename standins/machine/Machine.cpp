/*
 * Lets simulated time pass only through the processor's calls. run() sets a deadline and a
 * condition and resumes the processor; each access or wait advances the clock and pauses the
 * processor once either is met.
 */
#include "standins/machine/Machine.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace machine {

Machine* Machine::current_ = nullptr;

void Machine::pass() {
  clock.advance(kAccessTicks);
  if (processor_ && finished()) processor_->pause();
}

std::uint64_t Machine::read(std::uint64_t address, unsigned bytes) {
  ++reads;
  const std::uint64_t value = bus.read(address, bytes);
  pass();
  return value;
}

void Machine::write(std::uint64_t address, unsigned bytes, std::uint64_t value) {
  ++writes;
  bus.write(address, bytes, value);
  pass();
}

void Machine::waitForInterrupt() {
  if (interruptLine_) return pass();  // a stopped core, with interrupts masked, waits in a loop
  while (!interruptLine_) {
    // Jumps straight to the next event, but not past the deadline, so that run() gets control back
    // in time.
    const std::uint64_t next = std::min(clock.next(), deadline_);
    if (next == Clock::kNever) {
      std::fprintf(stderr, "the firmware waits for an interrupt that nothing can raise\n");
      std::abort();
    }
    clock.advanceTo(next);
    if (processor_ && finished()) processor_->pause();
  }
}

bool Machine::run(std::uint64_t ticks, const std::function<bool()>& until) {
  if (until && until()) return true;
  deadline_ = clock.now() + ticks;
  until_ = until;
  processor_->resume();
  deadline_ = Clock::kNever;
  until_ = nullptr;
  // Asked again, because the deadline may have ended the run; without a condition the answer is
  // true.
  return !until || until();
}

}  // namespace machine
