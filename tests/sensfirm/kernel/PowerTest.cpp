/*
 * Drives the kernel's power states with a simulated host and checks which changes the registered
 * handlers are told of, and in what order. Handlers append to one shared string, told, which a
 * test clears after connecting when the first change up doesn't matter to it. A test registers its
 * handlers, connects, then lets the processor sleep or has the host ask for a state. Its own
 * thread then sleeps, which gives the kernel time to act and, without holds, is also what makes
 * the processor idle.
 */
#include "sensfirm/kernel/MVK_power.h"

#include "sensfirm/kernel/MVK_mgmt.h"
#include "sensfirm/kernel/MVK_power_handlers.h"
#include "sensfirm/kernel/MVK_power_record.h"
#include "sensfirm/kernel/MVK_power_state.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/ConnectedTest.h"

namespace {

std::string told;  // "1:16>9 " for each change that the first handler was told of

// The number is a template argument so that each instance is a plain function without context.
// Several can be registered with a null context and still be told apart in the string.
template <int kNumber>
void record(void*, std::uint32_t from, std::uint32_t to) {
  told += std::to_string(kNumber) + ':' + std::to_string(from) + '>' + std::to_string(to) + ' ';
}

class PowerTest : public ConnectedTest {
 protected:
  // From here on the processor sleeps whenever it can.
  static void letSleep() { MVK_power_keep_awake(false); }
};

TEST_F(PowerTest, HandlersAreToldUpwardsInOrderAndDownwardsInReverse) {
  run([] {
    MVK_power_register_handler(record<1>, nullptr);
    MVK_power_register_handler(record<2>, nullptr);
    MVK_power_register_handler(record<3>, nullptr);
    connect();
    EXPECT_EQ(told, "1:1>16 2:1>16 3:1>16 ");
    told.clear();
    // The host's codes are not the numbers that handlers see: 0x10 arrives as a change from 16 to
    // 10. That is downwards, so the handler registered last is told first.
    host().management.requestState(0x10);
    MVK_thread_sleep(1000);
    EXPECT_EQ(told, "3:16>10 2:16>10 1:16>10 ");
    EXPECT_EQ(host().management.reported, 0x10u);
  });
}

TEST_F(PowerTest, TheProcessorSleepsWhileNobodyNeedsIt) {
  run([] {
    MVK_power_register_handler(record<1>, nullptr);
    connect();
    told.clear();
    MVK_thread_sleep(10'000);
    EXPECT_EQ(told, "");
    // Until letSleep() the processor stays up even when no thread can run, so 10'000 microseconds
    // of idling leave the share at 100 percent and told empty.
    EXPECT_EQ(MVK_platform_awake_percent(), 100u);

    letSleep();
    const std::uint64_t start = microseconds();
    MVK_thread_sleep(3'000'000);
    // The time slept must count although the processor was suspended in between; the timed sleep
    // ends within 200 microseconds of its 3'000'000.
    EXPECT_NEAR(microseconds() - start, 3'000'000, 200);
    EXPECT_EQ(told, "1:16>9 1:9>16 ");
    EXPECT_EQ(MVK_power_suspend_count(), 1u);
    EXPECT_EQ(MVK_power_system_state(), MVK_POWER_ON);
    EXPECT_LT(MVK_platform_awake_percent(), 5u);

    // Giving back once too often must not be counted. If it were, the hold taken next would only
    // make up for it, the processor would sleep again, and told would not stay empty.
    MVK_power_keep_awake(false);  // there is no hold left to give back
    MVK_power_keep_awake(true);
    told.clear();
    MVK_thread_sleep(10'000);
    EXPECT_EQ(told, "");
  });
}

TEST_F(PowerTest, AHoldEndsTheWayIntoTheIdleSleep) {
  run([] {
    static bool hold = true;
    MVK_power_register_handler(record<1>, nullptr);
    MVK_power_register_handler(
        [](void*, std::uint32_t from, std::uint32_t to) {
          record<2>(nullptr, from, to);
          // Takes the hold on the first way down only, from the handler in the middle. At that
          // moment handlers 3 and 2 know of the idle state and handler 1 doesn't.
          if (to == MVK_POWER_IDLE && std::exchange(hold, false)) MVK_power_keep_awake(true);
        },
        nullptr);
    MVK_power_register_handler(record<3>, nullptr);
    connect();
    told.clear();
    letSleep();
    MVK_thread_sleep(10'000);
    // Only those who were told of the way down are told of the way back, now upwards: 2, then 3.
    // Handler 1 hears nothing, and no suspend is counted.
    EXPECT_EQ(told, "3:16>9 2:16>9 2:9>16 3:9>16 ");
    EXPECT_EQ(MVK_power_suspend_count(), 0u);
  });
}

TEST_F(PowerTest, TheHostCanHoldTheProcessorAwake) {
  run([] {
    MVK_power_register_handler(record<1>, nullptr);
    connect();
    host().management.keepAwake(true);
    // Lets the host's request arrive before the firmware gives up its own hold; otherwise the
    // processor could fall asleep in between.
    settle();
    letSleep();
    told.clear();
    MVK_thread_sleep(10'000);
    EXPECT_EQ(told, "");
    host().management.keepAwake(false);
    MVK_thread_sleep(10'000);
    EXPECT_EQ(told, "1:16>9 1:9>16 ");
  });
}

TEST_F(PowerTest, AThreadThatBecomesReadyOnTheWayIntoTheIdleSleepRunsFirst) {
  run([] {
    static std::uint64_t woken = 0;
    std::uint64_t ran = 0;
    spawn(10, [&] {
      MVK_thread_wait(&woken, [] { return woken; });
      ran = microseconds();
    });
    MVK_power_register_handler(
        [](void*, std::uint32_t, std::uint32_t to) {
          // The check of woken limits this to the first way into the idle state. Later ones, after
          // the thread has run, must not move the time that ran is compared with.
          if (to != MVK_POWER_IDLE || woken) return;
          woken = microseconds();
          MVK_thread_wake(&woken);
        },
        nullptr);
    connect();
    letSleep();
    MVK_thread_sleep(10'000);
    // Had the processor gone to sleep first, the thread would have run late in the 10'000
    // microseconds rather than within 100 of being woken.
    EXPECT_NEAR(ran, woken, 100);
  });
}

TEST_F(PowerTest, TheHostWakesTheProcessorForItsOwnChanges) {
  run([] {
    MVK_power_register_host_handler(record<1>, nullptr);
    connect();
    EXPECT_EQ(told, "1:1>16 ");
    told.clear();
    // Set after connecting, so the first change up isn't recorded for it.
    _mvk_host_transition_hook = record<0>;
    letSleep();
    // Comes while the processor is asleep. The acknowledgement is checked 1'000 microseconds
    // later, well before the sleeping thread would wake the processor by itself.
    after(5'000, [] { host().management.setState(0x201); });
    after(6'000, [] { EXPECT_EQ(host().management.acknowledged, 0x201u); });
    MVK_thread_sleep(10'000);
    // The hook runs before the handler with the change itself and again after it with the new
    // state on both sides, 8>8. No 16>9 appears, as the idle sleep is not told to handlers of the
    // host's changes.
    EXPECT_EQ(told, "0:16>8 1:16>8 0:8>8 ");
  });
}

// The endpoints close, and are open again when the hello has been answered.
TEST_F(PowerTest, ADeepSleepIsReportedAndEndsInTheStateBefore) {
  run([] {
    constexpr MVK_mbi_endpoint_id kAccel = MVK_mbi_endpoint(0, 7);
    constexpr MVK_mbi_endpoint_id kCrashlog = MVK_mbi_endpoint(0, MVK_ENDPOINT_CRASHLOG);
    host().messages.serve(7, [](std::uint64_t) {});
    MVK_power_register_handler(
        [](void*, std::uint32_t from, std::uint32_t to) {
          record<1>(nullptr, from, to);
          // Trying to send from within the handler shows when the endpoint closes and opens. It
          // must still be open when the way down is told, and open again before the way up is
          // told.
          told += MVK_mbi_send(kAccel, 0, 0) == MVK_ST_OK ? "open " : "closed ";
        },
        nullptr);
    connect();
    for (const std::uint32_t code : {Management::kRetention, 1u}) {
      told.clear();
      host().management.requestState(code);
      powerCycleAfter(50'000);
      // Looks in the middle of the sleep, 10'000 microseconds before power returns. The crash
      // log's endpoint stays ready in the retention state alone, the other endpoint in neither.
      after(40'000, [code] {
        EXPECT_EQ(host().management.reported, code);
        EXPECT_FALSE(MVK_mbi_is_ready(kAccel));
        EXPECT_EQ(MVK_mbi_is_ready(kCrashlog), code == Management::kRetention);
      });
      MVK_thread_sleep(60'000);
      const std::string state = code == 1 ? "3" : "8";
      EXPECT_EQ(told, "1:16>" + state + " open 1:" + state + ">16 open ");
      EXPECT_EQ(host().management.reported, Management::kAwake);
      EXPECT_EQ(MVK_power_system_state(), MVK_POWER_ON);
    }
    EXPECT_EQ(MVK_power_resume_count(), 2u);
  });
}

TEST_F(PowerTest, AContextThatWasSavedForNothingIsForgotten) {
  run([] {
    _mvk_power_states.retains_context = false;
    connect();
    letSleep();
    MVK_thread_sleep(10'000);
    EXPECT_EQ(MVK_power_suspend_count(), 1u);
    // The suspend is counted, so a context was saved, but the processor came back without having
    // lost it. A marker left in place would claim a saved context that no longer matches the
    // running system.
    EXPECT_NE(_mvk_power.marker, MVK_POWER_SAVED);
  });
}

TEST_F(PowerTest, AnUnknownStateStopsTheKernel) {
  // A code without a matching state turns into state 0, so the panic text names 0 and not 0x77.
  runToPanic("Invalid power state: 0", [] {
    connect();
    host().management.requestState(0x77);
    MVK_thread_sleep(1000);
  });
}

}  // namespace
