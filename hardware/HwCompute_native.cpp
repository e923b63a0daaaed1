// The preset late has the firmwares call the function at the end of this file at each of their basic blocks. So
// computing takes time, and an interrupt may come nearly anywhere, elsewhere with each seed.

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "hardware/HwLine_native.h"
#include "standins/machine/Machine.h"
#include "standins/senshost/BusTime.h"

namespace {

using machine::Clock;
using machine::Machine;

constexpr unsigned kMostBlocks = 64;  // between two looks at the clock
constexpr std::uint64_t kBurstTicks = 25 * Clock::kHz / 1000;
constexpr unsigned kBurstSlowdown = 20;

std::uint64_t setting(const char* name, std::uint64_t otherwise) {
  const char* text = std::getenv(name);
  return text ? std::strtoull(text, nullptr, 0) : otherwise;
}

std::uint64_t randomState = setting("LATE_SEED", 1);
const std::uint64_t blockNanoseconds = setting("LATE_BLOCK", 10);
const std::uint64_t burstInterval = setting("LATE_BURSTS", 0) * Clock::kHz / 1000;  // given in milliseconds; 0 for none

// This file is linked only where computing takes time, and there buses do, too.
const std::uint64_t busWordTicks = senshost::busWordTicks = setting("LATE_BUS", 5) * Clock::kTicksPerMicrosecond;

bool inBurst(std::uint64_t now) { return burstInterval && now % burstInterval + kBurstTicks >= burstInterval; }

void passTimeOf(std::uint64_t blocks) {
  static std::uint64_t rest = 0;  // of a tick, in units of 1 / kHz nanoseconds
  Clock& clock = Machine::current().clock;
  rest += blocks * blockNanoseconds * (inBurst(clock.now()) ? kBurstSlowdown : 1) * Clock::kHz;
  std::uint64_t ticks = rest / 1'000'000'000;
  rest %= 1'000'000'000;
  while (ticks) {
    const std::uint64_t passing = std::min(ticks, clock.next() - clock.now());
    HwFirmwareRuns = false;
    clock.advance(passing);
    HwFirmwareRuns = true;
    HwTakeInterrupts();
    ticks -= passing;
  }
}

}  // namespace

extern "C" void __sanitizer_cov_trace_pc() {
  static unsigned blocks = 0;  // since the last look
  static unsigned next = kMostBlocks;
  if (++blocks < next) return;
  const unsigned passed = std::exchange(blocks, 0);
  randomState = randomState * 6364136223846793005 + 1442695040888963407;
  next = 1 + (randomState >> 32) % kMostBlocks;
  if (HwFirmwareRuns) passTimeOf(passed);
}
