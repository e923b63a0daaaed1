#pragma once

#include <cstdint>

// The processor's generic timer, reached through its memory-mapped frame so that both builds share the code.
namespace GenericTimer {

inline constexpr std::uint64_t kFrame = 0x2'0FF0'0000;
inline constexpr std::uint64_t kFrameBytes = 0x1000;
inline constexpr std::uint64_t kCounter = kFrame + 0x00;  // 64 bits, counts at kHz
inline constexpr std::uint64_t kHz = 24'000'000;

// Two down-counters: 0 physical, 1 virtual. Each has registers of 32 bits; writing the value starts it anew.
constexpr std::uint64_t Value(unsigned timer) { return kFrame + 0x10 + 0x10 * timer; }
constexpr std::uint64_t Control(unsigned timer) { return kFrame + 0x14 + 0x10 * timer; }
inline constexpr std::uint32_t kEnable = 1;  // in the control register
inline constexpr std::uint32_t kMask = 2;
inline constexpr std::uint32_t kExpired = 4;  // read only

}  // namespace GenericTimer
