#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "camfirm/IspEngine/IspSections.h"

// Which registers of a bank belong to which section, and how they are grouped for copying. Registers are named by their
// byte offset within a bank. The tables are in IspTableMap.h and the memory ports in IspDmaMap.h.

inline constexpr std::uint32_t kIspBankBytes = 0x8'0000;
inline constexpr std::uint32_t kIspRegGroups = 43;
inline constexpr std::uint32_t kNoSection = 0xFFFF'FFFF;

struct sIspRegRange {
  std::uint32_t first;
  std::uint32_t bytes;

  constexpr std::uint32_t End() const { return first + bytes; }
  constexpr bool Contains(std::uint32_t offset) const { return offset - first < bytes; }
};
using SegmentList = BoundedList<sIspRegRange, 8>;

struct sIspRegBlockDesc {
  std::uint8_t section;
  sIspRegRange range;
  bool keep = false;  // when its section is reset to the defaults
};

// The unit that has a version and is copied from image to image.
struct sIspRegGroupDesc {
  std::uint8_t section;
  SegmentList segments;
};

struct sIspSectionDesc {
  BoundedList<std::uint8_t, 2> groups;
  BoundedList<std::uint8_t, 21> tables;
  SegmentList segments;                   // its register blocks, adjacent ones joined
  SegmentList pioSegments;                // the same without the registers that a bulk copy must not touch
  BoundedList<std::uint8_t, 2> pipeSels;  // its selection registers, as indices into kPipeSelOffsets
  BoundedList<sIspRegRange, 24> results;  // what the hardware fills during a job, without its tables
};

// Registers that the hardware fills during a job.
struct sIspResultGroupDesc {
  std::uint8_t section;
  sIspRegRange range;
};

// Shared by both raw scalers, and therefore written only when a job starts.
inline constexpr sIspRegRange kCriticalPathRegisters = {0x5EC, 0x48};

// The control words of the twelve companding DMAs. Each is followed by two more registers and then by 20 bytes of state
// that must survive from job to job.
inline constexpr std::uint32_t kCriticalRegisters[] = {0x7'C174, 0x7'C1B4, 0x7'C1F0, 0x7'C22C, 0x7'C268, 0x7'C3E4,
                                                       0x7'C4C8, 0x7'C604, 0x7'C648, 0x7'C684, 0x7'C6C0, 0x7'C6FC};

// Registers of the top-level block that select the input of another section.
inline constexpr std::uint32_t kPipeSels = 28;
inline constexpr std::uint32_t kPipeSelAuxScaler = 14;
inline constexpr std::uint32_t kPipeSelOffsets[kPipeSels] = {
    0x150, 0x154, 0x158, 0x15C, 0x160, 0x164, 0x30C, 0x310, 0x314, 0x5C8, 0x5D0, 0x000, 0x5D4, 0x5D8,
    0x5DC, 0x5E0, 0x318, 0x320, 0x328, 0x32C, 0x330, 0x334, 0x338, 0x33C, 0x340, 0x344, 0x31C, 0x324};
inline constexpr std::uint32_t kLastPipeSel = std::ranges::max(kPipeSelOffsets);

namespace IspRegMap {

// A section or group that does not exist stops the firmware.
const sIspSectionDesc& Section(std::uint32_t section);
const sIspRegGroupDesc& Group(std::uint32_t group);
std::span<const sIspRegBlockDesc> Blocks();  // in ascending order of their offsets

std::uint32_t SectionOf(std::uint32_t offset);  // kNoSection if no block holds the register
std::uint32_t TableAt(std::uint32_t offset);    // the table whose window holds the register, or kIspTables

}  // namespace IspRegMap
