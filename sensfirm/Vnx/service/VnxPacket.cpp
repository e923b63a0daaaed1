#include "sensfirm/Vnx/service/VnxPacket.h"

#include "sensfirm/Vnx/util/Vnx_time.h"

void Vnx_request_prefix_init(VnxMessagePrefix* prefix, std::uint32_t counter, std::uint64_t time) {
  *prefix = {.version = VNX_PACKET_VERSION, .counter = static_cast<std::uint16_t>(counter), .zero = {}, .time = time};
}

void Vnx_packet_header_init(VnxPacketHeader* header, std::uint16_t code, std::uint32_t length, VnxPacketKind kind,
                            std::uint16_t index) {
  *header = {.length = length,
             .version = VNX_PACKET_VERSION,
             .kindBits = static_cast<std::uint8_t>(kind << 4),
             .code = code,
             .index = index,
             .time = Vnx_get_current_timestamp(),
             .zero = 0,
             .flags = 0,
             .replyCapacity = kind == VNX_KIND_REQUEST ? VNX_REPLY_CAPACITY : 0};
}

void Vnx_response_header_init(VnxResponseHeader* header, std::uint16_t requestCode, std::uint16_t requestIndex,
                              VnxStatus status, std::uint32_t length) {
  Vnx_packet_header_init(&header->packet, requestCode | VNX_RESPONSE_BIT, length + sizeof status, VNX_KIND_RESPONSE,
                         requestIndex);
  header->status = status;
}
