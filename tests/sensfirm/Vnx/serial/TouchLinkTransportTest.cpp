#include "sensfirm/Vnx/serial/TouchLinkTransport.h"

#include "sensfirm/kernel/MVK_timer.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class TouchLinkTransportTest : public HubTest {
 protected:
  void openDevices() override {
    HubTest::openDevices();
    ASSERT_EQ(MVK_dev_control(&_mvk_uart_2, MVK_DEV_INIT), MVK_ST_OK);
    host().chip.touchPort.onSent = [](std::uint8_t byte) { sent += static_cast<char>(byte); };
    link.registerCallback(
        LinkTransport::kReceived, [](void*) { ++signals; }, nullptr);
    link.open();
    link.setClock(1'000'000, 1);
    link.secondPower(true);
  }

  void arrive(const std::string& bytes) {
    host().chip.touchPort.send(bytes);
    MVK_delay_us(10 * bytes.size() + 100);
  }
  std::string read(std::size_t length) {
    std::string bytes(length, 0);
    EXPECT_EQ(link.read(bytes.data(), &length), VNX_ST_OK);
    return bytes.substr(0, length);
  }
  std::uint32_t statistic(unsigned word) {
    LinkTransport::Statistics statistics;
    link.statistics(&statistics);
    return statistics.words[word];
  }

  TouchLinkTransport link{LinkTransport::Wiring{7, 8, 3, &_mvk_uart_2}};
  static inline std::string sent;
  static inline int signals;
};

TEST_F(TouchLinkTransportTest, BytesAreReadInPiecesOfTheRing) {
  run([this] {
    link.startReceive();
    EXPECT_EQ(read(32), "");
    arrive("0123456789abcdefghijklmn");
    EXPECT_GT(signals, 0);
    EXPECT_EQ(read(20), "0123456789abcdefghij");
    arrive("opqrstuvwxyz");
    EXPECT_EQ(read(32), "klmnopqrstuv");
    EXPECT_EQ(read(32), "wxyz");
    EXPECT_EQ(statistic(2), 36u);
  });
}

TEST_F(TouchLinkTransportTest, TheEndOfTheRingLeavesNothingInThePort) {
  run([this] {
    link.startReceive();
    arrive("0123456789abcdefghijklmnopqrstu");
    read(32);
    arrive("xyz");  // too few for another interrupt
    EXPECT_EQ(read(32), "x");
    EXPECT_EQ(read(32), "yz");
  });
}

TEST_F(TouchLinkTransportTest, AFullRingKeepsWhatItHas) {
  run([this] {
    const std::string bytes = "0123456789abcdefghijklmnopqrstu";
    link.startReceive();
    arrive(bytes + "lost");
    EXPECT_GT(statistic(10), 0u);
    EXPECT_EQ(read(40), bytes);
    EXPECT_EQ(read(40), "");
    arrive("more");
    EXPECT_EQ(read(40), "m");
    EXPECT_EQ(read(40), "ore");

    link.open();
    for (unsigned word = 0; word < 20; ++word) EXPECT_EQ(statistic(word), 0u);
  });
}

TEST_F(TouchLinkTransportTest, WritesWhatThePortTakes) {
  run([this] {
    static int writable;
    link.registerCallback(
        LinkTransport::kWritable, [](void*) { ++writable; }, nullptr);
    link.startTransmit();
    EXPECT_EQ(writable, 1);
    const std::string bytes(40, 'x');
    std::size_t length = bytes.size();
    link.write(bytes.data(), &length, false);
    EXPECT_GE(length, 16u);
    EXPECT_LT(length, 40u);
    const std::size_t first = length;
    length = 20;
    link.write("ab", &length, true);
    EXPECT_EQ(length, 20u);
    link.stopTransmit();
    EXPECT_EQ(sent, std::string(first, 'x') + std::string(20, 'a'));
    EXPECT_GT(writable, 1);
    EXPECT_EQ(statistic(8), first + 20);
  });
}

TEST_F(TouchLinkTransportTest, ErrorsAndBreaksCostOneByte) {
  run([this] {
    static int breaks, errors;
    link.registerCallback(
        LinkTransport::kBreak, [](void*) { ++breaks; }, nullptr);
    link.registerCallback(
        LinkTransport::kLineError, [](void*) { ++errors; }, nullptr);
    link.startReceive();
    host().chip.touchPort.fail(2);
    MVK_delay_us(1);
    EXPECT_EQ(link.state(), 2);
    EXPECT_EQ(errors, 1);
    host().chip.touchPort.sendBreak();
    MVK_delay_us(1);
    EXPECT_EQ(breaks, 1);
    EXPECT_EQ(statistic(14), 1u);
    EXPECT_EQ(statistic(16), 1u);

    link.stopReceive();
    link.secondPower(false);
    host().chip.touchPort.fail(4);
    arrive("unheard");
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(read(32), "");
  });
}

}  // namespace
