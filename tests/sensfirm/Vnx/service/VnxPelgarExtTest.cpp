#include "sensfirm/Vnx/service/VnxPelgarExt.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

enum Command : std::uint32_t {
  kAddSampleAndSend = 5,
  kFlush = 9,
  kCountAndSend = 19,
  kCount = 21,
  kSet = 22,
  kAdd = 23,
  kAddSample = 24,
  kEnable = 30,
};

struct CountingService : VnxService {
  CountingService() {
    Vnx_service_internal_command(&row, VNX_COMMAND_INIT, nullptr, &row);
    Vnx_service_internal_command(&row, VNX_COMMAND_ATTACH_ENDPOINT, static_cast<HostEndpoint*>(&endpoint));
  }

  VnxStatus command(std::uint32_t code, std::uint32_t key = 0, std::uint32_t value = 0) {
    const std::uint32_t input[] = {key, value};
    return Vnx_service_command(&row, code, input, sizeof input);
  }

  // What the host got since the last call: "kind:key=value" of each record, and a line for each report.
  std::string takeSent() {
    struct [[gnu::packed]] Sent {
      VnxPacketHeader header;
      std::uint8_t mark, kind, key;
      std::uint32_t value;
    };
    std::string text;
    for (const RecordingEndpoint::Report& report : std::exchange(endpoint.reports, {})) {
      EXPECT_EQ(report.row, &row);
      EXPECT_EQ(report.flags, VNX_FLAG_STORE);
      for (std::size_t at = 0; at < report.bytes.size(); at += sizeof(Sent)) {
        Sent sent;
        std::memcpy(&sent, &report.bytes.at(at), sizeof sent);
        EXPECT_EQ(sent.header.code, VNX_REPORT_AGGREGATE);
        EXPECT_EQ(sent.header.length, 7u);
        EXPECT_EQ(sent.mark, 0x4a);
        text += std::to_string(sent.kind) + ':' + std::to_string(sent.key) + '=' + std::to_string(sent.value) + ' ';
      }
      text += '\n';
    }
    return text;
  }

  VnxServiceRow row{.name = "counting", .service = this};
  RecordingEndpoint endpoint;
  VnxPelgarExt statistics{this};
};

class VnxPelgarExtTest : public HubTest {};

TEST_F(VnxPelgarExtTest, KeepsItsRecordsUntilTheHostEnablesIt) {
  run([] {
    CountingService service;
    service.command(kCountAndSend, 1, 9);
    service.command(kCount, 1, 9);
    service.command(kSet, 1, 5);
    service.command(kSet, 1, 6);
    service.command(kAdd, 2, 7);
    service.command(kAdd, 2, 8);
    service.command(kFlush);
    EXPECT_EQ(service.takeSent(), "");
    service.command(kEnable);
    EXPECT_EQ(service.takeSent(), "1:1=0 2:1=6 3:2=15 \n");
    service.command(kFlush);
    EXPECT_EQ(service.takeSent(), "");
  });
}

TEST_F(VnxPelgarExtTest, SendsAtOnceOrWhenHalfFull) {
  run([] {
    CountingService service;
    service.command(kEnable);
    for (std::uint32_t key = 0; key < 7; ++key) service.command(kCount, key);
    EXPECT_EQ(service.takeSent(), "");
    service.command(kAdd, 7, 1);
    EXPECT_EQ(service.takeSent(), "1:0=0 1:1=0 1:2=0 1:3=0 1:4=0 1:5=0 1:6=0 \n3:7=1 \n");
    service.command(kAddSampleAndSend, 56, 0x10000);
    EXPECT_EQ(service.takeSent(), "6:56=65536 \n");
  });
}

TEST_F(VnxPelgarExtTest, ABucketHoldsSoManyOccurrences) {
  run([] {
    CountingService service;
    for (int i = 0; i < 251; ++i) service.command(kAddSample, 3, 40);
    service.command(kAddSample, 3, 41);
    service.command(kEnable);
    EXPECT_EQ(service.takeSent(), "255:3=40 6:3=40 6:3=41 \n");
  });
}

TEST_F(VnxPelgarExtTest, DropsWhatFindsNoRoom) {
  run([] {
    CountingService service;
    for (std::uint32_t i = 0; i < 16; ++i) service.command(kSet, 0x107, i);  // such keys never find their records
    service.command(kAddSample, 1, 1);
    EXPECT_TRUE(logged.empty());
    service.command(kSet, 1, 1);
    ASSERT_EQ(logged.size(), 1u);
    EXPECT_NE(logged[0].find("vnxpelgarext:203"), std::string::npos);
    service.command(kEnable);
    const std::string sent = service.takeSent();
    EXPECT_EQ(std::ranges::count(sent, '='), 16);
    EXPECT_TRUE(sent.starts_with("2:7=0 2:7=1 "));
  });
}

TEST_F(VnxPelgarExtTest, LeavesOtherCommandsToOthers) {
  run([] {
    CountingService service;
    EXPECT_EQ(service.command(6 + 0x80), VNX_ST_UNSUPPORTED);
    const std::uint32_t key = 1;
    EXPECT_EQ(Vnx_service_command(&service.row, kCount, &key, sizeof key), VNX_ST_BAD_ARGUMENT);
  });
}

}  // namespace
