/*
 * Tests the kernel's lock, and the recursive mutex, with threads whose priorities decide who runs
 * when. A spawned thread of priority 20 or more preempts the test's own thread at once, while
 * those of 10 or less wait until it sleeps. Letters appended to a shared string record the order
 * in which threads got through.
 */
#include "sensfirm/kernel/MVK_lock.h"

#include "sensfirm/kernel/MVK_mutex.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

class LockTest : public KernelTest {
 protected:
  static std::uint64_t priority(MVK_thread* thread) {
    std::uint64_t value;
    MVK_thread_get_info(thread, MVK_THREAD_EFFECTIVE_PRIORITY, &value);
    return value;
  }
};

TEST_F(LockTest, TellsWhoOwnsIt) {
  run([] {
    MVK_lock lock;
    EXPECT_EQ(MVK_lock_acquire(&lock), MVK_ST_OK);
    EXPECT_EQ(MVK_lock_acquire(&lock), MVK_ST_ALREADY_OWNED);
    spawn(20, [&] {
      EXPECT_EQ(MVK_lock_try(&lock), MVK_ST_NOT_OWNER);
      EXPECT_EQ(MVK_lock_release(&lock), MVK_ST_NOT_OWNER);
    });
    // The thread above has already run to its end, since it outranks this one. Its refused calls
    // must not have changed the owner.
    EXPECT_EQ(MVK_lock_release(&lock), MVK_ST_OK);
    EXPECT_EQ(MVK_lock_release(&lock), MVK_ST_NOT_OWNER);
    EXPECT_EQ(lock.word, 0u);
  });
}

TEST_F(LockTest, GoesToTheMostUrgentThenTheLongestWaiter) {
  run([] {
    MVK_lock lock;
    std::string order;
    const auto waiter = [&](char name) {
      // The name is captured by value because the parameter is gone by the time the thread runs.
      return [&order, &lock, name] {
        const MVK_lock_guard guard(&lock);
        order += name;
      };
    };
    {
      const MVK_lock_guard guard(&lock);
      spawn(10, waiter('c'));
      spawn(20, waiter('a'));
      spawn(20, waiter('b'));
      MVK_thread_sleep(10);  // the first one gets to the lock too
    }
    MVK_thread_sleep(10);
    EXPECT_EQ(order, "abc");
    EXPECT_EQ(lock.word, 0u);
  });
}

TEST_F(LockTest, RaisesTheOwnerToItsMostUrgentWaiter) {
  run([] {
    MVK_lock lock;
    std::string order;
    MVK_thread* owner = spawn(5, [&] {
      MVK_lock_acquire(&lock);
      spawn(30, [&] {
        const MVK_lock_guard guard(&lock);
        order += 'h';
      });
      spawn(25, [&] {
        const MVK_lock_guard guard(&lock);
        order += 'n';
      });
      EXPECT_EQ(priority(nullptr), 30u);
      // 29 outranks the owner's own 5 but not the 30 it has inherited, so 'x' must wait until the
      // lock is released.
      spawn(29, [&] { order += 'x'; });
      order += 'o';
      MVK_lock_release(&lock);
      order += 'e';
      EXPECT_EQ(priority(nullptr), 5u);  // although one more waited
    });
    MVK_thread_sleep(1000);
    // The release drops the owner to 5. Then 'h' has the lock, 'x' at 29 precedes 'n' at 25, and
    // the owner comes last with 'e'.
    EXPECT_EQ(order, "ohxne");
    EXPECT_EQ(priority(owner), 5u);
  });
}

TEST_F(LockTest, IsRefusedInInterruptHandlers) {
  runToPanic("\n\tMVK_arch_in_thread_context()\n", [] {
    MVK_lock lock;
    interruptAfter(1, [&] { MVK_lock_acquire(&lock); });
    MVK_thread_sleep(10);
  });
}

TEST_F(LockTest, AMutexIsReleasedByItsLastUnlock) {
  run([] {
    MVK_mutex mutex;
    bool entered = false;
    EXPECT_EQ(MVK_mutex_lock(&mutex), 0);
    EXPECT_EQ(MVK_mutex_lock(&mutex), 0);
    spawn(20, [&] {
      EXPECT_EQ(MVK_mutex_unlock(&mutex), 3);
      MVK_mutex_lock(&mutex);
      entered = true;
    });
    EXPECT_EQ(MVK_mutex_unlock(&mutex), 0);
    EXPECT_FALSE(entered);
    EXPECT_EQ(MVK_mutex_unlock(&mutex), 0);
    // The second unlock hands the mutex to the waiter, which preempts this thread before the call
    // returns.
    EXPECT_TRUE(entered);
    // The other thread ended without unlocking, so the mutex still isn't this thread's to release.
    EXPECT_EQ(MVK_mutex_unlock(&mutex), 3);
  });
}

}  // namespace
