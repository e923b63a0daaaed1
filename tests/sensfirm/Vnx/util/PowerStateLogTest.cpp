/*
 * Checks how often each power state is entered and how long it lasts. The log writes into an array
 * that the test owns; reset() begins in the default state and counts that as one entry, and
 * report() includes the time of the current state up to now.
 */
#include "sensfirm/Vnx/util/PowerStateLog.h"

#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class PowerStateLogTest : public HubTest {
 protected:
  static constexpr std::uint32_t kLevels[] = {100'000, 20'000, 5'000};

  static std::uint64_t entries(PowerStateLog& log, std::uint32_t state) {
    std::uint64_t count = 0;
    PowerStateLog::report(&log, state, &count);
    return count;
  }
};

TEST_F(PowerStateLogTest, EnteringTheCurrentStateOnlyAddsTime) {
  run([] {
    PowerStateLog::State states[2];
    PowerStateLog log(states);
    log.reset();
    MVK_thread_sleep(1'000);
    // Adds the elapsed time to state 0 without counting another entry, so its count is still 1 at
    // the end.
    log.enterState(0);
    EXPECT_NEAR(states[0].time, 1'000, 100);
    log.enterState(1);
    MVK_thread_sleep(2'000);

    std::uint64_t count = 0;
    EXPECT_NEAR(PowerStateLog::report(&log, 1, &count), 2'000, 100);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(entries(log, 0), 1u);
  });
}

TEST_F(PowerStateLogTest, ADaysTimeIsCounted) {
  run([] {
    // A day in microseconds doesn't fit in 32 bits, so this fails if the time is cut short
    // anywhere.
    constexpr std::uint64_t kDay = 86'400'000'000;
    PowerStateLog::State states[2];
    PowerStateLog log(states);
    log.reset();
    states[0].time = kDay;
    MVK_thread_sleep(1'000);
    std::uint64_t count = 0;
    EXPECT_GE(PowerStateLog::report(&log, 0, &count), kDay + 1'000);
  });
}

TEST_F(PowerStateLogTest, FindsTheStateOfALevel) {
  run([] {
    // 30000 finds 20000, the first level not above it, and so state 1. 1000 is below all levels
    // and gets the last state.
    struct Case {
      std::uint32_t level;
      std::uint32_t state;
    };
    // 150000 would be the default state, which only the level 0 enters.
    for (const Case& each : {Case{0, 0}, {150'000, 2}, {30'000, 1}, {1'000, 2}}) {
      PowerStateLog::State states[3];
      PowerStateLog log(states, kLevels, 0);
      log.reset();
      log.enterStateForLevel(each.level);
      EXPECT_EQ(entries(log, each.state), 1u) << each.level;
      EXPECT_EQ(entries(log, 0), 1u) << each.level;
    }
  });
}

}  // namespace
