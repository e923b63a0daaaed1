/*
 * Checks the devices that keep the processor, the AP and memory awake by counting their users.
 * Requests show up as bits in one register, while memory also needs time to wake, which the cases
 * set through wakeTicks. Users may wait for it, ask for a callback or poll it. While memory is
 * held, a transient section of the memory controller is open, and the last release closes it. Two
 * watchdogs panic when memory is held too long or too often.
 */
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"

#include "sensfirm/kernel/MVK_mc.h"
#include "sensfirm/kernel/MVK_mc_transient.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/ConnectedTest.h"

namespace {

constexpr std::uint64_t kRequests = 0x2'4A81'0100;
constexpr std::int64_t kSecond = 1'000'000;

class ForceWakeupTest : public KernelTest {
 protected:
  static inline MVK_device* const cpu = &_mvk_force_cpu;
  static inline MVK_device* const ap = &_mvk_force_ap;
  static inline MVK_device* const dram = &_mvk_force_dram;

  static std::uint32_t requests() { return machine().bus.read(kRequests, 4); }
  static void hold(std::int64_t us) {
    MVK_dev_control(dram, MVK_FORCE_ASSERT);
    MVK_thread_sleep(us);
    MVK_dev_control(dram, MVK_FORCE_RELEASE);
  }

  void openDevices() override {
    KernelTest::openDevices();
    MVK_device* parent = nullptr;
    // Each device gets the one before it as its parent, so they must be initialised in this order.
    for (MVK_device* device : {cpu, ap, dram}) {
      EXPECT_EQ(MVK_dev_control(device, MVK_DEV_INIT, parent), MVK_ST_OK);
      parent = device;
    }
    MVK_mc_transient_end();  // the host sleeps
  }
};

TEST_F(ForceWakeupTest, ADomainIsHeldUntilItsLastUserReleasesIt) {
  runToPanic("Unbalanced force_wakeup_deassert", [] {
    // The second request only raises the count; the register keeps its 2.
    for (const std::uint32_t expected : {2u, 2u}) {
      MVK_dev_control(ap, MVK_FORCE_ASSERT);
      EXPECT_EQ(requests(), expected);
    }
    MVK_dev_control(cpu, MVK_FORCE_ASSERT);
    MVK_dev_control(ap, MVK_FORCE_RELEASE);
    // The processor adds bit 4 to the 2 of the AP, which is still held once.
    EXPECT_EQ(requests(), 6u);
    MVK_dev_control(ap, MVK_FORCE_RELEASE);
    EXPECT_EQ(requests(), 4u);
    // The third release for two requests. Users are counted per device, so the processor's request
    // doesn't cover it.
    MVK_dev_control(ap, MVK_FORCE_RELEASE);
  });
}

TEST_F(ForceWakeupTest, WaitsUntilMemoryIsAwake) {
  run([] {
    host().chip.memoryPower.wakeTicks = 200 * machine::Clock::kTicksPerMicrosecond;
    const std::uint64_t start = microseconds();
    EXPECT_EQ(MVK_dev_control(dram, MVK_FORCE_ASSERT_SYNC), MVK_ST_OK);
    EXPECT_GE(microseconds() - start, 200u);
    EXPECT_EQ(MVK_dev_control(dram, MVK_FORCE_IS_AWAKE), MVK_ST_OK);
    EXPECT_TRUE(_mvk_mc_is_transient_open());
    // Memory is awake already, but this still counts as a second user and needs its own release.
    EXPECT_EQ(MVK_dev_control(dram, MVK_FORCE_ASSERT_SYNC), MVK_ST_OK);
    MVK_dev_control(dram, MVK_FORCE_RELEASE);
    MVK_dev_control(dram, MVK_FORCE_RELEASE);
    EXPECT_EQ(MVK_dev_control(dram, MVK_FORCE_IS_AWAKE), MVK_ST_NOT_READY);
    EXPECT_FALSE(_mvk_mc_is_transient_open());
  });
}

TEST_F(ForceWakeupTest, CallsBackOnceMemoryIsAwake) {
  run([] {
    static int calls = 0;
    MVK_force_wakeup_request request{[](void*) { ++calls; }, nullptr, {}, nullptr};
    host().chip.memoryPower.wakeTicks = 120 * machine::Clock::kTicksPerMicrosecond;
    MVK_dev_control(dram, MVK_FORCE_ASSERT_ASYNC, &request);
    // Memory needs 120 us, so 90 are too few for the callback.
    MVK_thread_sleep(90);
    EXPECT_EQ(calls, 0);
    MVK_thread_sleep(1000);
    EXPECT_EQ(calls, 1);
    MVK_dev_control(dram, MVK_FORCE_RELEASE);

    // Nobody waits any longer when it would be awake.
    MVK_dev_control(dram, MVK_FORCE_ASSERT_ASYNC, &request);
    // Released before memory is awake: the callback must be dropped, along with the timer that
    // polls for it.
    MVK_dev_control(dram, MVK_FORCE_RELEASE);
    MVK_thread_sleep(1000);
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(_mvk_mc_is_transient_open());
    std::uint64_t deadline;
    EXPECT_EQ(MVK_timer_next_deadline(&deadline), MVK_ST_EMPTY) << "it still looks for the memory";
  });
}

// A crash may happen while others use the memory.
TEST_F(ForceWakeupTest, TheDirectFormLeavesWhatOthersHold) {
  run([] {
    MVK_dev_control(dram, MVK_FORCE_ASSERT_SYNC);
    // The direct form must not disturb the count. With another user the request outlives the
    // direct release; without one, as further down, it ends with it.
    MVK_dev_control(dram, MVK_FORCE_ASSERT_SYNC, {}, MVK_FORCE_DIRECT);
    MVK_dev_control(dram, MVK_FORCE_RELEASE, {}, MVK_FORCE_DIRECT);
    EXPECT_EQ(MVK_dev_control(dram, MVK_FORCE_IS_ASSERTED), MVK_ST_OK);
    MVK_dev_control(dram, MVK_FORCE_RELEASE);
    MVK_dev_control(dram, MVK_FORCE_ASSERT_SYNC, {}, MVK_FORCE_DIRECT);
    MVK_dev_control(dram, MVK_FORCE_RELEASE, {}, MVK_FORCE_DIRECT);
    EXPECT_EQ(MVK_dev_control(dram, MVK_FORCE_IS_ASSERTED), MVK_ST_NOT_READY);
    EXPECT_FALSE(_mvk_mc_is_transient_open());
  });
}

TEST_F(ForceWakeupTest, RefusesToWaitForWhatShowsNoStatus) {
  run([] {
    // Starts at 1 so that the 0 below shows it was written despite the failure.
    std::uint32_t status = 1;
    EXPECT_EQ(MVK_dev_control(cpu, MVK_FORCE_STATUS, 0, &status), MVK_ST_FAILED);
    EXPECT_EQ(status, 0u);
    EXPECT_EQ(MVK_dev_control(cpu, MVK_FORCE_ASSERT_SYNC), MVK_ST_FAILED);
    // A refused request must not leave its bit set.
    EXPECT_EQ(requests(), 0u);
  });
}

TEST_F(ForceWakeupTest, AWatchdogEndsALongHold) {
  runToPanic("DRAM wdog (on > 10000ms)", [] {
    // After this rest the 9 seconds are below the limit of 10, and as 9 of 29 also below half of
    // the time, so neither watchdog acts.
    MVK_thread_sleep(20 * kSecond);
    hold(9 * kSecond);
    // The 11 seconds that follow pass only because the watchdog is off; the same hold panics once
    // it is on again.
    MVK_dev_control(dram, MVK_FORCE_WATCHDOG, 0);
    hold(11 * kSecond);
    MVK_dev_control(dram, MVK_FORCE_WATCHDOG, 1);
    hold(11 * kSecond);
  });
}

TEST_F(ForceWakeupTest, AWatchdogLimitsTheShareOfTime) {
  runToPanic("DRAM wdog (duty cycle > 50%)", [] {
    hold(kSecond);
    MVK_thread_sleep(40 * kSecond);
    // Each hold stays under 10 seconds, so only the share matters. Counted from the first hold,
    // four make 37 of 77 seconds, or 48%; the fifth makes 46 of 86, or 53%.
    for (int i = 0; i < 4; ++i) hold(9 * kSecond);
    EXPECT_FALSE(_mvk_halt.reason);
    hold(9 * kSecond);
  });
}

using HostMemoryTest = ConnectedTest;

// The firmware goes on while the host sleeps, so its own state says nothing about the memory.
TEST_F(HostMemoryTest, IsAwakeAtOnceOnlyWhileTheHostIs) {
  run([] {
    host().chip.memoryPower.wakeTicks = 200 * machine::Clock::kTicksPerMicrosecond;
    connect();
    MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_ASSERT);
    // Awake at once in spite of the 200 us set above, because the connected host already keeps
    // memory on.
    EXPECT_EQ(MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_IS_AWAKE), MVK_ST_OK);
    MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_RELEASE);

    setHostState(Management::kRetention);
    MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_ASSERT);
    EXPECT_EQ(MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_IS_AWAKE), MVK_ST_NOT_READY);
    // Longer than the 200 us that memory now really needs to wake.
    MVK_thread_sleep(300);
    EXPECT_EQ(MVK_dev_control(MVK_force_wakeup_dram, MVK_FORCE_IS_AWAKE), MVK_ST_OK);
  });
}

}  // namespace
