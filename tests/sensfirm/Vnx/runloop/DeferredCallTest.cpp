#include "sensfirm/Vnx/board/DRAMAccess.h"
#include "sensfirm/Vnx/runloop/DRAMRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

constexpr std::uint64_t kWakeUs = 1'000;

int retained = 0;

bool isMemoryHeld() { return MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_IS_ASSERTED) == MVK_ST_OK; }

std::string called;

void note(void* name) {
  EXPECT_EQ(MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_IS_AWAKE), MVK_ST_OK);
  EXPECT_EQ(retained, 1);
  called += static_cast<const char*>(name);
}

void call(const char* name, bool releaseAfter = true) {
  Vnx_deferred_call(note, const_cast<char*>(name), releaseAfter);
}

class DeferredCallTest : public HubTest {
 protected:
  static RunLoop* prepare() {
    host().chip.memoryPower.wakeTicks = kWakeUs * machine::Clock::kTicksPerMicrosecond;
    MVK_dev_control(MVK_force_wakeup_dram, MVK_DEV_INIT);
    RunLoop* main = RunLoop::create("main", nullptr, 1024, 20);
    Vnx_deferred_init(main);
    return main;
  }
  static void expectReleased() {
    EXPECT_FALSE(isMemoryHeld());
    EXPECT_EQ(retained, 0);
    EXPECT_EQ(countAwakeHolds(), 0);
  }
};

TEST_F(DeferredCallTest, RunsOnceMemoryIsAwake) {
  run([] {
    prepare();
    call("a");
    call("dropped");
    EXPECT_EQ(countAwakeHolds(), 1);
    EXPECT_EQ(called, "");
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "a");
    expectReleased();
    call("b");
    MVK_thread_sleep(1'000'000);
    EXPECT_EQ(called, "ab");
    EXPECT_EQ(DRAMRunLoopEventSource::timeouts, 0u);
  });
}

TEST_F(DeferredCallTest, MemoryMayBeHeldUntilCancelled) {
  run([] {
    prepare();
    call("a", false);
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(retained, 1);
    call("b");
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "a");
    Vnx_deferred_cancel();
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "ab");
    expectReleased();
  });
}

TEST_F(DeferredCallTest, ACancelledCallDoesNotBlockTheNext) {
  run([] {
    prepare();
    call("a");
    Vnx_deferred_cancel();
    expectReleased();
    call("b");
    MVK_thread_sleep(2 * kWakeUs);
    EXPECT_EQ(called, "b");
    Vnx_deferred_call([](void*) { Vnx_deferred_cancel(); }, nullptr, false);
    MVK_thread_sleep(2 * kWakeUs);
    expectReleased();
  });
}

// The run loop that cancels may interrupt the thread that calls.
TEST_F(DeferredCallTest, ACallCanBeCancelledAtAnyMoment) {
  for (std::uint64_t moment = 1; moment < 20; ++moment) {
    run([&] {
      TimerRunLoopEventSource cancellation;
      cancellation.init(
          [](void*) {
            Vnx_deferred_cancel();
            return false;
          },
          nullptr);
      prepare()->addEventSource(&cancellation);
      cancellation.start(moment, 0);
      call("a");
      MVK_thread_sleep(2 * kWakeUs);
      expectReleased();
      call("b");
      MVK_thread_sleep(2 * kWakeUs);
      EXPECT_TRUE(called.ends_with("b")) << moment;
      expectReleased();
    });
  }
}

}  // namespace

[[gnu::weak]] void DRAMAccess::retain() { ++retained; }
[[gnu::weak]] void DRAMAccess::release() { --retained; }
