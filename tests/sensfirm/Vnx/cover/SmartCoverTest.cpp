#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "tests/sensfirm/Vnx/DriverTest.h"

namespace {

enum Pin : unsigned { kAttach = 30, kFlap = 34, kCase = 49 };

std::string seen;  // reports to the host, and what the radar is told

// The radar, as far as the cover talks to it.
struct Radar : VnxService {
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t length, void*,
                           std::uint32_t*) override {
    EXPECT_EQ(code, 32u);
    EXPECT_EQ(length, 10u);
    const auto* bytes = static_cast<const std::uint8_t*>(input);
    EXPECT_EQ(bytes[0], 0);
    seen += bytes[9] ? "watch;" : "leave;";
    return VNX_ST_OK;
  }
};

class SmartCoverTest : public DriverTest {
 protected:
  struct Cover : Driver {
    explicit Cover(RunLoop& runLoop) : Driver("xwq-smart-cover", Services::smartCover()), main(runLoop) {
      start(main);
      MVK_gpio = &_mvk_gpio;
      Vnx_service_internal_command(&radarRow, VNX_COMMAND_INIT, &main, &radarRow);
      registerServices(rows);
      Vnx_service_register_data_callback(&row, keep, this, this);
      Vnx_service_internal_command(&row, VNX_COMMAND_READY, &main);
      pass();
    }

    // What happened since the last call.
    std::string pass(std::uint64_t us = 1'000) {
      serve(main, us);
      return std::exchange(seen, {});
    }
    std::string drive(Pin pin, bool level) {
      host().chip.pins.drive(pin, level);
      return pass();
    }
    std::string radarSees(bool near) {
      std::array<std::uint8_t, 49> event{};
      event[17] = near ? 0x10 : 0;
      EXPECT_EQ(Vnx_service_send_data(&row, event.data(), event.size()), VNX_ST_OK);
      return pass();
    }

    RunLoop& main;
    Radar radar;
    VnxServiceRow radarRow{.name = "prox", .service = &radar};
    VnxServiceRow* const rows[2] = {&row, &radarRow};
  };

  static void keep(void*, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t, const void* data, std::uint32_t,
                   std::uint32_t flags) {
    const auto* payload = static_cast<const std::uint8_t*>(data) + sizeof *header;
    EXPECT_EQ(flags & 0xffff007f, 0x150002u);
    if (payload[0] == 1) seen += payload[1] ? "attached;" : "detached;";
    if (payload[0] == 0x80) seen += payload[1] == 0 ? "open;" : payload[1] == 1 ? "closed;" : "closed?;";
  }

  void runCover(const std::function<void(Cover& cover)>& body) {
    runWithRunLoop([&](RunLoop& main) {
      Cover cover(main);
      body(cover);
    });
  }
};

TEST_F(SmartCoverTest, TheRadarConfirmsTheFlap) {
  runCover([](Cover& cover) {
    EXPECT_EQ(cover.drive(kFlap, true), "");
    EXPECT_EQ(cover.drive(kAttach, true), "watch;attached;");
    EXPECT_EQ(cover.radarSees(true), "leave;closed;");
    EXPECT_EQ(cover.get<std::uint8_t>(214), 1);

    EXPECT_EQ(cover.drive(kFlap, false), "watch;closed?;");
    EXPECT_EQ(cover.radarSees(true), "");
    EXPECT_EQ(cover.radarSees(false), "leave;open;");
    EXPECT_EQ(cover.drive(kCase, true), "attached;");
  });
}

TEST_F(SmartCoverTest, WithoutConfirmationAMagnetIsNoFlap) {
  runCover([](Cover& cover) {
    cover.drive(kAttach, true);
    EXPECT_EQ(cover.drive(kFlap, true), "watch;");
    EXPECT_EQ(cover.pass(2'900'000), "");
    EXPECT_EQ(cover.pass(200'000), "leave;");
    EXPECT_EQ(cover.get<std::uint8_t>(208), 0);

    cover.drive(kFlap, false);
    cover.drive(kFlap, true);
    EXPECT_EQ(cover.radarSees(true), "leave;closed;");
    EXPECT_EQ(cover.drive(kFlap, false), "watch;closed?;");
    EXPECT_EQ(cover.pass(3'100'000), "leave;");
    EXPECT_EQ(cover.drive(kFlap, true), "watch;");
    EXPECT_EQ(cover.pass(3'100'000), "leave;closed;");
    EXPECT_EQ(cover.drive(kAttach, false), "leave;open;detached;");
    EXPECT_EQ(cover.drive(kFlap, false), "");
  });
}

TEST_F(SmartCoverTest, ARepeatedAttachedLevelCountsAsANewAttachment) {
  runCover([](Cover& cover) {
    const auto bounce = [&] {
      host().chip.pins.drive(kAttach, false);
      MVK_thread_sleep(1'000);
      return cover.drive(kAttach, true);
    };
    cover.drive(kFlap, true);
    cover.drive(kAttach, true);
    cover.radarSees(true);
    EXPECT_EQ(bounce(), "watch;attached;");
    EXPECT_EQ(cover.drive(kFlap, false), "leave;");
  });
}

TEST_F(SmartCoverTest, EachWaitHasItsFullTime) {
  runCover([](Cover& cover) {
    cover.drive(kFlap, true);
    cover.drive(kAttach, true);
    cover.radarSees(true);
    cover.drive(kFlap, false);
    cover.pass(3'100'000);
    EXPECT_EQ(cover.drive(kFlap, true), "watch;");
    MVK_thread_sleep(3'100'000);  // the time is over, but the flap moves before that is served
    EXPECT_EQ(cover.drive(kFlap, false), "watch;");
    EXPECT_EQ(cover.pass(2'900'000), "");
    EXPECT_EQ(cover.radarSees(false), "leave;open;");
  });
}

TEST_F(SmartCoverTest, TheHostCanDoWithoutTheRadar) {
  runCover([](Cover& cover) {
    cover.set(216, std::uint8_t{1});
    EXPECT_EQ(cover.drive(kFlap, true), "closed;");
    EXPECT_EQ(cover.drive(kFlap, false), "open;");
    cover.set(216, std::uint8_t{0});
    EXPECT_EQ(cover.drive(kFlap, true), "");

    cover.set(217, std::uint8_t{1});
    EXPECT_EQ(cover.pass(), "leave;");
    EXPECT_EQ(cover.drive(kAttach, true), "attached;");
    EXPECT_EQ(cover.radarSees(true), "");

    cover.set(217, std::uint8_t{0});
    EXPECT_EQ(cover.pass(), "leave;");
    cover.drive(kFlap, false);
    cover.drive(kFlap, true);
    EXPECT_EQ(cover.radarSees(true), "leave;closed;");
    cover.set(217, std::uint8_t{1});
    cover.pass();
    EXPECT_EQ(cover.drive(kFlap, false), "closed?;");
    cover.set(217, std::uint8_t{0});
    EXPECT_EQ(cover.pass(), "watch;");  // or the opened flap would never be reported
    EXPECT_EQ(cover.radarSees(false), "leave;open;");
  });
}

TEST_F(SmartCoverTest, TheStateCatchesUpWithWhatWasOnlyReported) {
  runCover([](Cover& cover) {
    const auto reportOnly = [&](std::uint8_t on) {
      EXPECT_EQ(cover.set(216, on), VNX_ST_OK);
      return cover.pass();
    };
    reportOnly(true);
    EXPECT_EQ(cover.drive(kFlap, true), "closed;");
    EXPECT_EQ(cover.drive(kAttach, true), "attached;");
    EXPECT_EQ(reportOnly(false), "watch;attached;");
    EXPECT_EQ(cover.radarSees(true), "leave;closed;");
    EXPECT_EQ(reportOnly(false), "");

    reportOnly(true);
    EXPECT_EQ(cover.drive(kFlap, false), "open;leave;");
    reportOnly(false);
    EXPECT_EQ(cover.drive(kFlap, true), "watch;");
    reportOnly(true);
    EXPECT_EQ(cover.drive(kFlap, false), "open;leave;");
    EXPECT_EQ(cover.drive(kFlap, true), "closed;leave;");
    reportOnly(false);
    EXPECT_EQ(cover.drive(kFlap, false), "watch;closed?;");

    reportOnly(true);
    EXPECT_EQ(cover.drive(kAttach, false), "detached;");
    EXPECT_EQ(reportOnly(false), "leave;open;detached;");
  });
}

TEST_F(SmartCoverTest, EventsCanBeSimulated) {
  struct Event {
    std::uint64_t delay;
    std::uint32_t kind;
    std::uint32_t level;
  };
  runCover([](Cover& cover) {
    const auto simulate = [&](const Event& event) { return Vnx_service_command(&cover.row, 42, &event, sizeof event); };
    for (const Event& event : {Event{500, 0, 1}, {10'000, 1, 1}, {10'000, 2, 1}, {0, 77, 1}, {0, 0, 0}})
      EXPECT_EQ(simulate(event), VNX_ST_OK);
    EXPECT_EQ(cover.pass(), "attached;");
    EXPECT_EQ(cover.pass(10'000), "watch;");
    EXPECT_EQ(cover.pass(10'000), "leave;closed;leave;open;detached;");

    for (int i = 0; i < 8; ++i) EXPECT_EQ(simulate({1'000, 3, 0}), VNX_ST_OK);
    EXPECT_EQ(simulate({1'000, 3, 0}), VNX_ST_NO_MEMORY);
  });
}

TEST_F(SmartCoverTest, AnswersReportsAndRefusesBadRequests) {
  runCover([](Cover& cover) {
    const auto read = [&](std::uint8_t number) {
      std::uint8_t value = 0xff;
      std::uint32_t length = 1;
      EXPECT_EQ(Vnx_service_command(&cover.row, VNX_COMMAND_READ_DATA, &number, 1, &value, &length), VNX_ST_OK);
      return value;
    };
    EXPECT_EQ(read(1), 0);
    cover.drive(kAttach, true);
    EXPECT_EQ(read(1), 1);
    EXPECT_EQ(read(0x80), 0);
    cover.drive(kFlap, true);
    cover.drive(kCase, true);
    cover.radarSees(true);
    for (const std::uint32_t level : {209, 210, 211, 212}) EXPECT_EQ(cover.get<std::uint8_t>(level), 1) << level;

    const std::array<std::uint8_t, 48> shortEvent{};
    EXPECT_EQ(Vnx_service_send_data(&cover.row, shortEvent.data(), shortEvent.size()), VNX_ST_BAD_ARGUMENT);
    std::uint32_t length = 103;
    std::uint8_t room[104];
    EXPECT_EQ(Vnx_service_get_property(&cover.row, 215, room, &length), VNX_ST_ERROR);
    EXPECT_EQ(cover.set(213, std::uint32_t{5}), VNX_ST_ERROR);
    EXPECT_EQ(cover.get<std::uint64_t>(213), 3'000'000u);
  });
}

}  // namespace
