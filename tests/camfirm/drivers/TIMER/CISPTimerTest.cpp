/*
 * Runs the ISP timers on a simulated board and checks their callback times, their external trigger
 * and how they are lent. The bodies run inside a task, where KS_delay lets the time pass in which
 * callbacks arrive. note() logs each call relative to started, so a test sets started just before
 * the timer begins to count.
 */
#include "camfirm/drivers/TIMER/CISPTimer.h"

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "tests/camfirm/BoardTest.h"
#include "tests/camfirm/Printed.h"

namespace {

class TimerTest : public BoardTest {
 protected:
  using Calls = std::vector<std::pair<std::uint64_t, std::uint64_t>>;  // the period's number, and when in 100 µs

  TimerTest() { powerOn(); }

  static void note(std::uint64_t periods, void* test) {
    auto& self = *static_cast<TimerTest*>(test);
    self.calls.emplace_back(periods, (self.machine.clock.now() - self.started) / (kMillisecond / 10));
  }

  Calls calls;
  std::uint64_t started = 0;
};

TEST_F(TimerTest, CallsBackAsOftenAsAskedWhileAnotherRunsOn) {
  inTask([&] {
    CISPTimer* counted = configurator->ISPTimerGet();
    CISPTimer* endless = configurator->ISPTimerGet();
    int ticks = 0;
    EXPECT_EQ(counted->Start(1000, 0, note, this), kFailed);
    endless->Start(
        1'000'000, CISPTimer::kIndefinitely, [](std::uint64_t, void* n) { ++*static_cast<int*>(n); }, &ticks);
    // The second round shows that a timer whose count has run out can be started again.
    for (int round = 0; round < 2; ++round) {
      calls.clear();
      started = machine.clock.now();
      EXPECT_EQ(counted->Start(1'500'000, 3, note, this), 0);
      // Refused because the three periods are still running; the calls checked below must be
      // unaffected.
      EXPECT_EQ(counted->Start(1000, 5, note, this), kFailed);
      KS_delay(0, 10);
      EXPECT_EQ(calls, (Calls{{1, 15}, {2, 30}, {3, 45}}));
    }
    counted->Info(Printed::print);
    EXPECT_NE(Printed::take().find("  started = NO\n  max period [ns] = 4294967295\n  min period [ns] = 42\n"),
              std::string::npos);

    endless->Stop();
    // Two rounds of 10 ms hold 19 or 20 periods of 1 ms.
    EXPECT_NEAR(ticks, 19.5, 0.5);
    const int stoppedAt = ticks;
    KS_delay(0, 5);
    EXPECT_EQ(ticks, stoppedAt);
  });
}

TEST_F(TimerTest, AnArmedTimerWaitsForItsSensor) {
  inTask([&] {
    configurator->ISPTimerGet()->Start(500'000, 1, note, this, CISPTimer::TRIGGER_EXTERNAL, CISPTimer::SOURCE_SENSOR2);
    // Trigger 0 is not the chosen source. Had it started the timer, calls would hold an entry
    // besides the one 500 µs after trigger 2.
    host.chip.timers.trigger(0);
    KS_delay(0, 3);
    started = machine.clock.now();
    host.chip.timers.trigger(2);
    KS_delay(0, 3);
    EXPECT_EQ(calls, (Calls{{1, 5}}));
  });
}

TEST_F(TimerTest, FourCanBeLent) {
  inTask([&] {
    CISPTimer* timers[4];
    for (CISPTimer*& timer : timers) timer = configurator->ISPTimerGet();
    EXPECT_STREQ(timers[3]->Name(), "ISPTimer3");
    // Returning null frees nothing, so the pool stays empty.
    configurator->ISPTimerReturn(nullptr);
    EXPECT_EQ(configurator->ISPTimerGet(), nullptr);
    configurator->ISPTimerReturn(timers[2]);
    EXPECT_EQ(configurator->ISPTimerGet(), timers[2]);
  });
}

}  // namespace
