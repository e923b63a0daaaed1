#pragma once

#include <cstdint>

// The registers that all sensors with a serial link have.
namespace SensorFamily {

enum LpdpRegister : std::uint16_t {
  kStrobeOutput = 0x012F,
  kThumbnail = 0x01D0,
  kThumbnailDecimation = 0x01D1,
  kSecondThumbnail = 0x01DC,
  kSecondThumbnailDecimation = 0x01DD,
  kFlashStart = 0x0340,
  kTimerTicksPerLine = 0x0347,
  kFlashEnable = 0x0348,
  kFlashWidth = 0x0359,
  kFlashDelay = 0x0365,
  kLinkRateUpdate = 0x0525,
  kLinkRateChange = 0x0550,
  kTestPattern = 0x0600,
  kTestColors = 0x0602,  // four words: red, green, blue, green
};

}  // namespace SensorFamily
