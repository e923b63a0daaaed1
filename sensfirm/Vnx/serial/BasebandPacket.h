#pragma once

#include "sensfirm/Vnx/serial/FramedPacket.h"

// A packet of the link to the baseband processor.
//
//   0  "OCP"              6  last packet
//   3  class              7  sequence
//   4  total length       8  payload, then a CRC
class BasebandPacket : public FramedPacket {
 public:
  static constexpr std::size_t kOverhead = 10;
  static constexpr std::size_t kLongestPrefix = 32;

  explicit BasebandPacket(std::span<std::uint8_t> buffer) : FramedPacket(buffer, {8, 2, 8}) {}

  void finish() override;
  Kind classify() const override;

  // What wake packets carry, for the whole firmware. `length` is the room, then the length.
  static VnxStatus setDefaultPrefix(const void* data, std::size_t length);
  static VnxStatus getDefaultPrefix(void* out, std::uint32_t* length);

 private:
  void beginControl(Kind kind, std::uint8_t packetType) override;
  std::size_t findStart() const override;
  std::size_t measure() const override;
  bool accept() override;
};
