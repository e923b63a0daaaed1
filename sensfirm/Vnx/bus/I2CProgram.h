#pragma once

#include <cstdint>
#include <span>

// Command words of an I2C controller, in memory of the caller. What doesn't fit is dropped.
struct I2CProgram {
  enum Word : std::uint32_t {
    kByte = 0xff,    // to send: with kStart the address, whose bit 0 is set to read
    kStart = 0x100,  // before the byte
    kStop = 0x200,   // after it
    kRead = 0x400,   // the byte is a number of bytes to read
    kWordBits = 0xffffff,
  };

  explicit I2CProgram(std::span<std::uint32_t> memory) : words(memory.data()), capacity(memory.size()) {}

  void append(std::uint32_t word) {
    if (count < capacity) words[count++] = word;
  }
  std::span<const std::uint32_t> all() const { return {words, count}; }

  std::uint32_t* words;
  std::uint64_t capacity;
  std::uint64_t count = 0;
};
