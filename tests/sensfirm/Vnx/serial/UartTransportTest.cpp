#include "sensfirm/Vnx/serial/UartTransport.h"

#include "tests/sensfirm/Vnx/serial/SerialLinkTest.h"

namespace {

struct Listener : UartTransport::Listener, UartTransport::Observer {
  void data(std::uint8_t channel, std::uint8_t, std::span<const std::uint8_t> payload) override {
    heard += std::to_string(channel) + ':' + std::string(payload.begin(), payload.end()) + ' ';
  }
  void error(std::uint8_t channel, VnxStatus status) override {
    heard += "error" + std::to_string(channel) + ':' + std::to_string(status & 0xff) + ' ';
  }
  void sent(std::uint8_t channel, VnxStatus status) override {
    heard += "sent" + std::to_string(channel) + ':' + std::to_string(status & 0xff) + ' ';
  }
  void queueEmpty(UartTransport*) override { ++empty; }

  std::string heard;
  int empty = 0;
};

class UartTransportTest : public TouchLinkTest {
 protected:
  static constexpr std::uint8_t kTimedOut = VNX_ST_TIMED_OUT & 0xff;

  void runStarted(const std::function<void(RunLoop& loop, senshost::TouchController& touch)>& body) {
    runWithTouch([&](RunLoop& loop, senshost::TouchController& touch) {
      transport.listener = &listener;
      transport.observer = &listener;
      transport.start(&loop);
      body(loop, touch);
    });
  }
  VnxStatus send(std::uint8_t channel, const std::string& text, std::uint8_t flags = 0) {
    return transport.send(channel, 0, text.data(), static_cast<std::uint32_t>(text.size()), flags);
  }
  std::string takeHeard() { return std::exchange(listener.heard, {}); }
  std::uint32_t get(std::uint32_t key) {
    std::uint32_t value = 0;
    EXPECT_EQ(transport.getParameter(key, &value), VNX_ST_OK);
    return value;
  }

  UartTransport::Node nodes[3];
  UartTransport transport{&controller, &receivePacket, &controlPacket, nodes};
  Listener listener;
};

using Messages = std::vector<senshost::TouchController::Message>;

TEST_F(UartTransportTest, EachPacketWaitsForTheAcknowledgementOfTheLast) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    for (const char* text : {"one", "two", "three"}) EXPECT_EQ(send(1, text), VNX_ST_OK);
    EXPECT_EQ(send(1, "four"), VNX_ST_NO_MEMORY);
    EXPECT_EQ(takeHeard(), "sent1:189 ");
    serve(loop, 20'000);
    EXPECT_EQ(touch.received, (Messages{{1, "one"}, {1, "two"}, {1, "three"}}));
    EXPECT_EQ(takeHeard(), "sent1:0 sent1:0 sent1:0 ");
    EXPECT_GT(listener.empty, 0);

    touch.acknowledges = false;
    EXPECT_EQ(send(1, "needs none", FramedPacket::kNoAcknowledgement), VNX_ST_OK);
    serve(loop, 20'000);
    EXPECT_EQ(takeHeard(), "sent1:0 ");
    EXPECT_EQ(get(UartTransport::kSubmitted), 4u);
    EXPECT_EQ(get(UartTransport::kFailedSubmissions), 1u);
    EXPECT_EQ(send(16, "no such channel"), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(send(1, "longer than the buffer"), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(UartTransportTest, APacketIsRepeatedUntilItIsGivenUp) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    transport.setParameter(UartTransport::kMaximumRetries, 2);
    transport.setParameter(UartTransport::kAcknowledgementTimeout, 10'000);
    touch.acknowledges = false;
    send(1, "lost");
    serve(loop, 100'000);
    EXPECT_EQ(touch.received, (Messages{{1, "lost"}, {1, "lost"}, {1, "lost"}}));
    const std::string status = std::to_string(kTimedOut);
    EXPECT_EQ(takeHeard(), "error1:" + status + " sent1:" + status + " ");
    EXPECT_EQ(get(UartTransport::kRetries), 2u);
    EXPECT_EQ(get(UartTransport::kTimeouts), 3u);

    touch.acknowledges = true;
    send(1, "next");
    serve(loop, 100'000);
    EXPECT_EQ(takeHeard(), "sent1:0 ");
  });
}

TEST_F(UartTransportTest, PacketsAreDeliveredOnceAndInOrder) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    const auto receive = [&](const std::string& text, std::uint8_t sequence) {
      touch.send({2, text}, sequence);
      serve(loop, 10'000);
      return takeHeard();
    };
    EXPECT_EQ(receive("any", 200), "2:any ");
    EXPECT_EQ(receive("next", 201), "2:next ");
    EXPECT_EQ(receive("next", 201), "");
    EXPECT_EQ(receive("gap", 203), "error2:232 ");
    EXPECT_EQ(receive("after", 204), "2:after ");
    EXPECT_EQ(touch.acknowledged, (std::vector<std::uint8_t>{200, 201, 201, 203, 204}));

    serve(loop, 100'000);  // the link sleeps
    transport.reset();
    EXPECT_EQ(receive("anew", 7), "2:anew ");
  });
}

}  // namespace
