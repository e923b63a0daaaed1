#pragma once

#include <cstdint>

// What the projector emits during a frame: the current, delay and width of each of the driver chip's five outputs.
struct ProjectorMode {
  static constexpr std::uint32_t kExplicitWidth = 0x1000'0000;
  static constexpr std::uint32_t kNotGiven = 0xFFFF'FFFF;  // as a delay or width

  // In an entry for the capture filter's table of modes, `widthMarker` holds these flags, and `pulseWidth` an index.
  static constexpr std::uint32_t kAttributes = 0x00FF'FFFF;
  static constexpr std::uint32_t kLoopStart = 0xC000;
  static constexpr std::uint32_t kLoopEnd = 0xA000;
  static constexpr std::uint32_t kMarker = 0x9000;
  static constexpr std::uint32_t kWritesSlot = 1u << 29;  // of the sequence
  static constexpr std::uint32_t kKeepsAttributes = 1u << 30;
  static constexpr std::uint32_t kKeepsGroups = 1u << 31;

  // The groups do not follow the numbers of the outputs.
  enum eGroup : std::uint32_t { IOUT1 = 0, IOUT0 = 1, IOUT2 = 2, IOUT3 = 3, IOUT4 = 4, kGroups = 5, FLOOD = IOUT2 };
  static constexpr std::uint32_t GroupOf(std::uint32_t output) { return output < IOUT2 ? output ^ 1 : output; }

  struct Group {
    std::uint32_t current = 0;     // mA, in the low 16 bits; 0: the output is not used
    std::uint32_t delay = 0;       // µs; only the first group's is used
    std::uint32_t pulseWidth = 0;  // µs; 0 also gives none

    bool operator==(const Group&) const = default;
  };

  std::uint32_t tag = 0;          // the driver does not read it
  std::uint32_t widthMarker = 0;  // kExplicitWidth: `pulseWidth` holds
  std::uint32_t pulseWidth = 0;   // µs
  Group groups[kGroups];

  bool HasMainCurrent() const { return groups[IOUT0].current || groups[IOUT1].current || groups[IOUT2].current; }
  bool operator==(const ProjectorMode&) const = default;
};
static_assert(sizeof(ProjectorMode) == 72);
