#include "sensfirm/Vnx/service/VnxPacket.h"

#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

using namespace std::string_literals;

class VnxPacketTest : public HubTest {};

template <typename T>
std::string bytes(const T& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

TEST_F(VnxPacketTest, RecordsAreWhatTheHostExpects) {
  run([] {
    VnxMessagePrefix prefix;
    Vnx_request_prefix_init(&prefix, 0x12345, 0x0807060504030201);
    EXPECT_EQ(bytes(prefix), "\2\x45\x23\0\0\0\0\0\1\2\3\4\5\6\7\x8"s);

    VnxPacketHeader request;
    Vnx_packet_header_init(&request, 10, 8, VNX_KIND_REQUEST, 7);
    request.time = 0;
    EXPECT_EQ(bytes(request), "\x8\0\0\0\2\x10\xa\0\7\0"s + std::string(10, 0) + "\xe4\0\0\0"s);

    VnxResponseHeader response;
    Vnx_response_header_init(&response, request.code, request.index, VNX_ST_BUSY, 10);
    response.packet.time = 0;
    EXPECT_EQ(bytes(response), "\xe\0\0\0\2\x20\x8a\0\7\0"s + std::string(14, 0) + "\xd5\2\0\xe0"s);
  });
}

}  // namespace
