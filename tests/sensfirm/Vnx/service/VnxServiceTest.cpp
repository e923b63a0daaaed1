#include "sensfirm/Vnx/service/VnxService.h"

#include "sensfirm/Vnx/bus/BusDevice.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

using namespace std::string_literals;

// Writes down what it is asked and answers with `answer`, whatever the room is.
struct Witness : VnxService {
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) override {
    return say("get " + std::to_string(key), out, length);
  }
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) override {
    return say("set " + std::to_string(key) + " " + text(data, length));
  }
  VnxStatus getPropertyByName(const char* name, void* out, std::uint32_t* length, void* extra) override {
    return say("get "s + name + (extra ? " extra" : ""), out, length);
  }
  VnxStatus setPropertyByName(const char* name, const void* data, std::uint32_t length, void* extra) override {
    return say("set "s + name + " " + text(data, length) + (extra ? " extra" : ""));
  }
  VnxStatus readData(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length,
                     VnxRequest*) override {
    return say("read " + text(input, inputLength), out, length);
  }
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override {
    return say("command " + std::to_string(code) + " " + text(input, inputLength), out, length);
  }

  static std::string text(const void* data, std::uint32_t length) { return {static_cast<const char*>(data), length}; }

  VnxStatus say(const std::string& what, void* out = nullptr, std::uint32_t* length = nullptr) {
    heard = what;
    if (!out) return status;
    std::memcpy(out, answer.data(), std::min<std::size_t>(*length, answer.size()));
    *length = static_cast<std::uint32_t>(answer.size());
    return status;
  }

  std::string heard;
  std::string answer = "answer";
  VnxStatus status = VNX_ST_OK;
};

std::string u32(std::uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }
std::string u64(std::uint64_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

class VnxServiceTest : public HubTest {};

TEST_F(VnxServiceTest, CommandsBecomeOperations) {
  const std::string longName(80, 'n');
  struct {
    std::uint32_t code;
    std::string input;
    std::string heard;
    VnxStatus status;
  } const cases[] = {
      {VNX_COMMAND_GET_PROPERTY, u32(7), "get 7", VNX_ST_OK},
      {VNX_COMMAND_GET_PROPERTY, u32(7) + "x", "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_GET_PROPERTY, "", "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_SET_PROPERTY, u32(7) + "x", "set 7 x", VNX_ST_OK},
      {VNX_COMMAND_SET_PROPERTY, u32(7), "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_GET_PROPERTY_BY_NAME, u64(0) + "name", "get name extra", VNX_ST_OK},
      {VNX_COMMAND_GET_PROPERTY_BY_NAME, u64(99) + "name\0"s, "get name", VNX_ST_OK},
      {VNX_COMMAND_GET_PROPERTY_BY_NAME, u64(0) + longName, "get " + longName.substr(0, 63) + " extra", VNX_ST_OK},
      {VNX_COMMAND_GET_PROPERTY_BY_NAME, "short", "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_SET_PROPERTY_BY_NAME, u64(0) + u32(5) + "name\0data"s, "set name data extra", VNX_ST_OK},
      {VNX_COMMAND_SET_PROPERTY_BY_NAME, u64(0) + u32(80) + longName, "set " + longName.substr(0, 63) + "  extra",
       VNX_ST_OK},
      {VNX_COMMAND_SET_PROPERTY_BY_NAME, u64(0) + u32(6) + "name\0"s, "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_SET_PROPERTY_BY_NAME, u64(0) + u32(~0u) + "name\0"s, "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_SET_PROPERTY_BY_NAME, u64(0), "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_READ_DATA, "key", "read key", VNX_ST_OK},
      {VNX_COMMAND_WRITE_DATA, "key", "", VNX_ST_UNSUPPORTED},
      {VNX_COMMAND_GET_DESCRIPTOR, "", "", VNX_ST_UNSUPPORTED},
      {VNX_COMMAND_OPEN_CLIENT, std::string(27, 'x'), "", VNX_ST_BAD_ARGUMENT},
      {VNX_COMMAND_CLOSE_CLIENT, std::string(7, 'x'), "", VNX_ST_BAD_ARGUMENT},
      {39, "input", "command 39 input", VNX_ST_OK},
  };
  run([&] {
    for (const auto& c : cases) {
      Witness service;
      VnxServiceRow row{.name = "witness", .service = &service};
      char out[16] = {};
      std::uint32_t length = sizeof out;
      const std::vector<char> input(c.input.begin(), c.input.end());  // no byte more is there to be read
      const VnxStatus status = Vnx_service_command(&row, c.code, input.data(), static_cast<std::uint32_t>(input.size()),
                                                   out, &length, &service);
      EXPECT_EQ(status, c.status) << c.code << c.heard;
      EXPECT_EQ(service.heard, c.heard) << c.code;
      const bool answers = c.heard.starts_with("get") || c.heard.starts_with("read") || c.heard.starts_with("command");
      EXPECT_EQ(std::string(out, length), answers ? "answer" : "") << c.code;
    }
  });
}

// What the completion of a request without a buffer for the answer gets.
std::string answerOf(Witness& service) {
  static std::string answer;
  answer = "none";
  const auto completion = [](void*, VnxRequest*, VnxStatus, VnxBuffers buffers) {
    answer.clear();
    for (const VnxBuffer& buffer : buffers) answer.append(static_cast<const char*>(buffer.data), buffer.length);
  };
  VnxRequest request{.completion = completion, .code = 39};
  VnxService::entry(&service, nullptr, 0, nullptr, nullptr, &request, nullptr);
  return answer;
}

TEST_F(VnxServiceTest, NoMoreIsAnsweredThanThereIsRoomFor) {
  run([] {
    Witness service;
    VnxServiceRow row{.name = "witness", .service = &service};
    service.answer = std::string(300, 'a');
    EXPECT_EQ(answerOf(service), std::string(228, 'a'));
    char out[5] = "####";
    std::uint32_t length = 3;
    EXPECT_EQ(Vnx_service_get_property(&row, 1, out, &length), VNX_ST_OK);
    EXPECT_EQ(length, 3u);
    EXPECT_STREQ(out, "aaa#");

    service.status = VNX_ST_BUSY;
    EXPECT_EQ(answerOf(service), "");
    EXPECT_EQ(Vnx_service_get_property(&row, 1, out, &length), VNX_ST_BUSY);
    EXPECT_EQ(length, 0u);
  });
}

struct Extension : VnxServiceExtension {
  explicit Extension(std::uint32_t answered) : key(answered) {}
  VnxStatus getProperty(std::uint32_t wanted, void* out, std::uint32_t* length, void*) override {
    return wanted == key ? Vnx_answer(out, length, this) : VNX_ST_UNSUPPORTED;
  }
  std::uint32_t key;
};

TEST_F(VnxServiceTest, ExtensionsAddProperties) {
  run([] {
    VnxService service;
    VnxServiceRow row{.name = "plain", .service = &service, .tag = 0x50727330};
    Vnx_service_internal_command(&row, VNX_COMMAND_INIT, nullptr, &row);
    std::uint32_t tag = 0, length = sizeof tag;
    EXPECT_EQ(Vnx_service_get_property(&row, 48, &tag, &length), VNX_ST_OK);
    EXPECT_EQ(tag, 0x50727330u);

    Extension first(1), second(2), third(2);
    for (Extension* extension : {&first, &second, &third}) service.addExtension(extension);
    Extension* asked = nullptr;
    length = sizeof asked;
    EXPECT_EQ(Vnx_service_get_property(&row, 2, &asked, &length), VNX_ST_OK);
    EXPECT_EQ(asked, &second);
    length = sizeof asked;
    EXPECT_EQ(Vnx_service_get_property(&row, 3, &asked, &length), VNX_ST_UNSUPPORTED);
  });
}

struct Slave : BusDevice {
  Kind busKind() override { return kI2C; }
  VnxStatus read(std::uint32_t, void*, std::uint32_t) override { return VNX_ST_OK; }
  VnxStatus write(std::uint32_t, const void*, std::uint32_t) override { return VNX_ST_OK; }
  VnxStatus transferCommands(const I2CProgram&, void*, std::uint32_t) override { return VNX_ST_OK; }
  void getStatistics(BusStatistics* out) override { *out = {.reads = 1, .failedTransfers = 6}; }
};

TEST_F(VnxServiceTest, TellsHowOftenItsDeviceWasUsed) {
  struct DeviceService : VnxService {
    VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override {
      return getDeviceInfoProperty(&slave, key, out, length, extra);
    }
    Slave slave;
  };
  run([] {
    for (const std::string name : {"als", "proximity"}) {
      DeviceService service;
      VnxServiceRow row{.name = name.c_str(), .service = &service, .tag = 5};
      Vnx_service_internal_command(&row, VNX_COMMAND_INIT, nullptr, &row);
      std::string info(40, '#');
      std::uint32_t length = 40;
      EXPECT_EQ(Vnx_service_get_property(&row, 69, info.data(), &length), VNX_ST_OK);
      EXPECT_EQ(info.substr(0, length), u32(1) + std::string(16, 0) + u32(6) + (name + std::string(8, 0)).substr(0, 8));
      EXPECT_EQ(Vnx_service_get_property(&row, 48, info.data(), &length), VNX_ST_OK);
      EXPECT_EQ(info.substr(0, length), u32(5));
    }
  });
}

TEST_F(VnxServiceTest, AnnouncesItselfToTheHost) {
  run([] {
    for (const auto kind : {HostEndpoint::kHost, HostEndpoint::kCameraFirmware}) {
      VnxService service;
      VnxServiceRow row{.name = "a name that is longer than thirty-one characters", .flags = 4, .service = &service};
      row.id = 0x10000003;
      RecordingEndpoint endpoint(kind);
      Vnx_service_internal_command(&row, VNX_COMMAND_INIT, nullptr, &row);
      Vnx_service_internal_command(&row, VNX_COMMAND_ANNOUNCE);
      Vnx_service_internal_command(&row, VNX_COMMAND_ATTACH_ENDPOINT, static_cast<HostEndpoint*>(&endpoint), kind);
      Vnx_service_internal_command(&row, VNX_COMMAND_ANNOUNCE);
      ASSERT_EQ(endpoint.reports.size(), kind == HostEndpoint::kHost ? 1u : 0u);
      if (endpoint.reports.empty()) continue;
      const auto& report = endpoint.reports[0];
      EXPECT_EQ(report.index, 16u);
      EXPECT_EQ(report.bytes.substr(0, 10), u32(44) + "\2\0\xc0\0\0\0"s);
      EXPECT_EQ(report.bytes.substr(24), "a name that is longer than thir\0"s + u32(0x10000003) + u32(4) + u32(0));
    }
  });
}

TEST_F(VnxServiceTest, ASecondEndpointStopsTheSystem) {
  runToPanic("[VnxService:450] assert: ", [] {
    VnxService service;
    VnxServiceRow row{.name = "plain", .service = &service};
    RecordingEndpoint first, second;
    for (HostEndpoint* endpoint : {&first, &second})
      Vnx_service_internal_command(&row, VNX_COMMAND_ATTACH_ENDPOINT, endpoint);
  });
}

TEST_F(VnxServiceTest, ARequestIsCompletedOnce) {
  runToPanic("command already completed", [] {
    VnxRequest request{.completion = [](void*, VnxRequest*, VnxStatus, VnxBuffers) {}};
    Vnx_request_complete(&request, VNX_ST_OK);
    EXPECT_EQ(_mvk_halt.reason, 0u);
    Vnx_request_complete(&request, VNX_ST_OK);
  });
}

}  // namespace
