#include "camfirm/drivers/SENSOR/ModuleSerial.h"

namespace SensorFamily {
namespace {

constexpr char kAlphabet[] = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
constexpr std::uint32_t kBase = sizeof kAlphabet - 1;

// The first digit takes all that the others leave.
void DigitsMake(std::uint32_t number, std::span<std::uint32_t> digits) {
  for (std::size_t i = digits.size() - 1; i > 0; --i, number /= kBase) digits[i] = number % kBase;
  digits[0] = number;
}

}  // namespace

SerialNumber SerialNumber::Of(const Nvm::BuildInfo& module) {
  return {module.GetBuildInfoPPPYWW(), module.GetBuildInfoDSSSS(), module.GetBuildInfoEEEERX()};
}

SerialNumber SerialNumber::Of(Nvm::Bytes stored) {
  const auto numbers = stored.As<Nvm::StoredSerial>();
  return {numbers.pppyww, numbers.dssss, numbers.eeeerx};
}

// With weights that alternate between 1 and 3, all digits including the last add up to a multiple of the base.
int SerialNumber::TextMake(char (&text)[18]) const {
  std::uint32_t digits[sizeof text - 1];
  DigitsMake(pppyww, {digits, 6});
  DigitsMake(dssss, {digits + 6, 5});
  DigitsMake(eeeerx, {digits + 11, 6});
  std::uint32_t sum = 0;
  bool legible = true;
  for (std::size_t i = 0; i < std::size(digits); ++i) {
    legible = legible && digits[i] < kBase;
    text[i] = digits[i] < kBase ? kAlphabet[digits[i]] : '?';
    sum += digits[i] * (i % 2 ? 3 : 1);
  }
  text[std::size(digits)] = 0;
  return legible && sum % kBase == 0 ? 0 : 1;
}

void ManufacturingDateSet(sCImageSensorModuleInfo* module) {
  const auto digit = [module](int position) -> std::uint16_t { return module->moduleSerialNumString[position] & 0x0F; };
  module->moduleYear = digit(3);
  module->moduleWorkWeek = static_cast<std::uint16_t>(10 * digit(4) + digit(5));
  module->moduleDayofWeek = digit(6);
}

}  // namespace SensorFamily
