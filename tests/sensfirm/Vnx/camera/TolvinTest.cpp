/*
 * Checks what passes between the radar's service and the camera firmware over the face module
 * link. Radar events go out as packets with code 234; messages from the firmware are posted to the
 * link's subscribers, which listen() collects; and the firmware's subscription requests become
 * commands to the proximity service. Suspending or closing the link posts a message of its own,
 * and closing also withdraws the subscriptions. The link works on other threads, so the tests
 * sleep after sending before they look.
 */
#include "sensfirm/Vnx/camera/Tolvin.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "tests/sensfirm/Vnx/camera/CameraLinkTest.h"

namespace {

using namespace std::string_literals;

class TolvinTest : public CameraLinkTest {
 protected:
  // What the link's subscribers, of which the radar is one, get after the header.
  static void listen() {
    const auto hear = [](void*, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t headerLength,
                         const void* data, std::uint32_t length, std::uint32_t) {
      EXPECT_EQ(header->code, 231);
      // The length covers the header too, so the start moves up and the size shrinks by the
      // header's length.
      posted.emplace_back(static_cast<const char*>(data) + headerLength, length - headerLength);
    };
    Vnx_service_register_data_callback(&rows[kFaceModule], hear, &posted, &posted);
  }
  static inline std::vector<std::string> posted;

  static std::string subscription(char event, char isWanted) {
    VnxServiceRow* row = &rows[kFaceModule];
    // The form in which Neighbour keeps a command: the text 32, then as raw bytes the event, the
    // address of the face module's row and the wanted flag.
    return "32 "s + event + std::string(reinterpret_cast<const char*>(&row), sizeof row) + isWanted;
  }
};

TEST_F(TolvinTest, RadarEventsReachTheCameraFirmware) {
  runWithLinks([](RunLoop&) {
    senshost::LinkPeer camera = connect(Wexol::kFaceModule);
    // 1 + 8 + 8 + 2 + 30 = 49 bytes, with the type 0 in front; the case cut to 48 bytes is
    // refused. VALUE678 and DT start at offset 9 and move to the front of the packet.
    const std::string state = "\0"s + std::string(8, 's') + "VALUE678" + "DT" + std::string(30, 's');
    const struct {
      std::string event;
      VnxStatus status;
    } cases[] = {{state, VNX_ST_OK},
                 {state.substr(0, 48), VNX_ST_ERROR},
                 {"\1\5", VNX_ST_OK},
                 {"\1", VNX_ST_ERROR},
                 {"\2\5", VNX_ST_UNSUPPORTED}};
    for (const auto& [event, status] : cases) {
      EXPECT_EQ(Vnx_service_send_data(&rows[kFaceModule], event.data(), event.size()), status);
      const auto packet = camera.receive();
      // A refused event must not leave a packet behind.
      ASSERT_EQ(packet.has_value(), status == VNX_ST_OK);
      if (!packet) continue;
      EXPECT_EQ(packet->code, 234);
      ASSERT_EQ(packet->payload.size(), 24u);
      if (event == state) {
        EXPECT_EQ(packet->payload, "VALUE678DT" + std::string(14, 0));
      } else {
        std::uint64_t time;
        std::memcpy(&time, packet->payload.data(), sizeof time);
        EXPECT_NEAR(time, microseconds(), 100);
        // Here the packet begins with the time in microseconds, and the type and value stand at
        // offset 14.
        EXPECT_EQ(packet->payload.substr(14, 2), "\1\5");
      }
    }
  });
}

TEST_F(TolvinTest, MessagesOfTheFaceModuleReachTheRadar) {
  runWithLinks([](RunLoop&) {
    listen();
    senshost::LinkPeer camera = connect(Wexol::kFaceModule);
    const auto last = [] {
      std::string payload(64, 0);
      std::uint32_t length = 64;
      EXPECT_EQ(Vnx_service_get_property(&rows[kControl], Tolvin::kLastPayload, payload.data(), &length), VNX_ST_OK);
      return payload.substr(0, length);
    };
    camera.send({Packet::kReport, 1, 0, "session"});
    camera.send({Packet::kConfirmed, 196, 7, std::string(40, 'w')});
    camera.send({Packet::kConfirmed, 197, 8, std::string(233, 'x')});  // more than the radar can get
    MVK_thread_sleep(100);
    EXPECT_EQ(posted, (std::vector{"session"s, std::string(40, 'w')}));
    // The message of 233 bytes wasn't posted, yet it's the last payload: it is kept whether or not
    // it can be passed on, cut to 32 bytes.
    EXPECT_EQ(last(), std::string(32, 'x'));
    const auto confirmation = camera.receive();
    ASSERT_TRUE(confirmation);
    EXPECT_EQ(confirmation->kind, Packet::kConfirmation);
    // 196 already has the bit 0x80, so the code stays 196.
    EXPECT_EQ(confirmation->code, 196 | 0x80);
    EXPECT_EQ(confirmation->index, 7);
    EXPECT_EQ(confirmation->payload, u32(0));
    // The message that was too long gets no confirmation.
    EXPECT_FALSE(camera.receive());

    std::uint8_t small;
    std::uint32_t length = sizeof small;
    // Too little room is an error; the payload isn't cut to fit.
    EXPECT_EQ(Vnx_service_get_property(&rows[kControl], Tolvin::kLastPayload, &small, &length), VNX_ST_NO_ROOM);
  });
}

TEST_F(TolvinTest, PayloadsCanBeSeenInTheLog) {
  runWithLinks([](RunLoop&) {
    senshost::LinkPeer camera = connect(Wexol::kFaceModule);
    EXPECT_EQ(set(Tolvin::kHexdump, u32(1)), VNX_ST_OK);
    // Drops what was logged while connecting, so that the dump alone is compared.
    logged.clear();
    camera.send({Packet::kReport, 1, 0, std::string(16, 'a') + "\1\xff"});
    MVK_thread_sleep(100);
    EXPECT_EQ(logged, (std::vector{"hexdump:0 == tolvin_payload (size=18) =="s,
                                   "hexdump:0 00000000: 61 61 61 61 61 61 61 61 61 61 61 61 61 61 61 61"s,
                                   "hexdump:0 00000010: 01 ff"s}));
  });
}

TEST_F(TolvinTest, TheCameraFirmwareSubscribesToTheRadar) {
  runWithLinks([](RunLoop&) {
    senshost::LinkPeer camera = connect(Wexol::kFaceModule);
    proximity.answer = "\1\5";
    const struct {
      std::uint16_t code;
      std::string heard;
    } cases[] = {
        {32, subscription(0, 1)}, {33, subscription(0, 0)}, {34, subscription(1, 1)}, {35, subscription(1, 0)}};
    for (const auto& [code, heard] : cases) {
      camera.send({Packet::kRequest, code, 1, u32(0)});
      MVK_thread_sleep(100);
      ASSERT_FALSE(proximity.heard.empty());
      EXPECT_EQ(proximity.heard.back(), heard);
      const auto answer = camera.receive();
      ASSERT_TRUE(answer);
      EXPECT_EQ(answer->payload.size(), 4 + sizeof(TolvinStatus));
      // After four bytes of status comes the layout of an event's packet, with the two bytes of
      // the radar's answer at 14.
      EXPECT_EQ(answer->payload.substr(4 + 14, 2), "\1\5");
    }
    // An empty answer from the radar is accepted, one that starts with the unknown type 7 isn't.
    proximity.answer = "";
    EXPECT_EQ(command(32, "", kFaceModule).status, VNX_ST_OK);
    proximity.answer = "\7";
    EXPECT_EQ(command(32, "", kFaceModule).status, VNX_ST_UNSUPPORTED);
  });
}

TEST_F(TolvinTest, ASuspendedLinkFreesTheRadarToo) {
  runWithLinks([](RunLoop&) {
    listen();
    connect(Wexol::kFaceModule);
    for (const std::uint32_t suspended : {1, 0})
      EXPECT_EQ(set(Wexol::kSuspended, u32(suspended), kFaceModule), VNX_ST_OK);
    // Suspending and resuming together post one message. It has 16 bytes, the last eight of them
    // zero.
    ASSERT_EQ(posted.size(), 1u);
    EXPECT_EQ(posted[0].substr(8), std::string(8, 0));
    EXPECT_TRUE(proximity.heard.empty());  // the subscriptions stay
  });
}

TEST_F(TolvinTest, AClosedLinkLeavesTheRadarAlone) {
  runWithLinks([](RunLoop&) {
    listen();
    connect(Wexol::kFaceModule);
    EXPECT_EQ(open(Wexol::kFaceModule, false), VNX_ST_OK);
    // Closing withdraws both events, though neither was asked for in this test, and does so after
    // event 9.
    EXPECT_EQ(proximity.heard, (std::vector{"event 9"s, subscription(0, 0), subscription(1, 0)}));
    ASSERT_EQ(posted.size(), 1u);
    EXPECT_EQ(posted[0].substr(8), std::string(8, 0));
  });
}

}  // namespace
