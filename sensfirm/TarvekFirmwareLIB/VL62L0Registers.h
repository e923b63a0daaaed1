#pragma once

#include <cstdint>

namespace VL62L0Registers {

inline constexpr char kSource[] = "VL62L0";

enum Register : std::uint8_t {
  kIdentity = 0,
  kRevision = 1,
  kPowerUp = 16,
  kPowerDown = 17,
  kPathSetup = 22,
  kChirpSetup = 29,
  kFuseWord = 45,
  kFuseRead = 46,
  kFuseData = 47,
  kTrim = 52,
  kBlockA = 54,
  kPathMeasure = 90,
  kGain = 102,
  kRateWord = 109,
  kPaths = 112,  // of the radar's signal, a bit for each; a measurement starts with the byte behind it
  kMode = 113,
  kSums = 118,
  kStatus = 148,
  kLevel = 154,
  kTemperature = 166,
  kCountCycles = 170,
  kCycles = 171,
};

inline constexpr std::uint16_t kSumsLength = 30;
inline constexpr std::uint8_t kStart = 22;

// 8.3 milliseconds: 36 times an economical measurement, with a sixth of its noise. It still fits between two pulses of
// the projector at 70 frames a second.
inline constexpr std::uint16_t kOwnRate = 2 << 8 | 126;

}  // namespace VL62L0Registers
