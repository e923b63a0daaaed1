#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/serial/TransportRequest.h"

// A packet of a serial link, in a buffer of its owner.
//
// To send one, call init, append and finish, or only build for a control packet. To receive packets, hold the bytes
// that come and parse them: after every answer but kIncomplete, consume what was parsed and parse again.
class FramedPacket : public TransportRequest {
 public:
  enum Kind : std::uint32_t { kWake = 0, kSleep = 1, kAcknowledgement = 2, kNotification = 3, kData = 4 };
  enum Parsed : std::uint32_t { kBad = 0, kComplete = 1, kIncomplete = 2 };
  enum Flag : std::uint8_t { kLast = 1, kNoAcknowledgement = 2 };

  virtual void init(std::uint8_t packetType, std::uint8_t packetClassValue, std::uint8_t packetFlags);
  VnxStatus append(const void* data, std::size_t length);  // all of it, or nothing
  virtual void finish() = 0;                               // `sequence` is set
  VnxStatus build(Kind kind, std::uint8_t packetType, const void* data, std::size_t length, Completion done,
                  void* doneContext);

  std::size_t hold(const std::uint8_t* data, std::size_t length);  // as many as there is room for
  bool isFull() const { return held_ == buffer_.size(); }
  Parsed parse();
  virtual Kind classify() const = 0;  // of a complete packet
  void consume();
  void fail() { parsed_ = kBad; }
  void reset();  // forgets everything

  const std::uint8_t* data() const { return buffer_.data(); }
  std::size_t totalLength() const { return totalLength_; }
  std::span<const std::uint8_t> payload() const { return {buffer_.data() + payloadOffset_, payloadLength_}; }

  std::uint8_t type = 0;
  std::uint8_t packetClass = 0;
  std::uint8_t flags = 0;
  std::uint8_t sequence = 0;

 protected:
  struct Layout {
    std::uint8_t headerBytes;
    std::uint8_t trailerBytes;
    std::uint8_t skippedBytes;  // of what turns out to be no packet
  };
  FramedPacket(std::span<std::uint8_t> buffer, const Layout& layout, std::size_t longestPayload = SIZE_MAX);

  virtual void beginControl(Kind kind, std::uint8_t packetType) = 0;

  // Over the bytes that are held. The first one gives how many of them come before a packet.
  virtual std::size_t findStart() const = 0;
  static constexpr std::size_t kUnknown = SIZE_MAX;
  virtual std::size_t measure() const = 0;  // the whole packet; kUnknown while that isn't known, 0 for a bad one
  virtual bool accept() = 0;                // checks the packet and takes its fields

  std::uint8_t* bytes() { return buffer_.data(); }
  std::span<const std::uint8_t> held() const { return buffer_.first(held_); }
  std::uint16_t u16(std::size_t offset) const;
  void put(std::size_t offset, std::uint16_t value);

  std::size_t totalLength_ = 0;
  std::size_t payloadOffset_;
  std::size_t payloadLength_ = 0;

 private:
  void drop(std::size_t count);

  const std::span<std::uint8_t> buffer_;
  const Layout layout_;
  const std::size_t longestPayload_;
  std::size_t held_ = 0;
  Parsed parsed_ = kIncomplete;
};
