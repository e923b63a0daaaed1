#include "sensfirm/XWQ/XWQTouchService.h"

#include <cstring>

#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "tests/sensfirm/ConnectedTest.h"
#include "tests/sensfirm/Vnx/serial/SerialLinkTest.h"

namespace {

using namespace std::string_literals;
using Messages = std::vector<senshost::TouchController::Message>;
using Reports = std::vector<std::string>;

// Keeps the samples of its aggregate statistics.
struct Statistics : VnxServiceExtension {
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t length, void*,
                           std::uint32_t* answer) override {
    std::uint32_t sample[2];
    EXPECT_EQ(code, 5u);
    EXPECT_EQ(length, sizeof sample);
    std::memcpy(sample, input, sizeof sample);
    EXPECT_EQ(sample[0], 56u);
    // The region is in the upper 16 bits of the second word.
    regions.push_back(sample[1] >> 16);
    *answer = 0;
    return VNX_ST_OK;
  }
  std::vector<std::uint32_t> regions;
};

class XWQTouchServiceTest : public ConnectedTest {
 protected:
  enum Property : std::uint32_t { kSecondGesture = 208, kState = 209, kPress = 211, kOption = 212 };

  void runConnected(const std::function<void(RunLoop& loop, senshost::TouchController& touch)>& body) {
    asBootCode([&] {
      MVK_interrupts_restore(true);
      RunLoop loop("main", nullptr, 0, kMainPriority);
      connect();
      SerialLinkTest::openSerialPorts();
      // Static, because Vnx_registered_services still refers to the array after this function has
      // returned.
      static VnxServiceRow* const rows[] = {&proximity, &motion, &wakeHint, &row};
      Vnx_registered_services = rows;
      for (VnxServiceRow* each : {&wakeHint, &row}) Vnx_service_register_data_callback(each, keepReport, each, each);
      EXPECT_EQ(Vnx_service_internal_command(&row, VNX_COMMAND_INIT, &loop, &row), VNX_ST_OK);
      Vnx_service_internal_command(&row, VNX_COMMAND_READY, &loop);
      service.addExtension(&statistics);
      body(loop, host().touch);
    });
  }

  static void keepReport(void*, VnxServiceRow* from, const VnxPacketHeader* header, std::uint32_t headerLength,
                         const void* data, std::uint32_t length, std::uint32_t) {
    EXPECT_EQ(header->code, VNX_REPORT_SERVICE_DATA);
    const std::string bytes(static_cast<const char*>(data), length);
    // The data begin with the packet header, which is cut off. Hints are noted by name alone, as
    // their contents don't matter here.
    reports.push_back(from == &wakeHint ? "hint" : bytes.substr(headerLength));
  }
  static Reports takeReports() { return std::exchange(reports, {}); }

  template <std::size_t kLength>
  static VnxStatus set(std::uint32_t key, const char (&bytes)[kLength]) {
    // The length comes from the array's type, so zeros inside a literal count. The 1 taken off is
    // its terminating zero.
    return Vnx_service_set_property(&row, key, bytes, kLength - 1);
  }
  static void reportProximity(bool near) {
    // Of the 48 bytes, byte 16 says whether something is near.
    std::string report(48, 0);
    report[0] = static_cast<char>(0xa0);
    report[16] = near;
    Vnx_service_post_wake_hint(&proximity, 0, 0, report.data(), static_cast<std::uint32_t>(report.size()));
  }

  static inline VnxService plain[3];
  static inline VnxServiceRow proximity{.name = "prox", .service = &plain[0]};
  static inline VnxServiceRow motion{.name = "qvma", .service = &plain[1]};
  static inline VnxServiceRow wakeHint{.name = "wakehint", .service = &plain[2]};
  static inline XWQTouchService service;
  static inline VnxServiceRow row{.name = "ttw", .service = &service};
  static inline Statistics statistics;
  static inline Reports reports;
};

TEST_F(XWQTouchServiceTest, GesturesBecomeReports) {
  runConnected([](RunLoop& loop, senshost::TouchController& touch) {
    constexpr std::uint8_t kTap = 1, kSecond = 4;
    // The report has y turned over: 0x8000 - 32000 is 768, which is the bytes 0 and 3 after the
    // 0x64 of x. Each gesture gives two reports, the first with a 1 in its second byte and the
    // other with a 0.
    touch.touch(kTap, 100, 32000);
    serve(loop, 20'000);
    EXPECT_EQ(takeReports(), (Reports{"hint", "\x90\1\x64\0\0\3"s, "\x90\0\x64\0\0\3"s}));
    touch.touch(kTap, 30000, 0x8000 - 31000);
    // The second gesture is ignored until its property is set, so the three reports below are the
    // tap's alone. The two taps lie in opposite corners, in regions 0 and 11.
    touch.touch(kSecond, 1, 2);
    serve(loop, 20'000);
    EXPECT_EQ(takeReports().size(), 3u);
    EXPECT_EQ(statistics.regions, (std::vector<std::uint32_t>{0, 11}));

    EXPECT_EQ(set(kSecondGesture, "\1"), VNX_ST_OK);
    touch.touch(kSecond, 1, 2);
    touch.send({0, "\1\1\1\1"});  // too short
    touch.send({1, "\1\1\1\1\1"});
    serve(loop, 20'000);
    EXPECT_EQ(takeReports(), (Reports{"hint", "\x91\1\1\0\xfe\x7f"s, "\x91\0\1\0\xfe\x7f"s}));
    // This report comes out during the call, without the loop being served.
    EXPECT_EQ(set(kPress, "x"), VNX_ST_OK);
    EXPECT_EQ(takeReports(), (Reports{"\x93\1"}));

    host().counters.refresh();
    serve(loop, 10'000);
    EXPECT_EQ(host().counters.find("10XWQTCH").channels.at(2).value, 2u);
    EXPECT_EQ(host().counters.find("10XWQTCH").channels.at(3).value, 2u);
  });
}

TEST_F(XWQTouchServiceTest, TheTouchControllerLearnsWhatIsNear) {
  runConnected([](RunLoop& loop, senshost::TouchController& touch) {
    reportProximity(true);
    // The repeated report says nothing new, so the controller must get one pair of messages and
    // not two. The same holds for the report after they have gone out.
    reportProximity(true);
    serve(loop, 50'000);
    const Messages near{{0, "\2\1"}, {1, "\2\1"}};
    EXPECT_EQ(std::exchange(touch.received, {}), near);
    reportProximity(true);
    serve(loop, 50'000);
    EXPECT_EQ(touch.received, Messages{});
    touch.send({15, "\0"s});  // it asks for what is known
    serve(loop, 50'000);
    EXPECT_EQ(std::exchange(touch.received, {}), near);
    reportProximity(false);
    serve(loop, 50'000);
    EXPECT_EQ(touch.received, (Messages{{0, "\2\0"s}, {1, "\2\0"s}}));
  });
}

TEST_F(XWQTouchServiceTest, TheTouchControllerLearnsHowTheDeviceLies) {
  runConnected([](RunLoop& loop, senshost::TouchController& touch) {
    // Face 5 gives state 1 and face 4 gives state 0, but only while gross is 2. Face 0, and face 5
    // with gross 1, give state 2.
    constexpr struct {
      char orientation[4];  // face, vertical, gross
      char state;
    } kCases[] = {{"\0\0\2", 2}, {"\5\0\2", 1}, {"\4\0\2", 0}, {"\5\0\1", 2}};
    for (const auto& [orientation, state] : kCases) {
      EXPECT_EQ(Vnx_service_send_data(&row, orientation, 3, &motion), VNX_ST_OK);
      serve(loop, 50'000);
      EXPECT_EQ(touch.received.back().payload, (std::string{3, state, 0}));
      EXPECT_EQ(takeReports(), (Reports{{static_cast<char>(0xd0), state}}));
    }
    // An orientation is accepted from the motion row alone; the same bytes from another service
    // are refused.
    EXPECT_EQ(Vnx_service_send_data(&row, "\0\0\2", 3, &proximity), VNX_ST_UNSUPPORTED);

    touch.received.clear();
    // Unlike a repeated proximity, a state that is set twice is sent twice.
    for (int i = 0; i < 2; ++i) {
      // The property takes exactly 16 bytes. The first has to be 0, and the ninth is the state to
      // send.
      EXPECT_EQ(set(kState, "\0\0\0\0\0\0\0\0\1\0\0\0\0\0\0\0"), VNX_ST_OK);
      serve(loop, 50'000);
    }
    EXPECT_EQ(touch.received, (Messages{{0, "\3\1\0"s}, {0, "\3\1\0"s}}));
    EXPECT_EQ(set(kState, "\1\0\0\0\0\0\0\0\1\0\0\0\0\0\0\0"), VNX_ST_UNSUPPORTED);
    EXPECT_EQ(set(kState, "\0\0\0\0\0\0\0\0\1\0\0\0\0\0\0"), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(XWQTouchServiceTest, ItsDescriptorNeedsRoom) {
  char out[200];
  std::uint32_t length = 0;
  // The descriptor takes 174 bytes, so 173 is the largest room that must be refused. No controller
  // or loop is needed for it.
  EXPECT_EQ(service.getDescriptor(out, 173, &length), VNX_ST_UNDERRUN);
  EXPECT_EQ(service.getDescriptor(out, 174, &length), VNX_ST_OK);
  EXPECT_EQ(length, 174u);
}

}  // namespace
