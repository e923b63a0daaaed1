// The IMX405's fixed map of its module's memory.

#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

// Offsets into the image. Values of several bytes are little-endian.
enum Offset : std::uint32_t {
  kBuildInfoRevision = 32,
  kCameraProject = 34,
  kProjectVersion = 35,
  kCameraBuild = 37,
  kConfigNumber = 38,
  kIrcf = 50,
  kActuator = 53,
  kLens = 54,
  kDriver = 55,
  kInfinityLimit = 122,
  kMacroLimit = 124,
};

}  // namespace

// One early build of modules has no correction data.
CImageSensorIMXx05::NvmCorrection CImageSensorIMX405::NvmHeaderExamine(const NvmHeader& header) const {
  if (header[kBuildInfoRevision] != 3)
    CLogger::Print("This NVM version is not handled yet!!! buildInfoRev: 0x%02X\n", header[kBuildInfoRevision]);
  const bool early = header[kCameraProject] == 0x22 && header[kProjectVersion] == 0x01 &&
                     header[kCameraBuild] == 0x51 && (header[kConfigNumber] == 0x03 || header[kConfigNumber] == 0x13);
  const NvmCorrection correction = early ? kCorrectionOff : kCorrectionOn;
  NvmHeaderPrint(header);
  CLogger::Print(
      "NVM Header ID %04x  CAMERA_PROJECT: %02x  PROJECT_VERSION: %02x  CAMERA_BUILD: %02x  CONFIG_NUMBER: %02x   "
      "eccReg = 0x%02x\n",
      chip_.id, header[kCameraProject], header[kProjectVersion], header[kCameraBuild], header[kConfigNumber],
      correction);
  return correction;
}

// UNBUILT: lens shading, the other fields and their log lines, serial number, focus pixels, defects, the host's
// system-configuration block and the actuator's calibration.
int CImageSensorIMX405::ModuleInfoGet() {
  RevisionRead();
  NVMDataLoadFromSensor(0, kNvmBytes);
  const auto word = [this](Offset offset) {
    return static_cast<std::uint16_t>(data_[offset] | data_[offset + 1] << 8);
  };
  const auto part = [this](Offset offset) { return sModulePart{1, static_cast<std::uint16_t>(data_[offset] >> 5)}; };

  moduleInfo_.cameraProject = data_[kCameraProject];
  moduleInfo_.cameraBuild = ConfigurationCode();
  mipiFreqCount_ = Revision() == 1 ? 1 : 5;
  pixFreqCount_ = 1;
  moduleInfo_.actuator = part(kActuator);
  moduleInfo_.lens = part(kLens);
  moduleInfo_.ircf = part(kIrcf);
  moduleInfo_.driver = data_[kDriver];
  moduleInfo_.focus.present = moduleInfo_.led.present = 1;
  moduleInfo_.afInfinityLimit = word(kInfinityLimit);
  moduleInfo_.afMacroLimit = word(kMacroLimit) != 0 ? word(kMacroLimit) : 1023;
  driveLevel_ = DefaultDriveLevel();
  return 0;
}
