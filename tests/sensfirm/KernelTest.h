#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <functional>
#include <string>
#include <utility>

#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "standins/machine/GenericTimerModel.h"
#include "standins/machine/Machine.h"
#include "standins/machine/NativeProcessor.h"
#include "tests/sensfirm/TestInterruptController.h"

// Runs test bodies on a freshly started kernel:
//
//   TEST_F(KernelTest, Sleeps) {
//     run([] {
//       MVK_thread_sleep(100);
//       EXPECT_GE(microseconds(), 100u);
//     });
//   }
//
// The body is the thread "main" of priority 15; asBootCode() comes before that. Each runs in a process of its own, so
// the firmware's variables are as after a reset, and what the body changes outside is lost: put expectations inside.
class KernelTest : public testing::Test {
 protected:
  static constexpr std::uint32_t kMainPriority = 15;

  void run(const std::function<void()>& body) {
    asBootCode([&] {
      becomeMain();
      body();
    });
  }

  // The body must stop the kernel with a text that contains this one.
  void runToPanic(const std::string& text, const std::function<void()>& body) {
    panic_ = text;
    run([&] {
      body();
      ADD_FAILURE() << "no panic: " << text;
    });
    panic_.clear();
  }

  void asBootCode(const std::function<void()>& body) {
    std::fflush(nullptr);
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (!child) {
      simulate(body);
      std::fflush(nullptr);
      _exit(HasFailure());
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "the expectations above failed, or the process died";
  }

  static void becomeMain() {
    MVK_interrupts_restore(true);
    ASSERT_NE(MVK_thread_create(
                  "main", [](void*) {}, nullptr, nullptr, 0, kMainPriority),
              MVK_THREAD_NONE);
  }

  // A thread that runs the body once and then stays suspended.
  static MVK_thread* spawn(std::uint32_t priority, std::function<void()> body) {
    constexpr std::size_t kStackBytes = 1024;
    const auto entry = [](void* context) {
      (*static_cast<std::function<void()>*>(context))();
      MVK_thread_control(nullptr, MVK_THREAD_STATE, MVK_THRSTATE_SUSPENDED);
    };
    auto* kept = new std::function<void()>(std::move(body));
    return MVK_thread_create("test", entry, kept, nullptr, kStackBytes, priority);
  }

  // Runs the handler as an interrupt, after so many microseconds.
  static void interruptAfter(std::uint64_t us, std::function<void()> handler) {
    static std::function<void()> kept;
    kept = std::move(handler);
    MVK_interrupt_set_handler(
        kLine, [](void*) { kept(); }, nullptr);
    MVK_interrupt_enable(kLine);
    machine().clock.after(us * machine::Clock::kTicksPerMicrosecond, [] { interrupts().raise(kLine); });
  }

  static std::uint64_t microseconds() { return MVK_timebase_get_us(MVK_timebase); }

  // For the body.
  static machine::Machine& machine() { return machine::Machine::current(); }
  static TestInterruptController& interrupts() {
    return *static_cast<TestInterruptController*>(MVK_interrupt_controller);
  }

 private:
  static constexpr MVK_interrupt_id kLine = MVK_peripheral_interrupt(127);
  static constexpr std::uint64_t kLimit = 3600 * machine::Clock::kHz;

  void simulate(const std::function<void()>& body) {
    static const std::function<void()>* entry;
    static bool done;
    entry = &body;
    done = false;

    machine::Machine machine;
    TestInterruptController controller(machine);
    machine::GenericTimerModel timer(machine, [&](unsigned) { controller.raise(MVK_PHYSICAL_TIMER_INTERRUPT); });
    machine::NativeProcessor processor([] {
      (*entry)();
      done = true;
      for (;;) HwRead64(GenericTimer::kCounter);
    });
    machine.attach(processor);

    MVK_arch_start();
    MVK_interrupt_controller = &controller;
    MVK_timebase = &_mvk_counter;
    MVK_decrementer = &_mvk_cpu_timer;
    MVK_dev_control(MVK_timebase, MVK_DEV_INIT);
    MVK_dev_control(MVK_decrementer, MVK_DEV_INIT);
    const bool stopped = machine.run(kLimit, [] { return done || _mvk_halt.reason; });
    EXPECT_TRUE(stopped) << "every thread waits for something that never comes";
    const std::string text = _mvk_halt.text;
    EXPECT_TRUE(panic_.empty() ? text.empty() : text.find(panic_) != text.npos) << "panic: " << text;
  }

  std::string panic_;
};
