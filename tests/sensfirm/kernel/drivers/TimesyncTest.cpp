/*
 * Checks how a timesync device repairs the kernel's time after sleep from a second counter. Each
 * row sets the kernel's time to one second, suspends, sets it to zero as sleep would, moves the
 * source and resumes with the same state.
 */
#include "sensfirm/kernel/drivers/MVK_timesync.h"

#include "sensfirm/kernel/MVK_power.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using TimesyncTest = KernelTest;

// The kernel's timebase loses its time in sleep, another one goes on.
TEST_F(TimesyncTest, SetsTheTimeForwardFromASourceThatNeverSleeps) {
  run([] {
    constexpr std::uint64_t kSecond = 1'000'000;
    constexpr std::uint32_t kAbsolute = 0;
    struct {
      std::uint32_t mode;
      std::uint32_t state;
      std::uint64_t source_after;
      // Absolute mode takes the source's time, 5 s, unless that is behind the time at suspend.
      // Relative mode adds what the source gained, 1 + 5 = 6 s, but in MVK_POWER_RETENTION_8 only
      // the 1 s comes back.
      std::uint64_t expected;
    } const cases[] = {
        {kAbsolute, MVK_POWER_IDLE, 5 * kSecond, 5 * kSecond},
        {kAbsolute, MVK_POWER_IDLE, 0, 1 * kSecond},  // never backwards
        {MVK_TIMESYNC_RELATIVE, MVK_POWER_IDLE, 5 * kSecond, 6 * kSecond},
        {MVK_TIMESYNC_RELATIVE, MVK_POWER_RETENTION_8, 5 * kSecond, 1 * kSecond},
    };
    for (const auto& row : cases) {
      MVK_counter_device source = _mvk_counter;
      MVK_timesync_device device{
          {MVK_timesync_methods, 0, 0, 0}, &source, nullptr, row.mode, nullptr, nullptr, 0, 0, 0, 0};
      MVK_timebase_apply_us(MVK_timebase, kSecond);
      EXPECT_EQ(MVK_dev_control(&device, MVK_DEV_INIT), MVK_ST_OK);
      MVK_timebase_apply_us(MVK_timebase, kSecond);
      MVK_dev_control(&device, MVK_DEV_SUSPEND, row.state);
      MVK_timebase_apply_us(MVK_timebase, 0);
      MVK_timebase_apply_us(&source, row.source_after);
      MVK_dev_control(&device, MVK_DEV_RESUME, row.state);
      // Both clocks keep running during the calls, hence the 2 milliseconds of tolerance.
      EXPECT_NEAR(microseconds(), row.expected, 2000) << row.mode << ' ' << row.state << ' ' << row.source_after;
    }
  });
}

}  // namespace
