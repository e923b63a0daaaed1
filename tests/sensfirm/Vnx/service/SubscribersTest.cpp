#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/kernel/MVK_thread.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

struct Packet {
  std::string bytes;
  std::uint32_t code, headerTime, flags;
  const void* data;
};

void keep(void* context, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t, const void* data,
          std::uint32_t length, std::uint32_t flags) {
  static_cast<std::vector<Packet>*>(context)->push_back({std::string(static_cast<const char*>(data), length),
                                                         header->code, static_cast<std::uint32_t>(header->time), flags,
                                                         data});
}

class SubscribersTest : public HubTest {
 protected:
  static void subscribe(VnxServiceRow* row, std::vector<Packet>* packets) {
    EXPECT_EQ(Vnx_service_register_data_callback(row, keep, packets, packets), VNX_ST_OK);
  }
};

TEST_F(SubscribersTest, GetWhatTheirServicePublishes) {
  run([] {
    VnxServiceRow row{.name = "one"}, otherRow{.name = "other"};
    std::vector<Packet> packets, also, others;
    subscribe(&row, &packets);
    subscribe(&row, &packets);
    subscribe(&otherRow, &others);
    subscribe(&row, &also);

    const std::string payload(232, 'p');
    Vnx_service_post_wake_hint(&row, 7 << 16 | VNX_FLAG_WAKE, 1234, payload.data(), 232);
    ASSERT_EQ(packets.size(), 1u);
    EXPECT_EQ(also.size(), 1u);
    EXPECT_TRUE(others.empty());
    EXPECT_EQ(packets[0].bytes.substr(24), payload);
    EXPECT_EQ(packets[0].code, 196u);
    EXPECT_EQ(packets[0].headerTime, 1234u);
    EXPECT_EQ(packets[0].flags, 7u << 16 | VNX_FLAG_WAKE | VNX_FLAG_REPORT_CODE);

    const std::string big(1000, 'b');
    Vnx_service_post_data(&row, VNX_REPORT_INTERNAL, 0, 0, big.data(), 1000);
    EXPECT_EQ(packets[1].data, big.data());
    EXPECT_EQ(packets[1].bytes, big);
  });
}

TEST_F(SubscribersTest, TooLongAPacketStopsTheSystem) {
  runToPanic("[vnx:247] assert: ", [] {
    VnxServiceRow row{.name = "one"};
    Vnx_service_post_wake_hint(&row, 0, 0, std::string(233, 'p').data(), 233);
  });
}

TEST_F(SubscribersTest, ThereIsRoomFor63) {
  runToPanic("[vnx:782] assert: ", [] {
    VnxServiceRow row{.name = "one"};
    std::vector<Packet> packets[64];
    for (int i = 0; i < 63; ++i) subscribe(&row, &packets[i]);
    Vnx_service_post_wake_hint(&row, 0, 0, "", 0);
    EXPECT_EQ(packets[62].size(), 1u);
    subscribe(&row, &packets[63]);
  });
}

TEST_F(SubscribersTest, EndpointsForwardToTheHost) {
  run([] {
    VnxService service;
    VnxServiceRow row{.name = "one", .service = &service};
    RecordingEndpoint endpoint, stranger;
    Vnx_service_internal_command(&row, VNX_COMMAND_INIT, nullptr, &row);
    Vnx_service_internal_command(&row, VNX_COMMAND_ATTACH_ENDPOINT, static_cast<HostEndpoint*>(&endpoint));
    for (HostEndpoint* subscriber : {&endpoint, &endpoint, &stranger})
      Vnx_service_internal_command(&row, VNX_COMMAND_SUBSCRIBE_ENDPOINT, subscriber);

    Vnx_service_post_data(&row, VNX_REPORT_ACCEL, 3 << 16, 0, "copied", 6);
    Vnx_service_post_data(&row, VNX_REPORT_AUDIO, 0, 0, "referred to", 11);
    for (const std::uint32_t code : {211, 244}) Vnx_service_post_data(&row, code, 0, 0, "internal", 8);
    ASSERT_EQ(endpoint.reports.size(), 2u);
    EXPECT_TRUE(stranger.reports.empty());
    EXPECT_EQ(endpoint.reports[0].index, 3u);
    EXPECT_EQ(endpoint.reports[0].bytes.substr(24), "copied");
    EXPECT_EQ(endpoint.reports[1].bytes.substr(24), "referred to");

    std::vector<Packet> packets;
    subscribe(&row, &packets);
    Vnx_service_remove_endpoint_callback(&row, &endpoint);
    Vnx_service_post_data(&row, VNX_REPORT_ACCEL, 0, 0, "for others", 10);
    EXPECT_EQ(endpoint.reports.size(), 2u);
    EXPECT_EQ(packets.size(), 1u);
  });
}

// A subscriber that is slow, and publishes again while somebody else wants to subscribe.
void republish(void* context, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t, const void*, std::uint32_t,
               std::uint32_t) {
  MVK_thread_sleep(1'000);
  Vnx_service_post_wake_hint(static_cast<VnxServiceRow*>(context), 0, 0, "again", 5);
}

TEST_F(SubscribersTest, MayPublishWhileOthersSubscribe) {
  run([] {
    VnxServiceRow row{.name = "one"}, relay{.name = "relay"};
    std::vector<Packet> early, late;
    Vnx_service_register_data_callback(&row, republish, &relay, &relay);
    subscribe(&relay, &early);
    spawn(10, [&] {
      subscribe(&relay, &late);
      Vnx_service_post_wake_hint(&relay, 0, 0, "last", 4);
    });
    Vnx_service_post_wake_hint(&row, 0, 0, "first", 5);
    MVK_thread_sleep(10'000);
    EXPECT_EQ(early.size(), 2u);
    ASSERT_EQ(late.size(), 1u);
    EXPECT_EQ(late[0].bytes.substr(24), "last");
  });
}

}  // namespace
