#include "sensfirm/Vnx/endpoint/MailboxSharedMemoryEndpoint.h"

#include "sensfirm/Vnx/endpoint/EndpointSharedMemoryAllocator.h"
#include "sensfirm/Vnx/endpoint/HostEndpoints.h"
#include "sensfirm/Vnx/endpoint/MessageTurns.h"
#include "sensfirm/kernel/MVK_platform.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

using Types = std::vector<std::uint8_t>;

class MailboxSharedMemoryEndpointTest : public HubTest {
 protected:
  void openDevices() override {
    EXPECT_EQ(MVK_dev_control(&_mvk_platform, MVK_DEV_INIT), MVK_ST_OK);
    EXPECT_EQ(MVK_mbi_start(0, true), MVK_ST_OK);
    MVK_power_set_host_target(MVK_POWER_ON);
  }

  static HostEndpoint& find(const char* name) { return *EndpointStore::findEndpoint(HostEndpoint::kHost, name); }
  static void allowAll() {
    for (unsigned number = 6; number < 24; ++number) MVK_mbi_endpoint_ready(MVK_mbi_endpoint(0, number));
  }
  // Lets both sides answer each other.
  static void settle(RunLoop& main) {
    std::atomic<bool> done = false;
    interruptAfter(1000, [&] {
      done = true;
      main.wake();
    });
    main.runUntil(done);
  }
  static bool report(HostEndpoint& endpoint, std::uint32_t flags, const std::string& text) {
    VnxPacketHeader header;
    Vnx_packet_header_init(&header, VNX_REPORT_SERVICE_DATA, static_cast<std::uint32_t>(text.size()), VNX_KIND_REPORT,
                           0);
    const VnxBuffer buffers[] = {{&header, sizeof header}, {text.data(), static_cast<std::uint32_t>(text.size())}};
    return endpoint.adapter->sendReport(nullptr, 16, flags, buffers);
  }
  static std::string taken(senshost::ServiceEndpoint& endpoint) {
    std::string text;
    for (const auto& record : endpoint.reports) text += record.bytes.substr(40) + " ";
    endpoint.reports.clear();
    return text;
  }
};

TEST_F(MailboxSharedMemoryEndpointTest, SetsUpWithTheHost) {
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    Vnx_endpoint_row(HostEndpoint::kHost, "accel")->history = 0x400040;  // more than messages can tell
    allowAll();
    for (HostEndpoint* endpoint = HostEndpoint::newest; endpoint; endpoint = endpoint->next) {
      endpoint->open();
      if (endpoint->flags & HostEndpoint::kStartedByService) continue;
      endpoint->attach(&main);
      EXPECT_TRUE(report(*endpoint, 0, endpoint->name));
    }
    settle(main);
    EXPECT_EQ(host().endpoints["gyro"].heard, (Types{0x80, 0x89, 0x8a, 0x8b, 0x85}));
    EXPECT_EQ(host().endpoints["xwq-audio"].heard, (Types{0x80, 0x89, 0x8c, 0x8a, 0x8b, 0x85}));
    for (const char* name : {"misc", "accel", "ttw", "devmotion10", "xwq-audio"})
      EXPECT_EQ(taken(host().endpoints[name]), std::string(name) + " ");
    EXPECT_EQ(SharedMemoryEndpoint::lookupConfig(find("xwq-audio")).reports, 0x40000u);
  });
}

TEST_F(MailboxSharedMemoryEndpointTest, WaitsUntilTheHostHasOpenedIt) {
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    interruptAfter(2'500'000, allowAll);
    find("misc").open();
    find("misc").attach(&main);
    EXPECT_EQ(logged, std::vector<std::string>(3,
                                               "EndpointRunLoopEventSource:41 waiting for endpoint enable, "
                                               "_routing=6"));
  });
}

TEST_F(MailboxSharedMemoryEndpointTest, KeepsReportsWhileTheHostSleeps) {
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    allowAll();
    HostEndpoint& misc = find("misc");
    HostEndpoint& light = find("als");
    for (HostEndpoint* endpoint : {&misc, &light}) {
      endpoint->open();
      endpoint->attach(&main);
    }
    auto& miscHost = host().endpoints["misc"];
    auto& lightHost = host().endpoints["als"];
    for (int night = 0; night < 2; ++night) {
      miscHost.suspend();
      lightHost.suspend();
      settle(main);
      EXPECT_FALSE(report(misc, 0, "unimportant"));
      EXPECT_TRUE(report(misc, VNX_FLAG_WAKE, "first"));
      EXPECT_TRUE(report(misc, VNX_FLAG_WAKE, "second"));
      EXPECT_TRUE(report(light, VNX_FLAG_WAKE, "light"));
      settle(main);
      EXPECT_EQ(std::exchange(miscHost.wakes, {}), std::vector<std::uint32_t>{16});

      miscHost.resume();  // brings everything back
      settle(main);
      EXPECT_EQ(taken(miscHost), "first second ");
      EXPECT_EQ(taken(lightHost), "light ");
      EXPECT_EQ(misc.state, HostEndpoint::kOpen);
      lightHost.resume();
      settle(main);
    }
  });
}

// The run loop has other things to do meanwhile.
TEST_F(MailboxSharedMemoryEndpointTest, AHostInAHurryGetsItsAnswersWhenItStartsTheEndpointAgain) {
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    allowAll();
    HostEndpoint& misc = find("misc");
    misc.open();
    misc.attach(&main);
    auto& miscHost = host().endpoints["misc"];
    settle(main);
    miscHost.heard.clear();
    miscHost.suspend();
    miscHost.resume();
    miscHost.suspend();
    constexpr MVK_mbi_endpoint_id kMisc = MVK_mbi_endpoint(0, 6);
    MVK_mbi_endpoint_closed(kMisc);
    settle(main);
    EXPECT_EQ(misc.state, HostEndpoint::kClosed);
    EXPECT_EQ(miscHost.heard, Types{});

    MVK_mbi_endpoint_ready(kMisc);
    settle(main);
    constexpr std::uint8_t kResumed = 0x86, kSuspended = 0x87;
    EXPECT_EQ(miscHost.heard, (Types{kSuspended, kResumed, kSuspended}));
  });
}

TEST_F(MailboxSharedMemoryEndpointTest, AReportWhileTheHostFallsAsleepWakesIt) {
  struct Service : VnxService {
    void endpointEvent(HostEndpoint* endpoint, std::uint32_t type, MVK_argument) override {
      if (type == kEnable && endpoint->state == HostEndpoint::kSuspending) report(*endpoint, VNX_FLAG_WAKE, "urgent");
    }
  };
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    static Service service;
    static VnxServiceRow row{.name = "service", .service = &service};
    allowAll();
    HostEndpoint& misc = find("misc");
    misc.adapter->bind(&row, 1);
    misc.open();
    misc.attach(&main);
    auto& miscHost = host().endpoints["misc"];
    miscHost.suspend();
    settle(main);
    EXPECT_EQ(miscHost.wakes, std::vector<std::uint32_t>{16});
    miscHost.resume();
    settle(main);
    EXPECT_EQ(taken(miscHost), "urgent ");
  });
}

TEST_F(MailboxSharedMemoryEndpointTest, HoldsTheHostsPowerUntilItIsBack) {
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    static std::string switched;
    std::int8_t counts[1] = {};
    PowerStateManager manager([](bool on) { switched += on ? "on " : "off "; }, counts);
    PowerStateManager::shared = &manager;
    allowAll();
    HostEndpoint& misc = find("misc");
    misc.open();
    misc.attach(&main);
    host().endpoints["misc"].suspend();
    settle(main);
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(report(misc, VNX_FLAG_WAKE, "text"));
    EXPECT_EQ(switched, "on ");
    host().endpoints["misc"].resume();
    settle(main);
    EXPECT_EQ(switched, "on off ");
  });
}

// Whatever comes at the wrong time, the endpoint waits for the right answers and then works.
TEST_F(MailboxSharedMemoryEndpointTest, AHostThatAnswersOutOfTurnIsNotHeard) {
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    allowAll();
    Types heard;
    const auto send = [](std::uint64_t type, std::uint64_t payload) { host().messages.send(8, type << 48 | payload); };
    host().messages.serve(8, [&](std::uint64_t message) { heard.push_back(static_cast<std::uint8_t>(message >> 48)); });
    HostEndpoint& gyro = find("gyro");
    gyro.open();
    gyro.start(&main);
    const std::uint64_t memory = host().memory.allocate(0x8000, senshost::HostMemory::kPageBytes);
    for (const auto& [type, payload] : {std::pair<std::uint64_t, std::uint64_t>{0xa1, memory},
                                        {0xa2, 0},
                                        {0xa5, 0},
                                        {0xff, 0},
                                        {0xa0, 0},
                                        {0xa0, 0},
                                        {0xa1, 0},
                                        {0xa1, memory + 64},
                                        {0xa1, 0xffff'ffff'f000}}) {
      send(type, payload);
      settle(main);
      EXPECT_FALSE(gyro.ready);
    }
    EXPECT_EQ(heard, (Types{0x80, 0x89}));
    for (int i = 0; i < 2; ++i) {
      send(0xa1, memory);
      settle(main);
      EXPECT_TRUE(gyro.ready);
      EXPECT_EQ(heard, (Types{0x80, 0x89, 0x8a, 0x8b}));
    }
  });
}

// The mailbox's queue holds 8 messages.
TEST_F(MailboxSharedMemoryEndpointTest, AHostMaySendManyRequestsAtOnce) {
  struct Adapter : RecordingEndpoint {
    void parseRequests(std::uint32_t key, const void*, std::uint32_t, std::uint32_t) override { keys.push_back(key); }
    std::vector<std::uint32_t> keys;
  };
  runWithRunLoop([](RunLoop& main) {
    static HostEndpoints endpoints;
    allowAll();
    HostEndpoint& misc = find("misc");
    misc.open();
    misc.attach(&main);
    settle(main);
    Adapter adapter;
    misc.adapter = &adapter;
    std::vector<std::uint32_t> sent;
    while (sent.size() < 40) {
      sent.push_back(static_cast<std::uint32_t>(sent.size()));
      EXPECT_TRUE(host().endpoints["misc"].request(sent.back(), "request"));
      if (sent.size() % 20 == 0) settle(main);
    }
    EXPECT_EQ(adapter.keys, sent);
  });
}

TEST_F(MailboxSharedMemoryEndpointTest, TheFirmwareMayGiveTheMemory) {
  runWithRunLoop([](RunLoop& main) {
    alignas(64) static std::uint8_t memory[0x10000];
    static EndpointSharedMemoryAllocator allocator(memory, sizeof memory, 0x1234'5000);
    static ServedEndpoint<MailboxSharedMemoryEndpoint> endpoints[] = {
        ServedEndpoint<MailboxSharedMemoryEndpoint>("gyro", HostEndpoint::kPeerEnables, &allocator),
        ServedEndpoint<MailboxSharedMemoryEndpoint>("compass", HostEndpoint::kPeerBegins, &allocator)};
    std::vector<std::uint64_t> heard;
    for (const std::uint32_t number : {8, 9})
      host().messages.serve(number, [&](std::uint64_t message) { heard.push_back(message); });
    allowAll();
    for (auto& endpoint : endpoints) {
      endpoint.open();
      endpoint.start(&main);
    }
    for (const auto& [number, type] : {std::pair{8, 0xa0}, {8, 0xa5}, {9, 0xa0}}) {
      EXPECT_FALSE(endpoints[number - 8].ready);
      host().messages.send(number, std::uint64_t(type) << 48);
      settle(main);
    }
    EXPECT_TRUE(endpoints[0].ready && endpoints[1].ready);
    EXPECT_EQ(heard, (std::vector<std::uint64_t>{0x80'0000'0000'0008, 0x8d'0000'0000'0400, 0x8e'0000'1234'5000,
                                                 0x8a'0000'0100'0001, 0x8b'0100'0100'0001, 0x88'0000'0000'0000,
                                                 0x8d'0000'0000'0400, 0x8e'0000'1234'5000, 0x8a'0200'0100'0001,
                                                 0x8b'0300'0100'0001}));
    EXPECT_TRUE(report(endpoints[1], 0, "compass"));
    EXPECT_EQ(senshost::SharedRing(memory + 0xc000).read()->bytes.substr(40), "compass");
  });
}

TEST_F(MailboxSharedMemoryEndpointTest, SomeTakeTurns) {
  run([] {
    EndpointRunLoopEventSource sources[3];
    for (auto& source : sources) source.init([](void*) { return false; }, nullptr);
    EXPECT_TRUE(MessageTurns::begin(&sources[0]));
    for (int i = 0; i < 2; ++i)
      for (auto* source : {&sources[1], &sources[2]}) EXPECT_FALSE(MessageTurns::begin(source));
    MessageTurns::end();
    EXPECT_TRUE(sources[1].pending && sources[2].pending);
    EXPECT_FALSE(sources[0].pending);
    EXPECT_TRUE(MessageTurns::begin(&sources[2]));
  });
}

TEST_F(MailboxSharedMemoryEndpointTest, AMoreUrgentRunLoopTakesItsTurnAtOnce) {
  run([] {
    static EndpointRunLoopEventSource less, more;
    static int turns = 0;
    less.init([](void*) { return false; }, nullptr);
    more.init(
        [](void*) {
          if (!MessageTurns::begin(&more)) return false;
          ++turns;
          MessageTurns::end();
          return false;
        },
        nullptr);
    RunLoop::create("urgent", nullptr, 1024, kMainPriority + 1)->addEventSource(&more);

    EXPECT_TRUE(MessageTurns::begin(&less));
    more.signal();
    EXPECT_EQ(turns, 0);
    MessageTurns::end();
    EXPECT_EQ(turns, 1);
  });
}

}  // namespace
