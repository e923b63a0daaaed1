#include "sensfirm/Vnx/endpoint/ReportRing.h"

#include "standins/senshost/SharedRing.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

struct Listener : RecordingEndpoint {
  void notify(std::uint32_t value) override { told.push_back(value); }
  std::vector<std::uint32_t> told;
};

class ReportRingTest : public HubTest {
 protected:
  using Told = std::vector<std::uint32_t>;

  void SetUp() override {
    ring.init(memory, sizeof memory, true);
    listener.state = HostEndpoint::kOpen;
  }
  void write(std::uint32_t argument = 0) {
    const VnxBuffer buffer{"x", 1};  // takes 64 bytes
    EXPECT_TRUE(ring.write(0, argument, {&buffer, 1}));
  }
  void readAll() {
    senshost::SharedRing peer(memory);
    while (peer.read()) {
    }
  }
  Told toldOf(int records, std::uint32_t argument = 0) {
    listener.told.clear();
    for (int i = 0; i < records; ++i) write(argument);
    return listener.told;
  }

  alignas(64) std::uint8_t memory[192 + 1024];
  Listener listener;
  ReportRing ring{&listener};
};

TEST_F(ReportRingTest, TellsOfRecordsAsOftenAsAsked) {
  run([&] {
    EXPECT_EQ(toldOf(3), Told{0});
    readAll();
    EXPECT_EQ(toldOf(1), Told{0});
    EXPECT_EQ(toldOf(1), Told{});

    ring.setNotifyThreshold(3);
    EXPECT_EQ(listener.told, Told{0});  // of the one that was held back
    EXPECT_EQ(toldOf(2), Told{});
    EXPECT_EQ(toldOf(1), Told{0});
    EXPECT_EQ(toldOf(1, ReportRing::kResponse), Told{0});
    readAll();
    EXPECT_EQ(toldOf(3, ReportRing::kHistory), Told{});

    ring.setNotifyThreshold(-1);
    readAll();
    EXPECT_EQ(toldOf(3), Told{});
  });
}

TEST_F(ReportRingTest, TellsOnceThatItFillsUp) {
  run([&] {
    ring.setNotifyThreshold(-1);
    ring.setHighWaterMark(50);
    EXPECT_EQ(toldOf(8), Told{});
    EXPECT_EQ(toldOf(3), Told{2});
    EXPECT_EQ(hostWakes, std::vector<std::uint32_t>{2});
    readAll();
    EXPECT_EQ(toldOf(8), Told{});  // across the end
    EXPECT_EQ(toldOf(1), Told{2});
  });
}

}  // namespace
