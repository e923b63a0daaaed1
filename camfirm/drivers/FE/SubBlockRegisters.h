#pragma once

#include <cstdint>

#include "hardware/RegisterField.h"

// Sub-blocks that occur at several places in the pipeline, by offsets from the start of an instance.

// Gain, offset and clip. From kGain on there is one word for each colour channel.
namespace GocRegisters {

inline constexpr std::uint32_t kControl = 0x00;
inline constexpr std::uint32_t kRegionStart = 0x0C;
inline constexpr std::uint32_t kRegionEnd = 0x10;
inline constexpr std::uint32_t kGain = 0x14;
inline constexpr std::uint32_t kOffsetBeforeGain = 0x24;
inline constexpr std::uint32_t kOffsetAfterGain = 0x34;
inline constexpr std::uint32_t kLowClip = 0x44;
inline constexpr std::uint32_t kHighClip = 0x54;
inline constexpr std::uint32_t kLowCount = 0x64;
inline constexpr std::uint32_t kHighCount = 0x74;

inline constexpr RegisterField kBypass = FieldBit(0);
inline constexpr RegisterField kSignedLevel = FieldBits(0, 16);  // offsets and the low clip
inline constexpr RegisterField kLevel = FieldBits(0, 15);
inline constexpr RegisterField kCount = FieldBits(0, 21);

}  // namespace GocRegisters

// Lens shading.
namespace LscRegisters {

inline constexpr std::uint32_t kControl = 0x00;
inline constexpr std::uint32_t kRegionStart = 0x0C;
inline constexpr std::uint32_t kRegionEnd = 0x10;
inline constexpr std::uint32_t kFirstPixel = 0x14;
inline constexpr std::uint32_t kStepX = 0x18;  // grid cells per pixel, with 32 fraction bits
inline constexpr std::uint32_t kStepY = 0x1C;
inline constexpr std::uint32_t kSpacing = 0x20;
inline constexpr std::uint32_t kOffsetX = 0x24;  // grid cells, with 15 fraction bits
inline constexpr std::uint32_t kOffsetY = 0x28;

inline constexpr RegisterField kBypass = FieldBit(0);
inline constexpr RegisterField kFirstPixelBits = FieldBits(0, 1);
inline constexpr RegisterField kOffsetBits = FieldBits(0, 28);
inline constexpr unsigned kSpacingBits = 2;  // of each half of the pair

}  // namespace LscRegisters

inline constexpr unsigned kRegionBits = 13;                   // of each coordinate of a region's corner
inline constexpr std::uint16_t kFrontEndRegionMask = 0x1FFC;  // front-end regions lie on multiples of 4
