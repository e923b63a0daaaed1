/*
 * Checks that suspend returns twice for each call, first nonzero so that the caller cuts the
 * power, then zero once reset has run.
 */
#include "camfirm/ffw64_rtxc/board/StartUp.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "hardware/Hw.h"
#include "standins/machine/NativeProcessor.h"

namespace {

constexpr std::uint64_t kHostRegister7 = 0x2'2BAA'411C;

std::vector<int> log;

// What lies deeper on the stack is gone when power comes back.
[[gnu::noinline]] void powerOff() {
  // Volatile keeps the compiler from dropping the writes.
  volatile char scratch[1000];
  std::fill_n(scratch, sizeof scratch, 0);
  log.push_back(1);
  for (;;) HwWaitForInterrupt();
}

void sleepOnce() {
  const volatile int kept[] = {7, 8};
  suspended = 1;
  if (suspend()) powerOff();
  log.push_back(static_cast<int>(suspended));
  log.insert(log.end(), std::begin(kept), std::end(kept));
}

void sleepAgainAndAgain() {
  for (;;) sleepOnce();
}

TEST(StartUpTest, SuspendReturnsAgainWhenPowerIsBack) {
  machine::Machine machine;
  machine.bus.write(kHostRegister7, 4, 1);
  machine::NativeProcessor processor(sleepAgainAndAgain, reset);
  machine.attach(processor);
  // The first run ends in powerOff, having logged 1. After a restart suspended reads 0, the kept
  // values are intact, and the loop goes on to the next powerOff.
  for (const std::vector<int>& expected : {std::vector{1}, {0, 7, 8, 1}, {0, 7, 8, 1}}) {
    log.clear();
    machine.run(1000);
    EXPECT_EQ(log, expected);
    processor.restart();
  }
}

}  // namespace
