#include "sensfirm/Vnx/serial/SyncFramedPacket.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/serial/Crc16.h"

namespace {

constexpr std::uint8_t kSync = 0x55;
constexpr std::uint8_t kHeaderTypes = 0x07;
constexpr std::uint8_t kLastPacket = 0x08;  // these two stand for the packet's flags
constexpr std::uint8_t kAcknowledged = 0x20;
constexpr std::size_t kCrc = 6;

constexpr std::uint8_t kClasses[] = {0x10, 0x11, 0x00, 0x01};  // of the kinds of control packets

constexpr std::uint8_t headerBytes(std::uint8_t header) { return 8 * header; }

}  // namespace

SyncFramedPacket::SyncFramedPacket(std::span<std::uint8_t> buffer, Header header)
    : FramedPacket(buffer, {headerBytes(header), 0, 1}, header == kShort ? 0xff : 0xffff), header_(header) {}

void SyncFramedPacket::init(std::uint8_t packetType, std::uint8_t packetClassValue, std::uint8_t packetFlags) {
  FramedPacket::init(packetType, packetClassValue, packetFlags);
  headerFlags = 0;
  code = 0;
}

void SyncFramedPacket::beginControl(Kind kind, std::uint8_t packetType) {
  init(packetType, kClasses[kind], kNoAcknowledgement);
  headerFlags = kRequest;
}

std::uint16_t SyncFramedPacket::computeCrc() const {
  constexpr std::uint8_t kNoCrc[2] = {};
  const std::size_t rest = kCrc + sizeof kNoCrc;
  const std::uint16_t crc = Vnx_crc16(kNoCrc, sizeof kNoCrc, Vnx_crc16(data(), kCrc));
  return Vnx_crc16(data() + rest, totalLength_ - rest, crc);
}

void SyncFramedPacket::finish() {
  std::uint8_t* header = bytes();
  totalLength_ = payloadOffset_ + payloadLength_;
  std::fill_n(header, payloadOffset_, 0);
  header[0] = kSync;
  header[1] =
      header_ | headerFlags | (flags & kLast ? kLastPacket : 0) | (flags & kNoAcknowledgement ? 0 : kAcknowledged);
  header[2] = static_cast<std::uint8_t>(code << 4);
  header[4] = packetClass;
  header[5] = sequence;
  if (header_ == kShort) {
    header[2] |= type & 0xf;
    header[3] = static_cast<std::uint8_t>(payloadLength_);
  } else {
    put(8, static_cast<std::uint16_t>(payloadLength_));
    header[10] = type;
  }
  put(kCrc, computeCrc());
  busy = true;
}

FramedPacket::Kind SyncFramedPacket::classify() const {
  if (!(headerFlags & kRequest)) return kData;
  return static_cast<Kind>(std::ranges::find(kClasses, packetClass) - kClasses);
}
static_assert(std::size(kClasses) == FramedPacket::kData);

std::size_t SyncFramedPacket::findStart() const { return std::ranges::find(held(), kSync) - held().begin(); }

std::size_t SyncFramedPacket::measure() const {
  if (held().size() < headerBytes(kShort)) return kUnknown;
  const std::uint8_t header = held()[1] & kHeaderTypes;
  if (header != kShort && header != kLong) return 0;
  if (held().size() < headerBytes(header)) return kUnknown;
  return headerBytes(header) + (header == kShort ? held()[3] : u16(8));
}

bool SyncFramedPacket::accept() {
  if (computeCrc() != u16(kCrc)) return false;
  const std::uint8_t* header = data();
  const bool isLong = (header[1] & kHeaderTypes) == kLong;
  headerFlags = header[1];
  flags = (header[1] & kLastPacket ? kLast : 0) | (header[1] & kAcknowledged ? 0 : kNoAcknowledgement);
  code = header[2] >> 4;
  type = isLong ? header[10] : header[2] & 0xf;
  packetClass = header[4];
  sequence = header[5];
  payloadOffset_ = headerBytes(isLong ? kLong : kShort);
  payloadLength_ = totalLength_ - payloadOffset_;
  return true;
}
