#pragma once

#include <optional>

#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/SENSOR/Legacy/FixedLayout.h"

// What the fixed layouts of the IMX303's and the IMX343's modules, and of their descendants', have in common.
namespace Legacy {

enum Offset : std::size_t {
  kFormat = 0,
  kProject = 1,
  kVersion = 2,
  kPlant = 3,  // in the top five bits
  kBuild = 4,
  kConfig = 5,
  kIrFilter = 6,
  kActuator = 9,  // in the top three bits, as is the lens
  kLens = 10,
  kDriver = 11,
  kSerial = 19,
  kBankSelector = 80,
  kShading = 96,
  kSensitivityCode = 1214,
};

inline constexpr std::uint8_t kQZT = 13, kKZX = 14;  // the projects of the IMX303's and the IMX313's modules
inline constexpr int kDacOffset = 1024;  // The wide cameras store their actuator's codes from the middle of its range.
inline constexpr std::uint16_t kLargestDac = 2047;
inline constexpr float kWideFocalLength = 4.0f, kTeleFocalLength = 6.6f;  // mm; a module stores its difference

// The temperature in °C that a code of the sensor's thermometer stands for.
constexpr double SensorDegrees(double code) { return code * 0.4111 - 9.7984; }

// Marks the parts that every such module has: actuator, lens, filter, focus, flash, stabiliser and absolute colours.
void PartsMark(std::uint16_t focusId, sCImageSensorModuleInfo* info);
// The same, and everything else but the build, the focus limits and the serial number.
void ModuleInfoDecode(Fields image, std::uint16_t focusId, sCImageSensorModuleInfo* info);
// Four colour ratios of 12 bits, of which 11 are the fraction.
template <typename Word = Nvm::BeU16>
sModuleColorRatios ColorRatiosOf(Nvm::Bytes bank) {
  const auto ratio = [bank](int i) { return static_cast<std::uint16_t>((bank.As<Word>(2 * i) & 0x0FFF) << 3); };
  return {ratio(0), ratio(1), ratio(2), ratio(3)};
}
// The infinity limit is there and the macro limit follows. The two peaks lie six bytes before them.
inline std::size_t FocusLimitsOffset(Nvm::Bytes image) { return image[kBankSelector] & 2 ? 89 : 64; }
void FocusLimitsSet(int infinity, int macro, sCImageSensorModuleInfo* info);  // A macro limit of 0 means the largest.

// A shading block is a revision, two more bytes, the table, and the byte that makes their sum 0. Copies the table and
// returns whether it is sound.
bool ShadingTableGet(Nvm::Bytes block, std::size_t tableBytes, bool sumCoversHead, std::uint8_t* table);

// What differs between the modules' stabiliser calibrations.
struct OisRules {
  std::int32_t neutral[2];  // 24.8
  int stopDrive;            // the coils' drive with which the hard stops were found
  std::uint8_t format;
};
// Uses the record's fudge factor, and leaves its actuator and controller to the caller.
void OisDecode(Fields image, const OisRules& rules, sOisCalData* ois);
std::int32_t OisControllerOf(Nvm::Bytes image);

// The actuator's drive curve, resonance and focus breathing.
void ApsCommonDecode(Fields image, sApsCalData* aps);
// The model of the difference of the two hall channels. Its block starts with the calibration option.
void ApsDeltaDecode(Fields block, int dacOffset, sApsCalData* aps);
// The temperatures at which the focal lengths were measured, which wide and tele modules store differently.
void ApsWideTemperaturesDecode(Fields block, sApsCalData* aps);
void ApsTeleTemperaturesDecode(Fields block, sApsCalData* aps);
void ApsChartDistancesDecode(Fields image, bool measured, sApsCalData* aps);
// The codes between which the lens moves. A project without a DAC offset has none.
void ApsStepsDecode(Fields image, Fields block, std::uint8_t format, std::optional<int> dacOffset, sApsCalData* aps);
void ApsPeaksSet(int infinity, int macro, float distance, sApsCalData* aps);
std::int32_t ApsTeleControllerOf(const sApsCalData& aps);
std::uint32_t FocalLengthQ16(std::uint32_t raw, float nominal);

}  // namespace Legacy
