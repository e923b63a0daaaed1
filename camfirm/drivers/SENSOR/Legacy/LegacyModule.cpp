#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"

namespace Legacy {

void PartsMark(std::uint16_t focusId, sCImageSensorModuleInfo* info) {
  info->actuator.present = info->lens.present = info->ircf.present = 1;
  info->focus = {.present = 1, .id = focusId};
  info->led = {.present = 1, .id = 1};
  info->colorCalMode = 1;
  info->oisPresent = 1;
}

void ModuleInfoDecode(Fields image, std::uint16_t focusId, sCImageSensorModuleInfo* info) {
  constexpr std::size_t kFirstColorBank = 71, kSecondColorBank = 81;
  PartsMark(focusId, info);
  info->integratorPlantCode = image[kPlant] >> 3;
  info->actuator.id = image[kActuator] >> 5;
  info->lens.id = image[kLens] >> 5;
  info->ircf.id = image[kIrFilter];
  info->driver = image[kDriver];
  info->identity[0] = image[kPlant];
  image.From(kSerial).CopyTo(info->identity + 1, sizeof info->identity - 1);
  info->colorCal[info->colorCalMode] =
      ColorRatiosOf(image.From(image[kBankSelector] & 1 ? kSecondColorBank : kFirstColorBank));
}

void FocusLimitsSet(int infinity, int macro, sCImageSensorModuleInfo* info) {
  info->afInfinityLimit = static_cast<std::uint16_t>(infinity);
  info->afMacroLimit = static_cast<std::uint16_t>(macro);
  if (info->afMacroLimit == 0) info->afMacroLimit = kLargestDac;
  info->afThirdLimit = 0;
}

bool ShadingTableGet(Nvm::Bytes block, std::size_t tableBytes, bool sumCoversHead, std::uint8_t* table) {
  constexpr std::size_t kHeadBytes = 3;
  constexpr std::uint8_t kProgrammed = 3;
  block.From(kHeadBytes).CopyTo(table, tableBytes);
  std::uint8_t sum = 0;
  for (std::size_t i = sumCoversHead ? 0 : kHeadBytes; i <= kHeadBytes + tableBytes; ++i) sum += block[i];
  return (block[0] & kProgrammed) == kProgrammed && sum == 0;
}

}  // namespace Legacy
