#include "sensfirm/Motion/QvmVnxService.h"

#include "sensfirm/Vnx/service/Vnx_command.h"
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

TEST_F(QvmVnxServiceTest, HandsSettingsOn) {
  run([] {
    const auto configure = [](void*, const QvmVnxService::Stabilisation& wanted) {
      heard += std::to_string(wanted.hasClient) + "/" + std::to_string(wanted.interval) + " ";
    };
    const auto notify = [](void*, const void* data, std::uint32_t length) {
      heard.append(static_cast<const char*>(data), length);
    };
    QvmVnxService::StabilisationFusion fusion{configure, nullptr, nullptr};
    QvmVnxService::ChargerListener listener{notify, nullptr, nullptr};
    service.add(&fusion);
    service.add(&listener);

    const std::uint32_t values[] = {0x100, 0};
    EXPECT_EQ(Vnx_service_set_property(&row, 212, values, 4), VNX_ST_OK);
    EXPECT_EQ(Vnx_service_set_property(&row, 212, values, 5), VNX_ST_BAD_ARGUMENT);
    EXPECT_EQ(Vnx_service_set_property(&row, 213, "\x10\0\0", 4), VNX_ST_OK);
    EXPECT_EQ(Vnx_service_set_property(&row, 214, "charger", 7), VNX_ST_OK);
    EXPECT_EQ(Vnx_service_set_property(&row, 215, values, 4), VNX_ST_UNSUPPORTED);
    EXPECT_EQ(heard, "1/5000 1/16 charger");
    EXPECT_EQ(get(212), "\x01");
    EXPECT_EQ(get(213), std::string("\x10\0\0\0", 4));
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
