#include "sensfirm/Vnx/serial/BasebandPacket.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/serial/Crc16.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "BasebandPacket";
constexpr std::uint8_t kMark[] = {'O', 'C', 'P'};
constexpr std::uint8_t kControlClass = 227;

struct {
  std::uint8_t bytes[BasebandPacket::kLongestPrefix];
  std::size_t length;
} prefix;

VnxStatus refuse(int line) {
  Vnx_log_failure(kSource, line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

VnxStatus BasebandPacket::setDefaultPrefix(const void* data, std::size_t length) {
  if (length > kLongestPrefix) return refuse(35);
  std::memcpy(prefix.bytes, data, length);
  prefix.length = length;
  return VNX_ST_OK;
}

VnxStatus BasebandPacket::getDefaultPrefix(void* out, std::uint32_t* length) {
  if (*length < prefix.length) return refuse(49);
  std::memcpy(out, prefix.bytes, prefix.length);
  *length = static_cast<std::uint32_t>(prefix.length);
  return VNX_ST_OK;
}

void BasebandPacket::beginControl(Kind kind, std::uint8_t packetType) {
  const auto kindByte = static_cast<std::uint8_t>(kind);
  init(packetType, kControlClass, kNoAcknowledgement);
  append(&kindByte, sizeof kindByte);
  if (kind == kWake) append(prefix.bytes, prefix.length);
}

void BasebandPacket::finish() {
  if (type) Vnx_panic_assert(kSource, 64, type);  // the packet has no place for it
  totalLength_ = payloadLength_ + kOverhead;
  std::copy(std::begin(kMark), std::end(kMark), bytes());
  bytes()[3] = packetClass;
  put(4, static_cast<std::uint16_t>(totalLength_));
  bytes()[6] = flags & kLast;
  bytes()[7] = sequence;
  const std::size_t end = totalLength_ - sizeof(std::uint16_t);
  put(end, Vnx_crc16(data(), end));
  busy = true;
}

FramedPacket::Kind BasebandPacket::classify() const {
  if (packetClass != kControlClass || payload().empty()) return kData;
  const std::uint8_t kind = payload().front();
  return kind == kWake || kind == kSleep ? static_cast<Kind>(kind) : kData;
}

std::size_t BasebandPacket::findStart() const {
  const auto found = std::ranges::search(held(), kMark);
  if (!found.empty()) return found.begin() - held().begin();
  const std::size_t partial = sizeof kMark - 1;  // may be the beginning of one
  return held().size() > partial ? held().size() - partial : 0;
}

std::size_t BasebandPacket::measure() const {
  if (held().size() < payloadOffset_) return kUnknown;
  const std::size_t total = u16(4);
  return total < kOverhead ? 0 : total;
}

bool BasebandPacket::accept() {
  const std::size_t end = totalLength_ - sizeof(std::uint16_t);
  if (Vnx_crc16(data(), end) != u16(end)) return false;
  packetClass = data()[3];
  flags = (data()[6] & kLast) | kNoAcknowledgement;
  sequence = data()[7];
  payloadLength_ = totalLength_ - kOverhead;
  return true;
}
