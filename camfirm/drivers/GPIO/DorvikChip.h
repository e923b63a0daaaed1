#pragma once

#include <cstdint>

#include "camfirm/drivers/I2C/CSMBusController.h"

// The Dorvik power-management chip, as the power supply and the GPIO expander share it.
namespace dorvik {

inline constexpr std::uint16_t kAddress = 0x40;

inline constexpr std::uint16_t kFaultLog1 = 0x0240;
inline constexpr std::uint16_t kChipId = 0x0360;
inline constexpr std::uint8_t kChipIdValue = 0x42;

// Enables of the regulators, named after their loads on the boards of platform 194.
inline constexpr std::uint16_t kVcmSupply = 0x0302;
inline constexpr std::uint16_t kFcamAvdd = 0x0303;
inline constexpr std::uint16_t kWideAdc = 0x0304;
inline constexpr std::uint16_t kWideDvdd = 0x0305;
inline constexpr std::uint16_t kFcamDvdd = 0x0306;
inline constexpr std::uint16_t kTeleAvdd = 0x0307;
inline constexpr std::uint16_t kTeleDvdd = 0x0308;
inline constexpr std::uint16_t kCorvelAvdd = 0x0309;
inline constexpr std::uint16_t kWideAvdd = 0x030A;
inline constexpr std::uint16_t kSharedSvdd = 0x030B;
inline constexpr std::uint16_t kTeleAdc = 0x030C;
inline constexpr std::uint16_t kAuxSupply = 0x030E;

// The control register of an output switch. Its configuration register follows it.
constexpr std::uint16_t Switch(int number) { return static_cast<std::uint16_t>(0x0900 + 2 * number); }
inline constexpr std::uint8_t kSwitchOn = 0x81;
inline constexpr std::uint8_t kSwitchOff = 0x80;

inline constexpr std::uint16_t kAdcSelect = 0x4000;
inline constexpr std::uint16_t kAdcResult = 0x4001;  // two bytes
inline constexpr std::uint16_t kAdcStatus = 0x415A;

// The result of a conversion.
struct AdcResult {
  std::uint8_t bytes[2] = {};

  std::uint16_t Code() const { return static_cast<std::uint16_t>((bytes[0] & 0x0F) | bytes[1] << 4); }
  bool Invalid() const { return bytes[0] & 0x80; }
  bool Overflow() const { return bytes[0] & 0x40; }
};

// Bus errors are not reported: a failed read gives 0.
inline void Write(CSMBusController& bus, std::uint16_t reg, std::uint8_t value) {
  bus.Write(kAddress, reg, value, kBusDefaultTimeout);
  bus.TriggerNow();
}

inline std::uint8_t Read(CSMBusController& bus, std::uint16_t reg) {
  std::uint8_t value = 0;
  bus.ReadRegisters(kAddress, reg, &value, 1);
  return value;
}

inline AdcResult AdcRead(CSMBusController& bus) {
  AdcResult result;
  bus.ReadRegisters(kAddress, kAdcResult, result.bytes, sizeof result.bytes);
  return result;
}

}  // namespace dorvik
