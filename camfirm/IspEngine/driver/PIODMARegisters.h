#pragma once

#include <cstdint>

#include "hardware/RegisterField.h"

// Registers of a PIO-DMA engine, by offsets from its block.
namespace PIODMARegisters {

// The blocks and interrupt lines of engines 0 and 1.
constexpr std::uint64_t Engine(std::uint32_t engine) { return 0x2'2BA8'4000 + 0x2000 * engine; }
constexpr int Interrupt(std::uint32_t engine) { return 16 + static_cast<int>(engine); }

inline constexpr std::uint32_t kInterruptStatus = 0x04;  // write 1 to clear
inline constexpr std::uint32_t kInterruptEnable = 0x08;
inline constexpr std::uint32_t kStatus = 0x0C;
inline constexpr RegisterField kFreeSlots = FieldBits(0, 5);
inline constexpr RegisterField kCompleted = FieldBits(16, 21);  // commands that asked for an interrupt, modulo 64
inline constexpr std::uint32_t kBases = 0x24;                   // eight addresses, in units of 16 bytes
inline constexpr std::uint32_t kSecondAddress = 0x44;           // low word, then high word
inline constexpr std::uint32_t kFirstAddress = 0x4C;
inline constexpr std::uint32_t kCommand = 0x54;
inline constexpr std::uint32_t kStart = 1 << 0;
inline constexpr std::uint32_t kReadback = 1 << 1;
inline constexpr std::uint32_t kMemoryCopy = 1 << 2;
inline constexpr std::uint32_t kRaiseInterrupt = 1 << 4;
inline constexpr RegisterField kLength = FieldBits(8, 29);  // words of packets, or bytes of a memory copy

}  // namespace PIODMARegisters

// A classic packet is this header followed by 1 to 4096 data words.
struct PIODMA_PacketHeader_u {
  static constexpr RegisterField kIncrement = FieldBit(0);  // clear for a data port
  static constexpr RegisterField kSecondFlag = FieldBit(1);
  static constexpr RegisterField kWordOffset = FieldBits(2, 17);
  static constexpr RegisterField kWordsLessOne = FieldBits(18, 29);
  static constexpr RegisterField kBank = FieldBits(30, 31);

  std::uint32_t word;
};
static_assert(sizeof(PIODMA_PacketHeader_u) == 4);

// A generic packet copies a run of words whose data lies elsewhere. In a readback command it is executed in reverse.
struct PIODMA_Generic_PacketHeader_u {
  static constexpr RegisterField kKind = FieldBits(0, 2);
  static constexpr std::uint32_t kGeneric = 7;
  static constexpr RegisterField kFirstFlag = FieldBit(14);
  static constexpr RegisterField kDestinationIncrements = FieldBit(15);
  static constexpr RegisterField kSourceIsRegister = FieldBit(16);
  static constexpr RegisterField kDestinationIsRegister = FieldBit(17);
  // A space is a bank number, or kMemory.
  static constexpr RegisterField kSourceSpace = FieldBits(18, 20);
  static constexpr RegisterField kDestinationSpace = FieldBits(21, 23);
  static constexpr std::uint32_t kMemory = 4;
  static constexpr std::uint64_t kAddressMask = 0xF'FFFF'FFFF;

  // Bits 0-23: the fields above. 24-59: source. 60-95: destination. 96-127: length in bytes.
  std::uint64_t low;
  std::uint64_t high;

  constexpr std::uint32_t Get(RegisterField field) const { return field.Get(static_cast<std::uint32_t>(low)); }
  constexpr std::uint64_t Source() const { return low >> 24 & kAddressMask; }
  constexpr std::uint64_t Destination() const { return (low >> 60 | high << 4) & kAddressMask; }
  constexpr std::uint32_t Bytes() const { return static_cast<std::uint32_t>(high >> 32); }
};
static_assert(sizeof(PIODMA_Generic_PacketHeader_u) == 16);
