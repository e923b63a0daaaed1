#include "tests/camfirm/KernelTest.h"

#include <string>

#include "camfirm/ffw64_rtxc/kernel/CpuStop.h"
#include "hardware/Hw.h"

namespace {

constexpr long kSemaphore = 1;
constexpr std::uint64_t kRegister = 0x2'0000'0000;

TEST_F(KernelTest, DeviceTimePassesWhileTheFirmwareWaits) {
  KS_delay(0, 5000);
  EXPECT_EQ(machine.clock.now() / kMillisecond, 5000u);
}

TEST_F(KernelTest, InterruptsReachABusyTask) {
  bool done = false;
  spawn(50, [&] {
    KS_wait(kSemaphore);
    done = true;
  });
  interruptAfter(3, [] { KS_ISRsignal(kSemaphore); });
  while (!done) HwRead32(kRegister);
  EXPECT_EQ(machine.clock.now() / kMillisecond, 3u);
}

TEST_F(KernelTest, InterruptsWaitForTheTaskThatMaskedThem) {
  std::string order;
  spawn(50, [&] {
    KS_wait(kSemaphore);
    order += 't';
  });
  HwMaskInterrupts();
  interrupt([&] {
    KS_ISRsignal(kSemaphore);
    order += 'i';
  });
  HwWaitForInterrupt();
  order += '-';
  HwOpenInterrupts();
  EXPECT_EQ(order, "-it");
}

TEST_F(KernelTest, SwitchTakesInterruptsThatTheLastTaskHeldBack) {
  std::string order;
  spawn(50, [&] {
    KS_wait(kSemaphore);
    order += 't';
  });
  HwMaskInterrupts();
  interrupt([&] { order += 'i'; });
  KS_signal(kSemaphore);
  EXPECT_EQ(order, "it");
}

TEST_F(KernelTest, FailedAssertionStopsItsTaskOnly) {
  const long task = spawn(50, [] { CpuStop(); });
  KS_delay(0, 1);
  EXPECT_EQ(rtxc_task_state(task), rtxc_task_state(spawn(50, [] { KS_suspend(0); })));
}

TEST_F(KernelTest, WatermarkTellsHowDeepTheStackWasUsed) {
  char stack[1024];
  const long task = KS_alloc_task();
  KS_deftask(task, 50, stack, sizeof(stack), [] {});
  EXPECT_EQ(rtxc_task_stack_watermark(task), 0u);
  stack[1000] = stack[600] = 0;
  EXPECT_EQ(rtxc_task_stack_watermark(task), 424u);
}

}  // namespace
