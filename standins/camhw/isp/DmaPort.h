#pragma once

#include <cstdint>

#include "standins/machine/Machine.h"

namespace camhw {

// The registers of one bank of the ISP, by their offsets.
class Bank {
 public:
  static constexpr std::uint64_t kBase = 0x2'2B80'0000;
  static constexpr std::uint64_t kStride = 0x10'0000;

  Bank(machine::Machine& machine, unsigned index) : machine_(machine), base_(kBase + index * kStride) {}

  std::uint32_t operator[](std::uint32_t offset) const {
    return static_cast<std::uint32_t>(machine_.bus.read(base_ + offset, 4));
  }
  void write(std::uint32_t offset, std::uint32_t value) const { machine_.bus.write(base_ + offset, 4, value); }

 private:
  machine::Machine& machine_;
  std::uint64_t base_;
};

// What the register block of an image's DMA port holds.
struct ImagePort {
  enum Direction : std::uint32_t { kRead = 0x10, kWrite = 0x14 };  // with the offset of the address register

  ImagePort(const Bank& bank, std::uint32_t block, Direction direction)
      : enabled(bank[block] & 1),
        format(bank[block + direction - 4] >> 8 & 0xFF),
        address(bank[block + direction] & ~0x3Fu),
        stride(bank[block + direction + 4] & 0xFFC0),
        left(bank[block + direction + 8] & 0x3FFF),
        top(bank[block + direction + 8] >> 16 & 0x3FFF),
        width(bank[block + direction + 12] & 0x3FFF),
        height(bank[block + direction + 12] >> 16 & 0x3FFF) {}

  // The first `bytes` of the image. Null if the port is off, or they exceed the image or the memory. A compressed image
  // has no stride, and is stored like any other here.
  std::uint8_t* memory(machine::Machine& machine, std::uint64_t bytes) const {
    const bool fits = stride == 0 || bytes <= std::uint64_t{stride} * height;
    return enabled && fits ? machine.memory.at(address, bytes) : nullptr;
  }

  bool enabled;
  std::uint32_t format, address, stride;
  std::uint32_t left, top;  // where the image lies in the memory
  std::uint32_t width, height;
};

}  // namespace camhw
