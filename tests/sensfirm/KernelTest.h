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
#include "sensfirm/kernel/MVK_start.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/senshost/Host.h"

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
// Devices and the host's side are reached through host(); PlatformTest.h also has the mailbox open, ConnectedTest.h
// a host that is awake.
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
    runToHalt(MVK_HALT_PANIC, body);
    panic_.clear();
  }
  void runToHalt(MVK_halt_reason reason, const std::function<void()>& body) {
    halt_ = reason;
    run([&] {
      body();
      ADD_FAILURE() << "the kernel goes on";
    });
    halt_ = 0;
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
    after(us, [] { host().chip.interrupts.raise(kLine); });
  }

  // Something that happens outside the processor.
  static void after(std::uint64_t us, std::function<void()> event) {
    machine().clock.after(us * machine::Clock::kTicksPerMicrosecond, std::move(event));
  }

  // The processor's power goes and comes back, with its memory kept.
  static void powerCycleAfter(std::uint64_t us) {
    after(us, [] { powerCycled_ = true; });
  }

  static std::uint64_t microseconds() { return MVK_timebase_get_us(MVK_timebase); }

  // For the body.
  static machine::Machine& machine() { return machine::Machine::current(); }
  static senshost::Host& host() { return *host_; }

  // What must be open before threads can run.
  virtual void openDevices() {
    MVK_interrupt_controller = &_mvk_icu;
    MVK_timebase = &_mvk_counter;
    MVK_decrementer = &_mvk_cpu_timer;
    for (MVK_device* device : {MVK_interrupt_controller, MVK_timebase, MVK_decrementer})
      MVK_dev_control(device, MVK_DEV_INIT);
  }

 private:
  static constexpr MVK_interrupt_id kLine = MVK_peripheral_interrupt(127);
  static constexpr std::uint64_t kLimit = 3600 * machine::Clock::kHz;

  void simulate(const std::function<void()>& body) {
    static std::function<void()> entry;
    static bool done;
    entry = [&] {
      MVK_arch_start();
      openDevices();
      body();
    };
    done = false;

    machine::Machine machine;
    senshost::Host host(machine);
    host_ = &host;
    machine::NativeProcessor processor(
        [] {
          entry();
          done = true;
          for (;;) HwRead64(GenericTimer::kCounter);
        },
        MVK_restart);
    machine.attach(processor);

    const auto run = [&] { return machine.run(kLimit, [] { return done || _mvk_halt.reason || powerCycled_; }); };
    bool stopped = run();
    while (std::exchange(powerCycled_, false)) {
      processor.restart();
      stopped = run();
    }
    EXPECT_TRUE(stopped) << "every thread waits for something that never comes";
    EXPECT_EQ(_mvk_halt.reason, halt_);
    const std::string text = _mvk_halt.text;
    EXPECT_TRUE(panic_.empty() ? text.empty() : text.find(panic_) != text.npos) << "panic: " << text;
  }

  std::string panic_;
  std::uint32_t halt_ = 0;
  static inline senshost::Host* host_;
  static inline bool powerCycled_ = false;
};
