/*
 * Packs samples into a packet of bits that shrink when neighbouring samples are alike. add writes
 * the time, a width choice and the differences, and finish closes the packet and clears what the
 * next one must not depend on.
 */
#include "sensfirm/Motion/Shared/QvmDeltaEncoder.h"

#include <algorithm>
#include <utility>

bool QvmDeltaEncoder::add(std::uint64_t time, std::span<const std::int32_t> values) {
  constexpr unsigned kIndexBits = 3;
  pushTime(time);

  const auto limitOf = [](std::uint8_t width) { return (std::int64_t{1} << (width - 1)) - 1; };
  const std::int64_t limit = limitOf(format_.widths.back());
  std::array<std::int64_t, kMostComponents> deltas;
  std::int64_t largest = 0;
  for (std::size_t i = 0; i < values.size(); ++i) {
    deltas[i] = std::clamp(std::int64_t{values[i]} - previous_[i], -limit, limit);
    // Follows what a decoder has rebuilt, not the true value, so a clamped rest stays in the next
    // difference. With a limit of 7, a jump of 10 goes out as 7 and then 3.
    previous_[i] += deltas[i];
    largest = std::max({largest, deltas[i], -deltas[i]});
  }
  std::size_t index = 0;
  while (largest > limitOf(format_.widths[index])) ++index;
  pushBits(index, kIndexBits);
  for (std::size_t i = 0; i < values.size(); ++i) pushBits(deltas[i], format_.widths[index]);
  return length_ >= format_.packetBytes;
}

std::span<const std::uint8_t> QvmDeltaEncoder::finish() {
  // Seven zeros complete a begun byte but add none when the last byte was already full.
  pushBits(0, 7);
  accumulator_ = 1;
  previousTime_ = 0;
  previous_ = {};
  return {buffer_.data(), std::exchange(length_, 0)};
}

void QvmDeltaEncoder::pushTime(std::uint64_t time) {
  constexpr unsigned kChangeBits = 4;
  constexpr std::int64_t kEscape = -8;
  const std::uint64_t step = time - std::exchange(previousTime_, time);
  const auto change = static_cast<std::int64_t>(step - std::exchange(previousStep_, step));
  // Only -7 to 7 fit, because -8 is the escape code.
  if (change > kEscape && change < -kEscape) return pushBits(change, kChangeBits);
  pushBits(kEscape, kChangeBits);
  pushBits(time, 64);
}

void QvmDeltaEncoder::pushBits(std::uint64_t value, unsigned count) {
  for (; count; --count, value >>= 1) {
    // After eight bits the leading 1 reaches bit 8 and marks the byte as complete; the cast drops
    // it.
    accumulator_ = accumulator_ << 1 | (value & 1);
    if (accumulator_ & 0x100) buffer_[length_++] = static_cast<std::uint8_t>(std::exchange(accumulator_, 1));
  }
}
