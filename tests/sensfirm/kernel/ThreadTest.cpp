/*
 * Checks scheduling, waiting, priorities, thread information and the reports drawn from it. Many
 * cases append letters to a string from several threads and compare it with the one order that the
 * priorities allow. A larger number is more urgent, and a thread spawned above main's priority
 * runs before spawn returns. Misuse is checked in two ways: bad arguments give a status or
 * MVK_THREAD_NONE, while broken preconditions panic with a known message.
 */
#include "sensfirm/kernel/MVK_thread.h"

#include <cstring>

#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_thread_dump.h"
#include "sensfirm/kernel/MVK_thread_statistics.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

class ThreadTest : public KernelTest {
 protected:
  // Pointers such as the name come back through the same 64-bit value, so callers cast them.
  static std::uint64_t info(MVK_thread* thread, std::uint32_t item) {
    std::uint64_t value = 0;
    EXPECT_EQ(MVK_thread_get_info(thread, item, &value), MVK_ST_OK);
    return value;
  }
  static void suspend(MVK_thread* thread = nullptr) {
    MVK_thread_control(thread, MVK_THREAD_STATE, MVK_THRSTATE_SUSPENDED);
  }
  static void resume(MVK_thread* thread) { MVK_thread_control(thread, MVK_THREAD_STATE, MVK_THRSTATE_RUNNABLE); }
};

TEST_F(ThreadTest, OnlyAMoreUrgentThreadPreempts) {
  run([] {
    std::string order;
    spawn(14, [&] { order += 'l'; });
    spawn(15, [&] { order += "e1"; });
    spawn(15, [&] { order += "e2"; });
    spawn(16, [&] { order += 'h'; });
    order += 'm';
    MVK_thread_sleep(10);
    // Only 16 beats main, so h comes before m. The rest wait for the sleep and run by priority:
    // the two at 15 in the order of their creation, then 14, although it was created first.
    EXPECT_EQ(order, "hme1e2l");
  });
}

TEST_F(ThreadTest, RefusesWhatItCannotCreate) {
  run([] {
    const auto entry = [](void*) {};
    alignas(16) static char stack[512];
    // In turn: a priority below the range, one above it, a stack that isn't aligned to 16 bytes, a
    // size that isn't a multiple of 16 (136 = 8 * 16 + 8), and no stack at all.
    struct {
      void* stack;
      std::size_t size;
      std::uint32_t priority;
    } const refused[] = {
        {stack, 512, 0}, {stack, 512, 63}, {stack + 8, 256, 20}, {stack, 136, 20}, {nullptr, 0, 20},
    };
    for (const auto& row : refused)
      EXPECT_EQ(MVK_thread_create("x", entry, nullptr, row.stack, row.size, row.priority), MVK_THREAD_NONE);
    // The smallest values that pass: 144 is the first multiple of 16 above 128, and 1 the lowest
    // priority.
    EXPECT_NE(MVK_thread_create("x", entry, nullptr, stack, 144, 1), MVK_THREAD_NONE);
  });
  runToPanic("\n\tstack_size > 128\n", [] {
    MVK_thread_create(
        "x", [](void*) {}, nullptr, nullptr, 128, 20);
  });
}

TEST_F(ThreadTest, AnInterruptSwitchesToTheMoreUrgentThreadItWakes) {
  run([] {
    static int object;
    for (const std::uint32_t priority : {14u, 16u}) {
      std::string order;
      bool wake = false;
      MVK_thread* waiter = spawn(priority, [&] {
        // The condition is checked around the wait, so the interrupt has to set wake before it
        // calls MVK_thread_wake.
        MVK_thread_wait(&object, [&] { return wake; });
        order += 'w';
      });
      MVK_thread_sleep(10);
      ASSERT_EQ(info(waiter, MVK_THREAD_STATE), MVK_THRSTATE_WAITING);
      interruptAfter(10, [&] {
        wake = true;
        MVK_thread_wake(&object);
        order += 'i';
      });
      while (order.empty()) microseconds();
      order += 'm';
      MVK_thread_sleep(10);
      // The i comes first in both rounds although it is written after the wake, since the switch
      // waits for the end of the interrupt. Then a waiter at 16 overtakes main, and one at 14 runs
      // only when main sleeps.
      EXPECT_EQ(order, priority > kMainPriority ? "iwm" : "imw");
    }
  });
}

TEST_F(ThreadTest, AWakeBetweenArmingAndWaitingIsNotLost) {
  run([] {
    int object;
    // Arms the wait without blocking yet. A wake from here on is remembered, which closes the gap
    // between testing a condition and going to wait.
    MVK_thread_control(nullptr, MVK_THREAD_WAIT_OBJECT, &object);
    EXPECT_EQ(MVK_thread_wake(&object), MVK_ST_OK);
    MVK_thread_control(nullptr, MVK_THREAD_STATE, MVK_THRSTATE_WAITING);  // returns at once
    // The first wake used up the arming, so a second one finds nobody.
    EXPECT_EQ(MVK_thread_wake(&object), MVK_ST_NOBODY_WAITED);
  });
}

TEST_F(ThreadTest, SleepsForTheTimeUnlessWokenEarlier) {
  run([] {
    const std::uint64_t start = microseconds();
    MVK_thread_sleep(100);
    const std::uint64_t slept = microseconds() - start;
    EXPECT_GE(slept, 100u);
    EXPECT_LT(slept, 130u);

    MVK_thread* sleeper = spawn(20, [] { MVK_thread_sleep(1'000'000); });
    // Resuming ends the sleep early. The thread is more urgent than main, so it has run to its end
    // when this returns.
    resume(sleeper);
    EXPECT_EQ(info(sleeper, MVK_THREAD_STATE), MVK_THRSTATE_SUSPENDED);  // its body has ended
    std::uint64_t deadline;
    EXPECT_EQ(MVK_timer_next_deadline(&deadline), MVK_ST_EMPTY);  // no timer is left on its stack
  });
}

TEST_F(ThreadTest, SuspendedThreadsRunOnlyWhenResumed) {
  run([] {
    std::string order;
    MVK_thread* thread = spawn(20, [&] {
      order += 'a';
      suspend();
      order += 'b';
    });
    order += 'm';
    // The thread wrote its a inside spawn and suspended itself; it goes on here, before main does,
    // which gives "amb".
    resume(thread);
    EXPECT_EQ(order, "amb");
  });
  // Another thread may be suspended only while it is runnable; this one is asleep.
  runToPanic("\n\tMVK_THRSTATE_RUNNABLE == thread->rt_state\n",
             [] { suspend(spawn(20, [] { MVK_thread_sleep(100); })); });
}

TEST_F(ThreadTest, LoweringThePriorityLetsOthersRun) {
  run([] {
    std::string order;
    spawn(10, [&] { order += 'l'; });
    // Main drops to the same priority as the waiting thread, which was queued earlier and so gets
    // its turn before the m.
    MVK_thread_control(nullptr, MVK_THREAD_BASE_PRIORITY, 10);
    order += 'm';
    EXPECT_EQ(order, "lm");
    EXPECT_EQ(MVK_thread_control(nullptr, MVK_THREAD_BASE_PRIORITY, 63), MVK_ST_BAD_ARGUMENT);
    // 63 is refused as a base priority but accepted here as the effective one.
    MVK_thread_set_priority(nullptr, 63);
    EXPECT_EQ(info(nullptr, MVK_THREAD_EFFECTIVE_PRIORITY), 63u);
  });
}

TEST_F(ThreadTest, HeldPreemptionIsMadeUpFor) {
  run([] {
    std::string order;
    // Each hold returns the state before it, and release restores that state. Releasing the inner
    // one therefore leaves preemption held, and the thread spawned meanwhile runs when the outer
    // one is released.
    const bool outer = MVK_preempt_hold();
    const bool inner = MVK_preempt_hold();
    spawn(20, [&] { order += 'h'; });
    MVK_preempt_release(inner);
    order += 'm';
    MVK_preempt_release(outer);
    order += 'r';
    EXPECT_EQ(order, "mhr");
  });
}

TEST_F(ThreadTest, MisuseStopsTheKernel) {
  // A size without a stack panics, whereas a null stack of size 0 is merely refused.
  runToPanic("ThEx:1", [] {
    MVK_thread_create(
        "x", [](void*) {}, nullptr, nullptr, 1024, 20);
  });
  // A thread must not give up the processor with interrupts masked or, as in the next case, with
  // preemption held.
  runToPanic("ThIntr:0,1,0,1", [] {
    MVK_interrupts_disable();
    suspend();
  });
  runToPanic("ThIntr:0,0,1,1", [] {
    MVK_preempt_hold();
    suspend();
  });
}

TEST_F(ThreadTest, DescribesThreads) {
  run([] {
    alignas(16) static char stack[1024];
    MVK_thread* thread = MVK_thread_create(
        "busy", [](void*) { suspend(); }, nullptr, stack, sizeof stack, 9);
    // The thread is less urgent than main and hasn't run, so its stack is untouched. Stacks grow
    // downwards, hence 200 changed bytes at the top look like 200 used ones.
    std::memset(stack + 1024 - 200, 1, 200);
    EXPECT_EQ(info(thread, MVK_THREAD_STACK_USED), 200u);
    EXPECT_EQ(info(thread, MVK_THREAD_STACK_SIZE), 1024u);
    EXPECT_STREQ(reinterpret_cast<const char*>(info(thread, MVK_THREAD_NAME)), "busy");
    const std::uint64_t value[2] = {3, 4};
    std::uint64_t read[2];
    EXPECT_EQ(MVK_thread_control(thread, MVK_THREAD_USER_VALUE, value), MVK_ST_OK);
    EXPECT_EQ(MVK_thread_get_info(thread, MVK_THREAD_USER_VALUE, read), MVK_ST_OK);
    EXPECT_EQ(read[1], 4u);
    EXPECT_EQ(MVK_thread_get_info(thread, 1, read), MVK_ST_BAD_ARGUMENT);

    // The lock covers the lookups up to the end of the lambda. Main has index 0, so the new thread
    // is at 1.
    const MVK_lock_guard guard(&_mvk_thread_list_lock);
    EXPECT_EQ(MVK_thread_lookup(1), thread);
    EXPECT_EQ(MVK_thread_lookup(100), MVK_THREAD_NONE);
  });
}

TEST_F(ThreadTest, DumpsThreadsForTheCrashRecord) {
  run([] {
    spawn(9, [] {});
    alignas(8) std::uint8_t dump[200];
    // A record takes 72 bytes and is written whole or not at all: 143 bytes hold one, since two
    // need 144.
    EXPECT_EQ(_mvk_thread_dump(nullptr, dump, 143), 72u);
    ASSERT_EQ(_mvk_thread_dump(nullptr, dump, sizeof dump), 144u);
    const auto word = [&](unsigned offset) {
      std::uint32_t value;
      std::memcpy(&value, dump + offset, sizeof value);
      return value;
    };
    // The first word holds the thread's index, here 0, with bit 31 added for the running thread;
    // the second record has a plain 1.
    EXPECT_EQ(word(0), 1u << 31);  // the current thread
    EXPECT_EQ(word(4), kMainPriority);
    EXPECT_EQ(word(24), 8192u);
    EXPECT_STREQ(reinterpret_cast<char*>(dump + 44), "main");
    EXPECT_EQ(word(72), 1u);
    EXPECT_EQ(word(72 + 8), 9u);
  });
}

TEST_F(ThreadTest, GivesFiguresByChannel) {
  run([] {
    MVK_thread_sleep(10);
    spawn(20, [] { MVK_delay_us(500); });
    // Low channels are thread indices, while 30 and 31 stand for contexts outside threads. A
    // channel without a figure has a null name and the value 0; 30 has no stack figure but does
    // have a masked time.
    const struct {
      _mvk_thread_figure figure;
      std::uint32_t channel;
      const char* name;
      std::uint64_t value;
    } rows[] = {
        {_MVK_FIGURE_STACK_SIZE, 0, "main", 8192}, {_MVK_FIGURE_STACK_SIZE, 1, "test", 1024},
        {_MVK_FIGURE_STACK_SIZE, 31, "IRQ", 4096}, {_MVK_FIGURE_STACK_USED, 1, "test", 0},
        {_MVK_FIGURE_STACK_USED, 30, nullptr, 0},  {_MVK_FIGURE_TIME, 1, "test", 500},
        {_MVK_FIGURE_TIME, 2, nullptr, 0},
    };
    for (const auto& row : rows) {
      std::uint64_t second;
      EXPECT_STREQ(_mvk_thread_channel_name(row.figure, row.channel), row.name);
      // The slack of 20 is meant for the time; it applies to the stack sizes as well.
      EXPECT_NEAR(_mvk_thread_channel_value(row.figure, row.channel, &second), row.value, 20);
    }
    EXPECT_STREQ(_mvk_thread_channel_name(_MVK_FIGURE_MASKED_TIME, 30), "SVC");
  });
}

}  // namespace
