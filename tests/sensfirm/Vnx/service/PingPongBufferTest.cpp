#include "sensfirm/Vnx/service/PingPongBuffer.h"

#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

struct OpenService : VnxService {
  VnxStatus openClient(VnxClient* client) override { return client->key == 13 ? VNX_ST_BUSY : VNX_ST_OK; }
  VnxStatus closeClient(VnxClient* client) override {
    closed += client->key;
    return VNX_ST_OK;
  }
  std::uint64_t closed = 0;
};

constexpr std::uint32_t kPage = 4096;
constexpr std::uint64_t kBuffer = senshost::HostMemory::kBase;

struct [[gnu::packed]] OpenInput {
  std::uint64_t key = 1;
  std::uint32_t kind = VnxClient::kBuffered;
  std::uint64_t address = kBuffer;
  std::uint32_t size = 192;
  std::uint32_t itemSize = 34;
};

class PingPongBufferTest : public HubTest {
 protected:
  static VnxStatus open(VnxServiceRow* row, const OpenInput& input) {
    return Vnx_service_command(row, VNX_COMMAND_OPEN_CLIENT, &input, sizeof input);
  }
  static VnxStatus close(VnxServiceRow* row, std::uint64_t key) {
    return Vnx_service_command(row, VNX_COMMAND_CLOSE_CLIENT, &key, sizeof key);
  }
  static std::string read(std::uint32_t offset, std::uint32_t length) {
    return {reinterpret_cast<const char*>(host().memory.at(kBuffer + offset, length)), length};
  }
};

TEST_F(PingPongBufferTest, ClientsComeAndGo) {
  run([] {
    OpenService service;
    VnxServiceRow row{.name = "one", .service = &service};
    struct {
      OpenInput input;
      VnxStatus status;
    } const cases[] = {
        {{.key = 1}, VNX_ST_OK},
        {{.key = 2, .kind = 1, .address = 0, .size = 0, .itemSize = 0}, VNX_ST_OK},
        {{.key = 3, .size = 191}, VNX_ST_BAD_ARGUMENT},
        {{.key = 4, .itemSize = ~0u}, VNX_ST_BAD_ARGUMENT},
        {{.key = 5, .address = kBuffer + 0x800}, VNX_ST_UNMAPPABLE},
        {{.key = 13}, VNX_ST_BUSY},
        {{.key = 6, .address = kBuffer + kPage}, VNX_ST_OK},
    };
    for (const auto& c : cases) EXPECT_EQ(open(&row, c.input), c.status) << c.input.key;
    EXPECT_EQ(countHostBuffers(), 2);
    std::string keys;
    for (const VnxClient* client = service.clients().first(); client; client = client->next)
      keys += std::to_string(client->key);
    EXPECT_EQ(keys, "126");

    for (const std::uint64_t key : {6, 3, 1}) EXPECT_EQ(close(&row, key), VNX_ST_OK);
    EXPECT_EQ(service.closed, 7u);
    EXPECT_EQ(countHostBuffers(), 0);
    EXPECT_EQ(open(&row, {.key = 7}), VNX_ST_OK);
    EXPECT_EQ(service.clients().first()->next->key, 7u);
  });
}

TEST_F(PingPongBufferTest, TheHostFindsTheLastItem) {
  run([] {
    OpenService service;
    VnxServiceRow row{.name = "one", .service = &service};
    ASSERT_EQ(open(&row, {}), VNX_ST_OK);
    VnxClient* client = service.clients().first();
    const std::string items[] = {"first", "second", std::string(100, 'x')};
    std::uint64_t stamp = 0;
    for (const std::string& item : items) {
      PingPongBuffer::publish(client, ++stamp, {item.data(), static_cast<std::uint32_t>(item.size())});
      std::uint32_t offset = 0;
      PingPongBuffer::ItemHeader header;
      ASSERT_TRUE(Vnx_read(host().memory.at(kBuffer, kPage), kPage, &offset, 0));
      EXPECT_EQ(offset, stamp == 2 ? 128u : 64u);
      ASSERT_TRUE(Vnx_read(host().memory.at(kBuffer, kPage), kPage, &header, offset));
      EXPECT_EQ(std::uint64_t{header.stamp}, stamp);
      EXPECT_EQ(read(offset + sizeof header, header.length), item.substr(0, 52));
    }
    EXPECT_EQ(read(128 + 12, 6), "second");
  });
}

}  // namespace
