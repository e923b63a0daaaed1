#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

// The records of the loop that keeps the number of detected key points steady. The detector divides its image into five
// by five blocks, each with a threshold of its own.
inline constexpr std::uint32_t kKeypointGrid = 5;
inline constexpr std::uint32_t kKeypointBlocks = kKeypointGrid * kKeypointGrid;

// The buffer list of "Algo2KEY".
namespace KeypointSlot {
enum : std::uint32_t { kMetaData = 1, kHostMetaData, kOutput, kCount };
}

// One key point, as the hardware writes it.
struct sKeypointWord {
  static constexpr std::uint32_t kMagnitudeMax = 511;

  std::uint32_t X() const { return bits & 0x7FF; }
  std::uint32_t Y() const { return bits >> 11 & 0x7FF; }
  bool IsNegative() const { return bits >> 22 & 1; }
  std::uint32_t Magnitude() const { return bits >> 23; }

  std::uint32_t bits;
};

// What the vision pipe found in one frame, and the settings with which it looked. The list of key points lies
// `keyOutOffset` bytes behind this header.
struct sVisionKeypointOutput {
  static constexpr std::uint32_t kKeysMax = 4096;
  static constexpr std::uint32_t kOffsetMax = 16448;

  // Where the hardware can write the list: at the first multiple of 64 bytes behind the header. Counts from the start
  // of the buffer, which has this address.
  static constexpr std::uint32_t ListStart(std::uint64_t buffer) {
    constexpr std::uint64_t kHeaderBytes = 132, kAlignment = 64;
    return static_cast<std::uint32_t>(RoundUp(buffer + kHeaderBytes, kAlignment) - buffer);
  }

  std::uint32_t reserved;
  std::uint32_t clipCount;  // responses that were clipped
  std::uint32_t keyCount;
  std::uint16_t blockCounts[kKeypointBlocks];
  std::uint16_t thresholds[kKeypointBlocks];
  std::uint16_t startX;  // the grid's origin
  std::uint16_t startY;
  std::uint16_t blkX;  // the size of a block
  std::uint16_t blkY;
  std::uint8_t responseShift;
  std::uint8_t keyOutShift;
  std::uint8_t level;      // the image was scaled down by 2^level
  std::uint32_t sequence;  // of the sKeypointThresholds in force
  std::uint32_t keyOutOffset;
};
static_assert(sizeof(sVisionKeypointOutput) == 132 && offsetof(sVisionKeypointOutput, startX) == 112);

// The settings for the coming frames, on the pipe "Key2Algo". The filter ignores frames until one carries this
// sequence.
struct sKeypointThresholds {
  std::uint32_t sequence;
  std::uint16_t thresholds[kKeypointBlocks];
  std::uint16_t previousThresholds[kKeypointBlocks];  // of the frame from which these were derived
  std::uint8_t responseShift;
  std::uint8_t keyOutShift;
  std::uint8_t previousResponseShift;
  std::uint8_t previousKeyOutShift;
};
static_assert(sizeof(sKeypointThresholds) == 108);
