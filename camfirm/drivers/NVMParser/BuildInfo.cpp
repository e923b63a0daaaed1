#include "camfirm/drivers/NVMParser/BuildInfo.h"

#include "camfirm/bases/ImageSensorRecords.h"

namespace Nvm {

constinit const BuildLayout kFirstBuildLayout = {
    .project = {2},
    .version = {3},
    .plant = {.offset = 4, .shift = 3},
    .build = {5},
    .config = {6},
    .ircf = {18},
    .substrate = {18},
    .sensor = {20},
    .actuator = {.offset = 21, .shift = 5},
    .lens = {.offset = 22, .shift = 5},
    .driver = {23},
    .wexolSensor = {24},
    .aps = {25},
    .flex = {26},
    .stiffener = {27},
    .pppyww = {.offset = 7, .bytes = 4, .order = std::endian::big},
    .dssss = {.offset = 11, .bytes = 3, .order = std::endian::big},
    .eeeerx = {.offset = 14, .bytes = 4, .order = std::endian::big},
};

std::uint32_t BuildField::In(Bytes section) const {
  std::uint32_t value = 0;
  for (int i = 0; i < bytes; ++i)
    value = value << 8 | section[offset + (order == std::endian::big ? i : bytes - 1 - i)];
  return value >> shift;
}

int BuildInfo::UpdateModuleBuildInfo(sCImageSensorModuleInfo* info) const {
  info->integratorPlantCode = static_cast<std::uint16_t>(GetBuildInfoIntegratorPlantCode());
  info->actuator.id = static_cast<std::uint16_t>(GetBuildInfoActuator());
  info->lens.id = static_cast<std::uint16_t>(GetBuildInfoLens());
  info->ircf.id = static_cast<std::uint16_t>(GetBuildInfoIRCF());
  info->driver = static_cast<std::uint16_t>(GetBuildInfoDriver());
  info->cameraBuild = static_cast<std::uint16_t>(GetBuildInfoCameraBuild());
  return 0;
}

bool IsMislabelledXKQ(const BuildInfo& module) {
  return module.GetBuildInfoCameraProject() == kWideXKQ && module.GetBuildInfoProjectVersion() == 27 &&
         module.GetBuildInfoIntegratorPlantCode() == 2 && module.GetBuildInfoCameraBuild() == 'P' &&
         module.GetBuildInfoConfigNumber() == 'R';
}

bool IsMislabelledKJQ(const BuildInfo& module) {
  return module.GetBuildInfoCameraProject() == kWideKJQ && module.GetBuildInfoCameraBuild() == 'P';
}

}  // namespace Nvm
