#pragma once

#include <cstddef>
#include <cstdint>

// What the camera firmware and the host's driver agree on before the first command: the use of the eight shared
// registers, the boot information and the channel table.
namespace HostHandshake {

inline constexpr std::uint32_t kReadyWord = 0x52445921;         // "RDY!"
inline constexpr std::uint32_t kAcknowledgement = ~kReadyWord;  // the host's answer in register 7
inline constexpr std::uint32_t kTokenWord = 0x544f4b4e;         // "TOKN", in register 0 while nobody holds the token
inline constexpr std::uint32_t kChannels = 7;
inline constexpr std::uint32_t kBootWords = 16;  // of the boot information, before the arguments

}  // namespace HostHandshake

// Its address is the host's answer in register 0.
struct sBootInformation {
  std::uint32_t imageBase;  // physical, in host memory
  std::uint32_t channelMemory;
  std::uint32_t windowBase;
  std::uint32_t windowSize;
  std::uint32_t extraHeapBase;
  std::uint32_t extraHeapSize;  // 0: none
  std::uint32_t platform;
  std::uint32_t logBuffer;  // 0: none
  std::uint32_t logBufferSize;
  std::uint32_t logSlotSize;
  std::uint32_t channelMemorySize;
  std::uint32_t unused[4];
  std::uint32_t arguments;  // so many words follow
};
static_assert(sizeof(sBootInformation) == 4 * HostHandshake::kBootWords);

struct sChannelDescriptor {
  enum Type : std::uint32_t {
    HostToFirmware,  // answered in the same entry
    FirmwareToHost,  // answered in the same entry
    OneWay,          // to the host, which frees the entry
  };

  char name[64];
  std::uint32_t type;
  std::uint32_t group;  // channels of a group share a doorbell
  std::uint32_t entries;
  std::uint32_t ring;  // address
  std::uint8_t unused[176];
};
static_assert(sizeof(sChannelDescriptor) == 256 && offsetof(sChannelDescriptor, ring) == 76);

// Whoever owns an entry may write it. The owner bit is the firmware's when it equals the flags' bit for that type.
struct sRingEntry {
  static constexpr std::uint32_t kOwner = 1;
  static constexpr std::uint32_t kOneWay = 2;
  static constexpr std::uint32_t kAddressMask = ~std::uint32_t{3};

  static constexpr std::uint32_t Flags(std::uint32_t type) {
    if (type == sChannelDescriptor::HostToFirmware) return 0;
    return type == sChannelDescriptor::OneWay ? kOwner | kOneWay : kOwner;
  }

  std::uint32_t word;  // address of the message, and the two flags
  std::uint32_t first;
  std::uint32_t second;
  std::uint8_t unused[52];
};
static_assert(sizeof(sRingEntry) == 64 && offsetof(sRingEntry, second) == 8);

// In memory that the host lends: the write and read offsets, the rest of the first slot, then slots with a line each.
struct sLogBufferHeader {
  std::uint32_t writeOffset;
  std::uint32_t readOffset;
};
