#pragma once

#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/drivers/NVMParser/BuildInfo.h"

namespace SensorFamily {

// A module's serial number is three numbers. Its text has six, five and six digits of them in base 34, whose alphabet
// lacks I and O: plant, year and week; day and sequence number; configuration, revision and check character.
struct SerialNumber {
  static SerialNumber Of(const Nvm::BuildInfo& module);
  static SerialNumber Of(Nvm::Bytes stored);  // eleven bytes, high ones first

  // Returns 0 if the check character is right, else 1. A number that is too large for its digits starts with '?'.
  int TextMake(char (&text)[18]) const;

  std::uint32_t pppyww, dssss, eeeerx;
};

// Sets the year's last digit, the week and the day from the serial number's text.
void ManufacturingDateSet(sCImageSensorModuleInfo* module);

}  // namespace SensorFamily
