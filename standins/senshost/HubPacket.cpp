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

HubPacket HubPacket::decode(const std::string& message) {
  Header header{};
  if (message.size() < kPrefixBytes + sizeof header) return {};
  std::memcpy(&header, &message[kPrefixBytes], sizeof header);
  return {static_cast<Kind>(header.kind >> 4), header.code, header.index,
          message.substr(kPrefixBytes + sizeof header, header.length), header.time};
}

}  // namespace senshost
