/*
 * Runs the wake hint service in the hub's test surroundings and checks both ways of using it.
 * Posting a hint gives a subscriber a timestamped report of one byte, and commands sent through
 * the service's row give its properties and its descriptor.
 */
#include "sensfirm/Vnx/service/WakeHint.h"

#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/service/Vnx_wake_hint.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class WakeHintTest : public HubTest {};

TEST_F(WakeHintTest, PassesHintsOn) {
  run([] {
    WakeHint service;
    VnxServiceRow row{.name = "wakehint", .service = &service};
    VnxServiceRow* const rows[] = {&row};
    Vnx_post_wake_hint();  // while there is no such service
    registerServices(rows);
    std::vector<std::uint64_t> times;
    const auto keep = [](void* context, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t, const void* data,
                         std::uint32_t length, std::uint32_t) {
      EXPECT_EQ(header->code, VNX_REPORT_SERVICE_DATA);
      // The length counts the packet header too, so the service's own data is the single byte
      // after it.
      ASSERT_EQ(length, sizeof *header + 1);
      EXPECT_EQ(static_cast<const std::uint8_t*>(data)[sizeof *header], 0);
      static_cast<std::vector<std::uint64_t>*>(context)->push_back(header->time);
    };
    Vnx_service_register_data_callback(&row, keep, &times, &times);
    Vnx_post_wake_hint();
    // The clock has to move between the two posts, or the strict comparison of their times below
    // would fail.
    MVK_thread_sleep(10);
    Vnx_post_wake_hint();
    ASSERT_EQ(times.size(), 2u);
    EXPECT_LT(times[0], times[1]);
  });
}

TEST_F(WakeHintTest, DescribesItself) {
  run([] {
    WakeHint service;
    VnxServiceRow row{.name = "wakehint", .service = &service};
    const auto getByName = [&](const std::string& name, std::uint32_t* answer, std::uint32_t length) {
      // The name follows eight zero bytes, which count in the size of the input.
      const std::string input = std::string(8, 0) + name;
      const VnxStatus status = Vnx_service_command(&row, VNX_COMMAND_GET_PROPERTY_BY_NAME, input.data(),
                                                   static_cast<std::uint32_t>(input.size()), answer, &length);
      return status == VNX_ST_OK ? length : 0;
    };
    // Starts with all bits set, so that reading 1 later proves that all four bytes were written,
    // although the reported length is 1. Three bytes of room are therefore refused.
    std::uint32_t answer = 0xffffffff;
    EXPECT_EQ(getByName("XWQSupportsAggregateDictionary", &answer, sizeof answer), 1u);
    EXPECT_EQ(answer, 1u);
    EXPECT_EQ(getByName("XWQSupportsAggregateDictionary", &answer, 3), 0u);
    EXPECT_EQ(getByName("XWQSupportsAggregateDictionar", &answer, sizeof answer), 0u);

    std::uint8_t descriptor[20];
    // Exactly 20 bytes of room are enough. With 19 the command fails and sets the length to 0, not
    // to the size it would need.
    for (const auto& [room, status] : {std::pair{20u, VNX_ST_OK}, {19u, VNX_ST_NO_ROOM}}) {
      std::uint32_t length = room;
      EXPECT_EQ(Vnx_service_command(&row, VNX_COMMAND_GET_DESCRIPTOR, nullptr, 0, descriptor, &length), status);
      EXPECT_EQ(length, status == VNX_ST_OK ? 20u : 0u);
    }
    EXPECT_EQ(descriptor[19], 0xc0);
  });
}

}  // namespace
