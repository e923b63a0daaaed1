#include "standins/hostrt/Clock.h"

#include <gtest/gtest.h>

#include <cmath>
#include <mutex>

#include "standins/hostrt/RunLoop.h"
#include "standins/hostrt/WorkQueue.h"

namespace hostrt {
namespace {

constexpr Time kSecond = std::chrono::seconds(1);

TEST(Clock, JumpsWhenAllWait) {
  const Time start = now();
  sleep(3600);
  EXPECT_EQ(now() - start, 3600 * kSecond);
  sleep(-1);
  EXPECT_EQ(now() - start, 3600 * kSecond);
  EXPECT_EQ(after(1e300), kForever);
  EXPECT_EQ(after(std::nan("")), kForever);
}

TEST(Clock, SemaphoreCountsAndTimesOut) {
  Semaphore semaphore;
  semaphore.signal();
  semaphore.signal();
  EXPECT_TRUE(semaphore.wait());
  EXPECT_TRUE(semaphore.wait(now()));
  const Time until = now() + kSecond;
  EXPECT_FALSE(semaphore.wait(until));
  EXPECT_EQ(now(), until);
  EXPECT_DEATH(semaphore.wait(), "every thread waits for another");
}

TEST(WorkQueue, OrdersTasksOfAllThreadsByTheirTimes) {
  std::mutex mutex;
  std::string order;
  const auto write = [&](char letter) {
    const std::lock_guard lock(mutex);
    order += letter;
  };
  WorkQueue first("first", WorkQueue::Priority::background), second("second", WorkQueue::Priority::userInteractive);
  second.post([&] { write('d'); }, 2);
  second.post([&] { write('b'); }, 1);
  first.post([&] { write('c'); }, 2);
  first.post([&] { write('a'); }, 1);
  sleep(3);
  EXPECT_EQ(order, "abcd");
}

TEST(WorkQueue, MayGoWithItsLastTask) {
  auto queue = std::make_shared<WorkQueue>("owned", WorkQueue::Priority::background);
  const std::weak_ptr<WorkQueue> weak = queue;
  queue->post([queue] {}, 1);
  queue.reset();
  EXPECT_FALSE(weak.expired());
  sleep(2);
  EXPECT_TRUE(weak.expired());
}

TEST(RunLoop, EndsByStopOrTime) {
  RunLoop runLoop;
  int exits = 0;
  const int observer = runLoop.addExitObserver([&] { ++exits; });
  const Time start = now();
  runLoop.post([&] { runLoop.stop(); }, 1);
  EXPECT_EQ(runLoop.run(5), RunLoop::Outcome::stopped);
  EXPECT_EQ(now() - start, kSecond);

  bool late = false;
  runLoop.post([&] { late = true; });
  EXPECT_EQ(runLoop.run(0), RunLoop::Outcome::timedOut);
  EXPECT_FALSE(late);
  EXPECT_EQ(exits, 2);
  runLoop.removeExitObserver(observer);
  EXPECT_EQ(runLoop.run(5), RunLoop::Outcome::timedOut);
  EXPECT_TRUE(late);
  EXPECT_EQ(exits, 2);
}

}  // namespace
}  // namespace hostrt
