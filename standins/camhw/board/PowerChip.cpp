#include "standins/camhw/board/PowerChip.h"

namespace camhw {
namespace {

constexpr std::uint16_t kChipId = 0x0360;
constexpr std::uint16_t kAdcSelect = 0x4000;
constexpr std::uint16_t kAdcResult = 0x4001;
constexpr std::uint16_t kAdcReady = 0x415A;
constexpr std::uint16_t kTestModeEnabled = 0x7000;

constexpr std::uint16_t kSmallCurrent = 100;
constexpr std::uint16_t kCoreVoltage = 3003;    // 1.1 V
constexpr std::uint16_t kAnalogVoltage = 1647;  // 2.85 V

}  // namespace

PowerChip::PowerChip() {
  registers[kChipId] = 0x42;
  registers[kAdcReady] = 1;
  registers[kTestModeEnabled] = 1;
  adc.fill(kSmallCurrent);
  for (const int channel : {10, 22, 24, 28}) adc[channel] = kCoreVoltage;
  for (const int channel : {18, 20, 26, 30, 32, 34, 36}) adc[channel] = kAnalogVoltage;
}

void PowerChip::writeRegister(std::uint16_t number, std::uint8_t value) {
  registers[number] = value;
  if (onChange) onChange();
  if (number != kAdcSelect) return;
  registers[kAdcResult] = adc[value] & 0xF;
  registers[kAdcResult + 1] = adc[value] >> 4;
}

}  // namespace camhw
