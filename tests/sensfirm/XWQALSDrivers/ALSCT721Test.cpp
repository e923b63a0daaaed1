#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "tests/sensfirm/Vnx/DriverTest.h"
#include "tests/sensfirm/Vnx/RecordedCounters.h"
#include "tests/sensfirm/XWQALSDrivers/CalibrationBlock.h"

namespace {

struct [[gnu::packed]] Report {
  std::uint8_t kind;
  std::uint32_t number;
  std::uint64_t time;
  std::uint32_t channels[6];
  float lux;
  std::int16_t autoZero[6];
  std::uint32_t status;
  std::uint16_t gain;
  float colorTemperature;
  std::uint32_t integrationTime, sameTime, zero;
};

enum Property : std::uint32_t {
  kInterval = 0,
  kTestGain = 7,
  kCounts = 10,
  kCalibration = 11,
  kTest = 13,
  kMode = 215,
  kAutomaticGain = 217,
  kOverride = 218,
  kOcclusion = 226,
  kAutoZero = 229,
};

class ALSCT721Test : public DriverTest {
 protected:
  void runService(const std::function<void(RunLoop& main, Driver& als)>& body) {
    runWithRunLoop([&](RunLoop& main) {
      Driver als("als", Services::ambientLight());
      als.start(main);
      Vnx_service_register_data_callback(&als.row, keep, &reports, &reports);
      body(main, als);
    });
  }

  static void keep(void*, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t, const void* data,
                   std::uint32_t length, std::uint32_t) {
    Report report;
    ASSERT_EQ(length, sizeof *header + sizeof report);
    Vnx_read(data, length, &report, sizeof *header);
    reports.push_back(report);
  }

  static void shine(float value) { std::ranges::fill(sensor().light, value); }
  static senshost::LightSensor& sensor() { return host().sensors.light; }
  static std::uint8_t reg(std::uint8_t number) { return sensor().readRegister(number); }

  static inline std::vector<Report> reports;
};

TEST_F(ALSCT721Test, ReportsLightAsTheCalibrationSays) {
  runService([](RunLoop& main, Driver& als) {
    shine(0.01f);
    als.set(kInterval, 500'000);
    serve(main, 1'100'000);
    EXPECT_TRUE(reports.empty());

    EXPECT_EQ(als.set(kCalibration, std::array<char, 219>{}), VNX_ST_ERROR);
    CalibrationBlock bad;
    bad.gains[2] = 10;
    EXPECT_EQ(als.set(kCalibration, bad), VNX_ST_ERROR);
    EXPECT_EQ(als.set(kCalibration, CalibrationBlock{}), VNX_ST_OK);
    als.set(kInterval, 400'000);
    als.set(kAutomaticGain, std::uint8_t{0});
    serve(main, 410'000);
    ASSERT_EQ(reports.size(), 1u);
    const Report& report = reports[0];
    // 143 cycles at a gain of 256 give 366 counts.
    EXPECT_EQ(report.kind, 0xec);
    EXPECT_EQ(report.gain, 256);
    EXPECT_EQ(report.integrationTime, 143u * 2'780);
    EXPECT_EQ(report.channels[0], 366u);
    EXPECT_EQ(report.channels[5], 732u);
    EXPECT_FLOAT_EQ(report.lux, 366 * 0.75f + 732);
    EXPECT_FLOAT_EQ(report.colorTemperature, (1'000 + 2'000 + 3'000 + 4'000 + 2 * 5'000) / 6.0f);
    EXPECT_NEAR(microseconds() - report.time, 12'000, 1'000);

    constexpr int kColoured[] = {700, 100, 200, 300, 500, 50};
    for (int i = 0; i < 6; ++i) als.set(kOverride + i, kColoured[i]);
    serve(main, 400'000);
    EXPECT_FLOAT_EQ(reports.back().lux, 100 * 0.5f + 200 * 0.25f + 700 + 50);
    EXPECT_FLOAT_EQ(reports.back().colorTemperature, (100'000 + 400'000 + 900'000 + 2'000'000 + 3'750'000) / 1'850.0f);

    als.set(kCounts, std::uint8_t{1});
    als.set(kOverride + 5, 77);
    serve(main, 400'000);
    EXPECT_EQ(reports.back().channels[5], 77u);
    als.set(kInterval, 0);
    reports.clear();
    serve(main, 1'000'000);
    EXPECT_TRUE(reports.empty());
  });
}

TEST_F(ALSCT721Test, TheIntervalDecidesOnModeAndIntegration) {
  runService([](RunLoop&, Driver& als) {
    als.set(kCalibration, CalibrationBlock{});
    constexpr struct {
      std::uint32_t interval;
      std::uint8_t mode, code, gain;
    } kCases[] = {{1'000'000, 3, 1, 8}, {399'999, 2, 113, 6}, {150'000, 1, 203, 5}, {50'000, 1, 0xdd, 5}};
    for (const auto& each : kCases) {
      als.set(kInterval, each.interval);
      EXPECT_EQ(als.get<std::uint8_t>(kMode), each.mode) << each.interval;
      EXPECT_EQ(reg(0x88), each.code) << each.interval;
      EXPECT_EQ(reg(0x87), each.gain) << each.interval;
      EXPECT_EQ(reg(0x89), 0x23);
    }
    als.set(kOcclusion, std::uint8_t{1});
    EXPECT_EQ(reg(0x88), 256 - 17);
    EXPECT_EQ(reg(0x87), 3);
    EXPECT_EQ(reg(0x89), 0x2b);
  });
}

TEST_F(ALSCT721Test, TheGainFollowsTheLight) {
  runService([](RunLoop& main, Driver& als) {
    als.set(kCalibration, CalibrationBlock{});
    als.set(kInterval, 100'000);
    shine(100);
    serve(main, 600'000);

    EXPECT_EQ(reg(0x87), 4);
    EXPECT_GT(reports.back().lux, 10'000);

    shine(0.005f);
    serve(main, 2'000'000);
    EXPECT_EQ(reg(0x87), 8);

    shine(1e6f);
    serve(main, 2'000'000);
    EXPECT_EQ(reg(0x87), 0);
    EXPECT_EQ(reports.back().lux, 150'000);
    EXPECT_EQ(reports.back().colorTemperature, 6504);
    EXPECT_EQ(reports.back().channels[0], 0xffffffffu);
  });
}

TEST_F(ALSCT721Test, AnIntervalThatTheDarkHasBroughtAboutIsStillTheHosts) {
  runService([](RunLoop& main, Driver& als) {
    als.set(kCalibration, CalibrationBlock{});
    als.set(kInterval, 350'000);
    shine(0.0001f);
    serve(main, 10'000'000);
    const std::uint8_t longer = reg(0x88);
    ASSERT_LT(longer, 256 - 350'000 / 2'780);
    als.set(kInterval, (256 - longer) * 2'780);
    shine(1);
    serve(main, 10'000'000);
    EXPECT_EQ(reg(0x88), longer);
  });
}

TEST_F(ALSCT721Test, TestsSeeCountsWithoutCalibration) {
  runService([](RunLoop& main, Driver& als) {
    als.set(kTest, std::uint8_t{1});
    als.set(kTestGain, 0x18);
    EXPECT_EQ(reg(0x87), 4);  // A new gain reaches the chip even before any interval is set,
    EXPECT_EQ(reg(0x89), 0);  // but only an interval switches it on.
    shine(1);
    sensor().writeRegister(0x97, 0x40);
    sensor().writeRegister(0x98, 0x81);
    als.set(kAutoZero, std::uint8_t{1});
    als.set(kInterval, 27'800);
    serve(main, 60'000);
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[1].channels[3], 160u);
    EXPECT_EQ(reports[1].gain, 16);
    EXPECT_EQ(reports[1].lux, 0);
    EXPECT_EQ(reports[0].autoZero[0], 0);
    EXPECT_EQ(reports[1].autoZero[0], -10);

    als.set(kTest, std::uint8_t{1});
    serve(main, 30'000);
    EXPECT_EQ(reports.back().gain, 256);
    EXPECT_EQ(reports.back().channels[3], 2'560u);
  });
}

TEST_F(ALSCT721Test, AWakeHintBringsOneQuickReport) {
  runService([](RunLoop& main, Driver& als) {
    static VnxService hints;
    static VnxServiceRow hintRow{.name = "wakehint", .service = &hints};
    static VnxServiceRow* const rows[] = {&hintRow, &als.row};
    registerServices(rows);
    Vnx_service_internal_command(&als.row, VNX_COMMAND_READY, &main);
    als.set(kCalibration, CalibrationBlock{});

    Vnx_service_post_data(&hintRow, VNX_REPORT_SERVICE_DATA, 0, 0, "", 1);
    serve(main, 10'000);
    EXPECT_EQ(reg(0x89), 0x23);
    als.set(kInterval, 1'000'000);
    EXPECT_NE(reg(0x88), 1);
    serve(main, 100'000);
    EXPECT_EQ(reports.size(), 1u);
    EXPECT_EQ(reg(0x88), 1);  // The host's interval has waited for this report.

    als.set(kInterval, 0);
    Vnx_service_post_data(&hintRow, VNX_REPORT_SERVICE_DATA, 0, 0, "", 1);
    serve(main, 10'000);
    als.set(kOcclusion, std::uint8_t{0});
    EXPECT_EQ(reg(0x89), 0);
    als.set(kInterval, 1'000'000);
    EXPECT_EQ(reg(0x89), 0x23);
  });
}

TEST_F(ALSCT721Test, ABusErrorIsReportedAndTheHostMayTryAgain) {
  runService([](RunLoop& main, Driver& als) {
    auto& bus = host().chip.buses.i2c[0].bus;
    const machine::I2CBus connected = bus;
    als.set(kCalibration, CalibrationBlock{});
    bus = {};
    EXPECT_NE(als.set(kInterval, 100'000), VNX_ST_OK);
    bus = connected;
    serve(main, 300'000);
    EXPECT_TRUE(reports.empty());
    EXPECT_EQ(als.set(kInterval, 100'000), VNX_ST_OK);
    serve(main, 300'000);
    EXPECT_FALSE(reports.empty());

    bus = {};
    serve(main, 300'000);
    EXPECT_NE(als.set(kOcclusion, std::uint8_t{1}), VNX_ST_OK);
    bus = connected;
    EXPECT_EQ(als.set(kOcclusion, std::uint8_t{1}), VNX_ST_OK);
    serve(main, 300'000);
    EXPECT_EQ(reg(0x87), 3);
    EXPECT_EQ(reg(0x89), 0x2b);

    bus = {};
    EXPECT_NE(als.set(kInterval, 0), VNX_ST_OK);
  });
}

}  // namespace
