// The calibration memory of the IMX405 and IMX505.

#include "camfirm/common/misc/Platform.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/IMXx05/Registers.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

void CImageSensorIMXx05::RevisionRead() {
  const std::uint32_t revision = RegisterRead(kRevision, 1) & 0x0F;
  moduleInfo_.sensorVersion = static_cast<std::uint16_t>(RegisterRead(kFabCode, 1) << 8 | revision);
}

std::uint16_t CImageSensorIMXx05::ConfigurationCode() const {
  constexpr std::uint32_t kOffset = 37;
  return static_cast<std::uint16_t>(data_[kOffset] << 8 | data_[kOffset + 1]);
}

void CImageSensorIMXx05::NvmHeaderPrint(const NvmHeader& header) {
  for (const std::uint8_t* b = header; b != std::end(header); b += 16) {
    CLogger::Print(
        "NVM Header Info:   %02x %02x %02x %02x   %02x %02x %02x %02x  %02x %02x %02x %02x   %02x %02x %02x %02x\n",
        b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7], b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15]);
  }
}

// The header is read without error correction, and tells whether the rest may have it.
int CImageSensorIMXx05::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  constexpr std::uint32_t kNoCorrectionFlag = 1;  // of boot argument 0
  if (IsExternalNVMDataLoaded(offset, length) || nvmCached_) return 0;
  NvmHeader header = {};
  RegOneByteUpdate(kNvmCorrection, kCorrectionOff);
  NvmPageLoad(bus_, deviceAddress_, 0);
  RegistersRead(kNvmData, header, sizeof header);
  NvmCorrection correction = NvmHeaderExamine(header);
  if (const std::uint32_t flags = BootArgOrZero(0); flags & kNoCorrectionFlag) {
    CLogger::Print("ECC_OFF camFWArg0 (%x): 0x%x\n", chip_.id, flags);
    correction = kCorrectionOff;
  }
  RegOneByteUpdate(kNvmCorrection, correction);
  NvmRead(offset, length);
  nvmCached_ = offset == 0 && length == kNvmBytes;
  return 0;
}

// UNBUILT: the serial string.
void CImageSensorIMXx05::InfoGet(sCImageSensorInfo* info) const {
  InfoFill(info);
  info->busSpeed = 1'000'000;
  info->widthRegister = IMXx05::kOutputWidth;
  info->modeRegister = kModeSelect;
}
