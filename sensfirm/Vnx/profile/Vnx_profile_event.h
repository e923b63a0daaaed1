#pragma once

#include <cstdint>
#include <initializer_list>

inline constexpr std::uint32_t VNX_PROFILE_LEVEL = 7;  // others aren't recorded

// An event of the motion library, for its profiler: the code's low byte is the group, bits 8 to 12 say which event of
// it. Time in microseconds, 0 is now. Up to six values.
void Vnx_profile_event(std::uint32_t level, std::uint32_t code, std::uint64_t time,
                       std::initializer_list<std::uint32_t> values);
