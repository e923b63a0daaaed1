#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformTimerManager.h"

#include <vector>

#include "tests/camfirm/ffw64_rtxc/ffw/rtxc/InterruptTest.h"

namespace {

constexpr std::uint32_t kMs = 1'000'000;  // in nanoseconds
constexpr std::uint32_t kShortest = 100;
constexpr std::uint32_t kLongest = 1'000 * kMs;

class CPlatformTimerManagerTest : public InterruptTest {
 protected:
  CPlatformTimerManager timer{"GPTimer0", nullptr, kShortest, kLongest, 106, false};

  // Milliseconds since the start of the test at which the timer called.
  std::vector<std::uint64_t> calls;
  std::uint64_t iterations = 0;
  static void call(std::uint64_t iteration, void* test) {
    auto& self = *static_cast<CPlatformTimerManagerTest*>(test);
    EXPECT_EQ(iteration, ++self.iterations);
    self.calls.push_back(self.machine.clock.now() / kMillisecond);
  }
  static void startAnew(std::uint64_t, void* test) {
    auto& self = *static_cast<CPlatformTimerManagerTest*>(test);
    self.timer.Stop();
    EXPECT_EQ(self.timer.Start(20 * kMs, 1, call, test), 0);
  }
};

TEST_F(CPlatformTimerManagerTest, CallsAsOftenAsAskedAndStops) {
  EXPECT_EQ(timer.Start(5 * kMs, 3, call, this), 0);
  EXPECT_TRUE(timer.IsStarted());
  KS_delay(0, 50);
  EXPECT_EQ(calls, (std::vector<std::uint64_t>{5, 10, 15}));
  EXPECT_FALSE(timer.IsStarted());
  EXPECT_NE(timer.Start(), 0);

  iterations = 0;
  EXPECT_EQ(timer.Start(kShortest, 1, call, this), 0) << "the shortest period ends before the start returns";
  KS_delay(0, 1);
  EXPECT_FALSE(timer.IsStarted());
}

TEST_F(CPlatformTimerManagerTest, KeepsPeriodsThatDontDivideASecond) {
  timer.Start(700 * kMs, CTimerManager::kIndefinitely, call, this);
  KS_delay(0, 2200);
  EXPECT_EQ(calls, (std::vector<std::uint64_t>{700, 1400, 2100}));
}

TEST_F(CPlatformTimerManagerTest, GoesOnAfterAStop) {
  timer.Start(10 * kMs, 3, call, this);
  KS_delay(0, 15);
  timer.Stop();
  KS_delay(0, 50);
  EXPECT_EQ(iterations, 1u);
  EXPECT_EQ(timer.Start(), 0);
  KS_delay(0, 50);
  EXPECT_EQ(iterations, 3u);
}

TEST_F(CPlatformTimerManagerTest, ACallbackMayStartItAnew) {
  timer.Start(10 * kMs, 1, startAnew, this);
  KS_delay(0, 100);
  EXPECT_EQ(calls, std::vector<std::uint64_t>{30});
  EXPECT_FALSE(timer.IsStarted());
}

TEST_F(CPlatformTimerManagerTest, RefusesWhatItCannotDo) {
  EXPECT_EQ(timer.Start(), ~0);
  EXPECT_EQ(timer.Start(kMs, 0, call, this), ~0);
  EXPECT_EQ(timer.Start(kShortest - 1, 1, call, this), ~0);
  EXPECT_EQ(timer.Start(kLongest + 1, 1, call, this), ~0);
  EXPECT_EQ(timer.PeriodSet(kLongest + 1), ~0);
  timer.Start(kMs, CTimerManager::kIndefinitely, call, this);
  EXPECT_EQ(timer.Start(kMs, 1, call, this), ~0);
  EXPECT_EQ(timer.PeriodSet(kMs), ~0);
}

TEST_F(CPlatformTimerManagerTest, CountsTheTimeSinceItsStart) {
  timer.Start(30 * kMs, CTimerManager::kIndefinitely, call, this);
  for (const std::uint64_t ms : {10, 20, 40, 100}) {
    KS_delay(0, static_cast<long>(ms - machine.clock.now() / kMillisecond));
    EXPECT_NEAR(timer.CountsToMs(timer.CountGet()), ms, 1);
  }
}

TEST_F(CPlatformTimerManagerTest, DrivesTheKernelsTicks) {
  CPlatformTimerManager tick("RTOSTimer", nullptr, kShortest, kLongest, 105, true);
  EXPECT_EQ(CTimerManager::rtosInstance, &tick);
  EXPECT_EQ(tick.Start(kMs, 1, call, this), ~0);
  EXPECT_EQ(tick.PeriodSet(2 * kMs), 0);
  EXPECT_EQ(rtxc_timer_convert_ms_to_ticks(10), 5u);
  EXPECT_EQ(tick.PeriodSet(kMs), 0);
  EXPECT_EQ(rtxc_timer_convert_ms_to_ticks(10), 10u);
  EXPECT_EQ(tick.Start(), 0);
  KS_delay(0, 100);
  EXPECT_NEAR(machine.clock.now() / kMillisecond, 50, 2) << "the test has a tick of its own";
}

}  // namespace
