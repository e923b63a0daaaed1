/*
 * Takes the links to the camera firmware through their life and checks the traffic on them. A link
 * is set up with a place and then opened, and it accepts records just while it's open; suspending
 * closes it until it's opened again. Motion records go out as reports, counted and timed in
 * statistics, while the firmware's requests are passed to a service and answered, and its reports
 * go to subscribers. Packets are handled on other threads or on the main loop, so a test sends,
 * sleeps or runs the loop, and then looks at the result.
 */
#include "sensfirm/Vnx/camera/Wexol.h"

#include <cstring>

#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "tests/sensfirm/Vnx/camera/CameraLinkTest.h"

namespace {

using namespace std::string_literals;

class WexolTest : public CameraLinkTest {
 protected:
  // The link tells how old the record was.
  static VnxStatus sendRecord(std::uint64_t age = 0) {
    std::string record(94, 'm');
    // The age is in ticks, as are the latencies in the statistics, but the record itself carries
    // microseconds.
    const std::uint64_t time = Vnx_ticks_to_us(MVK_now()) - Vnx_ticks_to_us(age);
    // The time stands at offset 2, which isn't aligned for 64 bits, hence the copy.
    std::memcpy(&record[2], &time, sizeof time);
    const auto sent = [](void* count, std::uintptr_t, const void*, std::uint32_t, std::uint32_t) {
      ++*static_cast<int*>(count);
    };
    return Vnx_service_send_data_async(&rows[kMotion], 0, record.data(), 94, nullptr, sent, &completed);
  }

  static WexolLinkStats statistics(std::size_t place) {
    // The property fills one entry for each of the three links, so there is room for three and the
    // place picks one.
    WexolLinkStats all[3];
    std::uint32_t length = sizeof all;
    EXPECT_EQ(Vnx_service_get_property(&rows[kControl], Wexol::kStatistics, all, &length), VNX_ST_OK);
    EXPECT_EQ(length, sizeof all);
    return all[place];
  }

  static inline int completed = 0;
};

TEST_F(WexolTest, MotionRecordsReachTheCameraFirmware) {
  runWithLinks([](RunLoop&) {
    EXPECT_EQ(sendRecord(), VNX_ST_NOT_OPEN);
    senshost::LinkPeer camera = connect(Wexol::kMotion);
    EXPECT_EQ(sendRecord(), VNX_ST_OK);
    // The record refused before the link was open didn't call back.
    EXPECT_EQ(completed, 1);
    EXPECT_TRUE(camera.wasRung());
    const auto packet = camera.receive();
    ASSERT_TRUE(packet);
    EXPECT_EQ(packet->kind, Packet::kReport);
    EXPECT_EQ(packet->code, 200);
    EXPECT_EQ(packet->index, 1);  // the refused one counted
    EXPECT_EQ(packet->payload.size(), 94u);
    EXPECT_NEAR(packet->time, microseconds(), 100);

    EXPECT_EQ(open(Wexol::kMotion, false), VNX_ST_OK);
    EXPECT_EQ(sendRecord(), VNX_ST_NOT_OPEN);
    EXPECT_FALSE(camera.wasRung());
  });
}

TEST_F(WexolTest, LatenciesCountWhatHadNoRoomToo) {
  runWithLinks([](RunLoop&) {
    connect(Wexol::kMotion);
    // Starts at 1 so that the refused record that ends the loop is counted too: with n accepted,
    // sent is n + 1 and completed is n. The peer takes no packets, so the room runs out; the limit
    // of 100 ends the test if it doesn't.
    std::uint32_t sent = 1;
    for (; sendRecord(24'000) == VNX_ST_OK; ++sent) ASSERT_LT(sent, 100u);
    EXPECT_EQ(completed, static_cast<int>(sent) - 1);
    EXPECT_EQ(statistics(0).sendCount, sent);
    EXPECT_NEAR(statistics(0).minLatency, 24'000, 1000);

    // Clears the statistics, or the minimum would stay near 24'000. The link is still full, so one
    // refused record is all that's counted afterwards, and minimum and maximum are equal.
    EXPECT_EQ(set(Wexol::kStatistics, u32(0)), VNX_ST_OK);
    EXPECT_EQ(sendRecord(48'000), VNX_ST_NO_ROOM);
    EXPECT_NEAR(statistics(0).minLatency, 48'000, 1000);
    EXPECT_EQ(statistics(0).minLatency, statistics(0).maxLatency);
    EXPECT_EQ(statistics(1).sendCount + statistics(2).sendCount, 0u);
  });
}

TEST_F(WexolTest, OnlyASoundPlaceIsTakenAndOnlyOnce) {
  runWithLinks([](RunLoop&) {
    const senshost::LinkPeer camera = makePeer(50);
    // Replaces four bytes of a good place and keeps its size, so the changed field alone can be
    // the reason for a refusal.
    const auto changed = [&](std::size_t at, std::uint32_t value) {
      return camera.place(0).replace(at, 4, u32(value));
    };
    // A wrong size, a type past the three links and unsound fields are refused. The last place is
    // accepted but leaves the link unready: it can't be opened, and a full place is still taken
    // after the loop.
    const struct {
      std::string place;
      VnxStatus status;
    } cases[] = {{camera.place(0) + "x", VNX_ST_BAD_ARGUMENT},      {camera.place(3), VNX_ST_BAD_ARGUMENT},
                 {changed(8, 0x2b44'd000), VNX_ST_BAD_ARGUMENT},    {changed(8, 0x2b44'cffe), VNX_ST_BAD_ARGUMENT},
                 {changed(52, 128), VNX_ST_BAD_ARGUMENT},           {changed(24, 1), VNX_ST_UNMAPPABLE},
                 {changed(32, 0).replace(64, 4, u32(0)), VNX_ST_OK}};
    for (const auto& [place, status] : cases) {
      EXPECT_EQ(set(Wexol::kSetUp, place), status);
      EXPECT_EQ(open(Wexol::kMotion), VNX_ST_NOT_READY);
    }
    EXPECT_EQ(set(Wexol::kSetUp, camera.place(0)), VNX_ST_OK);
    // A link that has its place refuses another, even the same one.
    EXPECT_EQ(set(Wexol::kSetUp, camera.place(0)), VNX_ST_NOT_READY);
    // Four bytes are too few, as open() sends the type and the flag.
    EXPECT_EQ(set(Wexol::kOpen, u32(0)), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(open(Wexol::kMotion), VNX_ST_OK);
  });
}

TEST_F(WexolTest, ASuspendedLinkStaysClosed) {
  runWithLinks([](RunLoop&) {
    connect(Wexol::kMotion);
    EXPECT_EQ(set(Wexol::kSuspended, "abc", kMotion), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(set(Wexol::kSuspended, u32(1), kMotion), VNX_ST_OK);
    EXPECT_EQ(sendRecord(), VNX_ST_NOT_OPEN);
    EXPECT_EQ(open(Wexol::kMotion), VNX_ST_NOT_READY);
    EXPECT_EQ(set(Wexol::kStabilisationInterval, u32(7), kMotion), VNX_ST_NOT_READY);
    EXPECT_EQ(set(Wexol::kSuspended, u32(0), kMotion), VNX_ST_OK);
    // Resuming doesn't reopen the link. Its place is kept, though, so opening is enough and no new
    // set-up is needed.
    EXPECT_EQ(sendRecord(), VNX_ST_NOT_OPEN);
    EXPECT_EQ(open(Wexol::kMotion), VNX_ST_OK);
    EXPECT_EQ(sendRecord(), VNX_ST_OK);
  });
}

TEST_F(WexolTest, APingComesBackWithBothClocks) {
  runWithLinks([](RunLoop&) {
    senshost::LinkPeer camera = connect(Wexol::kFaceModule);
    // Sends a ping and plays the peer. The first byte, 2, picks the link, and the packet has four
    // zero bytes before the data. The response is the same packet with the bit 0x80 in its code
    // and a fixed time that the record must show.
    const auto ping = [&](const std::string& data) {
      EXPECT_EQ(command(Wexol::kPing, "\2" + data).status, VNX_ST_OK);
      auto packet = camera.receive();
      ASSERT_TRUE(packet);
      EXPECT_EQ(packet->kind, Packet::kRequest);
      EXPECT_EQ(packet->payload, u32(0) + data);
      packet->kind = Packet::kResponse;
      packet->code |= 0x80;
      packet->time = 12345;
      camera.send(*packet);
      MVK_thread_sleep(100);
    };
    // The first four bytes of the data aren't echoed. Four bytes alone leave the previous text in
    // place, no data clears it, and 3000 bytes are cut to 63.
    const struct {
      std::string data;
      std::string echo;
    } cases[] = {{u32(0) + "hello", "hello"},
                 {"late", "hello"},
                 {"", ""},
                 {u32(0) + std::string(3000, 'p'), std::string(63, 'p')}};
    for (const auto& [data, echo] : cases) {
      ping(data);
      const Answer answer = command(Wexol::kReadPing, "\2");
      ASSERT_EQ(answer.data.size(), sizeof(WexolPingRecord));
      const auto& record = *reinterpret_cast<const WexolPingRecord*>(answer.data.data());
      EXPECT_EQ(record.peerTime, 12345u);
      EXPECT_LT(record.sent, record.received);
      EXPECT_FALSE(record.isFresh);
      EXPECT_EQ(std::string(reinterpret_cast<const char*>(record.data), record.length), echo);
      // Reading takes the record, so a second read finds none.
      EXPECT_EQ(command(Wexol::kReadPing, "\2").status, VNX_ST_NOT_READY);
    }
    EXPECT_EQ(command(Wexol::kPing, "\3").status, VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(command(Wexol::kPing, "").status, VNX_ST_BAD_ARGUMENT);
  });
}

// A response's code is a command, and those from 0x100 on take pointers.
TEST_F(WexolTest, ResponsesCantNameInternalCommands) {
  runWithLinks([](RunLoop&) {
    senshost::LinkPeer camera = connect(Wexol::kFaceModule);
    for (const std::uint16_t code : {0x100, 0x10a, 0x120, 0x112})
      camera.send({Packet::kResponse, code, 0, u32(0) + "xxxxxxxx"});
    // Three bytes are fewer than the four that come before a response's data, so no ping is
    // recorded.
    camera.send({Packet::kResponse, Wexol::kEcho, 0, "abc"});
    MVK_thread_sleep(100);
    EXPECT_FALSE(camera.receive());
    EXPECT_EQ(command(Wexol::kReadPing, "\2").status, VNX_ST_NOT_READY);
  });
}

TEST_F(WexolTest, TheCameraFirmwareAsksForMotion) {
  runWithLinks([](RunLoop& main) {
    senshost::LinkPeer camera = connect(Wexol::kMotion);
    // The payload is four zero bytes, the key and then the value.
    camera.send(
        {Packet::kRequest, VNX_COMMAND_SET_PROPERTY, 7, u32(0) + u32(Wexol::kStabilisationInterval) + u32(2500)});
    // The motion link's packets are handled on the main loop, which the test runs by hand; for the
    // other links a sleep is enough.
    MVK_workloop_run(&main, true);
    const auto answer = camera.receive();
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->code, VNX_COMMAND_SET_PROPERTY | 0x80);
    EXPECT_EQ(answer->index, 7);
    EXPECT_EQ(answer->payload, u32(VNX_ST_OK));

    std::uint32_t interval = 0;
    std::uint32_t length = sizeof interval;
    Vnx_service_get_property(&rows[kMotion], Wexol::kStabilisationInterval, &interval, &length);
    EXPECT_EQ(interval, 2500u);
    // The value is a type and a flag, as in open(). It goes to the link control and shows up in
    // the motion library's service.
    EXPECT_EQ(set(Wexol::kStabilisationClient, u32(Wexol::kMotion) + u32(1)), VNX_ST_OK);
    std::uint8_t hasClient = 0;
    length = sizeof hasClient;
    Vnx_service_get_property(&rows[kMotionLibrary], QvmVnxService::kStabilisationClient, &hasClient, &length);
    EXPECT_TRUE(hasClient);
  });
}

TEST_F(WexolTest, TheCameraFirmwareUsesTheI2CService) {
  runWithLinks([](RunLoop&) {
    senshost::LinkPeer camera = connect(Wexol::kCameraControl);
    i2c.answer = "data";
    camera.send({Packet::kRequest, 32, 3, u32(0) + "read"});
    MVK_thread_sleep(100);
    // The four leading bytes of the request are gone; in the answer the status stands in their
    // place.
    EXPECT_EQ(i2c.heard, std::vector{"32 read"s});
    const auto answer = camera.receive();
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->code, 32 | 0x80);
    EXPECT_EQ(answer->payload, u32(VNX_ST_OK) + "data");
  });
}

TEST_F(WexolTest, ReportsReachSubscribersWithoutAHeader) {
  runWithLinks([](RunLoop& main) {
    senshost::LinkPeer camera = connect(Wexol::kMotion);
    static std::string heard;
    const auto hear = [](void*, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t headerLength,
                         const void* data, std::uint32_t length, std::uint32_t) {
      // Unlike the face module's subscribers, these get the bare payload, so nothing has to be
      // skipped.
      EXPECT_FALSE(header || headerLength);
      heard = std::string(static_cast<const char*>(data), length);
    };
    Vnx_service_register_data_callback(&rows[kMotion], hear, &heard, &heard);
    camera.send({Packet::kReport, 1, 0, "report"});
    MVK_workloop_run(&main, true);
    EXPECT_EQ(heard, "report");
  });
}

}  // namespace
