#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"

#include <string>

#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/LogCapture.h"

namespace {

class CTimeProfilerTest : public FrameworkTest {
 protected:
  static std::uint64_t now() { return time; }
  static std::uint64_t frequency() { return 1000; }
  static std::uint64_t toMicroseconds(std::uint64_t ticks) { return ticks * 1000; }

  std::string shown() const {
    LogCapture log;
    profiler.Show();
    return log.take();
  }

  inline static std::uint64_t time;
  CTimeProfiler profiler{"TimeProfiler", nullptr, 4, now, frequency, toMicroseconds};
};

TEST_F(CTimeProfilerTest, ShowsTheTimesBetweenEvents) {
  time = 0x1'0000'0000 - 500;
  profiler.Profiling("too early");
  profiler.ProfilingBegin();
  profiler.Profiling("first", 1000);
  profiler.ProfilingBegin();  // it is active already
  time = 0x1'0000'0000 + 1250;
  profiler.Profiling(std::string(70, 'n').c_str());
  time += 750;
  profiler.ProfilingEnd();
  profiler.Profiling("too late");
  EXPECT_EQ(shown(),
            "  Profiling: start #0 (0xfffffe0c) end #2 (0x7d0)\n"
            "EVT#0: first @ 0x3e8, (1.000000), diff: 1500000 us, delta: 1000000 us\n"
            "EVT#1: " +
                std::string(63, 'n') + " @ 0x4e2, (1.250000), diff: 1750000 us, delta: 250000 us\n");
}

TEST_F(CTimeProfilerTest, KeepsTheLastEvents) {
  profiler.ProfilingBegin();
  for (std::uint32_t i = 0; i < 6; ++i) profiler.Profiling(std::to_string(i).c_str(), 100 * i);
  EXPECT_EQ(shown(),
            "  Profiling: start #3 (0x12c) end #2 (0)\n"
            "EVT#3: 3 @ 0x12c, (0.300000), diff: 0 us, delta: 100000 us\n"
            "EVT#0: 4 @ 0x190, (0.400000), diff: 100000 us, delta: 100000 us\n"
            "EVT#1: 5 @ 0x1f4, (0.500000), diff: 200000 us, delta: 100000 us\n");
}

}  // namespace
