#include "sensfirm/Vnx/serial/TransportController.h"

#include <deque>
#include <random>

#include "tests/sensfirm/Vnx/serial/SerialLinkTest.h"

namespace {

struct Packet : SyncFramedPacket {
  explicit Packet(const std::string& text, std::uint8_t packetFlags = kNoAcknowledgement) : SyncFramedPacket(buffer) {
    init(0, 0, packetFlags);
    append(text.data(), text.size());
    finish();
    context = this;
    completion = [](void* packet, VnxStatus status, TransportRequest*) {
      static_cast<Packet*>(packet)->ends.push_back(status);
    };
  }
  std::uint8_t buffer[24];
  std::vector<VnxStatus> ends;
};

using Ends = std::vector<VnxStatus>;
using Counters = std::vector<std::uint32_t>;

class TransportControllerTest : public TouchLinkTest {
 protected:
  static constexpr std::uint64_t kHandshake = 50'000;

  void runStarted(const std::function<void(RunLoop& loop, senshost::TouchController& touch)>& body) {
    runWithTouch([&](RunLoop& loop, senshost::TouchController& touch) {
      receivePacket.context = &received;
      receivePacket.completion = [](void* texts, VnxStatus status, TransportRequest* packet) {
        const auto payload = static_cast<SyncFramedPacket*>(packet)->payload();
        if (static_cast<SyncFramedPacket*>(packet)->classify() == FramedPacket::kData)
          *static_cast<std::string*>(texts) += status ? "bad" : std::string(payload.begin(), payload.end());
      };
      controller.receivePacket = &receivePacket;
      controller.controlPacket = &controlPacket;
      controller.start(&loop);
      touch.wantsAcknowledgements = false;
      body(loop, touch);
    });
  }

  // Wakes, completed ones, time-outs, failures, resets and the other side's wakes.
  Counters counters() {
    Counters values(TransportController::kCounters);
    for (std::uint32_t i = 0; i < values.size(); ++i)
      EXPECT_EQ(controller.getParameter(TransportController::kWakes + i, &values[i]), VNX_ST_OK);
    return values;
  }

  std::string received;
};

TEST_F(TransportControllerTest, APacketWakesTheLinkWhichThenSleepsAgain) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    const std::uint32_t holds = countAwakeHolds();
    Packet first("first"), second("second");
    controller.submit(&first);
    controller.submit(&second);
    serve(loop, 4000);
    EXPECT_EQ(first.ends, Ends{VNX_ST_OK});
    ASSERT_EQ(touch.received.size(), 2u);
    EXPECT_EQ(touch.received[1].payload, "second");
    EXPECT_TRUE(touch.isAwake());
    EXPECT_EQ(countAwakeHolds(), holds + 2);
    serve(loop, 10'000);
    EXPECT_FALSE(touch.isAwake());
    EXPECT_EQ(countAwakeHolds(), holds);
    EXPECT_EQ(counters(), (Counters{1, 1, 0, 0, 0, 0}));
  });
}

TEST_F(TransportControllerTest, TheLastPacketEndsTheWake) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    Packet packet("bye", FramedPacket::kLast);
    controller.submit(&packet);
    serve(loop, 4000);
    EXPECT_EQ(packet.ends, Ends{VNX_ST_OK});
    EXPECT_FALSE(touch.isAwake());
  });
}

TEST_F(TransportControllerTest, TrafficDoesntKeepTheLinkAwakeForEver) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    for (int i = 0; i < 20; ++i) {
      Packet packet("traffic");
      controller.submit(&packet);
      serve(loop, 3000);
      EXPECT_EQ(packet.ends, Ends{VNX_ST_OK});
    }
    EXPECT_EQ(touch.wakes, 2u);
  });
}

TEST_F(TransportControllerTest, APacketIsGivenUpWhenNobodyWakes) {
  for (const std::uint32_t retries : {0, 2}) {
    runStarted([this, retries](RunLoop& loop, senshost::TouchController& touch) {
      touch.answers = false;
      controller.setParameter(TransportController::kWakeRetries, retries);
      Packet first("first"), second("second");
      controller.submit(&first);
      controller.submit(&second);
      serve(loop, retries * kHandshake + kHandshake / 2);
      EXPECT_EQ(first.ends, Ends{});
      serve(loop, kHandshake);
      EXPECT_EQ(first.ends, Ends{VNX_ST_ABORTED});
      EXPECT_EQ(second.ends, Ends{});
      EXPECT_EQ(counters(), (Counters{retries + 2, 0, retries + 1, 1, 0, 0}));

      touch.answers = true;
      serve(loop, (retries + 1) * kHandshake);
      Packet third("third");
      controller.submit(&third);
      serve(loop, kHandshake);
      EXPECT_EQ(third.ends, Ends{VNX_ST_OK});
    });
  }
}

TEST_F(TransportControllerTest, TheOtherSideWakesTheLinkForAWhile) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    touch.send({3, "hello"});
    serve(loop, 10'000);
    EXPECT_EQ(received, "hello");
    for (int i = 0; i < 4; ++i) {
      Packet packet("traffic");
      controller.submit(&packet);
      serve(loop, 9'000);
      EXPECT_EQ(packet.ends, Ends{VNX_ST_OK});
    }
    EXPECT_TRUE(touch.isAwake());
    serve(loop, 10'000);
    EXPECT_FALSE(touch.isAwake());
    EXPECT_EQ(counters(), (Counters{0, 0, 0, 0, 0, 1}));
  });
}

TEST_F(TransportControllerTest, TheOtherSideMaySleepFirst) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    Packet first("first"), second("second");
    controller.submit(&first);
    serve(loop, 4000);
    touch.sleep();
    serve(loop, 1000);
    EXPECT_FALSE(touch.isAwake());
    controller.submit(&second);
    serve(loop, 4000);
    EXPECT_EQ(second.ends, Ends{VNX_ST_OK});
    EXPECT_EQ(touch.wakes, 2u);
  });
}

TEST_F(TransportControllerTest, ASilentSleepIsOverAfterATime) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    Packet first("first"), second("second");
    controller.submit(&first);
    serve(loop, 4000);
    touch.answers = false;
    serve(loop, 10'000);
    controller.submit(&second);
    touch.answers = true;
    serve(loop, kHandshake + 10'000);
    EXPECT_EQ(second.ends, Ends{VNX_ST_OK});
    EXPECT_EQ(touch.received.size(), 2u);
  });
}

TEST_F(TransportControllerTest, AHeldLinkWaits) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    Packet packet("patient"), lost("lost");
    touch.answers = false;
    controller.submit(&lost);
    serve(loop, 100);
    controller.holdInReset(true);
    EXPECT_EQ(counters()[4], 1u);
    EXPECT_TRUE(controller.isHeldInReset());
    EXPECT_FALSE(host().chip.pins.level(7));
    touch.answers = true;
    controller.submit(&packet);
    serve(loop, kHandshake);
    EXPECT_EQ(packet.ends, Ends{});
    controller.holdInReset(false);
    serve(loop, 5000);
    EXPECT_EQ(packet.ends, Ends{VNX_ST_OK});
    EXPECT_EQ(lost.ends, Ends{VNX_ST_OK});
  });
}

TEST_F(TransportControllerTest, BadBytesDontStopThePacketsBehindThem) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    touch.send({0, "one"});
    serve(loop, 10'000);
    host().chip.touchPort.send("noise \x55\x01 and more noise than the packet can hold, \x55\x01\x01\x55");
    touch.send({0, "two"});
    serve(loop, 10'000);
    EXPECT_TRUE(received.starts_with("onebad")) << received;
    EXPECT_TRUE(received.ends_with("badtwo")) << received;
  });
}

TEST_F(TransportControllerTest, APacketThatBreaksOffDoesntSpoilTheNextWake) {
  runStarted([this](RunLoop& loop, senshost::TouchController& touch) {
    touch.send({0, "one"});
    serve(loop, 10'000);
    host().chip.touchPort.send({"\x55\x01\0\x0f", 4});
    serve(loop, 3 * kHandshake);
    Packet packet("packet");
    controller.submit(&packet);
    serve(loop, 4000);
    EXPECT_EQ(packet.ends, Ends{VNX_ST_OK});
  });
}

// Whatever both sides do, every packet has one end, and the link works afterwards.
TEST_F(TransportControllerTest, SurvivesEveryMixtureOfEvents) {
  for (unsigned seed = 0; seed < 20; ++seed) {
    SCOPED_TRACE(seed);
    runStarted([this, seed](RunLoop& loop, senshost::TouchController& touch) {
      std::mt19937 random(seed);
      const std::uint32_t holds = countAwakeHolds();
      std::deque<Packet> packets;
      const std::function<void()> events[] = {
          [&] {
            for (int count = 0; count < 5; ++count) controller.submit(&packets.emplace_back("packet"));
          },
          [&] {
            touch.send({3, "message"});
          },
          [&] { touch.sleep(); },
          [&] { touch.answers = random() % 4; },
          [&] { host().chip.touchPort.send(std::string(random() % 40, '\x55')); },
          [&] { controller.holdInReset(random() % 2); },
          [&] { controller.reset(); },
          [&] { controller.setParameter(TransportPort::kBaud, 1'000'000); },
      };
      for (int i = 0; i < 150; ++i) {
        events[random() % std::size(events)]();
        const unsigned longest = random() % 3 ? 700 : 60'000;
        serve(loop, random() % longest);
      }
      controller.holdInReset(false);
      touch.answers = true;
      packets.emplace_back("last");
      controller.setParameter(TransportController::kWakeRetries, 5);
      controller.submit(&packets.back());
      serve(loop, 20 * kHandshake);
      for (const Packet& packet : packets) EXPECT_EQ(packet.ends.size(), 1u);
      EXPECT_EQ(packets.back().ends, Ends{VNX_ST_OK});
      EXPECT_EQ(countAwakeHolds(), holds);
    });
  }
}

}  // namespace
