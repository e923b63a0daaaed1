#include "sensfirm/Motion/QvmVnxService.h"

#include <cstring>

#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

class QvmVnxServiceTest : public HubTest {
 protected:
  static inline QvmVnxService service;
  static inline VnxServiceRow row{.name = "qvma", .service = &service};
  static inline std::string heard;

  static std::string get(std::uint32_t key) {
    char out[4];
    std::uint32_t length = sizeof out;
    EXPECT_EQ(Vnx_service_get_property(&row, key, out, &length), VNX_ST_OK);
    return {out, length};
  }
};

TEST_F(QvmVnxServiceTest, KeepsAndHandsOnWhatItIsTold) {
  run([] {
    const auto notify = [](void*, const void* data, std::uint32_t length) {
      heard.append(static_cast<const char*>(data), length);
    };
    QvmVnxService::ChargerListener listener{notify, nullptr, nullptr};
    service.add(&listener);

    const std::uint32_t values[] = {0x100, 0};
    EXPECT_EQ(Vnx_service_set_property(&row, 212, values, 4), VNX_ST_OK);
    EXPECT_EQ(Vnx_service_set_property(&row, 212, values, 5), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(Vnx_service_set_property(&row, 213, "\x10\0\0", 4), VNX_ST_OK);
    EXPECT_EQ(Vnx_service_set_property(&row, 214, "charger", 7), VNX_ST_OK);
    EXPECT_EQ(Vnx_service_set_property(&row, 215, values, 4), VNX_ST_UNSUPPORTED);
    EXPECT_EQ(heard, "charger");
    EXPECT_EQ(get(212), "\x01");
    EXPECT_EQ(get(213), std::string("\x10\0\0\0", 4));
  });
}

// The camera firmware's link and the gyroscope, as the motion library uses them.
struct Recorder : VnxService {
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t, void* extra) override {
    client = extra;
    std::uint32_t interval;
    std::memcpy(&interval, data, sizeof interval);
    calls += std::to_string(key) + "=" + std::to_string(interval) + " ";
    return VNX_ST_OK;
  }
  VnxStatus sendData(std::uint32_t, const void* data, std::uint32_t length, void*, const VnxSendCompletion*) override {
    sent.assign(static_cast<const char*>(data), length);
    return VNX_ST_OK;
  }
  std::string calls;
  std::string sent;
  void* client = nullptr;
};

TEST_F(QvmVnxServiceTest, TellsTheCameraHowTheDeviceTurns) {
  run([] {
    Recorder gyro, link;
    VnxServiceRow gyroRow{.name = "gyro", .service = &gyro}, linkRow{.name = "wexol", .service = &link};
    VnxServiceRow* const rows[] = {&gyroRow, &linkRow, &row};
    registerServices(rows);
    service.ready(nullptr);
    const std::uint32_t on = 1, off = 0, interval = 2500;
    Vnx_service_set_property(&row, 213, &interval, sizeof interval);
    Vnx_service_set_property(&row, 212, &on, sizeof on);
    Vnx_service_set_property(&row, 212, &off, sizeof off);
    EXPECT_EQ(gyro.calls, "0=0 0=2500 0=0 ");
    EXPECT_TRUE(gyro.client);

    struct [[gnu::packed]] {
      std::uint16_t number = 7;
      AxisSample axes{0, 180 * 0x10000, 0, -90 * 0x10000, 0};
    } sample;
    Vnx_service_post_data(&gyroRow, VNX_REPORT_GYRO, 0, 1000, &sample, sizeof sample);
    ASSERT_EQ(link.sent.size(), 94u);
    EXPECT_EQ(link.sent[1], 94);
    std::uint64_t time;
    float rate[3];
    std::memcpy(&time, &link.sent[2], sizeof time);
    std::memcpy(rate, &link.sent[82], sizeof rate);
    EXPECT_EQ(time, 1000u);
    EXPECT_FLOAT_EQ(rate[0], 3.14159265f);
    EXPECT_FLOAT_EQ(rate[2], -1.57079633f);
    Vnx_service_post_data(&gyroRow, VNX_REPORT_GYRO, 0, 2000, &sample, 4);  // too short
    std::memcpy(&time, &link.sent[2], sizeof time);
    EXPECT_EQ(time, 1000u);
  });
}

TEST_F(QvmVnxServiceTest, AnswersTheBaseband) {
  run([] {
    const auto completion = [](void*, std::uintptr_t, const void* data, std::uint32_t length, std::uint32_t key) {
      heard = std::to_string(key) + ":" + std::string(static_cast<const char*>(data), length);
    };
    const auto send = [&](const char* data, std::uint32_t length) {
      heard.clear();
      return Vnx_service_send_data_async(&row, 0, data, length, nullptr, completion, nullptr);
    };
    EXPECT_EQ(send("@\1\0", 3), VNX_ST_ERROR);
    service.ready(nullptr);
    struct {
      std::string request;
      VnxStatus status;
      std::string answer;
    } const cases[] = {
        {{"@\1\0", 3}, VNX_ST_OK, {"0:\0\0\0\0@", 7}},
        {{"@\2\0", 3}, VNX_ST_OK, {"4:\0\0\0\0@", 7}},
        {{"@\4\0", 3}, VNX_ST_BAD_ARGUMENT, {"4:\xc2\x02\0\xe0@", 7}},
        {{"A\1\0", 3}, VNX_ST_UNSUPPORTED, ""},
        {{"@\1\0\0", 4}, VNX_ST_UNSUPPORTED, ""},
    };
    for (const auto& [request, status, answer] : cases) {
      EXPECT_EQ(send(request.data(), static_cast<std::uint32_t>(request.size())), status);
      EXPECT_EQ(heard, answer);
    }
    EXPECT_EQ(Vnx_service_send_data(&row, "@\1\0", 3), VNX_ST_ERROR);
  });
}

}  // namespace
