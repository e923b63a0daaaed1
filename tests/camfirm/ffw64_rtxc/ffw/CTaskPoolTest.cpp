#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"

#include <random>
#include <vector>

#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/Printed.h"

namespace {

constexpr long kGo = 2000;  // a semaphore that the pool won't reach

void waitAndEnd() {
  KS_wait(kGo);
  CTaskPool::instance->Terminate(0);
}

class CTaskPoolTest : public FrameworkTest {
 protected:
  long spawnWaiting(const char* label) { return tasks.Spawn(label, 50, 1024, waitAndEnd, nullptr, false); }
  std::vector<long> fill() {
    std::vector<long> spawned;
    while (const long task = spawnWaiting("task")) spawned.push_back(task);
    return spawned;
  }
};

TEST_F(CTaskPoolTest, ATaskEndsItself) {
  const long task = spawnWaiting("A task whose label is far too long");
  ASSERT_NE(task, 0);
  EXPECT_TRUE(tasks.IsAlive(task));
  EXPECT_STREQ(tasks.LabelGet(task), "A task whose label is far too l");
  EXPECT_STREQ(tasks.AbsoluteLabelGet(0), "IDLETASK");
  KS_signal(kGo);
  EXPECT_FALSE(tasks.IsAlive(task));
  EXPECT_EQ(tasks.LabelGet(task), nullptr);
}

TEST_F(CTaskPoolTest, ATaskIsEndedByAnother) {
  const long task = spawnWaiting("victim");
  EXPECT_EQ(tasks.Terminate(task), 0);
  EXPECT_FALSE(tasks.IsAlive(task));
  EXPECT_EQ(tasks.Terminate(task), ~0);
}

// Both are more urgent than the terminator, which so learns of the first one's end too late.
TEST_F(CTaskPoolTest, ATaskIsNotTakenForTheFormerOwnerOfItsNumber) {
  static long first, second;
  first = tasks.Spawn("first", 20, 1024, waitAndEnd, nullptr, false);
  const auto replace = [] {
    KS_wait(kGo + 1);
    CTaskPool::instance->Terminate(first);
    second = CTaskPool::instance->Spawn("second", 50, 1024, waitAndEnd, nullptr, false);
    CTaskPool::instance->Terminate(0);
  };
  tasks.Spawn("replacer", 25, 1024, replace, nullptr, false);
  const std::vector<long> others = fill();
  interrupt([] {
    KS_ISRsignal(kGo);
    KS_ISRsignal(kGo + 1);
  });
  ASSERT_EQ(second, first);
  EXPECT_STREQ(tasks.LabelGet(second), "second");
  tasks.Terminate(second);
  for (const long task : others) tasks.Terminate(task);
}

TEST_F(CTaskPoolTest, RefusesWhenFullAndTheIdleTasksName) {
  EXPECT_EQ(spawnWaiting("IDLETASK"), 0);
  const std::vector<long> spawned = fill();
  EXPECT_EQ(spawned.size(), 127u);
  for (const long task : spawned) EXPECT_EQ(tasks.Terminate(task), 0);
}

TEST_F(CTaskPoolTest, ListsTasksWithTheirStacks) {
  char stack[1024];
  const auto isMarked = [&] {
    tasks.List(Printed::print, nullptr, false);
    const std::string list = Printed::take();
    return list.substr(list.rfind('\n', list.find("| mine\n")) + 2, 2) == "!!";
  };
  const long task = tasks.SpawnPrivate("mine", 50, stack, sizeof stack, waitAndEnd, nullptr, false);
  tasks.List(Printed::print, nullptr, false);
  const std::string list = Printed::take();
  char line[128];
  std::snprintf(line, sizeof line, "[%03lx] | %p |  50 | 0x%08x | %p 0x000400 ", task, rtxc_task_tcb(task),
                rtxc_task_state(task), stack);
  EXPECT_NE(list.find(line), std::string::npos) << list;
  EXPECT_NE(list.find("| TASKTERMINATOR\n"), std::string::npos) << list;
  stack[513] = 0;
  EXPECT_FALSE(isMarked());
  stack[512] = 0;
  EXPECT_TRUE(isMarked());
  tasks.Terminate(task);
}

// A task that takes one of everything, does some work and gives it back.
void work() {
  auto& random = *static_cast<std::minstd_rand*>(KS_inqtask_arg(0));
  const long done = CSemaphorePool::instance->ObjectAcquire();
  _clkblk* timer = CTimerPool::instance->Acquire();
  if (timer)
    KS_start_timer(timer, random() % 5, 0, done);
  else
    KS_delay(0, random() % 5);
  if (timer) KS_wait(done);
  CTimerPool::instance->Return(timer);
  CSemaphorePool::instance->Return(done);
  CTaskPool::instance->Terminate(0);
}

TEST_F(CTaskPoolTest, AThousandTasksLeaveNothingBehind) {
  std::minstd_rand random;
  const std::uint64_t free[] = {queues.Available(), resources.Available(), semaphores.Available()};
  const std::uint64_t allocated = heap_space_allocated();
  for (int spawned = 0; spawned < 1000;) {
    if (tasks.Spawn("worker", 1 + random() % 100, 512, work, &random, random() % 2))
      ++spawned;
    else
      KS_delay(0, 1);
  }
  KS_delay(0, 10);
  EXPECT_EQ(heap_space_allocated(), allocated);
  EXPECT_EQ(queues.Available(), free[0]);
  EXPECT_EQ(resources.Available(), free[1]);
  EXPECT_EQ(semaphores.Available(), free[2]);
  tasks.Info(Printed::print);
  const std::string info = Printed::take();
  EXPECT_NE(info.find("  in-use = 1, watermark = 128\n  free = 127\n  exchanged = 1000\n"), std::string::npos) << info;
  timers.Info(Printed::print);
  EXPECT_NE(Printed::take().find("  free = 32\n"), std::string::npos);
}

}  // namespace
