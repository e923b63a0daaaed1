/*
 * Turns a packet into the bytes of a message and back. A message is a 16-byte prefix, then a
 * 24-byte header and a payload for each packet; encoding writes one packet, decoding walks through
 * as many as there are.
 */
#include "standins/senshost/HubPacket.h"

#include <cstring>

namespace senshost {
namespace {

constexpr std::uint8_t kVersion = 2;
constexpr std::size_t kPrefixBytes = 16;
constexpr std::uint32_t kReplyCapacity = 228;

struct __attribute__((packed)) Header {
  std::uint32_t length;
  std::uint8_t version;
  std::uint8_t kind;
  std::uint16_t code;
  std::uint16_t index;
  std::uint64_t time;
  std::uint16_t flags;
  std::uint32_t replyCapacity;
};
static_assert(sizeof(Header) == 24);

}  // namespace

std::string HubPacket::encode() const {
  // The kind stands in the upper four bits of its byte, so a request (1) becomes 0x10, and decode
  // shifts it back.
  const Header header{.length = static_cast<std::uint32_t>(payload.size()),
                      .version = kVersion,
                      .kind = static_cast<std::uint8_t>(kind << 4),
                      .code = code,
                      .index = index,
                      .time = time,
                      .flags = 0,
                      .replyCapacity = kind == kRequest ? kReplyCapacity : 0};
  std::string message(kPrefixBytes, 0);
  message[0] = kVersion;
  return message.append(reinterpret_cast<const char*>(&header), sizeof header).append(payload);
}

std::vector<HubPacket> HubPacket::decode(const std::string& message) {
  std::vector<HubPacket> packets;
  std::size_t next = kPrefixBytes;
  // A rest shorter than a header ends the walk, so a message below 40 bytes gives no packets.
  while (message.size() >= next + sizeof(Header)) {
    Header header;
    // Payloads are not padded, so a later header may be unaligned and has to be copied out.
    std::memcpy(&header, &message[next], sizeof header);
    next += sizeof header;
    // If the length runs past the message's end, substr gives what is left, and next then lies
    // beyond the end, which stops the loop.
    packets.push_back({static_cast<Kind>(header.kind >> 4), header.code, header.index,
                       message.substr(next, header.length), header.time});
    next += header.length;
  }
  return packets;
}

}  // namespace senshost
