/*
 * Checks semaphores that hold at most one signal: waiting with and without a time limit, the order
 * in which waiters wake, waiting for several at once, and registration. Tests start waiting
 * threads of chosen priorities and signal from the main thread or an interrupt. Waiters append to
 * a string, which gives the order in which they ran. Some look at the semaphore's word, which is 0
 * when it holds neither a signal nor a waiter.
 */
#include "sensfirm/kernel/MVK_semaphore.h"

#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using SemaphoreTest = KernelTest;

TEST_F(SemaphoreTest, HoldsOneSignal) {
  run([] {
    _mvk_semaphore semaphore;
    EXPECT_EQ(MVK_semaphore_signal(&semaphore), MVK_ST_NOBODY_WAITED);
    // The first signal is kept although nobody waited, the second adds nothing to it. One wait
    // succeeds and the next finds nothing.
    EXPECT_EQ(MVK_semaphore_signal(&semaphore), MVK_ST_NOBODY_WAITED);
    EXPECT_EQ(MVK_semaphore_wait(&semaphore), MVK_ST_OK);
    EXPECT_EQ(MVK_semaphore_wait_timeout(&semaphore, 0), MVK_ST_TIMED_OUT);
    // A negative time is refused and doesn't mean waiting forever.
    EXPECT_EQ(MVK_semaphore_wait_timeout(&semaphore, -1), MVK_ST_BAD_ARGUMENT);
  });
}

TEST_F(SemaphoreTest, ATimedWaitEndsWithTheSignalOrTheTime) {
  run([] {
    _mvk_semaphore semaphore;
    std::uint64_t start = microseconds();
    EXPECT_EQ(MVK_semaphore_wait_timeout(&semaphore, 200), MVK_ST_TIMED_OUT);
    EXPECT_GE(microseconds() - start, 200u);

    start = microseconds();
    interruptAfter(50, [&] { MVK_semaphore_signal(&semaphore); });
    EXPECT_EQ(MVK_semaphore_wait_timeout(&semaphore, 200), MVK_ST_OK);
    EXPECT_LT(microseconds() - start, 100u);
    std::uint64_t deadline;
    // A wait that the signal ends early must take its timer along; one left behind would go off
    // later for a wait that is long over.
    EXPECT_EQ(MVK_timer_next_deadline(&deadline), MVK_ST_EMPTY);
    EXPECT_EQ(semaphore.word, 0u);
  });
}

TEST_F(SemaphoreTest, WakesTheMostUrgentWaiterEvenAfterAChangeOfPriority) {
  run([] {
    _mvk_semaphore semaphore;
    std::string order;
    const auto waiter = [&](char name) {
      // The name is captured by value because the parameter is gone once waiter has returned; the
      // other two outlive the threads' work.
      return [&order, &semaphore, name] {
        MVK_semaphore_wait(&semaphore);
        order += name;
      };
    };
    spawn(20, waiter('a'));
    spawn(30, waiter('b'));
    spawn(30, waiter('c'));
    MVK_thread* raised = spawn(16, waiter('d'));
    // The thread is already waiting when its priority rises from 16 to 40, so its place among the
    // waiters has to change too.
    MVK_thread_control(raised, MVK_THREAD_BASE_PRIORITY, 40);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(MVK_semaphore_signal(&semaphore), MVK_ST_OK);
    // First d with 40, then b and c, which share 30 and keep their order of arrival, then a with
    // 20.
    EXPECT_EQ(order, "dbca");
    EXPECT_EQ(MVK_semaphore_signal(&semaphore), MVK_ST_NOBODY_WAITED);
  });
}

TEST_F(SemaphoreTest, WaitsForAnyOfSeveral) {
  run([] {
    constexpr std::uint32_t kCount = 12;
    _mvk_semaphore semaphores[kCount];
    _mvk_semaphore* list[kCount + 1] = {};
    for (std::uint32_t i = 0; i < kCount; ++i) list[i] = &semaphores[i];

    std::string order;
    spawn(20, [&] {  // alone at first, then joined by the other
      MVK_semaphore_wait(&semaphores[3]);
      order += 's';
    });
    spawn(30, [&] {
      for (const std::uint32_t expected : {3u, 11u, 0u}) {
        _mvk_semaphore* signalled;
        EXPECT_EQ(MVK_semaphore_wait_multiple(&signalled, list, kCount), MVK_ST_OK);
        // The wait has to tell which of the twelve ended it; 11 and 0 are the ends of the list.
        EXPECT_EQ(signalled, &semaphores[expected]);
        order += 'm';
      }
    });
    for (const std::uint32_t i : {3u, 11u, 0u}) EXPECT_EQ(MVK_semaphore_signal(&semaphores[i]), MVK_ST_OK);
    // The more urgent thread took the first signal of semaphore 3 and has finished its three
    // rounds, so this second signal gets to the thread that waited there from the start.
    EXPECT_EQ(MVK_semaphore_signal(&semaphores[3]), MVK_ST_OK);
    EXPECT_EQ(order, "mmms");
    for (const _mvk_semaphore& semaphore : semaphores) EXPECT_EQ(semaphore.word, 0u);  // nobody is left in a list
  });
}

TEST_F(SemaphoreTest, IsRegisteredOnce) {
  run([] {
    _mvk_semaphore semaphores[10];
    for (auto& semaphore : semaphores) EXPECT_EQ(MVK_semaphore_init(&semaphore), MVK_ST_OK);
    EXPECT_EQ(MVK_semaphore_destroy(&semaphores[9]), MVK_ST_OK);
    EXPECT_EQ(MVK_semaphore_destroy(&semaphores[9]), MVK_ST_NOT_FOUND);
  });
  // Initialising a semaphore twice stops the kernel: the panic text is the assertion that it
  // wasn't found among the registered ones.
  runToPanic("\n\tMVK_ST_NOT_FOUND == result\n", [] {
    _mvk_semaphore semaphore;
    MVK_semaphore_init(&semaphore);
    MVK_semaphore_init(&semaphore);
  });
}

}  // namespace
