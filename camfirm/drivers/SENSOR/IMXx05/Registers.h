#pragma once

#include "camfirm/drivers/SENSOR/LpdpRegisters.h"

// The registers of the IMX405 and IMX505 beyond those of their family.
namespace IMXx05 {

using enum SensorFamily::LpdpRegister;

enum Register : std::uint16_t {
  kSyncWord = 0x0108,
  kFrameSkip = 0x0110,
  kSecondImage = 0x0111,
  kInputClock = 0x0124,
  kAnalogGain = 0x0149,
  kDigitalGain = 0x014B,
  kIntegration = 0x014D,
  kFrameLength = 0x0155,
  kStartColumn = 0x015C,
  kReadOutStartRow = 0x0160,
  kReadOutEndRow = 0x0162,
  kWindowStartRow = 0x0164,
  kDigitalCropY = 0x0176,
  kOutputWidth = 0x0178,
  kOutputHeight = 0x017A,
  kSecondFrameLength = 0x018D,
  kSecondAnalogGain = 0x0191,
  kSecondDigitalGain = 0x0193,
  kSecondIntegration = 0x0195,
  kClockDivider = 0x0304,
  kQuietLine = 0x03C1,
  kLinkEnable = 0x0500,
  kLinkStart = 0x0510,
  kDriveLevel = 0x0518,
  kLinkRate = 0x0528,
  kLinkRateStepUp = 0x0551,
  kLinkRateStepDown = 0x0552,
  kLinkStatus = 0x05C4,
  kLinkPhyStop = 0xD640,
};

}  // namespace IMXx05
