#pragma once

#include <cstdint>

#include "camfirm/drivers/SENSOR/RegisterList.h"

// The registers that the IMX414 and the IMX514 have in common.
namespace IMXx14 {

inline constexpr std::uint16_t kBusAddress = 0x10;
inline constexpr std::uint32_t kNvmBytes = 5120, kUniqueIdBytes = 16;  // The image has the ID behind the memory.
inline constexpr std::uint32_t kImageBytes = kNvmBytes + kUniqueIdBytes;

enum Register : std::uint16_t {
  kFrameCounter = 0x0018,
  kModeSelect = 0x0100,
  kOutputEnable = 0x0101,
  kSyncRole = 0x0108,
  kThermometerStart = 0x012C,
  kTemperature = 0x012E,
  kContext = 0x0140,
  kAnalogGain = 0x0149,
  kDigitalGain = 0x014A,
  kIntegration = 0x014D,
  kFrameLength = 0x0155,
  kLineLength = 0x015A,
  kFirstColumn = 0x015C,
  kLastColumn = 0x015E,
  kFirstRow = 0x0164,
  kLastRow = 0x0166,
  kBinningH = 0x0170,
  kBinningV = 0x0171,
  kRowOffset = 0x0176,
  kOutputWidth = 0x0178,
  kOutputHeight = 0x017A,
  kClampOff = 0x0180,
  kClampOn = 0x0181,
  kSifrEnable = 0x018A,
  kSifrFrameLength = 0x018D,
  kSifrAnalogGain = 0x0191,
  kSifrDigitalGain = 0x0192,
  kSifrIntegration = 0x0195,
  kContextClockDivider = 0x0305,
  kContextClockMultiplier = 0x030C,
  kLinkPower = 0x0500,
  kLinkEnable = 0x0510,
  kLaneSetup = 0x0511,
  kDriveLevel = 0x0518,  // one for each of two lanes
  kLinkRateUpdate = 0x0525,
  kLinkRate = 0x0528,
  kLinkRateControl = 0x0550,
  kLinkStatus = 0x05C4,
  kAuxAddress = 0x05E0,
  kAuxCommand = 0x05E3,
  kAuxStatus = 0x05E4,
  kAuxReady = 0x05E8,
  kAuxData = 0x05F0,
  kPatternMode = 0x0600,
  kPatternWindow = 0x0620,
  kBootLoaded = 0x1103,
  kBootGo = 0x1113,
  kPatchRegions = 0x1200,  // two of address and length, four bytes each
  kHostKey = 0x1240,
  kBootStatus = 0x1300,
  kFuseType = 0x1303,
  kOperationMode = 0x1304,
  kUniqueId = 0x1310,
  kBootProgress = 0x1330,
  kSensorKey = 0x1380,
  kNvmTransfer = 0xE000,
  kNvmReady = 0xE001,
  kNvmPageNumber = 0xE002,
  kNvmWindow = 0xE004,
  kNvmSetup = 0xE100,
  kChipId = 0xFFC7,
  kFuseReference0 = 0xFFC9,
  kFuseReference1 = 0xFFCE,
};

inline constexpr std::size_t kShadingColumns = 15, kShadingRows = 11;
inline constexpr std::size_t kShadingBytes = 4 * kShadingColumns * kShadingRows;
inline constexpr std::uint8_t kShadingPresent = 3;  // in the first byte of its section

inline constexpr std::uint8_t kSifrOn = 4;
inline constexpr std::uint32_t kLinesMask = 0x3FFFE;      // of exposures
inline constexpr std::uint32_t kLongFrameMask = 0x7FFFE;  // all that the frame length's register holds

inline constexpr sSensorRegister kMakerAccess[] = {{0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0xFF}, {0x300B, 0xFF}};
inline constexpr sSensorRegister kBootStepEnd[] = {{kBootLoaded, 1}, {kBootGo, 1}};
inline constexpr sSensorRegister kClockList[] = {{0x1210, 0x0C}, {0x1211, 0x00}, {kBootLoaded, 1}, {kBootGo, 1}};
inline constexpr sSensorRegister kLinkStartList[] = {{kLinkPower, 1}, {kLinkEnable, 1}};

}  // namespace IMXx14
