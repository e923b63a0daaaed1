#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

// One step of a transaction with a slave. A plain record: whoever runs a list keeps the data it points to.
struct QuarnSMBOperation {
  enum Kind : std::uint8_t {
    kNone = 0,
    kRead = 1,
    kWrite = 2,
    kReadRegister = 3,   // names the register that is read next
    kWriteRegister = 4,  // ... or written
    kReserved = 5,
    kCommand = 6,  // a word of an I2CProgram; sequencers skip it
    kKinds,        // from here on a list is broken, which stops the system
  };
  static constexpr std::uint8_t kInline = 1;  // flag: the value is the data itself, not where it lies

  std::uint64_t value = 0;
  std::uint16_t length = 0;  // bytes of data, 0 for registers
  std::uint8_t kind = kNone;
  std::uint8_t flags = 0;

  static constexpr QuarnSMBOperation read(std::uint16_t length) { return {0, length, kRead, 0xff}; }
  static constexpr QuarnSMBOperation readRegister(std::uint32_t address) { return {address, 0, kReadRegister, 0xff}; }
  static constexpr QuarnSMBOperation writeRegister(std::uint32_t address) { return {address, 0, kWriteRegister, 0xff}; }
  static QuarnSMBOperation write(const void* data, std::uint16_t length) {
    return {reinterpret_cast<std::uintptr_t>(data), length, kWrite, 0};
  }

  static constexpr QuarnSMBOperation writeByte(std::uint8_t value) { return {value, 1, kWrite, 0xff}; }

  const std::uint8_t* data() const {
    return flags & kInline ? reinterpret_cast<const std::uint8_t*>(&value)
                           : reinterpret_cast<const std::uint8_t*>(static_cast<std::uintptr_t>(value));
  }
  std::uint32_t address() const {
    std::uint32_t address;
    std::memcpy(&address, data(), sizeof address);
    return address;
  }
};

using QuarnSMBOperationList = std::span<const QuarnSMBOperation>;
