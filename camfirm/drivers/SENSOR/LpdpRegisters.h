#pragma once

#include <cstdint>

// The registers of the sensors with a serial link.
namespace SensorFamily {

enum LpdpRegister : std::uint16_t {
  kSyncWord = 0x0108,
  kFrameSkip = 0x0110,
  kSecondImage = 0x0111,
  kInputClock = 0x0124,
  kStrobeOutput = 0x012F,
  kAnalogGain = 0x0149,
  kDigitalGain = 0x014B,
  kIntegration = 0x014D,
  kSyncDelay = 0x0151,
  kFrameLength = 0x0155,
  kLineLength = 0x015A,
  kStartColumn = 0x015C,
  kReadOutStartRow = 0x0160,
  kReadOutEndRow = 0x0162,
  kWindowStartRow = 0x0164,
  kBinning = 0x0170,
  kDigitalCropX = 0x0174,
  kDigitalCropY = 0x0176,
  kOutputWidth = 0x0178,
  kOutputHeight = 0x017A,
  kSecondFrameLength = 0x018D,
  kSecondAnalogGain = 0x0191,
  kSecondDigitalGain = 0x0193,
  kSecondIntegration = 0x0195,
  kThumbnail = 0x01D0,
  kThumbnailDecimation = 0x01D1,
  kSecondThumbnail = 0x01DC,
  kSecondThumbnailDecimation = 0x01DD,
  kRedClip = 0x01E0,
  kBlueClip = 0x01E6,
  kClockDivider = 0x0304,
  kFlashStart = 0x0340,
  kTimerTicksPerLine = 0x0347,
  kFlashEnable = 0x0348,
  kFlashWidth = 0x0359,
  kFlashDelay = 0x0365,
  kQuietTime = 0x0369,
  kQuietLine = 0x03C1,
  kLinkEnable = 0x0500,
  kLinkStart = 0x0510,
  kLinkLanes = 0x0511,
  kDriveLevel = 0x0518,
  kLinkRateUpdate = 0x0525,
  kLinkRate = 0x0528,
  kLinkRateChange = 0x0550,
  kLinkRateStepUp = 0x0551,
  kLinkRateStepDown = 0x0552,
  kLinkStatus = 0x05C4,
  kLanePolarity = 0x05D4,
  kLinkPhyStop = 0xD640,
};

// The auxiliary channel, through which the sensor reaches the receiver's registers. Offsets are from its window.
namespace Aux {
enum Offset : std::uint16_t { kAddress = 0, kCommand = 3, kStatus = 4, kReady = 8, kData = 0x10 };
enum Command : std::uint8_t { kWrite = 0x40, kStart = 0x80, kLengthMask = 0x0F };  // The length is stored less 1.
inline constexpr std::uint8_t kAcknowledged = 1;
inline constexpr std::uint32_t kReceiverLaneStatus = 0x00202;
}  // namespace Aux

}  // namespace SensorFamily
