#include "tests/emulator/Sample.h"

#include <bit>

#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"
#include "hardware/HwInterrupt.h"

namespace sample {
namespace {

constexpr std::uint32_t kMillisecond = GenericTimer::kHz / 1000;
volatile unsigned interrupts = 0;

void startTimer(unsigned timer, std::uint32_t ticks) {
  HwWrite32(GenericTimer::Value(timer), ticks);
  HwWrite32(GenericTimer::Control(timer), GenericTimer::kEnable);
}

void accessAllWidths() {
  HwWrite64(kReport, 0x8877'6655'4433'2211);
  HwWrite8(kReport, HwRead8(kReport + 7));
  HwWrite16(kReport, HwRead16(kReport + 6));
  HwWrite32(kReport, HwRead32(kReport + 4));
}

void waitForTimers() {
  const std::uint64_t start = HwRead64(GenericTimer::kCounter);
  for (unsigned round = 1; round <= 3; ++round) {
    startTimer(round % 2, round * kMillisecond);
    while (interrupts < round) HwWaitForInterrupt();
    HwWrite64(kReport, HwRead64(GenericTimer::kCounter) - start);
  }
}

// A masked interrupt ends the wait and is taken when interrupts are opened.
void waitMasked() {
  HwMaskInterrupts();
  startTimer(0, kMillisecond);
  HwWaitForInterrupt();
  HwWrite32(kReport, interrupts);
  HwOpenInterrupts();
  HwWrite32(kReport, interrupts);
}

// Gives other bits if the interrupts in between spoil a floating-point register or a processor rounds differently.
void computeUnderInterrupts() {
  double sum = 0;
  for (unsigned i = 1; i <= 100; ++i) {
    sum += 1.0 / i;
    startTimer(1, 1);
  }
  HwWrite64(kReport, std::bit_cast<std::uint64_t>(sum));
}

}  // namespace

void run() {
  interrupts = 0;
  HwOpenInterrupts();
  accessAllWidths();
  waitForTimers();
  waitMasked();
  computeUnderInterrupts();
  HwWrite32(kDone, interrupts);
  for (;;) HwWaitForInterrupt();
}

void interrupt() {
  const std::uint32_t timer = HwRead32(kPending);
  HwWrite32(GenericTimer::Control(timer - 1), 0);
  HwWrite32(kAcknowledge, timer);
  interrupts = interrupts + 1;
}

}  // namespace sample
