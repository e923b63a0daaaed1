/*
 * Checks work loops, which serve signalled sources one at a time under a gate. Each source appends
 * its letter to a common string, so the string shows the order of the calls. Loops at priority 10
 * are less urgent than main and run when it sleeps; loops at 20 react within the signalling call
 * itself, unless something holds the gate. Sources and loops live on main's stack in these cases.
 */
#include "sensfirm/kernel/MVK_workloop.h"

#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

std::string order;  // of calls

// A source that writes its name and asks to be called `repeats` times more.
struct Source : MVK_workloop_source {
  explicit Source(char letter, std::uint8_t urgency = 15, int more = 0) : name(letter), repeats(more) {
    MVK_workloop_source_init(this, check, this);
    // Set after the init call, so that init can't overwrite it.
    priority = urgency;
  }
  static bool check(void* context) {
    auto* self = static_cast<Source*>(context);
    order += self->name;
    // Runs before the count goes down, so an action sees how many repeats are still due.
    if (self->action) self->action();
    // True asks for another call. With two repeats the results are true, true, false, which makes
    // three calls; after that the count is negative and the answer stays false.
    return self->repeats-- > 0;
  }
  char name;
  int repeats;
  std::function<void()> action;
};

class WorkloopTest : public KernelTest {
 protected:
  static constexpr std::size_t kStackBytes = 1024;

  static void create(MVK_workloop* workloop, std::uint32_t priority) {
    // A failed ASSERT leaves only this helper, so the calling test would go on.
    ASSERT_EQ(MVK_workloop_create(workloop, "loop", nullptr, kStackBytes, priority), MVK_ST_OK);
  }
};

TEST_F(WorkloopTest, ServesSourcesInTheOrderOfTheirPriority) {
  run([] {
    MVK_workloop loop;
    create(&loop, 10);
    Source a('a'), b('b', 15, 2), c('c', 20), d('d');
    b.action = [&] {
      if (b.repeats == 1) MVK_workloop_source_signal(&c);
    };
    for (Source* source : {&a, &b, &c, &d}) EXPECT_EQ(MVK_workloop_add_source(&loop, source), MVK_ST_OK);
    EXPECT_EQ(MVK_workloop_add_source(&loop, &c), MVK_ST_ALREADY_ATTACHED);
    for (Source* source : {&d, &c, &b, &a}) MVK_workloop_source_signal(source);
    MVK_thread_sleep(1000);
    // c leads with priority 20; a, b and d are equal and go in the order of adding, not of
    // signalling. The second b signals c, which then overtakes b's third call, and d comes last.
    EXPECT_EQ(order, "cabbcbd");
  });
}

TEST_F(WorkloopTest, ADisabledSourceWaitsUntilItIsEnabled) {
  run([] {
    MVK_workloop loop;
    create(&loop, 10);
    Source a('a');
    MVK_workloop_add_source(&loop, &a);
    MVK_workloop_source_signal(&a);
    // Disabling holds the signal back but doesn't drop it, so enabling is enough to get the call.
    MVK_workloop_source_set_enabled(&a, false);
    MVK_thread_sleep(1000);
    EXPECT_EQ(order, "");
    MVK_workloop_source_set_enabled(&a, true);
    MVK_thread_sleep(1000);
    EXPECT_EQ(order, "a");
  });
}

TEST_F(WorkloopTest, TheGateKeepsChecksOut) {
  run([] {
    MVK_workloop loop;
    create(&loop, 20);
    Source a('a'), b('b');
    MVK_workloop_add_source(&loop, &a);
    MVK_workloop_add_source(&loop, &b);
    MVK_workloop_lock(&loop);
    // The gate counts its locks: the loop's thread is more urgent than main, yet it gets in only
    // after the second unlock.
    MVK_workloop_lock(&loop);
    MVK_workloop_source_signal(&a);
    MVK_workloop_source_signal(&b);
    // Removing a source also discards its pending signal, so only b is served.
    MVK_workloop_remove_source(&loop, &a);
    MVK_workloop_unlock(&loop);
    EXPECT_EQ(order, "");
    MVK_workloop_unlock(&loop);
    EXPECT_EQ(order, "b");
  });
}

TEST_F(WorkloopTest, ACheckMayRemoveItsSource) {
  run([] {
    MVK_workloop loop;
    create(&loop, 10);
    Source a('a'), b('b');
    // The check still reads its source after this action, so removal must not end the object's
    // life.
    a.action = [&] { MVK_workloop_remove_source(&loop, &a); };
    MVK_workloop_add_source(&loop, &a);
    MVK_workloop_add_source(&loop, &b);
    MVK_workloop_source_signal(&b);
    MVK_workloop_source_signal(&a);
    MVK_thread_sleep(1000);
    EXPECT_EQ(order, "ab");
    EXPECT_EQ(loop.first, &b);
    EXPECT_EQ(MVK_workloop_add_source(&loop, &a), MVK_ST_OK);
    // Adding it again puts it at the end of the list, behind b.
    EXPECT_EQ(loop.first->next, &a);
  });
}

TEST_F(WorkloopTest, ACheckMayServeOthersWhileItWaitsForAThread) {
  run([] {
    MVK_workloop loop;
    create(&loop, 20);
    bool done = false;
    Source waiter('w'), other('o');
    waiter.action = [&] {
      while (!done) {
        MVK_workloop_run(&loop, true);
        // Waiting opens the gate and lets main run. The flag is read again first, as it may have
        // changed during the pass above.
        if (!done) MVK_workloop_wait(&loop);
      }
      order += 'e';
    };
    MVK_workloop_add_source(&loop, &waiter);
    MVK_workloop_add_source(&loop, &other);
    MVK_workloop_source_signal(&waiter);  // main is less urgent and must still get its turn
    MVK_workloop_source_signal(&other);
    order += 'm';
    done = true;
    MVK_workloop_wake(&loop);
    // w waits inside its own check, and the o comes from the pass that this check runs. Then main
    // writes m and sets the flag, and the wake lets the check finish with e.
    EXPECT_EQ(order, "wome");
    MVK_workloop_source_signal(&other);
    EXPECT_EQ(order, "womeo");
  });
}

TEST_F(WorkloopTest, AnotherThreadMayServeAPassMeanwhile) {
  run([] {
    MVK_workloop loop;
    create(&loop, 20);
    Source slow('s'), other('o');
    slow.action = [] { MVK_thread_sleep(100); };
    MVK_workloop_add_source(&loop, &slow);
    MVK_workloop_add_source(&loop, &other);
    MVK_workloop_source_signal(&slow);
    MVK_workloop_source_signal(&other);
    // The loop's own thread is asleep in the slow check, yet the o must be written by the time
    // this returns.
    MVK_workloop_run(&loop, true);
    EXPECT_EQ(order, "so");
    order += 'm';  // which the loop's more urgent thread allows only while it waits
    MVK_workloop_source_signal(&other);
    EXPECT_EQ(order, "somo");
  });
}

TEST_F(WorkloopTest, TheBootCodeCanServeOne) {
  asBootCode([] {
    MVK_interrupts_restore(true);
    MVK_workloop loop;
    // Without a stack size the loop gets no thread of its own; the caller becomes the one that
    // serves it.
    ASSERT_EQ(MVK_workloop_create(&loop, "main", nullptr, 0, kMainPriority), MVK_ST_OK);
    EXPECT_EQ(MVK_workloop_current(), &loop);
    Source a('a');
    MVK_workloop_source_enable_stats(&a);
    MVK_workloop_add_source(&loop, &a);
    a.action = [] { MVK_delay_us(20); };
    interruptAfter(100, [&] { MVK_workloop_source_signal(&a); });
    MVK_workloop_run(&loop, true);
    EXPECT_EQ(order, "a");
    EXPECT_EQ(a.statistics->calls, 1u);
    // 20 us at 24 ticks each make 480 ticks, with 50 allowed for the call itself.
    EXPECT_NEAR(a.statistics->total, 20 * 24, 50);
  });
}

}  // namespace
