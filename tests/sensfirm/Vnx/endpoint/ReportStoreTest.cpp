#include "sensfirm/Vnx/endpoint/ReportStore.h"

#include "sensfirm/Vnx/endpoint/HistoryStore.h"
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "standins/senshost/SharedRing.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {
void (*deferred)(void* context) = nullptr;
void* deferredContext = nullptr;
}  // namespace

// Without the run loop that waits for the host's memory.
void Vnx_deferred_call(void (*function)(void* context), void* context, bool) {
  deferred = function;
  deferredContext = context;
}

namespace {

struct Endpoint : RecordingEndpoint {
  bool enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags,
                     std::uint32_t wakeValue) override {
    EXPECT_TRUE(reportFlags & VNX_FLAG_REPLAYED);
    received += std::string(static_cast<const char*>(buffers[0].data), buffers[0].length) + std::to_string(key) +
                std::to_string(wakeValue) + " ";
    return true;
  }
  std::string received;
};

class ReportStoreTest : public HubTest {
 protected:
  bool keep(HostEndpoint& endpoint, const std::string& text, EndpointStore::Mode mode = EndpointStore::kDeliver) {
    const VnxBuffer buffers[] = {{text.data(), 1}, {text.data() + 1, static_cast<std::uint32_t>(text.size() - 1)}};
    return endpoint.store->keep({&endpoint, 5, VNX_FLAG_WAKE, 6, mode}, buffers);
  }

  ReportStore reports;
  EndpointStore store{&reports};
  Endpoint misc;
  Endpoint light;
};

TEST_F(ReportStoreTest, ReplaysInOrderWhatIsAskedFor) {
  run([&] {
    misc.store = light.store = &store;
    for (const char* text : {"one", "two", "three"}) {
      EXPECT_TRUE(keep(misc, text));
      EXPECT_TRUE(keep(light, text));
    }
    EXPECT_EQ(store.replay(&light, 2), 2u);
    EXPECT_EQ(std::exchange(light.received, ""), "one56 two56 ");
    EXPECT_EQ(store.replay(&light, 0), 1u);  // the newest of all
    EXPECT_TRUE(keep(light, "four"));
    EXPECT_EQ(store.replay(nullptr, 0), 4u);
    EXPECT_EQ(misc.received, "one56 two56 three56 ");
    EXPECT_EQ(light.received, "three56 four56 ");
    EXPECT_EQ(store.replay(nullptr, 0), 0u);
  });
}

TEST_F(ReportStoreTest, LosesWhatDoesNotFit) {
  run([&] {
    misc.store = &store;
    for (int round = 0; round < 2; ++round) {
      for (int i = 0; i < 4; ++i) EXPECT_TRUE(keep(misc, std::string(0x1000 - 28, 'x')));
      EXPECT_FALSE(keep(misc, "x"));
      EXPECT_EQ(store.replay(nullptr, 1), 1u);
      EXPECT_FALSE(keep(misc, "x"));  // the start isn't used while anything is left
      EXPECT_EQ(store.replay(nullptr, 0), 3u);
    }
    EXPECT_FALSE(keep(misc, std::string(0x10000, 'x')));
  });
}

TEST_F(ReportStoreTest, HistoryIsReadFromItsOwnRing) {
  run([&] {
    HistoryStore history(&reports, &misc);
    misc.store = &history;
    EXPECT_TRUE(keep(misc, "lost", EndpointStore::kHistory));  // no ring yet
    EXPECT_TRUE(keep(misc, "lost", EndpointStore::kHistoryLater));
    EXPECT_EQ(history.replay(nullptr, 0), 1u);
    ASSERT_EQ(logged.size(), 1u);
    EXPECT_TRUE(logged[0].starts_with("EndpointStore:218 sendToHistorical failed; ep=0x"));

    alignas(64) static std::uint8_t memory[0x8000];
    history.attachHistoryRing(&misc, memory, sizeof memory, 75);
    EXPECT_TRUE(keep(misc, "later", EndpointStore::kHistoryLater));
    EXPECT_TRUE(keep(misc, "now", EndpointStore::kHistory));
    EXPECT_EQ(deferred, nullptr);
    EXPECT_TRUE(keep(misc, std::string(0x3000, 'x')));  // three quarters of the store
    ASSERT_NE(deferred, nullptr);
    deferred(deferredContext);
    EXPECT_EQ(misc.received.size(), 0x3003u);

    senshost::SharedRing host(memory);
    for (const char* text : {"now", "later"}) {
      const auto record = host.read();
      ASSERT_TRUE(record);
      EXPECT_EQ(record->bytes, text);
      EXPECT_EQ(record->argument, 1u);
    }
  });
}

}  // namespace
