/*
 * Checks the software timers that share one hardware decrementer, and the conversions between
 * microseconds and ticks. Callbacks append their names to a common string, which shows both order
 * and number of calls. The kernel has to keep the decrementer set for the earliest deadline and
 * stop it when no timer is left, so several cases query the device after starting or cancelling
 * timers.
 */
#include "sensfirm/kernel/MVK_timer.h"

#include "sensfirm/kernel/MVK_decrementer.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

std::string order;  // of callbacks

class TimerTest : public KernelTest {
 protected:
  // The callback captures nothing, as it must convert to a plain function pointer; the name
  // travels through the context instead.
  static MVK_timer timer(const char* name) {
    MVK_timer made;
    made.callback = [](void* context) { order += static_cast<const char*>(context); };
    made.context = const_cast<char*>(name);
    return made;
  }
  // The device reports the remaining ticks with MVK_ST_OK only while it counts, so the status
  // alone answers the question.
  static bool decrementerRuns() {
    std::uint64_t ticks;
    return MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_REMAINING, &ticks) == MVK_ST_OK;
  }
};

TEST_F(TimerTest, RunsInOrderOfDeadlineThenOfArming) {
  run([] {
    MVK_timer a = timer("a"), b = timer("b"), c = timer("c"), d = timer("d");
    const auto arm = [](MVK_timer* timer, std::uint64_t us) {
      MVK_dev_call(MVK_timebase, MVK_TIMEBASE_SET, 0);  // all at the same moment
      MVK_timer_start(timer, us);
    };
    // Interrupts stay masked while the timebase is set back again and again, so no timer can fire
    // halfway through.
    const bool enabled = MVK_interrupts_disable();
    arm(&a, 300);
    arm(&b, 100);
    arm(&c, 300);
    arm(&d, 50);
    arm(&b, 400);  // again, later
    EXPECT_EQ(a.deadline, c.deadline);
    MVK_interrupts_restore(enabled);
    MVK_thread_sleep(500);
    // Deadlines are d 50, a and c 300, and b 400, since starting b again replaced its 100. The tie
    // goes to a, which was armed before c.
    EXPECT_EQ(order, "dacb");
    EXPECT_FALSE(decrementerRuns());
  });
}

TEST_F(TimerTest, APeriodicTimerKeepsItsPhase) {
  run([] {
    MVK_timer tick = timer("t");
    const std::uint64_t start = microseconds();
    MVK_timer_start_periodic(&tick, 100);
    const bool enabled = MVK_interrupts_disable();
    // The ticks at 100 and 200 both fall due while interrupts are masked.
    MVK_delay_us(250);
    MVK_interrupts_restore(enabled);
    EXPECT_EQ(order, "tt");  // late, but both
    std::uint64_t next;
    EXPECT_EQ(MVK_timer_next_deadline(&next), MVK_ST_OK);
    // The next deadline follows from the last one and not from the late call: 300 after the start,
    // rather than 350.
    EXPECT_NEAR(next - start, 300, 3);
    MVK_timer_cancel(&tick);
    EXPECT_FALSE(decrementerRuns());
    // Cancelling a timer that isn't armed is allowed and changes nothing.
    MVK_timer_cancel(&tick);
    MVK_thread_sleep(500);
    EXPECT_EQ(order, "tt");
  });
}

TEST_F(TimerTest, WaitsLongerThanTheHardwareCanCount) {
  run([] {
    constexpr std::uint64_t kMinutes = 60'000'000;
    MVK_timer far = timer("f"), never = timer("n");
    // The largest signed value checks that adding the current time doesn't wrap into a deadline
    // that has already passed.
    MVK_timer_start(&never, INT64_MAX);
    MVK_timer_start(&far, 5 * kMinutes);
    MVK_thread_sleep(5 * kMinutes - 1000);
    EXPECT_EQ(order, "");
    MVK_thread_sleep(1000);
    EXPECT_EQ(order, "f");
  });
}

TEST_F(TimerTest, CancellingTheFirstProgramsTheNext) {
  run([] {
    MVK_timer a = timer("a"), b = timer("b");
    MVK_timer_start(&a, 100);
    MVK_timer_start(&b, 200);
    MVK_timer_cancel(&a);
    std::uint64_t ticks;
    EXPECT_EQ(MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_REMAINING, &ticks), MVK_ST_OK);
    // If the decrementer still ran for the cancelled timer, this would be near 100.
    EXPECT_NEAR(MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_TO_US, ticks), 200, 10);
  });
}

TEST_F(TimerTest, ConvertsAtAnyFrequency) {
  run([] {
    // At 32768 Hz, 100 us are 3.28 ticks. The timebase rounds down to 3, but the decrementer
    // rounds up to 4 so that it doesn't expire too early.
    struct {
      std::uint32_t hz;
      std::uint64_t us;
      std::uint64_t ticks_down;  // of the timebase
      std::uint64_t ticks_up;    // of the decrementer
    } const cases[] = {{24'000'000, 10, 240, 240}, {32'768, 1'000'000, 32'768, 32'768}, {32'768, 100, 3, 4}};
    for (const auto& row : cases) {
      MVK_dev_control(MVK_timebase, MVK_TIMEBASE_FREQUENCY, row.hz);
      MVK_dev_control(MVK_decrementer, MVK_DECREMENTER_FREQUENCY, row.hz);
      EXPECT_EQ(MVK_dev_call(MVK_timebase, MVK_TIMEBASE_FROM_US, row.us), row.ticks_down);
      EXPECT_EQ(MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_FROM_US, row.us), row.ticks_up);
    }
    // One tick lasts 30.5 us, which gives 30 and 31 by the same rounding.
    EXPECT_EQ(MVK_dev_call(MVK_timebase, MVK_TIMEBASE_TO_US, 1), 30u);
    EXPECT_EQ(MVK_dev_call(MVK_decrementer, MVK_DECREMENTER_TO_US, 1), 31u);

    // A month at 19.2 MHz is about 5e13 ticks. Multiplying that by 1'000'000 before dividing would
    // exceed 64 bits, so the conversion must not do it in one step.
    constexpr std::uint64_t kMonth = 30 * 24 * 3600;  // in seconds
    MVK_dev_control(MVK_timebase, MVK_TIMEBASE_FREQUENCY, 19'200'000);
    EXPECT_EQ(MVK_dev_call(MVK_timebase, MVK_TIMEBASE_TO_US, kMonth * 19'200'000), kMonth * 1'000'000);
    EXPECT_EQ(MVK_dev_call(MVK_timebase, MVK_TIMEBASE_FROM_US, kMonth * 1'000'000), kMonth * 19'200'000);
  });
}

TEST_F(TimerTest, TheTimebaseGoesOnFromTheTimeItIsGiven) {
  run([] {
    MVK_delay_us(1000);
    // About 1000 us have passed, so 100 sets the time back and 1'000'000 sets it forward.
    for (const std::uint64_t us : {100u, 1'000'000u}) {  // before and after what the counter shows
      MVK_timebase_apply_us(MVK_timebase, us);
      EXPECT_NEAR(microseconds(), us, 2);
      MVK_delay_us(50);
      EXPECT_NEAR(microseconds(), us + 50, 3);
    }
  });
}

}  // namespace
