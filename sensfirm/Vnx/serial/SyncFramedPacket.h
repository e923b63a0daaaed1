#pragma once

#include "sensfirm/Vnx/serial/FramedPacket.h"

// A packet that begins with a sync byte and has a CRC in its header.
//
//   0  0x55                           8  payload of a short header
//   1  header type and options            or of a long one:
//   2  code, type                     8  payload length, 16 bits
//   3  payload length                10  type
//   4  class                         16  payload
//   5  sequence
//   6  CRC
class SyncFramedPacket : public FramedPacket {
 public:
  enum Header : std::uint8_t { kShort = 1, kLong = 2 };  // for up to 255 bytes of payload, or for more
  enum HeaderFlag : std::uint8_t { kSenderReset = 0x40, kRequest = 0x80 };

  explicit SyncFramedPacket(std::span<std::uint8_t> buffer, Header header = kShort);

  void init(std::uint8_t packetType, std::uint8_t packetClassValue, std::uint8_t packetFlags) override;
  void finish() override;
  Kind classify() const override;

  // Of the packet that was received, or, set after init, of the one to be sent.
  std::uint8_t headerFlags = 0;
  std::uint8_t code = 0;

 private:
  void beginControl(Kind kind, std::uint8_t packetType) override;
  std::size_t findStart() const override;
  std::size_t measure() const override;
  bool accept() override;
  std::uint16_t computeCrc() const;

  const Header header_;
};
