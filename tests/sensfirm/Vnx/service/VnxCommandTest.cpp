#include "sensfirm/Vnx/service/Vnx_command.h"

#include "sensfirm/Vnx/runloop/FunctionRunLoopEventSource.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class VnxCommandTest : public HubTest {};

// Answers from a run loop of its own.
struct SlowService : VnxService {
  explicit SlowService(std::uint32_t priority) : loop(RunLoop::create("slow", nullptr, 1024, priority)) {
    source.init([](void* self, FunctionRunLoopEventSource*) { static_cast<SlowService*>(self)->answer(); }, this);
    loop->addEventSource(&source);
  }
  void dispatchCommand(MVK_argument, MVK_argument, MVK_argument, MVK_argument, VnxRequest* request, void*) override {
    open = request;
    source.signal();
  }
  void answer() {
    MVK_thread_sleep(1'000);
    const VnxBuffer buffers[] = {{"late", 4}, {" answer", 7}};
    Vnx_request_complete_list(open, VNX_ST_OK, buffers);
  }

  RunLoop* loop;
  FunctionRunLoopEventSource source;
  VnxRequest* open = nullptr;
};

std::string ask(VnxServiceRow* row) {
  char out[9];
  std::uint32_t length = sizeof out;
  EXPECT_EQ(Vnx_service_command(row, 39, nullptr, 0, out, &length), VNX_ST_OK);
  return {out, length};
}

TEST_F(VnxCommandTest, WaitsForServicesThatAnswerLater) {
  for (const std::uint32_t priority : {5, 20}) {
    runWithRunLoop([&](RunLoop& main) {
      SlowService service(priority);
      VnxServiceRow row{.name = "slow", .service = &service};
      EXPECT_EQ(ask(&row), "late answ");

      static std::string heard;
      static std::atomic<bool> done;
      FunctionRunLoopEventSource asking, other;
      asking.init(
          [](void* context, FunctionRunLoopEventSource*) {
            heard += ask(static_cast<VnxServiceRow*>(context));
            done = true;
          },
          &row);
      other.init([](void*, FunctionRunLoopEventSource*) { heard += "meanwhile "; }, nullptr);
      for (RunLoopEventSource* source : {&asking, &other}) {
        main.addEventSource(source);
        source->signal();
      }
      main.runUntil(done);
      EXPECT_EQ(heard, "meanwhile late answ");
    });
  }
}

TEST_F(VnxCommandTest, TellsTheLengthWhoeverCompletes) {
  struct : VnxService {
    void dispatchCommand(MVK_argument, MVK_argument, MVK_argument, MVK_argument, VnxRequest* request, void*) override {
      Vnx_request_complete(request, VNX_ST_OK, "at once", 7);
    }
  } service;
  run([&] {
    VnxServiceRow row{.name = "quick", .service = &service};
    EXPECT_EQ(ask(&row), "at once");
  });
}

TEST_F(VnxCommandTest, RefusesWhatCannotBeSent) {
  run([] {
    VnxService service;
    VnxServiceRow row{.name = "plain", .service = &service}, empty{.name = "empty"};
    std::uint8_t data[253] = {};
    std::uint32_t length = sizeof data;
    EXPECT_EQ(Vnx_service_command(nullptr, 39), VNX_ST_NO_SERVICE);
    EXPECT_EQ(Vnx_service_command(&empty, 39), VNX_ST_NO_SERVICE);
    EXPECT_EQ(Vnx_service_set_property(&row, 1, data, 253), VNX_ST_NO_ROOM);
    EXPECT_EQ(Vnx_service_set_property(&row, 1, data, 0), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(Vnx_service_get_property(nullptr, 1, data, &length), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(Vnx_service_send_data(&row, nullptr, 1), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(logged,
              (std::vector<std::string>{"vnx:339 AssertMacros:   error: 0", "vnx:632 AssertMacros:   error: 0",
                                        "vnx:654 AssertMacros:   error: 0", "vnx:735 AssertMacros:   error: 0"}));
    MVK_power_set_host_target(MVK_POWER_IDLE);
    logged.clear();
    EXPECT_EQ(Vnx_service_command(nullptr, 39), VNX_ST_NO_SERVICE);
    EXPECT_TRUE(logged.empty());
  });
}

struct Receiver : VnxService {
  bool matchUsage(std::uint32_t page, std::uint32_t usage) override { return page == 12 && usage == 1; }
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void*,
                     const VnxSendCompletion* completion) override {
    if (completion) completion->function(completion->object, completion->word, data, length - 1, key);
    return completion ? VNX_ST_OK : VNX_ST_ERROR;
  }
  void propertyChanged(MVK_argument first, MVK_argument, MVK_argument, void* extra) override {
    changed = first.as<std::uint32_t>();
    from = extra;
  }
  std::uint32_t changed = 0;
  void* from = nullptr;
};

TEST_F(VnxCommandTest, SendsDataAndTellsOfTheAnswer) {
  run([] {
    Receiver service;
    VnxServiceRow row{.name = "receiver", .service = &service};
    EXPECT_EQ(Vnx_service_send_data(&row, "data", 4), VNX_ST_ERROR);
    std::string answer;
    const auto completion = [](void* object, std::uintptr_t, const void* data, std::uint32_t length,
                               std::uint32_t key) {
      *static_cast<std::string*>(object) = std::to_string(key) + std::string(static_cast<const char*>(data), length);
    };
    EXPECT_EQ(Vnx_service_send_data_async(&row, 4, "data", 4, nullptr, completion, &answer), VNX_ST_OK);
    EXPECT_EQ(answer, "4dat");
  });
}

TEST_F(VnxCommandTest, FindsRegisteredServices) {
  run([] {
    Receiver receiver, infrastructure;
    VnxService plain;
    VnxServiceRow first{.name = "pressure", .service = &plain, .id = 1};
    VnxServiceRow second{.name = "pressure", .service = &receiver, .id = 2};
    VnxServiceRow last{.name = "link", .flags = VNX_SERVICE_INFRASTRUCTURE, .service = &infrastructure, .id = 3};
    VnxServiceRow* const rows[] = {&first, &last, &second};
    registerServices(rows);

    VnxServiceRow* found = nullptr;
    EXPECT_TRUE(Vnx_service_find_by_name("pressure", &found));
    EXPECT_EQ(found, &first);
    EXPECT_TRUE(Vnx_service_find_by_id(3, &found));
    EXPECT_EQ(found, &last);
    EXPECT_TRUE(Vnx_service_find(12, 1, &found));
    EXPECT_EQ(found, &second);
    EXPECT_FALSE(Vnx_service_find(12, 2, &found));
    EXPECT_FALSE(Vnx_service_find_by_name("press", &found));

    EXPECT_EQ(Vnx_service_broadcast(VNX_EVENT_PROPERTY_CHANGED, 53, nullptr, nullptr, &plain), VNX_ST_OK);
    for (const Receiver& service : {std::ref(receiver), std::ref(infrastructure)}) {
      EXPECT_EQ(service.changed, 53u);
      EXPECT_EQ(service.from, &plain);
    }
  });
}

}  // namespace
