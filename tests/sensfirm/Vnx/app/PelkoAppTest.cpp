#include "sensfirm/Vnx/app/PelkoApp.h"

#include <cstring>

#include "sensfirm/Vnx/runloop/Vnx_deferred.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

std::string packed(std::initializer_list<std::uint32_t> words, const std::string& rest = {}) {
  return std::string(reinterpret_cast<const char*>(words.begin()), 4 * words.size()) + rest;
}

// Another service that the host reaches through the application.
struct Neighbour : VnxService {
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override {
    caller = extra;
    if (key != 71) return VNX_ST_UNSUPPORTED;
    const std::uint32_t value[] = {record()->id, key, 0};
    return Vnx_answer(out, length, value);
  }
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override {
    caller = extra;
    heard += std::to_string(key) + '=' + std::to_string(*static_cast<const std::uint8_t*>(data)) + '/' +
             std::to_string(length) + ' ';
    return VNX_ST_OK;
  }
  VnxStatus processCommand(std::uint32_t code, const void*, std::uint32_t, void* out, std::uint32_t* length) override {
    return Vnx_answer(out, length, code);
  }
  void dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                       VnxRequest* request, void* extra) override {
    const bool adds = request->code == VNX_COMMAND_ADD_SOURCE;
    if (!adds && request->code != VNX_COMMAND_REMOVE_SOURCE)
      return VnxService::dispatchCommand(input, inputLength, out, outLength, request, extra);
    source = adds ? input.as<RunLoopEventSource*>() : nullptr;
    Vnx_request_complete(request, VNX_ST_OK);
  }

  std::string heard;
  void* caller = nullptr;
  RunLoopEventSource* source = nullptr;
};

class PelkoAppTest : public HubTest {
 protected:
  static constexpr std::uint32_t kOwnId = 1;
  static constexpr std::uint32_t kNeighbourId = 2;

  void openDevices() override {
    HubTest::openDevices();
    for (MVK_device* device : {MVK_gpio, MVK_force_wakeup_dram}) MVK_dev_control(device, MVK_DEV_INIT);
  }

  // Runs the body while the application serves its run loop.
  void runWithApp(const std::function<void()>& body) { run(started(body)); }
  static std::function<void()> started(const std::function<void()>& body) {
    return [&body] {
      static VnxServiceRow* const rows[] = {&neighbourRow, &appRow};
      registerServices(rows);
      RunLoop* loop = RunLoop::create("test", nullptr, 4096, 20);
      Vnx_deferred_init(loop);
      for (VnxServiceRow* row : rows) Vnx_service_internal_command(row, VNX_COMMAND_INIT, loop, row);
      Vnx_service_internal_command(&appRow, VNX_COMMAND_START, loop);
      Vnx_service_internal_command(&appRow, VNX_COMMAND_ATTACH_ENDPOINT, &endpoint);
      body();
    };
  }

  static VnxStatus command(std::uint32_t code, const std::string& input, std::string* out = nullptr) {
    char answer[228];
    std::uint32_t length = sizeof answer;
    const VnxStatus status =
        Vnx_service_command(&appRow, code, input.data(), static_cast<std::uint32_t>(input.size()), answer, &length);
    if (out) out->assign(answer, length);
    return status;
  }
  static VnxStatus set(std::uint32_t key, const std::string& data) {
    return Vnx_service_set_property(&appRow, key, data.data(), static_cast<std::uint32_t>(data.size()));
  }
  static std::string get(std::uint32_t key, std::uint32_t room = 228) {
    char answer[228];
    EXPECT_EQ(Vnx_service_get_property(&appRow, key, answer, &room), VNX_ST_OK);
    return {answer, room};
  }
  static bool isMemoryHeld() { return _mvk_force_dram.assert_count; }

  static inline PelkoApp app;
  static inline Neighbour neighbour;
  static inline RecordingEndpoint endpoint{HostEndpoint::kHost};
  static inline VnxServiceRow appRow{
      .name = "VnxApp", .flags = VNX_SERVICE_INFRASTRUCTURE, .service = &app, .id = kOwnId};
  static inline VnxServiceRow neighbourRow{.name = "neighbour", .service = &neighbour, .id = kNeighbourId};
};

TEST_F(PelkoAppTest, CountsHoldsOfTheProcessor) {
  runWithApp([] {
    EXPECT_EQ(set(44, packed({1})), VNX_ST_OK);
    EXPECT_EQ(set(44, packed({1})), VNX_ST_OK);
    EXPECT_EQ(countAwakeHolds(), 1u);
    EXPECT_EQ(set(44, packed({0})), VNX_ST_OK);
    EXPECT_EQ(countAwakeHolds(), 0u);
    EXPECT_EQ(set(44, packed({2})), VNX_ST_UNSUPPORTED);
    EXPECT_EQ(set(44, packed({3})), VNX_ST_BAD_ARGUMENT);

    EXPECT_EQ(set(221, packed({1, 0})), VNX_ST_OK);
    EXPECT_EQ(set(221, packed({1, 1})), VNX_ST_OK);
    EXPECT_EQ(set(221, packed({1, 1})), VNX_ST_OK);
    EXPECT_EQ(set(221, packed({1, 0})), VNX_ST_OK);
    EXPECT_EQ(countAwakeHolds(), 1u);
    EXPECT_EQ(set(221, packed({2, 1})), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(logged.front(), "PelkoApp:728 Seting XWQ_CPU power state: 0 [count=0]");
  });
}

TEST_F(PelkoAppTest, TellsItsVersionAsFarAsItFits) {
  runWithApp([] {
    const std::string whole = get(20);
    EXPECT_TRUE(whole.starts_with("Mervo: Mervo_Ovrin-"));
    EXPECT_NE(whole.find("\nModules:\n    sensfirmBuilder"), whole.npos);
    for (const std::uint32_t room : {0, 1, 2, 40, 90}) EXPECT_EQ(get(20, room), whole.substr(0, room ? room - 1 : 0));
  });
}

TEST_F(PelkoAppTest, ForwardsToOtherServices) {
  runWithApp([] {
    std::string answer;
    EXPECT_EQ(command(39, packed({kNeighbourId, 2, 9}), &answer), VNX_ST_OK);
    EXPECT_EQ(answer, packed({9}));
    EXPECT_EQ(command(39, packed({kNeighbourId, 0, 71}), &answer), VNX_ST_OK);
    EXPECT_EQ(answer, packed({kNeighbourId, 71, 0}));
    EXPECT_EQ(neighbour.caller, &endpoint);
    EXPECT_EQ(command(39, packed({kNeighbourId, 1, 80}, "a")), VNX_ST_OK);
    EXPECT_EQ(get(71), packed({kNeighbourId, 71, 0}));
    EXPECT_EQ(get(71, 11), "");
    EXPECT_EQ(get(69), std::string(64, 0));
    EXPECT_EQ(set(70, packed({kNeighbourId, 5})), VNX_ST_OK);
    EXPECT_EQ(set(71, packed({kNeighbourId, 1, 1, kNeighbourId, 2, 2})), VNX_ST_OK);
    EXPECT_EQ(neighbour.heard, "80=97/1 70=2/8 71=2/12 71=2/12 ");
  });
}

TEST_F(PelkoAppTest, RefusesToForwardWhatDoesHarm) {
  runWithApp([] {
    const std::string nested = packed({kOwnId, 2, 39});
    struct {
      std::string input;
      VnxStatus status;
    } const commands[] = {
        {packed({kNeighbourId, 2, VNX_COMMAND_SEND_REPORT}), VNX_ST_UNSUPPORTED},  // its arguments are pointers
        {nested + nested, VNX_ST_NOT_ALLOWED},
        {packed({9, 2, 1}), VNX_ST_NO_DEVICE},
        {packed({kNeighbourId, 3, 1}), VNX_ST_BAD_ARGUMENT},
        {packed({kNeighbourId, 2}), VNX_ST_BAD_ARGUMENT},
    };
    for (const auto& [input, status] : commands) EXPECT_EQ(command(39, input), status);
    EXPECT_EQ(set(70, packed({kOwnId, 0})), VNX_ST_NOT_ALLOWED);
    EXPECT_EQ(set(71, packed({kOwnId, 0, 0})), VNX_ST_NOT_ALLOWED);
    EXPECT_EQ(set(71, packed({9, 0, 0})), VNX_ST_NO_DEVICE);
    EXPECT_EQ(set(218, "x"), VNX_ST_NO_SERVICE);
    EXPECT_EQ(set(208, "x"), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(PelkoAppTest, WakesTheHostWhenAsked) {
  runWithApp([] {
    EXPECT_EQ(command(33, packed({2})), VNX_ST_OK);
    MVK_thread_sleep(1'900'000);
    EXPECT_TRUE(endpoint.reports.empty());
    MVK_thread_sleep(200'000);
    ASSERT_EQ(endpoint.reports.size(), 1u);
    EXPECT_EQ(endpoint.reports[0].flags, VNX_FLAG_WAKE);
    EXPECT_EQ(endpoint.reports[0].bytes.substr(sizeof(VnxPacketHeader)), std::string("\0scheduled wake\0", 16));
  });
}

TEST_F(PelkoAppTest, StopsTheSystemWhenAsked) {
  const std::pair<std::string, const char*> cases[] = {
      {{"now\0", 4}, "user panic: now"}, {"now", "<unknown>"}, {"", "<unknown>"}};
  for (const auto& [text, panic] : cases) runToPanic(panic, started([&text = text] { command(121, text); }));
  runToPanic("scheduled panic", started([] {
               command(32, packed({1}));
               MVK_thread_sleep(1'100'000);
             }));
  runToPanic("systick service is not available", started([] { set(228, packed({1})); }));
}

TEST_F(PelkoAppTest, HoldsTheHostsMemoryForAWhile) {
  runWithApp([] {
    EXPECT_EQ(command(34, packed({1, 3})), VNX_ST_OK);
    EXPECT_EQ(command(34, packed({0, 10})), VNX_ST_BAD_ARGUMENT);
    MVK_thread_sleep(900'000);
    EXPECT_FALSE(isMemoryHeld());
    MVK_thread_sleep(3'000'000);
    EXPECT_TRUE(isMemoryHeld());
    MVK_thread_sleep(300'000);
    EXPECT_FALSE(isMemoryHeld());

    EXPECT_EQ(command(38, packed({7})), VNX_ST_OK);
    MVK_thread_sleep(1'000);
    EXPECT_TRUE(isMemoryHeld());
    EXPECT_FALSE(_mvk_force_dram.watchdog_on);
    EXPECT_EQ(command(38, packed({0})), VNX_ST_OK);
    EXPECT_FALSE(isMemoryHeld());
    EXPECT_TRUE(_mvk_force_dram.watchdog_on);
    EXPECT_EQ(neighbour.heard, "53=1/4 53=0/4 ");
    EXPECT_EQ(countAwakeHolds(), 0u);

    Vnx_deferred_call([](void*) {}, nullptr, false);  // somebody else's hold outlasts the time of the last one
    MVK_thread_sleep(3'100'000);
    EXPECT_TRUE(isMemoryHeld());
  });
}

TEST_F(PelkoAppTest, LoadsAnotherRunLoop) {
  runWithApp([] {
    EXPECT_EQ(command(41, packed({1'000, 500, 1}, "neighbour")), VNX_ST_OK);
    ASSERT_TRUE(neighbour.source);
    RunLoop::create("busy", nullptr, 1024, 25)->addEventSource(neighbour.source);
    const std::uint64_t begin = microseconds();
    MVK_thread_sleep(1'200);
    EXPECT_GE(microseconds(), begin + 1'500);
    EXPECT_EQ(command(41, packed({1, 500, 1}, "neighbour")), VNX_ST_BAD_ARGUMENT);  // interrupts without end
    EXPECT_EQ(command(41, packed({0, 0, 0})), VNX_ST_OK);
    EXPECT_FALSE(neighbour.source);
    EXPECT_EQ(command(41, packed({1'000, 500, 1}, "nobody")), VNX_ST_NO_SERVICE);
  });
}

TEST_F(PelkoAppTest, ReachesTheHardware) {
  runWithApp([] {
    std::string answer;
    EXPECT_EQ(command(35, "\x07\x01", &answer), VNX_ST_OK);
    EXPECT_EQ(answer.size(), 16u);
    EXPECT_TRUE(host().chip.pins.level(7));
    EXPECT_EQ(command(36, "\x07", &answer), VNX_ST_OK);
    EXPECT_EQ(answer, "\x01");
    EXPECT_EQ(command(40, "", &answer), VNX_ST_OK);
    std::uint64_t rate = 0;
    std::memcpy(&rate, answer.data(), answer.size());
    EXPECT_NEAR(static_cast<double>(rate), 24e6, 1e5);
    EXPECT_EQ(command(0, "echo", &answer), VNX_ST_OK);
    EXPECT_EQ(answer, "echo");
  });
}

}  // namespace
