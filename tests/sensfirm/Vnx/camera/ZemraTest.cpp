/*
 * Checks how a service reports that a connector has come off, by driving its pin or by having the
 * host simulate the event. runAnnounced brings the service up on a loop of its own and collects
 * the reports in a static list; the tests then change something, let time pass with reportsAfter
 * and compare what arrived. A real event is also remembered in a property, a simulated one isn't.
 */
#include "sensfirm/Vnx/camera/Zemra.h"

#include <utility>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

constexpr unsigned kPin = 18;

class ZemraTest : public HubTest {
 protected:
  static inline std::vector<int> reported;  // 1: the connector is off
  static inline std::uint64_t reportedTime = 0;
  static inline VnxServiceRow row{.name = "zemra", .service = Services::floodModule()};

  void runAnnounced(const std::function<void()>& body) {
    runWithRunLoop([&](RunLoop& main) {
      MVK_dev_control(&_mvk_gpio, MVK_DEV_INIT);
      RunLoop* loop = RunLoop::create("loop", nullptr, 1024, kMainPriority + 1);
      Vnx_service_internal_command(&row, VNX_COMMAND_INIT, &main, &row);
      Vnx_service_internal_command(&row, VNX_COMMAND_START, loop);
      const auto hear = [](void*, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t headerLength,
                           const void* data, std::uint32_t length, std::uint32_t flags) {
        EXPECT_EQ(header->code, 229);
        EXPECT_EQ(Vnx_routing_index(flags), 25u);
        EXPECT_TRUE(flags & VNX_FLAG_WAKE);
        // The payload is the single byte after the header.
        EXPECT_EQ(length, headerLength + 1);
        reported.push_back(static_cast<const char*>(data)[headerLength]);
        reportedTime = header->time;
      };
      // Registered before the announcement, so that a report made right then would be seen.
      Vnx_service_register_data_callback(&row, hear, &row, &row);
      Vnx_service_internal_command(&row, VNX_COMMAND_ANNOUNCE, loop);
      body();
    });
  }

  static std::vector<int> reportsAfter(std::uint64_t us) {
    MVK_thread_sleep(us);
    // Empties the list, so a call gives just the reports since the last one.
    return std::exchange(reported, {});
  }
  static void set(std::uint32_t key, std::uint32_t value) {
    EXPECT_EQ(Vnx_service_set_property(&row, key, &value, sizeof value), VNX_ST_OK);
  }
  static std::uint32_t isDetected() {
    // Neither 0 nor 1, so a value that wasn't written would show.
    std::uint32_t detected = 7;
    std::uint32_t length = sizeof detected;
    EXPECT_EQ(Vnx_service_get_property(&row, Zemra::kDetected, &detected, &length), VNX_ST_OK);
    return detected;
  }
};

TEST_F(ZemraTest, AnOpenConnectorIsReportedAndRemembered) {
  runAnnounced([] {
    EXPECT_EQ(reportsAfter(1000), std::vector<int>{});
    EXPECT_EQ(isDetected(), 0u);
    host().chip.pins.drive(kPin, true);
    const std::uint64_t time = microseconds();
    EXPECT_EQ(reportsAfter(1000), std::vector{1});
    EXPECT_NEAR(reportedTime, time, 100);
    // A second opening right after the first isn't reported within a millisecond, but once in the
    // five seconds after that and then no more.
    host().chip.pins.drive(kPin, false);
    host().chip.pins.drive(kPin, true);
    EXPECT_EQ(reportsAfter(1000), std::vector<int>{});
    EXPECT_EQ(reportsAfter(5'000'000), std::vector{1});
    EXPECT_EQ(isDetected(), 1u);
    EXPECT_EQ(reportsAfter(10'000'000), std::vector<int>{});
  });
}

TEST_F(ZemraTest, TheHostSimulatesEvents) {
  runAnnounced([] {
    // A repeated value isn't reported: 1, 1, 0, 0 gives 1 and 0.
    for (const std::uint32_t value : {1, 1, 0, 0}) set(Zemra::kSimulate, value);
    EXPECT_EQ(reportsAfter(100), (std::vector{1, 0}));
    set(Zemra::kSimulateAfter, 3);
    // The 3 counts seconds: nothing by 2.9 s, one report by 3.1 s.
    EXPECT_EQ(reportsAfter(2'900'000), std::vector<int>{});
    EXPECT_EQ(reportsAfter(200'000), std::vector{1});
    EXPECT_EQ(isDetected(), 0u);
  });
}

}  // namespace
