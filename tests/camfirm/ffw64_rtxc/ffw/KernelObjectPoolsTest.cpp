#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

#include <array>
#include <string>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "tests/camfirm/KernelTest.h"
#include "tests/camfirm/Printed.h"

namespace {

class KernelObjectPoolsTest : public KernelTest {
 protected:
  CQueuePool queues{"Queues", nullptr, 5};
  CResourcePool resources{"Resources", nullptr, 3};
  CSemaphorePool semaphores{"Semaphores", nullptr, 4};
};

template <std::size_t count>
std::array<long, count> acquire(CRTOSObjectPool& pool) {
  std::array<long, count> ids;
  for (long& id : ids) id = pool.ObjectAcquire();
  return ids;
}

TEST_F(KernelObjectPoolsTest, HandOutEachIdentifierOnceAndReuseTheLongestFree) {
  EXPECT_EQ(acquire<5>(semaphores), (std::array<long, 5>{1, 2, 3, 4, 0}));
  semaphores.Return(0);
  semaphores.Return(3);
  semaphores.Return(1);
  EXPECT_EQ(acquire<3>(semaphores), (std::array<long, 3>{3, 1, 0}));
  for (long id = 1; id <= 4; ++id) semaphores.Return(id);
  EXPECT_EQ(semaphores.Available(), 4u);
}

TEST_F(KernelObjectPoolsTest, TheQueuePoolKeepsItsOwnQueue) {
  EXPECT_EQ(queues.Available(), 2u);  // the other two pools have one each
  EXPECT_EQ(acquire<3>(queues), (std::array<long, 3>{4, 5, 0}));
  queues.Return(4);
  queues.Return(5);
}

TEST_F(KernelObjectPoolsTest, TellWhoWaitsForASemaphore) {
  const long waiting = spawn(40, [] { KS_wait(2); });
  KS_signal(3);
  long waiter = 99;
  EXPECT_STREQ(CSemaphorePool::SemaStatus(1, &waiter), "Not occurred, nobody waiting");
  EXPECT_EQ(waiter, 0);
  EXPECT_STREQ(CSemaphorePool::SemaStatus(2, &waiter), "Not occurred, task waiting");
  EXPECT_EQ(waiter, waiting);
  EXPECT_STREQ(CSemaphorePool::SemaStatus(3, nullptr), "Occurred, no task waiting");

  semaphores.Status(Printed::print, nullptr, false);
  EXPECT_EQ(Printed::take(), "  Occurred semaphore list status:\n    [0002] task waiting [000" +
                                 std::to_string(waiting) + ": ]\n    [0003] no task waiting\n");
}

TEST_F(KernelObjectPoolsTest, SignalsAreCounted) {
  CSignalPool signals("Signals", nullptr, 2);
  signals.Return();
  EXPECT_EQ(signals.Available(), 2u);
  EXPECT_TRUE(signals.Acquire());
  EXPECT_TRUE(signals.Acquire());
  EXPECT_FALSE(signals.Acquire());
  signals.Return();
  EXPECT_TRUE(signals.Acquire());
}

TEST_F(KernelObjectPoolsTest, TimersComeBackOnce) {
  CTimerPool timers("Timers", nullptr, 2);
  _clkblk* stranger = KS_alloc_timer();
  _clkblk* first = timers.Acquire();
  _clkblk* second = timers.Acquire();
  ASSERT_TRUE(first && second);
  EXPECT_EQ(timers.Acquire(), nullptr);
  timers.Return(stranger);
  timers.Return(nullptr);
  EXPECT_EQ(timers.Acquire(), nullptr);
  timers.Return(first);
  timers.Return(first);
  EXPECT_NE(timers.Acquire(), nullptr);
  EXPECT_EQ(timers.Acquire(), nullptr);
}

}  // namespace
