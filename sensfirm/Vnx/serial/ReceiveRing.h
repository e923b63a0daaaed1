#pragma once

#include <cstddef>
#include <cstdint>

// The bytes that a port's interrupts have received. The handler writes, a thread reads with interrupts masked. One byte
// stays free, so that a full ring isn't taken for an empty one.
class ReceiveRing {
 public:
  static constexpr std::uint32_t kSize = 32;

  void clear() { read_ = write_ = 0; }

  // Both see only what lies in one piece.
  std::size_t room() const { return read_ > write_ ? read_ - write_ - 1 : kSize - write_ - (read_ == 0); }
  std::size_t waiting() const { return read_ <= write_ ? write_ - read_ : kSize - read_; }

  std::uint8_t* end() { return bytes_ + write_; }
  void written(std::size_t count) { write_ = (write_ + count) % kSize; }
  const std::uint8_t* begin() const { return bytes_ + read_; }
  void consumed(std::size_t count) { read_ = (read_ + count) % kSize; }

  std::uint32_t readPosition() const { return read_; }
  std::uint32_t writePosition() const { return write_; }

 private:
  std::uint32_t read_ = 0;
  std::uint32_t write_ = 0;
  std::uint8_t bytes_[kSize] = {};
};
