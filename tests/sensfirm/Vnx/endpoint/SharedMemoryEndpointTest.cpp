#include "sensfirm/Vnx/endpoint/SharedMemoryEndpoint.h"

#include <cstring>

#include "sensfirm/Vnx/endpoint/ReportStore.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "standins/senshost/SharedRing.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

constexpr std::uint32_t kStore = VNX_FLAG_STORE;
constexpr std::uint32_t kWake = VNX_FLAG_WAKE;
constexpr std::uint32_t kReplayed = VNX_FLAG_REPLAYED;

std::string happened;

struct Store : EndpointStore {
  Store() : EndpointStore(nullptr) {}
  bool keep(const Report& report, VnxBuffers) override {
    happened += "kept" + std::to_string(report.mode) + " ";
    return true;
  }
};

struct Endpoint : SharedMemoryEndpoint {
  explicit Endpoint(std::uint32_t endpointFlags) : SharedMemoryEndpoint(kHost, "test", endpointFlags) {
    adapter = &services;
    store = &reportStore;
    attachReports(reportMemory, sizeof reportMemory);
    attachRequests(requestMemory, sizeof requestMemory);
  }
  void start(RunLoop*) override {}
  void wake(std::uint32_t value) override { happened += "woken" + std::to_string(value); }
  void notify(std::uint32_t) override {}

  bool report(std::uint32_t reportFlags) {
    const VnxBuffer buffer{"report", 6};
    return enqueueReport(1, {&buffer, 1}, reportFlags, 9);
  }

  RecordingEndpoint services;
  Store reportStore;
  alignas(64) std::uint8_t reportMemory[192 + 512];
  alignas(64) std::uint8_t requestMemory[192 + 512];
};

class SharedMemoryEndpointTest : public HubTest {};

TEST_F(SharedMemoryEndpointTest, WhatBecomesOfAReport) {
  using E = HostEndpoint;
  const struct {
    std::uint32_t flags;
    HostEndpoint::State state;
    std::uint32_t reportFlags;
    const char* happened;
  } cases[] = {
      {0, E::kOpen, 0, "queued"},
      {E::kHasHistory, E::kOpen, kStore | kReplayed, "queued"},
      {0, E::kClosed, 0, "lost"},
      {0, E::kClosed, kWake | kStore, "lost"},
      {0, E::kClosed, kReplayed, "queued"},
      {0, E::kClosed, kStore | kReplayed, "queued"},
      {E::kQueuesWhileClosed, E::kClosed, 0, "queued"},
      {E::kHasHistory, E::kClosed, kReplayed, "queued"},
      {E::kHasHistory, E::kWaking, kStore | kReplayed, "kept2 "},
      {E::kHasHistory, E::kClosed, kStore, "kept1 "},
      {E::kHasHistory, E::kClosed, 0, "lost"},
      {E::kStoresAndWakes, E::kClosed, kStore, "lost"},
      {E::kStoresAndWakes, E::kClosed, kWake, "kept0 woken9"},
      {E::kStoresAndWakes, E::kWaking, 0, "kept0 "},
      {E::kStoresAndWakes | E::kAlwaysWakes, E::kClosed, 0, "kept0 woken9"},
      {E::kStoresAndWakes | E::kHasHistory, E::kClosed, kStore, "kept1 "},
      {E::kStoresAndWakes | E::kHasHistory, E::kClosed, kStore | kWake, "kept0 woken9"},
  };
  run([&] {
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.flags << ' ' << c.state << ' ' << c.reportFlags);
      Endpoint endpoint(c.flags);
      endpoint.state = c.state;
      happened.clear();
      const bool taken = endpoint.report(c.reportFlags);
      const bool queued = senshost::SharedRing(endpoint.reportMemory).read().has_value();
      EXPECT_EQ(queued ? "queued" : taken ? happened : "lost", std::string(c.happened));
      EXPECT_EQ(taken, c.happened != std::string("lost"));
    }
  });
}

TEST_F(SharedMemoryEndpointTest, NothingStaysBehindWhenTheHostComesBack) {
  struct Returning : EndpointStore {
    using EndpointStore::EndpointStore;
    bool keep(const Report& report, VnxBuffers buffers) override {
      report.endpoint->state = HostEndpoint::kOpen;  // another thread was quicker
      return EndpointStore::keep(report, buffers);
    }
  };
  run([] {
    Endpoint endpoint(HostEndpoint::kStoresAndWakes);
    ReportStore reports;
    Returning returning(&reports);
    endpoint.store = &returning;
    endpoint.state = HostEndpoint::kWaking;
    EXPECT_TRUE(endpoint.report(VNX_FLAG_WAKE));
    EXPECT_TRUE(senshost::SharedRing(endpoint.reportMemory).read());
    EXPECT_EQ(happened, "");
  });
}

TEST_F(SharedMemoryEndpointTest, LogsOnceThatTheRingIsFull) {
  run([] {
    Endpoint endpoint(0);
    endpoint.open();
    for (int episode = 1; episode <= 2; ++episode) {
      int queued = 0;
      while (endpoint.report(0x80)) ++queued;
      EXPECT_EQ(queued, 7);
      EXPECT_FALSE(endpoint.report(0x80));
      ASSERT_EQ(logged.size(), episode);
      EXPECT_EQ(logged.back(), "SharedMemoryEndpoint:398 enqueueReport: queue is full (0x80)");
      senshost::SharedRing host(endpoint.reportMemory);
      while (host.read()) {
      }
    }
  });
}

// While a request is handled, the peer overwrites it and sends another one, which a nested call handles.
TEST_F(SharedMemoryEndpointTest, RequestsAreSafeFromThePeer) {
  struct Nesting : Endpoint, EndpointAdapter {
    Nesting() : Endpoint(0) { Endpoint::adapter = this; }
    void bind(VnxServiceRow*, std::uint32_t) override {}
    void subscribeAll() override {}
    bool sendReport(VnxServiceRow*, std::uint32_t, std::uint32_t, VnxBuffers) override { return false; }
    void stateChanged(std::uint32_t) override {}
    void parseRequests(std::uint32_t key, const void* buffer, std::uint32_t length, std::uint32_t) override {
      if (key == 1) {
        std::memset(requestMemory + 192 + 16, 'x', 5);
        peer.write({2, 0, "second"});
        receive();
      }
      handled += std::string(static_cast<const char*>(buffer), length) + " ";
    }
    senshost::SharedRing peer{requestMemory};
    std::string handled;
  };
  run([] {
    Nesting endpoint;
    endpoint.peer.write({1, 0, "first"});
    endpoint.peer.write({3, 0, "third"});
    endpoint.receive();
    EXPECT_EQ(endpoint.handled, "third second first ");
  });
}

}  // namespace
