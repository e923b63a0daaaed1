#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// Packs samples into a stream of bits. A sample is its time, as the change of the time step in 4 bits or else as an
// escape code and all 64 bits; then 3 bits that choose a width; then each component's difference to the sample before
// in that width. Values go in with their lowest bit first, and bytes fill from their highest bit. A packet can be
// decoded by itself, except that the time step carries over from the one before.
class QvmDeltaEncoder {
 public:
  static constexpr std::size_t kMostComponents = 4;

  struct Format {
    std::array<std::uint8_t, 8> widths;  // bits, ascending; a difference too large for the last is made up for later
    std::uint16_t packetBytes;           // from this length on a packet is full; at most 988
  };

  explicit QvmDeltaEncoder(const Format& format) : format_(format) {}

  // True when the packet is full: finish it before the next sample.
  bool add(std::uint64_t time, std::span<const std::int32_t> values);
  // The packet's bytes are valid until the next sample.
  std::span<const std::uint8_t> finish();

 private:
  void pushTime(std::uint64_t time);
  void pushBits(std::uint64_t value, unsigned count);

  const Format& format_;
  std::array<std::uint8_t, 1008> buffer_{};  // has room for the longest sample behind a packet that is nearly full
  std::uint16_t accumulator_ = 1;            // the bits of the unfinished byte, behind a leading 1
  std::uint16_t length_ = 0;
  std::uint64_t previousTime_ = 0;
  std::uint64_t previousStep_ = 0;
  std::array<std::int32_t, kMostComponents> previous_{};
};
