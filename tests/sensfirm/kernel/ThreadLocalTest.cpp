/*
 * Checks the values that threads keep under keys, the once call and the guards of function
 * statics. The cases rely on spawn(20, ...) starting a thread more urgent than the caller: it runs
 * at once, and the caller goes on when it ends or blocks.
 */
#include "sensfirm/kernel/MVK_cxx.h"
#include "sensfirm/kernel/MVK_once.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "sensfirm/kernel/MVK_tls.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using ThreadLocalTest = KernelTest;

TEST_F(ThreadLocalTest, EveryThreadHasItsValues) {
  run([] {
    int values[17];
    MVK_tls_key keys[16];
    EXPECT_EQ(MVK_tls_set(0, values), MVK_ST_NO_KEY);
    for (auto& key : keys) EXPECT_EQ(MVK_tls_key_create(&key), 0);
    MVK_tls_key none;
    EXPECT_EQ(MVK_tls_key_create(&none), 3);
    for (const auto key : keys) {
      EXPECT_EQ(MVK_tls_get(key), nullptr);
      // The keys double as indices, so the 16 of them must be 0 to 15; values[16] is left for the
      // other thread.
      EXPECT_EQ(MVK_tls_set(key, &values[key]), MVK_ST_OK);
    }
    spawn(20, [&] {
      EXPECT_EQ(MVK_tls_get(keys[1]), nullptr);
      EXPECT_EQ(MVK_tls_get(keys[15]), nullptr);
      MVK_tls_set(keys[15], &values[16]);
    });
    for (const auto key : keys) EXPECT_EQ(MVK_tls_get(key), &values[key]);
    EXPECT_EQ(MVK_tls_get(16), nullptr);
  });
}

int calls = 0;

TEST_F(ThreadLocalTest, OnceRunsOnceAndTheOthersWaitForItsEnd) {
  run([] {
    static MVK_once once;
    const auto initialise = [] {
      // The sleep lets the other two threads arrive while the first is still initialising.
      MVK_thread_sleep(100);
      ++calls;
    };
    for (int i = 0; i < 3; ++i)
      spawn(20, [&] {
        MVK_thread_once(&once, initialise);
        EXPECT_EQ(calls, 1);
      });
    MVK_thread_sleep(1000);
    EXPECT_EQ(calls, 1);
  });
}

TEST_F(ThreadLocalTest, GuardsOfStaticsNestButDoNotRecurse) {
  run([] {
    std::uint64_t outer = 0, inner = 0;
    EXPECT_EQ(MVK_cxa_guard_acquire(&outer), 1);
    EXPECT_EQ(MVK_cxa_guard_acquire(&inner), 1);
    MVK_cxa_guard_release(&inner);
    bool passed = false;
    spawn(20, [&] {
      // Blocks until the outer guard is released, then gets 0 because there is nothing left to
      // initialise.
      EXPECT_EQ(MVK_cxa_guard_acquire(&outer), 0);
      passed = true;
    });
    EXPECT_FALSE(passed);
    MVK_cxa_guard_release(&outer);
    EXPECT_TRUE(passed);
  });
  runToPanic("CXXGrdAcq", [] {
    std::uint64_t guard = 0;
    MVK_cxa_guard_acquire(&guard);
    // The owner asks again before releasing, so waiting would never end and the kernel panics
    // instead.
    MVK_cxa_guard_acquire(&guard);
  });
}

}  // namespace
