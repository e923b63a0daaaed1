#include "hardware/GenericTimer.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/PlatformTest.h"

namespace {

using PlatformDeviceTest = PlatformTest;

TEST_F(PlatformDeviceTest, ATimerSurvivesASleepThatResetsTheDecrementer) {
  run([] {
    static std::uint64_t expired = 0;
    MVK_timer timer;
    timer.callback = [](void*) { expired = microseconds(); };
    const std::uint64_t start = microseconds();
    MVK_timer_start(&timer, 5000);

    const bool enabled = MVK_interrupts_disable();
    MVK_dev_control(&_mvk_platform, MVK_DEV_SUSPEND, 8);
    machine().bus.write(GenericTimer::Control(0), 4, 0);
    MVK_dev_control(&_mvk_platform, MVK_DEV_RESUME, 8);
    MVK_interrupts_restore(enabled);

    MVK_delay_us(6000);
    EXPECT_NEAR(expired - start, 5000, 20);
  });
}

TEST_F(PlatformDeviceTest, CountsTheTimeAwake) {
  run([] {
    EXPECT_EQ(MVK_platform_awake_percent(), 100u);
    MVK_thread_sleep(30'050);
    const bool enabled = MVK_interrupts_disable();
    MVK_platform_suspend(9);
    MVK_delay_us(10'000);
    MVK_platform_resume(9);
    MVK_interrupts_restore(enabled);
    EXPECT_EQ(MVK_platform_awake_percent(), 75u);
  });
}

}  // namespace
