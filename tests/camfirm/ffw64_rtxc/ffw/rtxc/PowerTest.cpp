/*
 * Suspends the booted firmware through a script and starts it again, once with a periodic timer
 * running and once with it stopped. The hook notes 0 on the way down and 1 on the way back, so
 * `modes` shows which half has been reached, and `periods` shows whether the timer ticks.
 */
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CTimerManager.h"
#include "tests/camfirm/BootedTest.h"

namespace {

class PowerTest : public BootedTest {
 protected:
  static void hook(void* modes, int mode) { static_cast<std::vector<int>*>(modes)->push_back(mode); }
  static void count(std::uint64_t, void* counter) { ++*static_cast<int*>(counter); }

  std::vector<int> modes;
  int periods = 0;
};

TEST_F(PowerTest, GoesOnWhereItWasSuspended) {
  boot();
  CTimerManager& timer = *environment->GPTimerGet(0);
  firmware([&] {
    environment->SuspendHookSet(hook, &modes);
    timer.Start(1'000'000, CTimerManager::kIndefinitely, count, &periods);
  });
  for (const bool running : {true, false}) {
    if (!running) firmware([&] { timer.Stop(); });
    modes.clear();
    begin([&] { environment->Suspend(); });
    ASSERT_EQ(script("gpr 0 0\n"
                     "register 0x22B140008 u64 0x3ff\n"
                     "wait 5ms gpr(0) == ready\n"
                     "expect register(0x22B140008, 8) == 0x1ff\n"),
              "");
    EXPECT_EQ(modes, std::vector{0});
    periods = 0;
    script("run 20ms\n");
    EXPECT_EQ(periods, 0);

    ASSERT_EQ(script("gpr 7 1\nrestart\nwait 5ms gpr(7) == ready\n"), "log: ------- Resumed -------\n");
    end();
    EXPECT_EQ(modes, (std::vector{0, 1}));
    // Ten milliseconds bring more than eight periods only if the timer was running before.
    script("run 10ms\n");
    EXPECT_EQ(timer.IsStarted(), running);
    EXPECT_EQ(periods > 8, running);
  }
  firmware([&] { timer.Stop(); });
}

}  // namespace
