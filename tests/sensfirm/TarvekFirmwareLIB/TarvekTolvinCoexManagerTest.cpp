#include "sensfirm/TarvekFirmwareLIB/TarvekTolvinCoexManager.h"

#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "tests/sensfirm/Vnx/DriverTest.h"

namespace {

class TarvekTolvinCoexManagerTest : public DriverTest {
 protected:
  static constexpr std::uint64_t kPeriod = 16'667;
  static constexpr std::uint64_t kDuration = 4'000;

  void runManager(const std::function<void(RunLoop& main, TarvekTolvinCoexManager& manager)>& body) {
    runWithRunLoop([&](RunLoop& main) {
      TimerRunLoopEventSource trigger;
      trigger.init(
          [](void*) {
            triggers.push_back(Vnx_get_current_timestamp());
            return false;
          },
          nullptr);
      main.addEventSource(&trigger);
      TarvekTolvinCoexManager manager(trigger);
      body(main, manager);
      main.removeEventSource(&trigger);
    });
  }
  static std::size_t triggersWithin(RunLoop& main, std::uint64_t us) {
    triggers.clear();
    serve(main, us);
    return triggers.size();
  }

  static inline std::vector<std::uint64_t> triggers;
};

TEST_F(TarvekTolvinCoexManagerTest, SpreadsScansOverAWindow) {
  runManager([](RunLoop& main, TarvekTolvinCoexManager& manager) {
    manager.session(true, 0, 1, 100'000);
    EXPECT_EQ(triggersWithin(main, 1'000), 1u);
    manager.schedule(kPeriod, kDuration);
    EXPECT_EQ(triggersWithin(main, 50'000), 0u);  // no window

    const std::uint64_t opened = Vnx_get_current_timestamp();
    manager.window(true, opened, 20'000);
    EXPECT_EQ(triggersWithin(main, 10), 1u);
    manager.schedule(kPeriod, kDuration);
    // Two scans: (20,000 - 10,300 - 4,000 - 2 * 2,350) / 3.
    EXPECT_EQ(triggersWithin(main, 15'000), 1u);
    EXPECT_NEAR(triggers.front() - opened, 333, 30);
  });
}

TEST_F(TarvekTolvinCoexManagerTest, AWindowMayBeTooShort) {
  runManager([](RunLoop& main, TarvekTolvinCoexManager& manager) {
    manager.session(true, 0, 1, 100'000);
    manager.schedule(kPeriod, kDuration);
    serve(main, 20'000);
    manager.window(true, Vnx_get_current_timestamp(), kDuration + 300);
    EXPECT_EQ(triggersWithin(main, 20'000), 0u);
  });
}

TEST_F(TarvekTolvinCoexManagerTest, NoScanStartsAfterItsWindow) {
  runManager([](RunLoop& main, TarvekTolvinCoexManager& manager) {
    manager.session(true, 0, 1, 100'000);
    manager.schedule(kPeriod, kDuration);
    manager.window(true, Vnx_get_current_timestamp(), 20'000);
    serve(main, 10);
    manager.schedule(kPeriod, kDuration);
    manager.window(false, Vnx_get_current_timestamp(), 0);  // earlier than planned
    EXPECT_EQ(triggersWithin(main, 20'000), 0u);
    manager.window(true, Vnx_get_current_timestamp(), 20'000);
    EXPECT_EQ(triggersWithin(main, 10), 1u);
  });
}

TEST_F(TarvekTolvinCoexManagerTest, TheSessionsEndAlwaysFreesTheRadar) {
  runManager([](RunLoop& main, TarvekTolvinCoexManager& manager) {
    manager.session(true, 0, 1, 100'000);
    manager.window(true, Vnx_get_current_timestamp(), 20'000);
    serve(main, 1'000);
    manager.session(false, 0, Vnx_get_current_timestamp(), 0);
    manager.window(false, Vnx_get_current_timestamp(), 0);  // before the radar's thread runs
    EXPECT_EQ(triggersWithin(main, 10), 1u);
  });
}

TEST_F(TarvekTolvinCoexManagerTest, LongSessionsHaveScansToo) {
  runManager([](RunLoop& main, TarvekTolvinCoexManager& manager) {
    constexpr std::uint32_t kLongest = 0xffff'ffff;  // 71 minutes
    manager.session(true, 0, 1, 100'000);
    manager.schedule(kPeriod, kDuration);
    serve(main, 10'000);
    manager.window(true, Vnx_get_current_timestamp(), kLongest);
    serve(main, 10);
    manager.schedule(kPeriod, kDuration);
    EXPECT_EQ(triggersWithin(main, kLongest / 5), 1u);
  });
}

TEST_F(TarvekTolvinCoexManagerTest, OnlyUndisturbedScansCount) {
  runManager([](RunLoop&, TarvekTolvinCoexManager& manager) {
    EXPECT_TRUE(manager.accepts(5, 10));
    manager.session(true, 0, 50, 100'000);
    manager.window(true, 100, 50);
    EXPECT_FALSE(manager.accepts(99, 120));
    EXPECT_TRUE(manager.accepts(101, 120));
    manager.window(false, 150, 0);
    EXPECT_TRUE(manager.accepts(101, 120));
    EXPECT_FALSE(manager.accepts(140, 151));
  });
}

TEST_F(TarvekTolvinCoexManagerTest, IgnoresWhatMakesNoSense) {
  runManager([](RunLoop&, TarvekTolvinCoexManager& manager) {
    manager.session(true, 2, 10, 100'000);
    EXPECT_FALSE(manager.isSessionOn());
    manager.session(true, 1, 10, 100'000);
    manager.session(true, 0, 20, 100'000);
    EXPECT_EQ(manager.snapshot().sessionStart, 10u);
    manager.session(true, 0, 30, 50'000);
    EXPECT_EQ(manager.snapshot().sessionStart, 30u);
    manager.window(true, 40, 10);
    manager.window(true, 45, 10);
    EXPECT_EQ(manager.snapshot().windowOpened, 40u);

    VnxPacketHeader header{};
    header.code = VNX_REPORT_FACE_MODULE;
    std::uint8_t packet[sizeof header + 16] = {};  // a session's end
    TarvekTolvinCoexManager::onPacket(&manager, nullptr, &header, sizeof header, packet, sizeof packet - 1, 0);
    TarvekTolvinCoexManager::onPacket(&manager, nullptr, nullptr, 0, packet, 16, 0);
    EXPECT_TRUE(manager.isSessionOn());
    TarvekTolvinCoexManager::onPacket(&manager, nullptr, &header, sizeof header, packet, sizeof packet, 0);
    EXPECT_FALSE(manager.isSessionOn());
  });
}

}  // namespace
