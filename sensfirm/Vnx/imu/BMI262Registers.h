#pragma once

#include <cstdint>

namespace BMI262Register {
enum Address : std::uint8_t {
  kManufacturer = 0,
  kChip = 1,
  kRevision = 2,
  kSetup17 = 17,
  kSetup20 = 20,
  kInterrupt = 21,
  kWatermark = 22,  // frames, and kFifoOn: writing it without and then with that empties the FIFO
  kMode = 23,       // rate code, sensors, kAccelDecimated, kGyroDecimated
  kBandwidth = 24,
  kAccelRange = 25,
  kSetup26 = 26,
  kGyroRange = 27,
  kDecimation = 28,  // codes of the gyroscope and, from bit 4 on, of the accelerometer
  kSetup29 = 29,
  kFifo = 45,
};
inline constexpr std::uint8_t kFifoOn = 0x40;
inline constexpr std::uint8_t kAccelOnly = 0x10;
inline constexpr std::uint8_t kAccelAndGyro = 0x20;
inline constexpr std::uint8_t kAccelDecimated = 0x40;
inline constexpr std::uint8_t kGyroDecimated = 0x80;
inline constexpr std::uint8_t kInterruptOn = 4;
}  // namespace BMI262Register
