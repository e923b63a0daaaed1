#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <deque>
#include <functional>
#include <utility>
#include <vector>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/HwInterrupt.h"
#include "standins/machine/Machine.h"
#include "standins/rtxc/RtxcNative.h"
#include "tests/camfirm/NativeHeap.h"

// Each test runs on a kernel of its own, with the platform's table sizes, ticks of a millisecond in virtual time and
// interrupts open. The test's body is a task that is less urgent than any other, so whatever it wakes runs at once.
//
//   TEST_F(KernelTest, WakesTheReader) {
//     spawn(50, [] { KS_wait(1); ... });
//     interrupt([] { KS_ISRsignal(1); });
//     KS_delay(0, 20);
//   }
class KernelTest : public testing::Test {
 protected:
  static constexpr int kPriority = 1'000'000;
  static constexpr std::uint64_t kMillisecond = machine::Clock::kHz / 1000;
  // A test that waits for ever would only see the ticks go by.
  static constexpr std::uint64_t kLimit = 600'000 * kMillisecond;

  machine::Machine machine;

  KernelTest() {
    rtxc_mailbox_create(128);
    rtxc_partition_create(0);
    rtxc_queue_create(1152);
    rtxc_resource_create(512);
    rtxc_semaphore_create(2048);
    rtxc_signal_create(1536);
    rtxc_task_create(128 + 1);  // the test's body
    rtxc_timer_create(32);
    rtxcinit();
    rtxc::interruptHandler = takeInterrupts;
    current_ = this;
    rtxc::continueAsTask(kPriority);
    tick();
    HwOpenInterrupts();
  }

  ~KernelTest() override { rtxc::forget(); }

  // Starts a task, which is suspended when its body returns.
  long spawn(int priority, std::function<void()> body) {
    bodies_.push_back(std::move(body));
    const long task = KS_alloc_task();
    KS_deftask(task, priority, nullptr, 0, [] { (*static_cast<std::function<void()>*>(KS_inqtask_arg(0)))(); });
    KS_deftask_arg(task, &bodies_.back());
    KS_execute(task);
    return task;
  }

  // Runs the handler in an interrupt: now, or after some milliseconds.
  void interrupt(std::function<void()> handler) {
    raise(std::move(handler));
    if (HwInterruptsOpen()) HwOpenInterrupts();
  }
  void interruptAfter(unsigned milliseconds, std::function<void()> handler) {
    machine.clock.after(milliseconds * kMillisecond, [this, handler = std::move(handler)] { raise(handler); });
  }

 private:
  void raise(std::function<void()> handler) {
    handlers_.push_back(std::move(handler));
    machine.setInterruptLine(true);
  }

  void tick() {
    if (machine.clock.now() > kLimit) {
      std::fprintf(stderr, "the test still runs after ten minutes of device time\n");
      std::abort();
    }
    machine.clock.after(kMillisecond, [this] {
      raise(KS_ISRtick);
      tick();
    });
  }

  static std::uint64_t* takeInterrupts(std::uint64_t* frame) {
    current_->machine.setInterruptLine(false);
    for (const auto& handler : std::exchange(current_->handlers_, {})) handler();
    return KS_ISRexit(frame);
  }

  inline static KernelTest* current_ = nullptr;
  std::deque<std::function<void()>> bodies_;  // they don't move
  std::vector<std::function<void()>> handlers_;
};
