#pragma once

#include <cstdint>

#include "camfirm/bases/ExposureModes.h"

// What keeps the flood illuminator harmless to eyes: how long its pulses may be, and how soon they may follow each
// other. The module's own limits (ProjectorSpec) hold as well. In microseconds.
inline constexpr std::uint32_t kFloodRunLeadUs = 17'650;  // pulses that are further apart do not add up
inline constexpr std::uint32_t kFloodPeriodUs =
    16'500;  // of pulses that soon pause, as those of a search for a face do
inline constexpr std::uint32_t kLastingFloodPeriodUs = 17'700;  // of pulses that go on
inline constexpr std::uint32_t kRepeatFloodUsMax = 9000;        // a pulse in a repeated pattern
static_assert(kLastingFloodPeriodUs > kFloodRunLeadUs);

// Returns the shortest time from the start of a pulse to that of the next, in one of exposure control's modes.
constexpr std::uint32_t FloodPeriodUs(std::uint32_t exposureMode) {
  return exposureMode == AE_MODE_NORMAL ? kLastingFloodPeriodUs : kFloodPeriodUs;
}
