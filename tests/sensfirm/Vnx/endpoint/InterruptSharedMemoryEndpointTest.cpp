#include "sensfirm/Vnx/endpoint/InterruptSharedMemoryEndpoint.h"

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "standins/senshost/SharedRing.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

constexpr MVK_interrupt_id kDoorbellLine = MVK_peripheral_interrupt(50);
constexpr std::uint32_t kSize = 0x1000;

int doorbells = 0;

struct Endpoint : InterruptSharedMemoryEndpoint, EndpointAdapter {
  Endpoint() : InterruptSharedMemoryEndpoint(kCameraFirmware, "link", kTransientMemory) {
    InterruptSharedMemoryEndpoint::adapter = this;
  }
  void bind(VnxServiceRow*, std::uint32_t) override {}
  void subscribeAll() override {}
  bool sendReport(VnxServiceRow*, std::uint32_t, std::uint32_t, VnxBuffers) override { return false; }
  void stateChanged(std::uint32_t) override {}
  void parseRequests(std::uint32_t, const void* buffer, std::uint32_t length, std::uint32_t) override {
    handled += std::string(static_cast<const char*>(buffer), length);
  }
  bool report() {
    const VnxBuffer buffer{"report", 6};
    return enqueueReport(0, {&buffer, 1}, 0, 0);
  }
  void ringsBy(std::uint64_t reports, std::uint64_t requests, VnxStatus expected) {
    EXPECT_EQ(initSharedMemory({reports, kSize}, {requests, kSize}), expected);
  }
  std::string handled;
};

class InterruptSharedMemoryEndpointTest : public HubTest {};

TEST_F(InterruptSharedMemoryEndpointTest, TalksThroughRingsAndLines) {
  run([] {
    static Endpoint endpoint;
    endpoint.initInterrupt([](void* count, std::uint32_t) { ++*static_cast<int*>(count); }, &doorbells, kDoorbellLine);
    const std::uint64_t memory = host().memory.allocate(2 * kSize, senshost::HostMemory::kPageBytes);
    endpoint.ringsBy(memory, memory + 64, VNX_ST_UNMAPPABLE);
    EXPECT_EQ(countHostBuffers(), 0);
    EXPECT_EQ(endpoint.initSharedMemory({memory, 192}, {}), VNX_ST_BAD_ARGUMENT);
    EXPECT_FALSE(endpoint.isReady());
    endpoint.ringsBy(memory, memory + kSize, VNX_ST_OK);
    EXPECT_TRUE(endpoint.isReady());
    endpoint.start(RunLoop::create("link", nullptr, 1024, 20));
    EXPECT_FALSE(endpoint.report());

    senshost::SharedRing reports(host().memory.at(memory, kSize));
    senshost::SharedRing requests(host().memory.at(memory + kSize, kSize));
    const auto ring = [&] {
      requests.write({0, 0, "request"});
      host().chip.interrupts.raise(kDoorbellLine);
      MVK_thread_sleep(100);
    };
    for (int i = 1; i <= 2; ++i) {
      endpoint.resetRings();
      endpoint.setActive(true);
      EXPECT_TRUE(endpoint.report());
      EXPECT_EQ(doorbells, i);
      EXPECT_EQ(reports.read()->bytes, "report");
      ring();
      EXPECT_EQ(std::exchange(endpoint.handled, ""), "request");
      EXPECT_NEAR(endpoint.lastInterrupt(), microseconds(), 150);

      endpoint.setActive(false);
      EXPECT_FALSE(endpoint.report());
      ring();
      EXPECT_EQ(endpoint.handled, "");
    }
  });
}

TEST_F(InterruptSharedMemoryEndpointTest, HearsWhatCameWhileItWasClosed) {
  run([] {
    alignas(64) static std::uint8_t memory[kSize];
    static Endpoint endpoint;
    endpoint.initInterrupt([](void*, std::uint32_t) {}, nullptr, kDoorbellLine);
    endpoint.initOwnMemory(nullptr, 0, memory, kSize);
    endpoint.start(RunLoop::create("link", nullptr, 1024, 20));
    endpoint.setActive(true);
    endpoint.setActive(false);
    senshost::SharedRing(memory).write({0, 0, "request"});
    host().chip.interrupts.raise(kDoorbellLine);
    MVK_thread_sleep(100);
    EXPECT_EQ(endpoint.handled, "");
    endpoint.setActive(true);
    MVK_thread_sleep(100);
    EXPECT_EQ(endpoint.handled, "request");
  });
}

TEST_F(InterruptSharedMemoryEndpointTest, IsSetUpOnceAndBeforeItStarts) {
  static std::uint8_t memory[kSize];
  runToPanic("interrupt endpoint failed", [] {
    static Endpoint endpoint;
    endpoint.start(nullptr);
  });
  runToPanic("Interrupt already initialized!", [] {
    static Endpoint endpoint;
    for (int i = 0; i < 2; ++i) endpoint.initInterrupt([](void*, std::uint32_t) {}, nullptr, kDoorbellLine);
  });
  runToPanic("Shared Memory already initialized!", [] {
    static Endpoint endpoint;
    endpoint.initOwnMemory(memory, kSize, nullptr, 0);
    endpoint.initSharedMemory({}, {});
  });
}

}  // namespace
