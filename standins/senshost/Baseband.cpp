/*
 * Builds and parses the baseband's packets, whose numbers have the low byte first. take() leaves
 * an incomplete packet in the buffer and returns false. It removes a complete one, then either
 * adds it to received or, for a control packet, reports wake or sleep by its first payload byte.
 */
#include "standins/senshost/Baseband.h"

namespace senshost {
namespace {

constexpr std::uint8_t kControl = 227;
// 8 bytes of header and 2 of CRC: a payload of 3 bytes has a length field of 13, and take() gets
// 13 - 10 = 3 back.
constexpr std::size_t kOverhead = 10;

std::string u16(std::size_t value) { return {static_cast<char>(value), static_cast<char>(value >> 8)}; }

}  // namespace

std::string Baseband::frame(const Message& message) {
  std::string frame = "OCP";
  frame += static_cast<char>(message.type);
  frame += u16(message.payload.size() + kOverhead);
  frame += static_cast<char>(message.flags);
  frame += '\0';
  frame += message.payload;
  return frame + u16(crc(frame));
}

std::string Baseband::handshake(Kind kind) { return frame({kControl, 0, {kind == Kind::kWake ? '\0' : '\1'}}); }

bool Baseband::take(std::string& bytes, Kind& kind) {
  constexpr std::size_t kHeader = 8;
  if (bytes.size() < kHeader) return false;
  const std::size_t total = static_cast<std::uint8_t>(bytes[4]) | static_cast<std::uint8_t>(bytes[5]) << 8;
  if (bytes.size() < total) return false;
  const Message message{static_cast<std::uint8_t>(bytes[3]), static_cast<std::uint8_t>(bytes[6]),
                        bytes.substr(kHeader, total - kOverhead)};
  bytes.erase(0, total);
  kind = Kind::kOther;
  if (message.type != kControl) {
    received.push_back(message);
  } else {
    kind = message.payload[0] ? Kind::kSleep : Kind::kWake;
    if (kind == Kind::kWake) wakePrefix = message.payload.substr(1);
  }
  return true;
}

}  // namespace senshost
