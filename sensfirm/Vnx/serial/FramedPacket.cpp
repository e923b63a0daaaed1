#include "sensfirm/Vnx/serial/FramedPacket.h"

#include <algorithm>
#include <cstring>

namespace {
std::atomic<std::uint8_t> controlSequence = 0;
}

FramedPacket::FramedPacket(std::span<std::uint8_t> buffer, const Layout& layout, std::size_t longestPayload)
    : payloadOffset_(layout.headerBytes),
      buffer_(buffer),
      layout_(layout),
      longestPayload_(std::min(longestPayload, buffer.size() - layout.headerBytes - layout.trailerBytes)) {}

void FramedPacket::init(std::uint8_t packetType, std::uint8_t packetClassValue, std::uint8_t packetFlags) {
  type = packetType;
  packetClass = packetClassValue;
  flags = packetFlags;
  payloadLength_ = 0;
  totalLength_ = 0;
}

VnxStatus FramedPacket::append(const void* data, std::size_t length) {
  if (length > longestPayload_ - payloadLength_) return VNX_ST_BAD_ARGUMENT;
  if (length) std::memcpy(bytes() + payloadOffset_ + payloadLength_, data, length);
  payloadLength_ += length;
  return VNX_ST_OK;
}

VnxStatus FramedPacket::build(Kind kind, std::uint8_t packetType, const void* data, std::size_t length, Completion done,
                              void* doneContext) {
  beginControl(kind, packetType);
  if (const VnxStatus status = append(data, length)) return status;
  sequence = ++controlSequence;
  finish();
  completion = done;
  context = doneContext;
  return VNX_ST_OK;
}

std::size_t FramedPacket::hold(const std::uint8_t* data, std::size_t length) {
  const std::size_t count = std::min(length, buffer_.size() - held_);
  std::copy_n(data, count, bytes() + held_);
  held_ += count;
  return count;
}

FramedPacket::Parsed FramedPacket::parse() {
  if (parsed_ != kIncomplete) return parsed_;
  drop(findStart());
  const std::size_t total = measure();
  if (total == kUnknown) return kIncomplete;
  if (!total || total > buffer_.size()) return parsed_ = kBad;
  if (total > held_) return kIncomplete;
  totalLength_ = total;
  return parsed_ = accept() ? kComplete : kBad;
}

void FramedPacket::consume() {
  drop(parsed_ == kComplete ? totalLength_ : std::min<std::size_t>(layout_.skippedBytes, held_));
  parsed_ = kIncomplete;
  totalLength_ = 0;
  payloadOffset_ = layout_.headerBytes;
  payloadLength_ = 0;
}

void FramedPacket::reset() {
  held_ = 0;
  init(0, 0, 0);
  consume();
}

void FramedPacket::drop(std::size_t count) {
  held_ -= count;
  std::memmove(bytes(), bytes() + count, held_);
}

std::uint16_t FramedPacket::u16(std::size_t offset) const {
  return static_cast<std::uint16_t>(buffer_[offset] | buffer_[offset + 1] << 8);
}

void FramedPacket::put(std::size_t offset, std::uint16_t value) {
  bytes()[offset] = static_cast<std::uint8_t>(value);
  bytes()[offset + 1] = static_cast<std::uint8_t>(value >> 8);
}
