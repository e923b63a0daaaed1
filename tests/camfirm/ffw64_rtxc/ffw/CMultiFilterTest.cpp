#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

#include <cstdio>
#include <string>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiSink.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/Printed.h"

namespace {

constexpr ffwMsg kEmpty{.length = 0, .sequence = {}, .kind = eMsgClass::Data, .unused = {}, .data = {}};

class Filter : public CMultiFilter {
 public:
  Filter() : CMultiFilter("filter", nullptr, 50, 2, 2, 2, 1, 3, 2, 1) {}
  void DataProcessor(std::uint64_t pin, std::uint64_t, void*) override { served += std::to_string(pin) + ' '; }
  void ChannelStopped(std::uint64_t) override {
    if (holdsStop) CmdDeferringRequest();
  }
  std::string served;
  bool holdsStop = false;
};

class Sink : public CMultiSink {
 public:
  Sink() : CMultiSink("sink", nullptr, 50, 3, 1, 2) {}
  void DataProcessor(std::uint64_t pin, std::uint64_t, void*) override { served += std::to_string(pin) + ' '; }
  std::string served;
};

using CMultiFilterTest = FrameworkTest;

TEST_F(CMultiFilterTest, OpensItsInputsByChannel) {
  CPipe first("first", nullptr, 1), second("second", nullptr, 1), last("last", nullptr, 1);
  CPipe* const pipes[] = {&first, &second, &last};
  Filter filter;
  EXPECT_EQ(filter.PinIndexGet(1, 1, 2), 11u);
  EXPECT_EQ(filter.PinChannelGet(11), 1u);
  EXPECT_EQ(filter.PinPortGet(11), 1u);

  filter.Spawn(1024, 0, nullptr, false);
  filter.BindInput(0, 1, 2, &first);
  filter.BindInput(1, 0, 0, &second);
  filter.BindInput(1, 1, 2, &last);
  EXPECT_EQ(filter.BindInput(2, 0, 0, &last), ~0);
  filter.Start();
  EXPECT_EQ(filter.ChannelStart(1), 0);
  EXPECT_EQ(filter.ChannelStart(2), ~0);
  for (CPipe* pipe : pipes) EXPECT_EQ(pipe->Post(&kEmpty, 0), 0);
  EXPECT_EQ(filter.served, "6 11 ");
  EXPECT_EQ(filter.ChannelStop(1, -1), 0);
  for (CPipe* pipe : pipes) EXPECT_EQ(pipe->Post(&kEmpty, 0), 0);
  EXPECT_EQ(filter.served, "6 11 ");
  filter.Stop();
}

TEST_F(CMultiFilterTest, ReportsAChannelThatDoesNotStop) {
  CLogger logger(Printed::vprint, std::vsnprintf);
  Filter filter;
  filter.Spawn(1024, 0, nullptr, false);
  filter.holdsStop = true;
  EXPECT_EQ(filter.ChannelStop(1, 20), ~0);
  const std::string log = Printed::take();
  EXPECT_NE(log.find("filter [ch 1]: ChannelStop timed out!\nOBJECT: filter\n"), std::string::npos) << log;
  EXPECT_NE(log.find("  IN Channels = 2\n    Max ports = 2\n    Max inputs = 3\n  OUT Channels = 2\n"
                     "    Max ports = 1\n    Max outputs = 2\n    Max buffer pools = 1\n"),
            std::string::npos)
      << log;
}

TEST_F(CMultiFilterTest, ASinkDoesTheSame) {
  CPipe first("first", nullptr, 1), last("last", nullptr, 1);
  Sink sink;
  sink.Spawn(1024, 0, nullptr, false);
  sink.BindInput(0, 0, 1, &first);
  sink.BindInput(2, 0, 1, &last);
  sink.Start();
  sink.ChannelStart(2);
  for (CPipe* pipe : {&first, &last}) pipe->Post(&kEmpty, 0);
  sink.ChannelStop(2);
  for (CPipe* pipe : {&first, &last}) pipe->Post(&kEmpty, 0);
  EXPECT_EQ(sink.served, "5 ");
  sink.Stop();
}

}  // namespace
