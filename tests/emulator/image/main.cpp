#include <cstdlib>
#include <cstring>
#include <utility>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/Hw.h"
#include "hardware/HwInterrupt.h"
#include "standins/rtxc/selftest/SelfTest.h"
#include "tests/emulator/Sample.h"

namespace {

// Not cleared at start: shows that a restart keeps the memory.
std::uint32_t starts = 100;

struct Buffer {
  Buffer() {
    for (std::size_t i = 0; i < sizeof bytes; ++i) bytes[i] = i;
  }

  // True if what was put from `to` on is there, and everything else is untouched.
  template <typename Expected>
  bool holds(std::size_t to, std::size_t size, Expected expected) const {
    for (std::size_t i = 0; i < sizeof bytes; ++i)
      if (bytes[i] != (i - to < size ? expected(i - to) : i)) return false;
    return true;
  }

  alignas(8) std::uint8_t bytes[64];
};

// Every alignment and overlap of small copies; answers how many came out wrong.
std::uint32_t checkCopies() {
  const Buffer original;
  std::uint32_t wrong = 0;
  for (std::size_t to = 0; to < 20; ++to)
    for (std::size_t size = 0; size < 40; ++size) {
      Buffer set;
      std::memset(set.bytes + to, 0xa5, size);
      wrong += !set.holds(to, size, [](std::size_t) { return std::size_t{0xa5}; });
      for (std::size_t from = 0; from < 20; ++from) {
        const auto moved = [from](std::size_t i) { return from + i; };
        Buffer copy;
        std::memcpy(copy.bytes + to, original.bytes + from, size);
        wrong += !copy.holds(to, size, moved);
        Buffer overlap;
        std::memmove(overlap.bytes + to, overlap.bytes + from, size);
        wrong += !overlap.holds(to, size, moved);
      }
    }
  return wrong;
}

void report(const char* text) { HwWrite64(sample::kReport, reinterpret_cast<std::uint64_t>(text)); }

void (*raised)() = nullptr;

void interrupt(void (*handler)()) {
  raised = handler;
  HwWrite32(sample::kRaise, 1);
}

// Reports the name of each failed test and the expectation that it missed.
void testKernel() {
  rtxc_mailbox_create(100);
  rtxc_queue_create(100);
  rtxc_resource_create(100);
  rtxc_semaphore_create(1000);
  rtxc_task_create(100);
  rtxc_timer_create(32);
  rtxcinit();
  HwOpenInterrupts();
  for (const rtxc::SelfTest& test : rtxc::selfTests())
    if (const char* missed = runSelfTest(test, interrupt)) {
      report(test.name);
      report(missed);
    }
}

void obey(std::uint32_t order) {
  switch (order) {
    case sample::kRun:
      sample::run();
      break;
    case sample::kCheckCopies:
      return HwWrite32(sample::kReport, checkCopies());
    case sample::kTestKernel:
      return testKernel();
    case sample::kAbort:
      std::abort();
    case sample::kComputeForEver:
      for (;;) asm volatile("");
    case sample::kPairedAccess:
      asm volatile("stp wzr, wzr, [%0]" : : "r"(sample::kReport) : "memory");
      break;
    case sample::kJumpIntoRegisters:
      return reinterpret_cast<void (*)()>(sample::kDevice)();
    case sample::kEndEmulator:
      asm volatile("mov x0, #0x18\n\thlt #0xf000" : : : "x0", "memory");
  }
}

}  // namespace

extern "C" void imageMain(std::uint64_t argument) {
  HwWrite32(sample::kReport, ++starts);
  HwWrite64(sample::kReport, argument);
  obey(HwRead32(sample::kOrder));
  HwWrite32(sample::kDone, 1);
  for (;;) HwWaitForInterrupt();
}

extern "C" std::uint64_t* irqc(std::uint64_t* frame) {
  if (raised) {
    HwWrite32(sample::kAcknowledge, 1);
    std::exchange(raised, nullptr)();
  } else {
    sample::interrupt();
  }
  return KS_ISRexit(frame);
}
