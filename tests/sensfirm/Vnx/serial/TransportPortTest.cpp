#include "sensfirm/Vnx/serial/TransportPort.h"

#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

// Writes down what it is asked.
struct FakeTransport : LinkTransport {
  using LinkTransport::LinkTransport;

  VnxStatus say(const std::string& what) {
    heard += what + ' ';
    return VNX_ST_OK;
  }
  VnxStatus open() override { return say("open"); }
  void setClock(std::uint32_t baud, std::uint32_t stopBits) override {
    say(std::to_string(baud) + "/" + std::to_string(stopBits));
  }
  void power(bool on) override { say(on ? "on" : "off"); }
  VnxStatus startTransmit() override { return say("+tx"); }
  VnxStatus stopTransmit() override { return say("-tx"); }
  VnxStatus write(const void* data, std::size_t* length, bool fill) override {
    if (writeStatus) return writeStatus;
    *length = std::min(*length, room);
    return say((fill ? "fill:" : "write:") + std::string(static_cast<const char*>(data), *length));
  }
  VnxStatus startReceive() override { return say("+rx"); }
  VnxStatus stopReceive() override { return say("-rx"); }
  VnxStatus read(void* out, std::size_t* length) override {
    *length = incoming.copy(static_cast<char*>(out), *length);
    incoming.erase(0, *length);
    return VNX_ST_OK;
  }
  void signal(CallbackKind kind) { call(kind); }

  std::string heard;
  std::string incoming;
  std::size_t room = 4;
  VnxStatus writeStatus = VNX_ST_OK;
};

struct Listener : TransportPort::Listener {
  void received(const void* data, std::size_t length) override { bytes.append(static_cast<const char*>(data), length); }
  void finished(VnxStatus status) override { ends.push_back(status); }
  std::string bytes;
  std::vector<VnxStatus> ends;
};

class TransportPortTest : public HubTest {
 protected:
  void runWithPort(const std::function<void(RunLoop& loop)>& body) {
    runWithRunLoop([&](RunLoop& loop) {
      port.attach(&loop, &listener);
      EXPECT_EQ(takeHeard(), "on open off ");
      body(loop);
    });
  }
  std::string takeHeard() { return std::exchange(transport.heard, {}); }

  static void turn(RunLoop& loop) { MVK_workloop_run(&loop, true); }

  FakeTransport transport{LinkTransport::Wiring{7, 8, 3, &_mvk_uart_2}};
  TransportPort port{2, &transport, 1'000'000};
  Listener listener;
};

TEST_F(TransportPortTest, ADirectionIsOnWhileSomebodyUsesIt) {
  runWithPort([this](RunLoop&) {
    const std::uint32_t holds = countAwakeHolds();
    port.retainPathA();
    port.retainPathA();
    EXPECT_EQ(takeHeard(), "on 1000000/1 +rx ");
    EXPECT_EQ(countAwakeHolds(), holds + 1);
    port.retainPathB();
    port.powerDownA();
    EXPECT_EQ(takeHeard(), "+tx ");
    port.powerDownA();
    EXPECT_EQ(takeHeard(), "-rx ");
    port.powerDownB();
    EXPECT_EQ(takeHeard(), "-tx off ");
    port.powerDownB();
    EXPECT_EQ(takeHeard(), "");
    EXPECT_EQ(countAwakeHolds(), holds);

    EXPECT_EQ(port.setParameter(TransportPort::kNoKeepAwake, 1), VNX_ST_OK);
    port.retainPathA();
    EXPECT_EQ(countAwakeHolds(), holds);
  });
}

TEST_F(TransportPortTest, ANewBaudRateInterruptsWhatIsOn) {
  runWithPort([this](RunLoop&) {
    std::uint32_t baud = 0;
    EXPECT_EQ(port.setParameter(TransportPort::kBaud, 500'000), VNX_ST_OK);
    EXPECT_EQ(port.getParameter(TransportPort::kBaud, &baud), VNX_ST_OK);
    EXPECT_EQ(baud, 500'000u);
    EXPECT_EQ(takeHeard(), "");
    port.retainPathA();
    port.retainPathB();
    EXPECT_EQ(takeHeard(), "on 500000/1 +rx +tx ");
    port.setParameter(TransportPort::kBaud, 1'000'000);
    EXPECT_EQ(takeHeard(), "-tx -rx 1000000/1 +tx +rx ");
    EXPECT_EQ(port.setParameter(0x2000002, 1), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(port.getParameter(0x2000002, &baud), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(TransportPortTest, ATransferGoesOnWhenThereIsRoom) {
  runWithPort([this](RunLoop& loop) {
    EXPECT_EQ(port.submit("message", 7, false), VNX_ST_OK);
    EXPECT_EQ(port.submit("another", 7, false), VNX_ST_BUSY);
    turn(loop);
    EXPECT_EQ(takeHeard(), "");
    port.retainPathB();
    takeHeard();
    for (int i = 0; i < 3; ++i) {
      EXPECT_TRUE(listener.ends.empty());
      transport.signal(LinkTransport::kWritable);
      turn(loop);
    }
    EXPECT_EQ(takeHeard(), "write:mess write:age ");
    EXPECT_EQ(std::exchange(listener.ends, {}), std::vector{VNX_ST_OK});

    port.submit("", 0, false);
    turn(loop);
    EXPECT_EQ(std::exchange(listener.ends, {}), std::vector{VNX_ST_OK});
    port.submit("ab", 2, true);
    port.powerDownB();
    EXPECT_EQ(std::exchange(listener.ends, {}), std::vector{VNX_ST_ABORTED});

    port.retainPathB();
    transport.writeStatus = VNX_ST_ERROR;
    port.submit("ab", 2, false);
    turn(loop);
    EXPECT_EQ(listener.ends, std::vector{VNX_ST_ERROR});
  });
}

TEST_F(TransportPortTest, EverythingThatCameIsDelivered) {
  runWithPort([this](RunLoop& loop) {
    const std::string bytes(300, 'x');
    transport.incoming = bytes;
    port.retainPathA();
    transport.signal(LinkTransport::kReceived);
    turn(loop);
    EXPECT_EQ(listener.bytes, bytes);
  });
}

class LinkTransportTest : public HubTest {
 protected:
  void openDevices() override {
    HubTest::openDevices();
    for (MVK_device* device : {MVK_gpio, &_mvk_pmgr, static_cast<MVK_device*>(&_mvk_uart_2)})
      ASSERT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
  }
  FakeTransport transport{LinkTransport::Wiring{7, 8, 3, &_mvk_uart_2}};
};

TEST_F(LinkTransportTest, AnArmedLineReportsOneEdge) {
  run([this] {
    static int edges;
    const auto pulse = [] {
      for (const bool level : {true, false}) {
        host().chip.pins.drive(8, level);
        MVK_delay_us(1);
      }
    };
    const auto arm = [this] {
      transport.configureLine(LinkTransport::kAttentionLine, LinkTransport::kLineRisingEdge, LinkTransport::kKeepPull);
    };
    transport.registerCallback(
        LinkTransport::kAttention, [](void*) { ++edges; }, nullptr);
    arm();
    pulse();
    pulse();
    EXPECT_EQ(edges, 1);
    arm();
    pulse();
    EXPECT_EQ(edges, 2);
    arm();
    transport.configureLine(LinkTransport::kAttentionLine, LinkTransport::kLineFunction, LinkTransport::kKeepPull);
    pulse();
    EXPECT_EQ(edges, 2);
    transport.configureLine(LinkTransport::kSecondLine, LinkTransport::kLineHigh, LinkTransport::kNoPull);
    EXPECT_TRUE(host().chip.pins.level(7));
  });
}

TEST_F(LinkTransportTest, OnlyTheAttentionLineHasAnInterrupt) {
  runToPanic("unsupported", [this] {
    transport.configureLine(LinkTransport::kSecondLine, LinkTransport::kLineRisingEdge, LinkTransport::kNoPull);
  });
}

TEST_F(LinkTransportTest, ThePortHasPowerOrNoInterrupts) {
  run([this] {
    std::uint32_t state = 0;
    transport.LinkTransport::power(true);
    MVK_dev_call(&_mvk_pmgr, MVK_PMGR_GET_STATE, 3, &state);
    EXPECT_EQ(state, 2u);
    EXPECT_TRUE(MVK_interrupt_disable(_mvk_uart_2.irq));
    MVK_interrupt_enable(_mvk_uart_2.irq);
    transport.LinkTransport::power(false);
    MVK_dev_call(&_mvk_pmgr, MVK_PMGR_GET_STATE, 3, &state);
    EXPECT_EQ(state, 0u);
    EXPECT_FALSE(MVK_interrupt_disable(_mvk_uart_2.irq));
  });
}

}  // namespace
