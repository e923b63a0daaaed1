#include "sensfirm/Vnx/serial/UartBasebandService.h"

#include <cstring>

#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "standins/senshost/Loader.h"
#include "tests/sensfirm/Vnx/serial/SerialLinkTest.h"

namespace {

using namespace std::string_literals;
using Message = senshost::Baseband::Message;
using Messages = std::vector<Message>;

// Answers what it is sent, backwards.
struct Motion : VnxService {
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void*,
                     const VnxSendCompletion* completion) override {
    const std::string text(static_cast<const char*>(data), length);
    const std::string answer(text.rbegin(), text.rend());
    completion->function(completion->object, completion->word, answer.data(), length, key);
    return VNX_ST_OK;
  }
};

class UartBasebandServiceTest : public SerialLinkTest {
 protected:
  enum Property : std::uint32_t { kBaud = 66, kStatistics = 208, kHeld = 209, kPrefix = 210, kRetries = 212 };

  void runWithBaseband(const std::function<void(RunLoop& loop, senshost::Baseband& baseband)>& body) {
    runWithRunLoop([&](RunLoop& loop) {
      senshost::Loader(_mvk_patchbay).set("bbOn", 1);
      static VnxServiceRow* const rows[] = {&motionRow, &row};
      registerServices(rows);
      Vnx_baseband_link()->start(&loop);
      EXPECT_EQ(Vnx_service_internal_command(&row, VNX_COMMAND_INIT, &loop, &row), VNX_ST_OK);
      EXPECT_EQ(Vnx_service_internal_command(&row, VNX_COMMAND_START, &loop), VNX_ST_OK);
      EXPECT_EQ(Vnx_service_internal_command(&row, VNX_COMMAND_READY, &loop), VNX_ST_OK);
      body(loop, host().baseband);
    });
  }

  static VnxStatus set(std::uint32_t key, const std::string& value) {
    return Vnx_service_set_property(&row, key, value.data(), static_cast<std::uint32_t>(value.size()));
  }
  static VnxStatus set(std::uint32_t key, std::uint32_t value) {
    return Vnx_service_set_property(&row, key, &value, sizeof value);
  }
  static std::string get(std::uint32_t key) {
    std::string value(200, 0);
    auto length = static_cast<std::uint32_t>(value.size());
    EXPECT_EQ(Vnx_service_get_property(&row, key, value.data(), &length), VNX_ST_OK);
    return value.substr(0, length);
  }
  static VnxStatus ping(const std::string& text) {
    return Vnx_service_command(&row, 0, text.data(), static_cast<std::uint32_t>(text.size()));
  }

  static inline Motion motion;
  static inline VnxServiceRow motionRow{.name = "qvma", .service = &motion};
  static inline UartBasebandService service{Vnx_baseband_link()};
  static inline VnxServiceRow row{.name = "baseband", .service = &service};
};

TEST_F(UartBasebandServiceTest, WithoutABasebandThereIsNoService) {
  runWithRunLoop([](RunLoop& loop) {
    Vnx_baseband_link()->start(&loop);
    EXPECT_EQ(Vnx_service_internal_command(&row, VNX_COMMAND_START, &loop), VNX_ST_NO_DEVICE);
    EXPECT_TRUE(Vnx_baseband_link()->isHeldInReset());
    EXPECT_EQ(logged.back(), "Baseband:80 UartBasebandService start: baseband isn't present");
  });
}

TEST_F(UartBasebandServiceTest, TheHostReleasesTheLink) {
  runWithBaseband([](RunLoop& loop, senshost::Baseband& baseband) {
    EXPECT_EQ(get(kHeld), "\1\0\0\0"s);
    EXPECT_EQ(ping("hello"), VNX_ST_NOT_OPEN);
    EXPECT_EQ(set(kHeld, 0), VNX_ST_OK);
    EXPECT_EQ(set(kPrefix, std::string(32, 'p')), VNX_ST_OK);
    EXPECT_EQ(set(kPrefix, std::string(33, 'q')), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(ping("hello"), VNX_ST_OK);
    EXPECT_EQ(ping(std::string(247, 'x')), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(ping(std::string(246, 'x')), VNX_ST_OK);
    serve(loop, 20'000);
    EXPECT_EQ(baseband.wakePrefix, std::string(32, 'p'));
    EXPECT_EQ(baseband.received, (Messages{{0, 0, "hello"}, {0, 0, std::string(246, 'x')}}));
  });
}

TEST_F(UartBasebandServiceTest, MessagesGoWhereTheyBelong) {
  runWithBaseband([](RunLoop& loop, senshost::Baseband& baseband) {
    static std::string posted;
    const auto subscriber = [](void*, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t, const void* data,
                               std::uint32_t length, std::uint32_t) {
      posted = std::to_string(header->code) + std::string(static_cast<const char*>(data), length);
    };
    Vnx_service_register_data_callback(&row, subscriber, &posted, &posted);
    set(kHeld, 0);
    baseband.send({0, 0, "\1\2"});
    baseband.send({32, 1, "request"});
    baseband.send({128, 0, "a message of more than 16 bytes"});
    baseband.send({196, 0, "report"});
    serve(loop, 20'000);
    Vnx_service_post_data(&motionRow, VNX_REPORT_INTERNAL, 0, 0, "motion", 6);
    serve(loop, 20'000);
    EXPECT_EQ(baseband.received, (Messages{{0x80, 0, "\0\0\0\0\xfe\xfd"s}, {160, 1, "tseuqer"}, {196, 0, "motion"}}));
    EXPECT_EQ(posted, "244report");

    std::string message(64, 0);
    std::uint32_t length = 64;
    EXPECT_EQ(Vnx_service_command(&row, 33, nullptr, 0, message.data(), &length), VNX_ST_OK);
    EXPECT_EQ(message.substr(0, length), "a message of mor");
    length = 64;
    EXPECT_EQ(Vnx_service_command(&row, 33, nullptr, 0, message.data(), &length), VNX_ST_NOT_READY);
  });
}

TEST_F(UartBasebandServiceTest, ARequestHasOneAnswer) {
  runWithBaseband([](RunLoop& loop, senshost::Baseband& baseband) {
    static std::string answers;
    const auto answered = [](void*, std::uintptr_t, const void* data, std::uint32_t length, std::uint32_t key) {
      answers += std::string(static_cast<const char*>(data), length) + std::to_string(key) + ' ';
    };
    const auto ask = [&] { return Vnx_service_send_data_async(&row, 4, "question", 8, nullptr, answered, &row); };
    set(kHeld, 0);
    EXPECT_EQ(ask(), VNX_ST_OK);
    EXPECT_EQ(ask(), VNX_ST_BUSY);
    serve(loop, 20'000);
    EXPECT_EQ(baseband.received, (Messages{{32, 1, "question"}}));
    baseband.send({160, 1, "answer"});
    baseband.send({160, 0, "again"});
    serve(loop, 100'000);
    EXPECT_EQ(answers, "answer4 ");

    // A baseband that is reset forgets what it was asked.
    EXPECT_EQ(ask(), VNX_ST_OK);
    serve(loop, 20'000);
    set(kHeld, 1);
    EXPECT_EQ(std::exchange(answers, {}), "answer4 0 ");
    set(kHeld, 0);

    baseband.answers = false;
    EXPECT_EQ(ask(), VNX_ST_OK);
    serve(loop, 100'000);
    EXPECT_EQ(answers, "0 ");
  });
}

TEST_F(UartBasebandServiceTest, StatisticsCountMessagesAndWakes) {
  runWithBaseband([](RunLoop& loop, senshost::Baseband& baseband) {
    const auto statistics = [] {
      BasebandStatistics values{};
      const std::string bytes = get(kStatistics);
      EXPECT_EQ(bytes.size(), sizeof values);
      std::memcpy(&values, bytes.data(), sizeof values);
      return values;
    };
    set(kHeld, 0);
    baseband.send({0, 0, "ping"});
    serve(loop, 20'000);
    host().chip.basebandPort.send("OCP bad bytes");
    serve(loop, 100'000);
    const BasebandStatistics values = statistics();
    EXPECT_EQ(values.received[BasebandStatistics::kRequests].count, 1u);
    EXPECT_EQ(values.sent[BasebandStatistics::kAnswers].count, 1u);
    EXPECT_EQ(values.badPackets, 1u);
    EXPECT_EQ(values.link[5], 1u);
    EXPECT_EQ(set(kStatistics, 0), VNX_ST_OK);
    EXPECT_EQ(statistics().link[5], 0u);

    EXPECT_EQ(set(kBaud, 1'000'000), VNX_ST_OK);
    EXPECT_EQ(get(kBaud), "\x40\x42\x0f\0"s);
    EXPECT_EQ(set(kRetries, "abc"), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(UartBasebandServiceTest, AnAttentionPinReleasesTheLink) {
  runWithRunLoop([](RunLoop& loop) {
    constexpr unsigned kPin = 20;
    UartBasebandService withPin(Vnx_baseband_link(), kPin);
    VnxServiceRow pinRow{.name = "baseband", .service = &withPin};
    Vnx_baseband_link()->start(&loop);
    Vnx_service_internal_command(&pinRow, VNX_COMMAND_INIT, &loop, &pinRow);
    for (const bool level : {true, false}) {
      host().chip.pins.drive(kPin, level);
      serve(loop, 100);
      EXPECT_EQ(Vnx_baseband_link()->isHeldInReset(), !level);
    }
  });
}

}  // namespace
