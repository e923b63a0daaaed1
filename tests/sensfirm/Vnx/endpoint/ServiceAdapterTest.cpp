#include "sensfirm/Vnx/endpoint/ServiceAdapter.h"

#include <cstring>

#include "sensfirm/Vnx/service/VnxCommand.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

constexpr std::uint32_t kKey = 70;
constexpr std::uint32_t kEchoCommand = 39;
constexpr std::uint64_t kHostPage = senshost::HostMemory::kBase;

struct Service : VnxService {
  VnxStatus processCommand(std::uint32_t, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override {
    heard += "command ";
    if (onCommand) onCommand();
    if (*length < inputLength) return VNX_ST_NO_ROOM;
    std::memcpy(out, input, inputLength);
    *length = inputLength;
    return VNX_ST_OK;
  }
  void readDataRequest(const void*, std::uint32_t, void*, std::uint32_t*, VnxRequest* request) override {
    heard += "read ";
    late = request;
  }
  void dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                       VnxRequest* request, void* extra) override {
    if (request->code != VNX_COMMAND_HOST_PACKET && request->code != VNX_COMMAND_HOST_RESPONSE)
      return VnxService::dispatchCommand(input, inputLength, out, outLength, request, extra);
    const auto* header = input.as<const VnxPacketHeader*>();
    heard += (request->code == VNX_COMMAND_HOST_PACKET ? "packet" : "response") + std::to_string(header->code) + "/" +
             std::to_string(inputLength.as<std::uint32_t>()) + " ";
    Vnx_request_complete(request, VNX_ST_OK);
  }
  std::function<void()> onCommand;
  std::string heard;
  VnxRequest* late = nullptr;
};

struct Endpoint : RecordingEndpoint {
  using RecordingEndpoint::RecordingEndpoint;
  bool enqueueReport(std::uint32_t key, VnxBuffers buffers, std::uint32_t reportFlags, std::uint32_t) override {
    reports.push_back({nullptr, key, reportFlags, {}});
    for (const VnxBuffer& buffer : buffers)
      reports.back().bytes.append(static_cast<const char*>(buffer.data), buffer.length);
    if (const auto answer = std::exchange(onReport, nullptr)) answer();
    return true;
  }
  std::function<void()> onReport;  // once
};

template <typename Value>
std::string bytes(const Value& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

std::string packet(VnxPacketKind kind, std::uint16_t code, const std::string& payload, std::uint32_t length = ~0u) {
  VnxPacketHeader header{};
  header.length = length == ~0u ? static_cast<std::uint32_t>(payload.size()) : length;
  header.version = 2;
  header.kindBits = static_cast<std::uint8_t>(kind << 4);
  header.code = code;
  header.index = 7;
  return bytes(header) + payload;
}
std::string command(const std::string& input, std::uint16_t code = kEchoCommand) {
  return packet(VNX_KIND_REQUEST, code, std::string(4, '\0') + input);
}
std::string bufferCommand(std::uint64_t output, std::uint32_t outputSize, std::uint64_t input, std::uint32_t inputSize,
                          std::uint16_t code = kEchoCommand) {
  return packet(VNX_KIND_BUFFER_REQUEST, code,
                std::string(4, '\0') + bytes(output) + bytes(input) + bytes(outputSize) + bytes(inputSize));
}

class ServiceAdapterTest : public HubTest {
 protected:
  ServiceAdapterTest() { adapter.bind(&row, kKey); }

  void send(const std::string& packets, std::uint32_t key = kKey, char version = 2) {
    const std::string text = version + std::string(15, '\0') + packets;
    const std::vector<char> exact(text.begin(), text.end());  // no byte more is there to be read
    adapter.parseRequests(key, exact.data(), static_cast<std::uint32_t>(exact.size()), 3);
  }
  // "code:status:reply" of each response.
  std::string responses() {
    std::string text;
    for (const auto& report : endpoint.reports) {
      VnxResponseHeader header;
      std::memcpy(&header, report.bytes.data() + sizeof(VnxMessagePrefix), sizeof header);
      const std::string reply = report.bytes.substr(sizeof(VnxMessagePrefix) + sizeof header);
      EXPECT_EQ(header.packet.kind(), VNX_KIND_RESPONSE);
      EXPECT_EQ(header.packet.index, 7);
      EXPECT_EQ(header.packet.length, reply.size() + 4);
      EXPECT_EQ(report.index, kKey);
      EXPECT_EQ(report.flags, VNX_FLAG_RESPONSE);
      char status[16];
      std::snprintf(status, sizeof status, ":%x:", header.status);
      text += std::to_string(header.packet.code) + status + reply + " ";
    }
    endpoint.reports.clear();
    return text;
  }

  Endpoint endpoint;
  std::array<ServiceBinding, 2> bindings;
  ServiceAdapter adapter{&endpoint, bindings};
  Service service;
  VnxServiceRow row{.name = "service", .service = &service};
};

TEST_F(ServiceAdapterTest, RequestsReachTheServiceInOrder) {
  const struct {
    std::string packets;
    std::string heard;
    std::string responses;
  } cases[] = {
      {packet(VNX_KIND_REPORT, 5, ""), "packet5/3 ", ""},
      {packet(VNX_KIND_CONFIRMED, 5, "x") + packet(VNX_KIND_CONFIRMATION, 6, "x") + packet(VNX_KIND_RESPONSE, 7, "x"),
       "packet5/3 response7/3 ", ""},
      {command("input") + command("more"), "command command ", "167:0:input 167:0:more "},
      {command(""), "command ", "167:0: "},

      {command("x", VNX_COMMAND_SEND_DATA) + command("x"), "command ", "416:e00002c7: 167:0:x "},
      {packet(VNX_KIND_REQUEST, 39, "xxx") + command("x"), "command ", "167:e00002c2: 167:0:x "},
      {packet(VNX_KIND_REQUEST, 39, "xxxx", 5), "", "167:e00002c2: "},
      {packet(VNX_KIND_REQUEST, 39, "xxxx", ~1u) + command("x"), "", "167:e00002c2: "},
      {packet(VNX_KIND_REPORT, 5, "x", 2), "", ""},
      {command("x") + "incomplete", "command ", "167:0:x "},
      {std::string(23, '\0'), "", ""},
  };
  run([&] {
    for (const auto& c : cases) {
      send(c.packets);
      EXPECT_EQ(std::exchange(service.heard, ""), c.heard);
      EXPECT_EQ(responses(), c.responses);
    }
    send(command("x"), kKey + 1);
    send(command("x"), kKey, 3);
    EXPECT_EQ(service.heard, "");
    EXPECT_EQ(logged.back(), "EndpointAdapter:0 Cannot handle version=3");
  });
}

TEST_F(ServiceAdapterTest, RequestsThatCannotBeCopiedAreAnswered) {
  run([&] {
    std::string message(sizeof(VnxMessagePrefix), '\0');
    message[0] = VNX_PACKET_VERSION;
    message += command("x") + packet(VNX_KIND_REPORT, 5, "") + command("y", 9);
    adapter.refuseRequests(kKey, message.data(), message.size());
    EXPECT_EQ(responses(), "167:e00002bd: 137:e00002bd: ");
    EXPECT_EQ(service.heard, "");
  });
}

TEST_F(ServiceAdapterTest, ALateAnswerIsNotMixedUp) {
  run([&] {
    send(command("x", VNX_COMMAND_READ_DATA));
    send(command("x", 9));
    EXPECT_EQ(responses(), "137:e00002d5: ");
    EXPECT_EQ(service.heard, "read ");
    Vnx_request_complete(service.late, VNX_ST_OK, "late", 4);
    EXPECT_EQ(responses(), "134:0:late ");
    send(command("x"));
    EXPECT_EQ(responses(), "167:0:x ");
  });
}

TEST_F(ServiceAdapterTest, TheNextRequestMayFollowTheResponseAtOnce) {
  run([&] {
    for (const std::string& first : {command("x"), bufferCommand(0, 0, kHostPage, 5)}) {
      endpoint.onReport = [&] { send(command("next")); };
      send(first);
      EXPECT_TRUE(responses().ends_with(" 167:0:next "));
    }
  });
}

TEST_F(ServiceAdapterTest, InputAndOutputMayBeBuffersOfTheHost) {
  constexpr std::uint64_t kOutput = kHostPage + 0x1000;
  const std::string nothing(24, '\0');
  const struct {
    std::string packet;
    std::string response;
  } cases[] = {
      {bufferCommand(kOutput, 100, kHostPage, 5), "0:" + bytes(kOutput) + bytes(0ull) + bytes(5ull)},
      {bufferCommand(0, 0, kHostPage, 5), "0:" + nothing},
      {bufferCommand(kOutput, 4, kHostPage, 5), "e00002db:" + nothing},
      {bufferCommand(kOutput + 1, 100, kHostPage, 5), "e00002c9:" + nothing},
      {bufferCommand(kOutput, 100, kHostPage + 0x4001, 5), "e00002c9:" + nothing},
      {bufferCommand(kOutput, ~0u, kHostPage, 5), "e00002c9:" + nothing},
      {bufferCommand(kOutput, 100, kHostPage, 5, VNX_COMMAND_INIT), "e00002c7:" + nothing},
      {packet(VNX_KIND_BUFFER_REQUEST, 39, std::string(27, 'x')), "e00002c2:" + nothing},
  };
  run([&] {
    std::memcpy(host().memory.at(kHostPage, 5), "input", 5);
    for (const auto& c : cases) {
      send(c.packet);
      const std::string text = responses();
      EXPECT_EQ(text.substr(text.find(':') + 1), c.response + " ");
      EXPECT_EQ(countHostBuffers(), 0);
    }
    EXPECT_EQ(std::memcmp(host().memory.at(kOutput, 6), "input\0", 6), 0);
  });
}

TEST_F(ServiceAdapterTest, TheHostCannotChangeInputThatAServiceHasChecked) {
  constexpr std::uint64_t kOutput = kHostPage + 0x1000;
  run([&] {
    std::memcpy(host().memory.at(kHostPage, 5), "input", 5);
    service.onCommand = [&] { std::memcpy(host().memory.at(kHostPage, 5), "other", 5); };
    send(bufferCommand(kOutput, 100, kHostPage, 5));
    EXPECT_EQ(std::memcmp(host().memory.at(kOutput, 5), "input", 5), 0);
  });
}

TEST_F(ServiceAdapterTest, ReportsGetTheirFrame) {
  run([&] {
    VnxServiceRow other{.name = "other", .service = &service};
    adapter.bind(&other, 71);
    const std::string header = packet(VNX_KIND_REPORT, 196, "", 4);
    const std::string joined = header + "da";
    const VnxBuffer buffers[] = {{joined.data(), 26}, {"ta", 2}};
    endpoint.state = HostEndpoint::kClosed;
    for (const std::uint32_t flags : {0u, std::uint32_t{VNX_FLAG_WAKE}}) {
      EXPECT_TRUE(adapter.sendReport(&other, 16, flags, buffers));
      const auto& report = endpoint.reports.back();
      EXPECT_EQ(report.index, 71u);
      EXPECT_EQ(report.flags, flags);
      VnxMessagePrefix prefix;
      std::memcpy(&prefix, report.bytes.data(), sizeof prefix);
      EXPECT_EQ(prefix.counter, endpoint.reports.size() - 1);
      std::string expected = joined + "ta";
      expected[19] = flags ? '\x80' : 0;
      EXPECT_EQ(report.bytes.substr(sizeof prefix), expected);
    }
    EXPECT_EQ(hostWakes, std::vector<std::uint32_t>{16});

    std::array<VnxBuffer, 16> many;
    many.fill(buffers[1]);
    many[0] = buffers[0];
    EXPECT_TRUE(adapter.sendReport(&other, 16, 0, {many.data(), 15}));  // one less than a record may have
    EXPECT_FALSE(adapter.sendReport(&other, 16, 0, many));
  });
}

TEST_F(ServiceAdapterTest, AServiceIsBoundOnce) {
  VnxServiceRow other;
  runToPanic("bad endpoint connection", [&] { adapter.bind(&row, kKey + 1); });
  runToPanic("bad endpoint connection", [&] { adapter.bind(&other, kKey); });
  runToPanic("[EndpointAdapter:33]", [&] {
    adapter.bind(&other, 1);
    adapter.bind(&other, 2);
  });
}

}  // namespace
