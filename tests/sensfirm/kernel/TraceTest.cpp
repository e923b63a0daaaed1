/*
 * Checks how the trace divides time among threads, idling and interrupts. Each context has a
 * capsule with counters in clock ticks, which us() turns into microseconds; the cases spend known
 * delays and compare the totals, with some slack for the kernel's own work.
 */
#include "sensfirm/kernel/MVK_trace.h"

#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

class TraceTest : public KernelTest {
 protected:
  static constexpr double kTicks = machine::Clock::kTicksPerMicrosecond;
  static constexpr double kSlack = 20;  // microseconds, for the kernel's own work

  static double us(std::uint64_t ticks) { return ticks / kTicks; }
};

TEST_F(TraceTest, SplitsTheTimeBetweenThreadsAndIdling) {
  run([] {
    const MVK_trace_capsule& idle = MVK_trace_capsule_of(MVK_TRACE_IDLE);
    MVK_thread* worker = spawn(20, [] {
      for (int i = 0; i < 2; ++i) {
        MVK_delay_us(300);
        MVK_thread_sleep(1000);
      }
    });
    MVK_thread_sleep(5000);
    EXPECT_NEAR(us(worker->capsule->running.total), 600, kSlack);
    // The worker's first 300 us pass inside spawn, before main sleeps. Only the second 300 fall
    // into the 5000, which leaves 4700 for idling.
    EXPECT_NEAR(us(idle.running.total), 5000 - 300, 3 * kSlack);
  });
}

TEST_F(TraceTest, MeasuresMaskedTimeOnceForNestedSections) {
  run([] {
    MVK_thread_sleep(1);  // the boot code wasn't accounted
    const MVK_trace_timer& masked = _mvk_current_thread->capsule->masked;
    // A copy of the figures, while masked is a reference that goes on counting.
    const MVK_trace_timer before = masked;
    const bool outer = MVK_interrupts_disable();
    const bool inner = MVK_interrupts_disable();
    MVK_delay_us(100);
    MVK_interrupts_restore(inner);
    MVK_delay_us(100);
    MVK_interrupts_restore(outer);
    // The inner section neither adds an entry nor ends the outer one, so both delays count as one
    // stretch of 200 us.
    EXPECT_EQ(masked.entries, before.entries + 1);
    EXPECT_NEAR(us(masked.total - before.total), 200, kSlack);
  });
}

TEST_F(TraceTest, ANestedEventCountsWithinTheInterruptedContext) {
  run([] {
    const MVK_trace_capsule& interrupt = MVK_trace_capsule_of(MVK_TRACE_INTERRUPT);
    interruptAfter(10, [] {
      MVK_trace_switch(MVK_TRACE_NESTED, MVK_TRACE_COUNT | MVK_TRACE_MASKED);
      MVK_delay_us(100);
      // Asking for the thread context leads back to the handler, because that is what the nested
      // event interrupted.
      EXPECT_EQ(MVK_trace_switch(MVK_TRACE_THREAD, MVK_TRACE_COUNT), MVK_TRACE_INTERRUPT);
      MVK_delay_us(50);
    });
    MVK_delay_us(300);
    EXPECT_NEAR(us(interrupt.running.nested_total), 100, 3);
    // The running total includes the nested time: 100 + 50.
    EXPECT_NEAR(us(interrupt.running.total), 150, kSlack);
  });
}

}  // namespace
