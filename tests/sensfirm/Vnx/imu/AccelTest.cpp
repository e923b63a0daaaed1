#include "sensfirm/Vnx/imu/Accel.h"

#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "tests/sensfirm/Vnx/imu/ImuTest.h"

namespace {

constexpr std::int32_t kOne = 0x10000;

// Samples of one axis, in counts at 8 g.
class AccelTest : public HubTest {
 protected:
  struct SimpleAccel : Accel {
    VnxStatus configure(std::uint32_t interval, std::uint32_t) override {
      setDriverInterval(interval);
      return VNX_ST_OK;
    }
    VnxStatus setEnabled(bool) override { return VNX_ST_OK; }
    VnxStatus readRegister(std::uint32_t, void*, std::uint32_t) override { return VNX_ST_UNSUPPORTED; }
    VnxStatus writeRegister(std::uint32_t, const void*, std::uint32_t) override { return VNX_ST_UNSUPPORTED; }
    std::int32_t ditherAmplitude(std::uint32_t) override { return 0; }
    VnxStatus getRange(std::uint32_t* range) override {
      *range = calibrationRange();
      return VNX_ST_OK;
    }
    VnxStatus applyRange(std::uint32_t range) override {
      startRange(range);
      return VNX_ST_OK;
    }
  };

  struct Service {
    Service() {
      Vnx_service_internal_command(&row, VNX_COMMAND_INIT, nullptr, &row);
      accel.applyDefaults();
    }
    void feel(std::uint64_t time, std::int32_t counts) { accel.processSample(time, 0, {0, counts, 0}); }

    SimpleAccel accel;
    SensorController controller{&accel};
    VnxServiceRow row{.name = "accel", .service = &accel};
  };
};

TEST_F(AccelTest, RepeatsSamplesThatShowMotionForEveryClient) {
  run([] {
    constexpr std::uint32_t kMotion = 85;
    Service service;
    FakeClient client(&service.row), slow(&service.row);
    const std::uint32_t interval = 2'000'000;
    Vnx_service_set_property(&service.row, SensorProperty::kSampleInterval, &interval, sizeof interval, &slow);
    const std::uint32_t motion[] = {1, kOne / 2, 100'000};
    EXPECT_EQ(Vnx_service_set_property(&service.row, kMotion, motion, sizeof motion, &client), VNX_ST_OK);
    const std::uint64_t start = microseconds() + 1'000'000;
    for (const auto& [time, counts] : {std::pair(0, 1'000), {50'000, 3'000}, {150'000, -3'000}, {200'000, -3'000}})
      service.feel(start + time, counts);
    const std::vector<std::uint64_t> expected{start, start + 200'000};
    ASSERT_EQ(slow.times(VNX_REPORT_ACCEL), expected);
    EXPECT_EQ(slow.samples.back().axes.stream, 1u);
    EXPECT_EQ(slow.samples.back().axes.y, -3'000 * 16);

    service.feel(start + 210'000, 0);
    service.feel(start + 220'000, 3'000);
    const std::uint32_t off = 0;
    EXPECT_EQ(Vnx_service_set_property(&service.row, kMotion, &off, sizeof off, &client), VNX_ST_OK);
    service.feel(start + 400'000, 3'000);
    EXPECT_EQ(slow.times(VNX_REPORT_ACCEL), expected);
  });
}

TEST_F(AccelTest, ProgramsOnTheHostGetEverySampleInTheirBuffers) {
  struct [[gnu::packed]] OpenInput {
    std::uint64_t key = 0;
    std::uint32_t kind = VnxClient::kBuffered;
    std::uint64_t address = senshost::HostMemory::kBase;
    std::uint32_t size = 4096;
    std::uint32_t itemSize = 34;
  };
  run([] {
    Service service;
    const auto open = [&](const OpenInput& input) {
      return Vnx_service_command(&service.row, VNX_COMMAND_OPEN_CLIENT, &input, sizeof input);
    };
    ASSERT_EQ(open({.key = 1}), VNX_ST_OK);
    std::uint32_t interval = 10'000;
    int client = 0;
    Vnx_service_set_property(&service.row, SensorProperty::kSampleInterval, &interval, sizeof interval, &client);
    const std::uint64_t time = microseconds() + 20'000;
    service.feel(time, 4'096);

    const auto* memory = host().memory.at(senshost::HostMemory::kBase, 4096);
    std::uint32_t offset = 0;
    std::uint64_t stamp = 0;
    std::int32_t y = 0;
    ASSERT_TRUE(Vnx_read(memory, 4096, &offset));
    ASSERT_TRUE(Vnx_read(memory, 4096, &stamp, offset));
    ASSERT_TRUE(Vnx_read(memory, 4096, &y, offset + 12 + 22));
    EXPECT_EQ(stamp, time);
    EXPECT_EQ(y, kOne);

    for (std::uint64_t key = 2; key <= 16; ++key) EXPECT_EQ(open({.key = key, .kind = 1}), VNX_ST_OK);
    EXPECT_EQ(open({.key = 17, .kind = 1}), VNX_ST_NO_MEMORY);
    const std::uint64_t last = 16;
    EXPECT_EQ(Vnx_service_command(&service.row, VNX_COMMAND_CLOSE_CLIENT, &last, sizeof last), VNX_ST_OK);
    EXPECT_EQ(open({.key = 17, .kind = 1}), VNX_ST_OK);
  });
}

TEST_F(AccelTest, IsFoundByItsUsage) {
  run([] {
    Service service;
    VnxServiceRow* const rows[] = {&service.row};
    registerServices(rows);
    VnxServiceRow* found = nullptr;
    EXPECT_TRUE(Vnx_service_find(0xff00, 3, &found));
    EXPECT_FALSE(Vnx_service_find(0xff00, 9, &found));
    std::uint8_t descriptor[20];
    std::uint32_t length = sizeof descriptor;
    EXPECT_EQ(Vnx_service_command(&service.row, VNX_COMMAND_GET_DESCRIPTOR, nullptr, 0, descriptor, &length),
              VNX_ST_OK);
    EXPECT_EQ(length, 20u);
    EXPECT_EQ(descriptor[4], 3);
  });
}

}  // namespace
