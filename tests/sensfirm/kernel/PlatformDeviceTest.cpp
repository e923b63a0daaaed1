/*
 * Tests that the platform's devices come through a sleep without losing time or messages. The
 * tests suspend and resume by hand with interrupts disabled, change the simulated hardware in
 * between, and check the effects once interrupts are back on.
 */
#include "hardware/GenericTimer.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"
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
    // Clears the timer's control register as the loss of power would. Resuming has to set it up
    // again, or the callback would not come.
    machine().bus.write(GenericTimer::Control(0), 4, 0);
    MVK_dev_control(&_mvk_platform, MVK_DEV_RESUME, 8);
    MVK_interrupts_restore(enabled);

    // Outlasts the 5000 of the timer, which also has to stay alive on this stack until it has
    // expired.
    MVK_delay_us(6000);
    EXPECT_NEAR(expired - start, 5000, 20);
  });
}

TEST_F(PlatformDeviceTest, TheMailboxIsHeardAfterASleepThatItInterrupted) {
  run([] {
    MVK_mbi_start(0, true);
    host().chip.mailbox.onEntry = nullptr;  // the host doesn't read by itself
    const MVK_mailbox_entry entry{1, 7, 0};
    // Fills the outbox until a send without waiting is refused, so that the thread below blocks in
    // its own.
    while (MVK_dev_call(&_mvk_outbox, MVK_MAILBOX_SEND, &entry, 0) == MVK_ST_OK) {
    }
    static bool sent = false;
    spawn(kMainPriority + 1,
          [&] { sent = MVK_dev_call(&_mvk_outbox, MVK_MAILBOX_SEND, &entry, MVK_MBI_FOREVER) == MVK_ST_OK; });

    const bool enabled = MVK_interrupts_disable();
    host().messages.send(7, 42);
    // Makes room in the outbox while interrupts are off. Both this and the new message are thus
    // still unnoticed when the sleep begins, and resuming must not lose either.
    host().chip.mailbox.receive();
    MVK_dev_control(&_mvk_platform, MVK_DEV_SUSPEND, 8);
    MVK_dev_control(&_mvk_platform, MVK_DEV_RESUME, 8);
    MVK_interrupts_restore(enabled);

    std::uint64_t payload = 0;
    EXPECT_EQ(MVK_mbi_receive(MVK_mbi_endpoint(0, 7), &payload, 100), MVK_ST_OK);
    EXPECT_EQ(payload, 42u);
    EXPECT_TRUE(sent);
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
    // Awake for 30,050 of 40,050, which is just over 75 percent. A sleeping thread still counts as
    // time awake.
    EXPECT_EQ(MVK_platform_awake_percent(), 75u);
  });
}

}  // namespace
