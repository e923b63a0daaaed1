#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <sstream>
#include <string>

#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwMMU.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/Hw.h"
#include "standins/camhost/HostCommands.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/rtxc/RtxcNative.h"
#include "standins/script/CoreCommands.h"
#include "tests/camfirm/NativeHeap.h"

// The framework, booted against its host. The test's body is outside the firmware: it has the host act by a script, and
// the firmware by functions, which run in its least urgent task.
//
//   TEST_F(BootedTest, Echoes) {
//     boot();
//     firmware([&] { echo = new CEcho(...); });
//     EXPECT_EQ(script("command STOP 12\n"), "IO: 0x1 status 0\n");
//     firmware([&] { delete echo; });
//   }
class BootedTest : public testing::Test {
 protected:
  BootedTest() {
    current_ = this;
    machine.attach(processor_);
    addCoreCommands(interpreter_, machine);
    addHostCommands(interpreter_, machine, host);
    host.restart = [this] { processor_.restart(); };
    script("bootinfo heapsize 0\n");  // the heap outlives the host's memory
  }

  // The environment goes as it came, and leaves the heap as it was.
  ~BootedTest() override {
    if (environment) {
      firmware([this] { delete static_cast<CObject*>(environment); });
      EXPECT_EQ(heap_space_allocated(), heapBefore_);
    }
    rtxc::forget();
  }

  void boot() {
    host.handshake.start();
    EXPECT_TRUE(machine.run(kLimit, [this] { return environment != nullptr; }));
  }

  void firmware(std::function<void()> work) {
    begin(std::move(work));
    end();
  }

  // For work that sleeps or waits for other tasks, which the idle context must not. It gets a task of its own.
  void inTask(std::function<void()> work) {
    constexpr int kPriority = 60;
    bool done = false;
    std::function<void()> body = [&] {
      work();
      done = true;
      CTaskPool::instance->Terminate(0);
    };
    const auto entry = [] { (*static_cast<std::function<void()>*>(KS_inqtask_arg(0)))(); };
    begin([&] { CTaskPool::instance->Spawn("Test", kPriority, 4096, entry, &body, true); });
    EXPECT_TRUE(machine.run(kLimit, [&] { return done && !work_; }));
  }

  // For work that waits for what the host does in between.
  void begin(std::function<void()> work) { work_ = std::move(work); }
  void end() {
    EXPECT_TRUE(machine.run(kLimit, [this] { return !work_; }));
  }

  // The transcript, or the error that ended the script.
  std::string script(const std::string& commands) {
    transcript_.str("");
    std::istringstream lines(commands);
    try {
      interpreter_.run(lines, "script");
    } catch (const script::Error& error) {
      return error.what();
    }
    return transcript_.str();
  }

  machine::Machine machine;
  CPlatformEnvironment* environment = nullptr;

 private:
  static constexpr std::uint64_t kLimit = 10 * machine::Clock::kHz;

  static void run() {
    BootedTest& test = *current_;
    _ffwMMUInit(false);  // its tables stay
    test.heapBefore_ = heap_space_allocated();
    test.environment = CPlatformEnvironment::Create(20, nullptr, false, false, false);
    for (;;) {
      HwWaitForInterrupt();
      if (!test.work_) continue;
      test.work_();
      test.work_ = nullptr;
    }
  }

  inline static BootedTest* current_ = nullptr;
  std::ostringstream transcript_;
  machine::NativeProcessor processor_{run, reset};
  script::Interpreter interpreter_{transcript_};
  std::function<void()> work_;
  std::uint64_t heapBefore_ = 0;

 protected:
  camhost::Host host{machine, transcript_};
};
