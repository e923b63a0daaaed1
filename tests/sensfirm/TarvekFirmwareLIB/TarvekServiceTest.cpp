#include "sensfirm/TarvekFirmwareLIB/TarvekService.h"

#include <cstring>
#include <map>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "tests/sensfirm/Vnx/DriverTest.h"
#include "tests/sensfirm/Vnx/RecordedCounters.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr VnxStatus kWrongMode{0xe00002c4};
constexpr VnxStatus kProtected{0xe00002cf};
constexpr VnxStatus kReplyTooSmall{0xe00002e8};

enum Key : std::uint8_t { kRate = 0x42, kChannel = 0x44, kMode = 0x50, kRawAccess = 0xb1, kRawData = 0xb2 };

struct Subscriber : VnxService {
  VnxStatus sendData(std::uint32_t, const void* data, std::uint32_t length, void*, const VnxSendCompletion*) override {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    events.emplace_back(bytes, bytes + length);
    return VNX_ST_OK;
  }
  std::vector<Bytes> events;
};

class TarvekServiceTest : public DriverTest {
 protected:
  static constexpr std::uint32_t kSubscribers = 5;

  void runService(const std::function<void(RunLoop& main, Driver& prox)>& body) {
    runStarted([&](RunLoop& main, Driver& prox) {
      Vnx_service_internal_command(&prox.row, VNX_COMMAND_READY, &main);
      body(main, prox);
    });
  }
  // The host reaches services before all of them are ready.
  void runStarted(const std::function<void(RunLoop& main, Driver& prox)>& body) {
    runWithRunLoop([&](RunLoop& main) {
      Driver prox("prox", Services::proximity());
      Subscriber link;
      VnxServiceRow faceModule{};
      faceModule.name = "isptolvin";
      faceModule.service = &link;
      faceModule.entry = prox.row.entry;
      VnxServiceRow* rows[kSubscribers + 1];
      rows[kSubscribers] = &faceModule;
      for (std::uint32_t i = 0; i < kSubscribers; ++i) {
        clients[i].name = "client";
        clients[i].service = &subscribers[i];
        rows[i] = &clients[i];
      }
      registerServices(rows);
      prox.start(main);
      body(main, prox);
    });
  }

  static VnxStatus write(Driver& prox, const Bytes& bytes) {
    return Vnx_service_command(&prox.row, VNX_COMMAND_WRITE_DATA, bytes.data(),
                               static_cast<std::uint32_t>(bytes.size()));
  }
  static Bytes read(Driver& prox, std::uint8_t key, std::uint32_t capacity = 150) {
    Bytes answer(capacity);
    status = Vnx_service_command(&prox.row, VNX_COMMAND_READ_DATA, &key, 1, answer.data(), &capacity);
    answer.resize(capacity);
    return answer;
  }
  static VnxStatus subscribe(Driver& prox, ProximitySubscription::Event event, VnxServiceRow* client, bool on = true) {
    const ProximitySubscription request{event, client, on};
    return Vnx_service_command(&prox.row, ProximitySubscription::kCommand, &request, sizeof request);
  }
  static unsigned scansWithin(RunLoop& main, std::uint64_t us) {
    const unsigned before = radar().measurements;
    serve(main, us);
    return radar().measurements - before;
  }
  static void keep(void*, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t headerLength, const void* data,
                   std::uint32_t length, std::uint32_t) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    reports.emplace_back(bytes + headerLength, bytes + length);
  }

  // What the chip sums up in each repetition of a scan.
  static void echo(float signal, float distance) {
    constexpr float kSamples = 2048;
    constexpr float kCycle = 1 / 13.09f / 64;
    const float temperature = radar().temperature[0] * 0.1333f + radar().temperature[1];
    const auto phase = static_cast<std::uint32_t>(distance / (kCycle * 299704.66f * 0.5f) * kSamples);
    const auto sum = static_cast<std::uint32_t>(signal * temperature / 1000 * kCycle * 6 * kSamples);
    radar().echo = {phase, sum, 0, 0, 0, 0};
  }
  static senshost::Radar& radar() { return host().sensors.radar; }

  static inline Subscriber subscribers[kSubscribers];
  static inline VnxServiceRow clients[kSubscribers];
  static inline VnxStatus status;
  static inline std::vector<Bytes> reports;
};

TEST_F(TarvekServiceTest, ASubscriptionOfAnotherTypeNeedsOnlyNineBytes) {
  runService([](RunLoop&, Driver& prox) {
    const auto send = [&](std::uint8_t type, std::uint32_t length) {
      const std::uint8_t request[10] = {type};
      return Vnx_service_command(&prox.row, ProximitySubscription::kCommand, request, length);
    };
    EXPECT_EQ(send(2, 9), VNX_ST_OK);
    EXPECT_EQ(send(2, 8), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(send(ProximitySubscription::kMode, 9), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(TarvekServiceTest, ScansAsOftenAsItsModeAsks) {
  runService([](RunLoop& main, Driver& prox) {
    EXPECT_EQ(scansWithin(main, 100'000), 0u);
    const struct {
      std::uint8_t mode;
      unsigned scans;  // in a second
    } kCases[] = {{2, 20}, {3, 60}, {6, 3}, {7, 60}, {15, 60}, {1, 0}};
    for (const auto& each : kCases) {
      EXPECT_EQ(write(prox, {kMode, each.mode}), VNX_ST_OK);
      serve(main, 20'000);
      EXPECT_NEAR(scansWithin(main, 1'000'000), each.scans, 1) << int{each.mode};
    }
    for (const std::uint8_t mode : {4, 5, 8, 16}) EXPECT_EQ(write(prox, {kMode, mode}), VNX_ST_BAD_ARGUMENT);
  });
}

TEST_F(TarvekServiceTest, ScansForOtherServices) {
  runService([](RunLoop& main, Driver& prox) {
    EXPECT_EQ(subscribe(prox, ProximitySubscription::kState, &clients[0]), VNX_ST_OK);
    EXPECT_NEAR(scansWithin(main, 1'000'000), 60, 1);
    EXPECT_EQ(subscribe(prox, ProximitySubscription::kState, &clients[0]), VNX_ST_ERROR);
    for (int i = 1; i < 4; ++i) EXPECT_EQ(subscribe(prox, ProximitySubscription::kMode, &clients[i]), VNX_ST_OK);
    EXPECT_EQ(subscribe(prox, ProximitySubscription::kMode, &clients[4]), VNX_ST_NO_ROOM);
    VnxServiceRow stranger;
    EXPECT_EQ(subscribe(prox, ProximitySubscription::kState, &stranger), VNX_ST_BAD_ARGUMENT);

    write(prox, {kMode, 3});
    EXPECT_EQ(subscribers[1].events, (std::vector<Bytes>{{1, 3}}));
    write(prox, {kMode, 1});
    EXPECT_EQ(subscribe(prox, ProximitySubscription::kState, &clients[0], false), VNX_ST_OK);
    serve(main, 20'000);
    EXPECT_EQ(scansWithin(main, 1'000'000), 0u);
  });
}

TEST_F(TarvekServiceTest, AModeThatIsTakenBackAtOnceDoesNotStay) {
  runService([](RunLoop& main, Driver& prox) {
    write(prox, {kMode, 3});
    write(prox, {kMode, 1});
    serve(main, 50'000);
    EXPECT_EQ(scansWithin(main, 1'000'000), 0u);
  });
}

TEST_F(TarvekServiceTest, AModeThatIsAskedForEarlyBeginsWhenTheServiceIsReady) {
  runStarted([](RunLoop& main, Driver& prox) {
    EXPECT_EQ(write(prox, {kMode, 3}), VNX_ST_OK);
    EXPECT_EQ(scansWithin(main, 100'000), 0u);
    Vnx_service_internal_command(&prox.row, VNX_COMMAND_READY, &main);
    EXPECT_NEAR(scansWithin(main, 100'000), 6, 1);
    EXPECT_EQ(read(prox, 0xf2)[1], 0);  // no failed one
  });
}

TEST_F(TarvekServiceTest, ThePowerGoesAndComesBack) {
  runService([](RunLoop& main, Driver& prox) {
    constexpr std::uint8_t kGain = 102;
    write(prox, {kMode, 0});
    serve(main, 20'000);
    EXPECT_EQ(radar().readRegister(0), 0);
    radar().writeRegister(kGain, 0);
    write(prox, {kMode, 3});
    EXPECT_NEAR(scansWithin(main, 1'000'000), 59, 3);
    EXPECT_EQ(radar().peek(kGain), 17);  // the lowest that gives the wanted level

    write(prox, {kMode, 0});
    serve(main, 20'000);
    radar().isPresent = false;
    write(prox, {kMode, 3});
    serve(main, 200'000);
    EXPECT_EQ(read(prox, 0xf1)[1] & 0x41, 0x01);  // not found
  });
}

TEST_F(TarvekServiceTest, GoesOnAfterFailedScans) {
  runService([](RunLoop& main, Driver& prox) {
    radar().fails = true;
    write(prox, {kMode, 3});
    EXPECT_NEAR(scansWithin(main, 100'000), 6, 1);
    EXPECT_NEAR(read(prox, 0xf2)[1], 6, 1);
  });
}

TEST_F(TarvekServiceTest, GivesUpScansThatNeverEnd) {
  runService([](RunLoop& main, Driver& prox) {
    write(prox, {kMode, 3});
    serve(main, 100'000);
    radar().isPresent = false;
    EXPECT_LE(scansWithin(main, 1'000'000), 1u);
    radar().isPresent = true;
    serve(main, 1'100'000);
    EXPECT_NEAR(scansWithin(main, 1'000'000), 60, 2);
  });
}

TEST_F(TarvekServiceTest, TrimsTheOscillator) {
  runService([](RunLoop& main, Driver& prox) {
    constexpr std::uint8_t kTrim = 52;
    radar().oscillatorHz = 13'350'000;  // 2 % too fast
    write(prox, {kMode, 3});
    serve(main, 11'000'000);
    EXPECT_EQ(radar().peek(kTrim), 50 + 3);

    radar().oscillatorHz = 0;
    serve(main, 11'000'000);
    EXPECT_EQ(read(prox, 0xf1)[1] & 0x41, 0x40);  // the trim failed
    EXPECT_GT(scansWithin(main, 100'000), 4u);
  });
}

TEST_F(TarvekServiceTest, RefusesBadKeys) {
  runService([](RunLoop&, Driver& prox) {
    const struct {
      Bytes bytes;
      VnxStatus status;
    } kCases[] = {
        {{}, VNX_ST_BAD_ARGUMENT},
        {{0x99, 1}, VNX_ST_UNSUPPORTED},
        {{0x49, 1}, VNX_ST_UNSUPPORTED},
        {{0x40}, VNX_ST_BAD_ARGUMENT},
        {{0x40, 1, 1}, VNX_ST_BAD_ARGUMENT},
        {{0x53, 2}, VNX_ST_BAD_ARGUMENT},
        {{kChannel, 4}, VNX_ST_BAD_ARGUMENT},
        {{kRate, 2, 151}, VNX_ST_OK},
        {{kRate, 2, 152}, VNX_ST_BAD_ARGUMENT},
        {{kRate, 200, 1}, VNX_ST_BAD_ARGUMENT},
        {{kRate, 255, 255}, VNX_ST_OK},
        {{kRawAccess, 50, 17}, VNX_ST_BAD_ARGUMENT},
    };
    for (const auto& each : kCases)
      EXPECT_EQ(write(prox, each.bytes), each.status) << testing::PrintToString(each.bytes);
    EXPECT_EQ(read(prox, kRate), (Bytes{kRate, 255, 255}));
    read(prox, kRate, 2);
    EXPECT_EQ(status, kReplyTooSmall);
    read(prox, 0x99);
    EXPECT_EQ(status, VNX_ST_UNSUPPORTED);
  });
}

TEST_F(TarvekServiceTest, TheHostReachesTheChipWhileItIsIdle) {
  runService([](RunLoop& main, Driver& prox) {
    write(prox, {kRawAccess, 200, 2});
    EXPECT_EQ(write(prox, {kRawData, 7, 8}), VNX_ST_OK);
    EXPECT_EQ(read(prox, kRawData), (Bytes{kRawData, 7, 8}));
    EXPECT_EQ(write(prox, {kRawData, 7}), VNX_ST_BAD_ARGUMENT);
    write(prox, {kRawAccess, 250, 16});  // goes on with register 0
    EXPECT_EQ(write(prox, Bytes(17, kRawData)), kProtected);
    write(prox, {kRawAccess, 51, 2});
    EXPECT_EQ(write(prox, {kRawData, 7, 8}), kProtected);
    EXPECT_EQ(read(prox, 0xe1),
              (Bytes{0xe1, '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0'}));
    write(prox, {kMode, 2});
    serve(main, 10'000);
    EXPECT_EQ(write(prox, {kRawData, 7, 8}), kWrongMode);
    read(prox, 0xe1);
    EXPECT_EQ(status, VNX_ST_BUSY);
  });
}

TEST_F(TarvekServiceTest, ReportsWhatComesNear) {
  runService([](RunLoop& main, Driver& prox) {
    constexpr std::uint32_t kStateOffset = 16;
    constexpr std::uint32_t kModeOffset = 44;
    Vnx_service_register_data_callback(&prox.row, keep, &reports, &reports);
    subscribe(prox, ProximitySubscription::kState, &clients[0]);
    echo(100, 200);
    write(prox, {kMode, 3});
    serve(main, 1'000'000);
    EXPECT_EQ(reports.size(), 0u);

    echo(4'000, 20);
    serve(main, 200'000);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].size(), 48u);
    EXPECT_EQ(reports[0][0], 0xa0);
    EXPECT_EQ(reports[0][kStateOffset], 1);
    ASSERT_EQ(subscribers[0].events.size(), 2u);  // the first one at once
    EXPECT_EQ(subscribers[0].events[1].size(), 49u);
    EXPECT_EQ(subscribers[0].events[1][kStateOffset + 1], 16);

    subscribe(prox, ProximitySubscription::kState, &clients[0], false);
    write(prox, {kMode, 0});
    serve(main, 50'000);
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[1][kStateOffset], 0);
    EXPECT_EQ(reports[1][kModeOffset], 4);  // in which the detection ended

    write(prox, {0x51, 0x1f});
    write(prox, {kMode, 3});
    serve(main, 50'000);
    std::map<int, std::size_t> lengths;
    for (const Bytes& report : reports) lengths[report[0]] = report.size();
    EXPECT_EQ(lengths, (std::map<int, std::size_t>{{0xa0, 48}, {0xa1, 132}, {0xa2, 140}, {0xa3, 49}, {0xa4, 37}}));
  });
}

TEST_F(TarvekServiceTest, ServicesLearnWhatIsNearWhileTheHostWantsNothing) {
  runService([](RunLoop& main, Driver& prox) {
    constexpr std::uint32_t kStateOffset = 17;
    write(prox, {kMode, 0});
    serve(main, 50'000);
    subscribe(prox, ProximitySubscription::kState, &clients[0]);
    std::vector<int> states;
    for (const float distance : {200, 20, 200}) {
      echo(distance < 100 ? 4'000 : 100, distance);
      serve(main, 500'000);
      ASSERT_EQ(subscribers[0].events.size(), states.size() + 1);
      states.push_back(subscribers[0].events.back()[kStateOffset]);
    }
    EXPECT_EQ(states, (std::vector{0, 16, 0}));
  });
}

TEST_F(TarvekServiceTest, TellsWhatTheChipsSumsMean) {
  runService([](RunLoop& main, Driver& prox) {
    constexpr std::uint32_t kRangeOffset = 20;
    constexpr float kGain = 17 * 0.0207f + 1;
    const auto value = [](std::uint32_t index) {
      float number;
      std::memcpy(&number, &reports.back()[kRangeOffset + index * sizeof number], sizeof number);
      return number;
    };
    Vnx_service_register_data_callback(&prox.row, keep, &reports, &reports);
    echo(1'000, 100);
    write(prox, {0x51, 2});
    write(prox, {kMode, 3});
    for (const bool isCompensated : {false, true}) {
      write(prox, {0x54, isCompensated});
      serve(main, 100'000);
      ASSERT_FALSE(reports.empty());
      ASSERT_EQ(reports.back()[0], 0xa1);
      const float temperature = radar().temperature[0] * 0.1333f + radar().temperature[1];
      const float signal = isCompensated ? 1'000 / kGain : 1'000;
      EXPECT_NEAR(value(0), 100, 1);
      EXPECT_NEAR(value(1), signal, 10);
      EXPECT_NEAR(value(3), signal * temperature, 10 * temperature);
    }
  });
}

TEST_F(TarvekServiceTest, TakesOnlyGoodCalibrations) {
  runService([](RunLoop&, Driver& prox) {
    constexpr int kBadCalibration = 0x04, kUncalibrated = 0x08, kBadChecksum = 0x20;
    constexpr int kFlags = kBadCalibration | kUncalibrated | kBadChecksum;
    TarvekCalibration calibration;
    calibration.magic = TarvekCalibration::kMagic;
    const struct {
      std::uint16_t version;
      std::uint8_t sumError;
      VnxStatus status;
      int flags;
    } kCases[] = {{0x501, 0, VNX_ST_ERROR, kBadCalibration | kUncalibrated},
                  {0x300, 1, VNX_ST_ERROR, kFlags},
                  {0x300, 0, VNX_ST_OK, 0}};
    for (const auto& each : kCases) {
      calibration.version = each.version;
      calibration.checksum = 0;
      Bytes bytes(sizeof calibration + 1);
      std::memcpy(&bytes[1], &calibration, sizeof calibration);
      for (std::size_t i = 1; i < sizeof calibration; ++i) bytes.back() -= bytes[i];
      bytes.back() += each.sumError;
      bytes[0] = 0xc0;
      EXPECT_EQ(write(prox, bytes), each.status);
      EXPECT_EQ(read(prox, 0xf1)[1] & kFlags, each.flags);
      EXPECT_EQ(read(prox, 0xc0) == bytes, each.status == VNX_ST_OK);
    }
  });
}

TEST_F(TarvekServiceTest, KeepsToTheFaceModulesWindows) {
  runService([](RunLoop& main, Driver& prox) {
    write(prox, {kMode, 3});
    serve(main, 1'000'000);
    EXPECT_EQ(write(prox, {0x60, 1, 0, 10, 100}), VNX_ST_ERROR);
    EXPECT_EQ(write(prox, {0x60, 1, 0, 10, 30}), VNX_ST_OK);  // 30 ms of every 100
    EXPECT_EQ(read(prox, 0x61)[1], 1);
    serve(main, 100'000);
    EXPECT_NEAR(scansWithin(main, 1'000'000), 20, 10);
    write(prox, {0x60, 0, 0, 10, 30});
    serve(main, 200'000);
    EXPECT_EQ(read(prox, 0x61)[1], 0);
    EXPECT_NEAR(scansWithin(main, 1'000'000), 60, 2);
  });
}

TEST_F(TarvekServiceTest, WithoutAChipThereIsNoService) {
  runWithRunLoop([](RunLoop& main) {
    radar().isPresent = false;
    VnxServiceRow row{.name = "prox", .service = Services::proximity()};
    EXPECT_EQ(Vnx_service_internal_command(&row, VNX_COMMAND_INIT, &main, &row), VNX_ST_NO_DEVICE);
    EXPECT_EQ(Vnx_service_command(&row, ProximitySubscription::kCommand), VNX_ST_NOT_READY);
  });
}

}  // namespace
