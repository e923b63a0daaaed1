#pragma once

#include <cstdint>
#include <span>

#include "sensfirm/Vnx/service/Vnx_status.h"

// Picks channels out of interleaved frames, and puts them back.
class ChannelMap {
 public:
  static constexpr std::uint32_t kLargestFrame = 16;  // bytes

  struct Moved {
    std::uint32_t read;  // bytes
    std::uint32_t written;
  };

  // Bit i of the mask selects the source frame's sample i.
  VnxStatus configure(std::uint32_t sourceBytes, std::uint32_t destinationBytes, std::uint32_t channelMask,
                      std::uint32_t sampleBytes);

  // Both move as many whole frames as there are and as fit. What no selected byte goes to becomes 0.
  Moved extract(std::span<const std::uint8_t> in, std::span<std::uint8_t> out) const;
  Moved expand(std::span<const std::uint8_t> in, std::span<std::uint8_t> out) const;

  std::uint32_t sourceFrameBytes() const { return sourceBytes_; }

 private:
  using Table = std::uint8_t[kLargestFrame];  // for each byte of a frame that is written, the byte that is read
  static constexpr std::uint8_t kNoByte = kLargestFrame;

  static Moved shuffle(std::span<const std::uint8_t> in, std::uint32_t inFrame, std::span<std::uint8_t> out,
                       std::uint32_t outFrame, const Table& table);

  std::uint32_t sourceBytes_ = 0;
  std::uint32_t destinationBytes_ = 0;
  Table forward_ = {};
  Table reverse_ = {};
};
