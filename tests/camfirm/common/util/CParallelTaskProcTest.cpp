/*
 * Checks runners that each carry out one submitted job in a task of their own, so that the
 * submitter can go on and collect the result with Wait().
 */
#include "camfirm/common/util/CParallelTaskProc.h"

#include <string>

#include "tests/camfirm/FrameworkTest.h"

namespace {

class CParallelTaskProcTest : public FrameworkTest {
 protected:
  ~CParallelTaskProcTest() override {
    for (CParallelTaskProc* runner : runners) delete runner;
  }

  CParallelTaskProc* runners[2] = {new CParallelTaskProc("ParallelTask00", nullptr, 110),
                                   new CParallelTaskProc("ParallelTask02", nullptr, 110)};
  // Static, so that the job can reach it without capturing anything.
  static inline std::string log;
};

// Each sets up two channels, and waits for the hardware in between.
TEST_F(CParallelTaskProcTest, RunsJobsSideBySide) {
  log.clear();
  spawn(56, [this] {
    const auto job = [](std::uint64_t first, std::uint64_t second) {
      log += std::to_string(first);
      KS_delay(0, 5);
      log += std::to_string(second);
    };
    EXPECT_EQ(runners[0]->Submit(job, 0, 1), 0);
    // A runner takes no new job until Wait() has collected the last one. The refused job never
    // runs, and so no 7 is in the log.
    EXPECT_EQ(runners[0]->Submit(job, 7, 7), ~0) << "nobody has waited for the first";
    EXPECT_EQ(runners[1]->Submit(job, 2, 3), 0);
    log += "wait";
    for (CParallelTaskProc* runner : runners) EXPECT_EQ(runner->Wait(), 0);
    log += "done";
    EXPECT_EQ(runners[0]->Submit(job, 4, 5), 0);
  });
  KS_delay(0, 30);
  // The submitter runs on until it blocks, hence "wait" comes first. Both jobs then log their
  // first number before either wakes up for its second.
  EXPECT_EQ(log, "wait0213done45");
}

TEST_F(CParallelTaskProcTest, WaitsForNothing) { EXPECT_EQ(runners[0]->Wait(), 0); }

}  // namespace
