#pragma once

#include <cstdint>

// What keeps the flood illuminator harmless to eyes: how long its pulses may be, and how soon they may follow each
// other. The module's own limits (ProjectorSpec) hold as well. In microseconds.
inline constexpr std::uint32_t kFloodRunLeadUs = 17'650;  // pulses that are further apart do not add up
inline constexpr float kFloodPeriodUs = 16'500;         // of pulses that soon pause, as those of a search for a face do
inline constexpr float kLastingFloodPeriodUs = 17'700;  // of pulses that go on
inline constexpr std::uint32_t kRepeatFloodUsMax = 9000;  // a pulse in a repeated pattern
static_assert(kLastingFloodPeriodUs > kFloodRunLeadUs);
