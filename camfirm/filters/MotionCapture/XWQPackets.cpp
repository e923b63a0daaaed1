#include "camfirm/filters/MotionCapture/XWQPackets.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace xwq {
namespace {

constexpr std::size_t kCrcBytes = 2;

std::uint16_t Crc16Modbus(std::span<const std::uint8_t> bytes) {
  constexpr std::uint16_t kPolynomial = 0xA001;
  std::uint16_t crc = 0xFFFF;
  for (const std::uint8_t byte : bytes) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ kPolynomial : crc >> 1;
  }
  return crc;
}

}  // namespace

Packet::Packet(Kind kind, std::uint16_t code, std::span<const std::byte> payload, std::size_t length)
    : bytes{}, size(sizeof(Header) + payload.size()) {
  header = {.length = static_cast<std::uint32_t>(length),
            .kind = kind,
            .code = code,
            .replyRoom = kind == kRequest ? Header::kRequestReplyRoom : 0};
  std::memcpy(bytes + sizeof(Header), payload.data(), payload.size());
}

bool Packet::IsIntact() const {
  if (!legacy) return size >= sizeof(Header);
  if (size < sizeof(LegacyHeader) + kCrcBytes) return false;
  const std::size_t checked = size - kCrcBytes;
  return Crc16Modbus({bytes, checked}) == (bytes[checked] | bytes[checked + 1] << 8);
}

std::span<const std::uint8_t> Packet::Payload() const {
  if (legacy) return {bytes + sizeof(LegacyHeader), size - sizeof(LegacyHeader) - kCrcBytes};
  return {bytes + sizeof(Header), std::min<std::size_t>(header.length, size - sizeof(Header))};
}

std::size_t Packet::CopyPayload(void* to, std::size_t room, std::size_t offset) const {
  const std::span<const std::uint8_t> payload = Payload();
  const std::size_t count = offset < payload.size() ? std::min(room, payload.size() - offset) : 0;
  if (count != 0) std::memcpy(to, payload.data() + offset, count);
  return count;
}

int Packet::ReplyStatus() const { return Payload().size() < kReplyDataOffset ? kFailed : Get<std::int32_t>(); }

}  // namespace xwq
