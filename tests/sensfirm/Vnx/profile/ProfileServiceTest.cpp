#include "sensfirm/Vnx/profile/ProfileService.h"

#include "standins/senshost/ProfileRing.h"
#include "tests/sensfirm/Vnx/profile/ProfileTest.h"

namespace {

class ProfileServiceTest : public ProfileTest {
 protected:
  static VnxStatus giveRing(Profile& profile, std::uint32_t size, std::uint64_t address) {
    const struct {
      std::uint32_t enable = 1;
      std::uint32_t size;
      std::uint64_t address;
    } ring{.size = size, .address = address};
    return Vnx_service_set_property(&profile.row, 212, &ring, sizeof ring);
  }
  static VnxStatus giveRing(Profile& profile, const senshost::ProfileRing& ring) {
    return giveRing(profile, ring.size(), ring.address());
  }

  static void record(int times) {
    for (int i = 0; i < times; ++i) Profiler::logEvent(Profiler::kLinks, 0, 0, static_cast<std::uint32_t>(i));
  }
};

TEST_F(ProfileServiceTest, TheHostReadsTheQueue) {
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    record(5);
    const auto first = profile.take(100);
    ASSERT_EQ(first.size(), 2u);
    EXPECT_EQ(first[1].sequence, first[0].sequence + 1);
    EXPECT_EQ(profile.get(214), first[1].sequence + 3);
    const std::uint32_t one = 1;
    profile.command(0x26, {reinterpret_cast<const char*>(&one), sizeof one});
    const auto rest = profile.take();
    ASSERT_EQ(rest.size(), 1u);
    EXPECT_EQ(rest[0].sequence, first[1].sequence + 3);

    std::uint32_t length = 0;
    std::uint8_t byte;
    EXPECT_EQ(Vnx_service_get_property(&profile.row, 209, &byte, &length), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(ProfileServiceTest, TheQueueIsDrainedWhenItIsHalfFull) {
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    senshost::ProfileRing ring(host().memory, 3000);
    ASSERT_EQ(giveRing(profile, ring), VNX_ST_OK);
    EXPECT_EQ(profile.get(212), 1u);
    record(1023);
    serve(profile.main, 1'000);
    EXPECT_EQ(ring.read().size(), 0u);
    record(1);
    serve(profile.main, 1'000);
    EXPECT_EQ(ring.read().size(), 1024u);
    ASSERT_EQ(profile.endpoint.reports.size(), 1u);
    EXPECT_EQ(countAwakeHolds(), 0u);
  });
}

TEST_F(ProfileServiceTest, WhatFindsNoRoomWaitsForTheHost) {
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    senshost::ProfileRing ring(host().memory, 5);
    ASSERT_EQ(giveRing(profile, ring), VNX_ST_OK);
    std::vector<std::uint32_t> received;
    record(10);
    for (int i = 0; i < 4; ++i) {
      profile.command(0x23);
      serve(profile.main, 1'000);
      const auto records = ring.read();
      EXPECT_LE(records.size(), 4u);
      for (const auto& record : records) received.push_back(record.payload[0]);
    }
    EXPECT_EQ(received, (std::vector<std::uint32_t>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}));
  });
}

// What profilers hold back is queued again with each drain.
TEST_F(ProfileServiceTest, AFullRingIsLeftInPeace) {
  struct Holding : Profiler {
    using Profiler::Profiler;
    void flush() override { append(ProfileService::newRecord(1)); }
  };
  runProfile([](Profile& profile) {
    Holding links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    const senshost::ProfileRing ring(host().memory, 5);
    ASSERT_EQ(giveRing(profile, ring), VNX_ST_OK);
    record(10);
    serve(profile.main, 10'000);
    EXPECT_EQ(profile.endpoint.reports.size(), 1u);
  });
}

TEST_F(ProfileServiceTest, ADebuggerCanStopTheSystem) {
  runToPanic("profiler panic", [] {
    RunLoop* loop = RunLoop::create("test", nullptr, 4096, 20);
    Profile profile(*loop);
    profile.start();
    profile.service.panic.signal();
    MVK_thread_sleep(1'000);
  });
}

TEST_F(ProfileServiceTest, ARingThatLiesAboutItselfIsLeftAlone) {
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    senshost::ProfileRing ring(host().memory, 5);
    for (const std::uint32_t area : {0u, 47u, 6u * 48, ~0u}) {
      ring.setAreaBytes(area);
      EXPECT_EQ(giveRing(profile, ring), VNX_ST_ERROR) << area;
    }
    EXPECT_EQ(giveRing(profile, 4096, 0x123), VNX_ST_ERROR);
    EXPECT_EQ(profile.get(212), 0u);
    EXPECT_EQ(countHostBuffers(), 0);

    ring.setAreaBytes(5 * 48);
    ASSERT_EQ(giveRing(profile, ring), VNX_ST_OK);
    ring.setAreaBytes(~0u);
    record(10);
    for (const std::uint32_t offset : {7u, 5u * 48, ~0u}) {
      ring.setReadOffset(offset);
      profile.command(0x23);
      serve(profile.main, 1'000);
    }
    EXPECT_EQ(profile.take().size(), 10u);
  });
}

TEST_F(ProfileServiceTest, FlushesInTime) {
  runProfile([](Profile& profile) {
    profile.start();
    EXPECT_EQ(profile.get(210), 0u);
    profile.set(210, 5'000);
    EXPECT_NEAR(profile.get(210), 5'000, 100);
    MVK_delay_us(6'000);
    EXPECT_EQ(profile.get(210), ~0u);
    serve(profile.main, 1'000);
    EXPECT_EQ(profile.get(210), 0u);
    EXPECT_EQ(profile.takeEvents(), Events{0});

    profile.set(210, 5'000);
    profile.set(210, 0);
    serve(profile.main, 10'000);
    EXPECT_TRUE(profile.takeEvents().empty());
  });
}

TEST_F(ProfileServiceTest, ConfiguresAllProfilersOrTellsWhatIsWrong) {
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    Profiler motion(&profile.service, Profiler::kMotion, 8);
    profile.start();
    EXPECT_TRUE(motion.isEnabled(3, 7));
    EXPECT_FALSE(motion.isEnabled(4, 0));

    EXPECT_EQ(profile.configure({{6, 0, Entry::kSet, 0, {}}, {20, 0, Entry::kSet, 0, {}}}), VNX_ST_BAD_ARGUMENT);
    EXPECT_TRUE(links.isEnabled(0, 0));
    EXPECT_EQ(profile.configure({{4, 0, Entry::kSet, 0, {}}, {6, 0, Entry::kSet, 0, {}}}), VNX_ST_UNSUPPORTED);
    EXPECT_FALSE(links.isEnabled(0, 0));
    EXPECT_NE(logged.back().find("Configuring profiler 4 failed"), std::string::npos);
    EXPECT_EQ(profile.command(0x24, std::string(51, 0)), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(ProfileServiceTest, TakesItsConfigurationAsAText) {
  runProfile([](Profile& profile) {
    Profiler links(&profile.service, Profiler::kLinks, 3);
    profile.start();
    constexpr std::uint32_t kConfigure = 0x25;
    EXPECT_EQ(profile.command(kConfigure, {"0:9:9,6:1:1a,+6:2:2\0", 20}), VNX_ST_OK);
    EXPECT_FALSE(links.isEnabled(0, 0));
    EXPECT_TRUE(links.isEnabled(1, 4));
    EXPECT_TRUE(links.isEnabled(2, 1));
    EXPECT_EQ(profile.command(kConfigure, "6:1:1"), VNX_ST_BAD_ARGUMENT);  // has no end
    EXPECT_TRUE(links.isEnabled(1, 4));
    for (const std::string text : {"6:0:1,6", "6:0:1,6:1", "6:0:1,6:1:1:1", "6:0:1,6:3:1"}) {
      EXPECT_EQ(profile.command(kConfigure, text + '\0'), VNX_ST_ERROR) << text;
      EXPECT_FALSE(links.isEnabled()) << text;
    }
  });
}

}  // namespace
