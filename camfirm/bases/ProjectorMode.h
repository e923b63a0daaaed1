#pragma once

#include <cstdint>

// What the projector emits during a frame: the current, delay and width of each of the driver chip's five outputs.
struct ProjectorMode {
  static constexpr std::uint32_t kExplicitWidth = 0x1000'0000;
  static constexpr std::uint32_t kNotGiven = 0xFFFF'FFFF;  // as a delay or width

  // The groups do not follow the numbers of the outputs.
  enum eGroup : std::uint32_t { IOUT1 = 0, IOUT0 = 1, IOUT2 = 2, IOUT3 = 3, IOUT4 = 4, kGroups = 5, FLOOD = IOUT2 };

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

  bool operator==(const ProjectorMode&) const = default;
};
static_assert(sizeof(ProjectorMode) == 72);
