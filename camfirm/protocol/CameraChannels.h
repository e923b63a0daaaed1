#pragma once

#include <cstdint>

// The cameras' channel numbers, by which the host's commands, the filters and the frames' metadata know them.
inline constexpr std::uint32_t kWideChannel = 0;
inline constexpr std::uint32_t kTeleChannel = 1;
inline constexpr std::uint32_t kFrontChannel = 2;  // the front camera that sees colours
inline constexpr std::uint32_t kInfraredChannel = 3;
inline constexpr std::uint32_t kSuperWideChannel = 4;

// The wide and the tele camera share a capture wrapper, as the front and the infrared camera do.
inline constexpr std::uint32_t kRearPairMask = 1u << kWideChannel | 1u << kTeleChannel;
constexpr bool IsInRearPair(std::uint64_t channel) { return channel <= kTeleChannel; }
constexpr bool IsInFrontPair(std::uint64_t channel) { return channel == kFrontChannel || channel == kInfraredChannel; }
constexpr bool IsRear(std::uint64_t channel) { return IsInRearPair(channel) || channel == kSuperWideChannel; }
