/*
 * Switches the outputs of the power-management chip over I2C and measures its voltages, currents
 * and temperatures. A line number indexes a table of registers, and a second table gives a
 * regulator's ADC channels. GetOutputs selects a channel, waits for the conversion, reads the two
 * result bytes and scales them by the channel's group. Selection and result are one register set
 * for all channels, so a measurement must finish before the next begins.
 */
#include "camfirm/drivers/GPIO/CGPIODriverDorvik.h"

#include <algorithm>
#include <iterator>

#include "camfirm/drivers/GPIO/DorvikChip.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CWired.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr char kLogSource[] = "drivers/GPIO/CGPIODriverDorvik";

// The index is the line number. The first eleven are switches and the rest regulators, so a new
// entry must keep `kFirstRegulator` at the boundary.
constexpr std::uint16_t kLineRegisters[] = {0x0900, 0x0902, 0x0904, 0x0906, 0x0908, 0x090A, 0x0910, 0x0912, 0x0914,
                                            0x0916, 0x091C, 0x0302, 0x0303, 0x0304, 0x0305, 0x0306, 0x0307, 0x0308,
                                            0x0309, 0x030A, 0x030B, 0x030C, 0x030D, 0x030E, 0x0311, 0x0314};
constexpr std::uint32_t kFirstRegulator = 11;

// The ADC channels of the regulators' outputs, from the first regulator on.
constexpr struct {
  int voltage, current;
} kRegulatorChannels[] = {{153, 185}, {18, 19}, {20, 21}, {22, 23}, {24, 25}, {26, 27}, {28, 29},
                          {30, 31},   {32, 33}, {34, 35}, {36, 37}, {10, -1}, {240, -1}};

enum class eQuantity { Voltage, Current, Temperature };

// ADC channels that convert alike. Scales are in 0.1 µV, 0.1 µA or 0.0001 °C for each code; offsets in mV, mA or 0.1
// °C.
struct AdcGroup {
  eQuantity quantity;
  std::int16_t offset;
  std::int16_t scale;
  // Unused slots of `channels` are 0, itself a channel number, so a search must stop at `count`.
  std::uint8_t count;
  std::uint8_t channels[10];
};
constexpr AdcGroup kAdcGroups[] = {
    {eQuantity::Voltage, 2500, 6105, 1, {0}},
    {eQuantity::Voltage, 0, 12210, 1, {3}},
    {eQuantity::Voltage, 0, 3663, 5, {10, 16, 22, 24, 28}},
    {eQuantity::Voltage, 0, 17300, 5, {18, 26, 30, 32, 34}},
    {eQuantity::Voltage, 0, 12210, 10, {20, 36, 56, 58, 89, 90, 91, 100, 153, 240}},
    {eQuantity::Current, 0, 1775, 5, {19, 27, 31, 33, 35}},
    {eQuantity::Current, 0, 2477, 2, {21, 37}},
    {eQuantity::Current, 0, 7490, 1, {23}},
    {eQuantity::Current, 0, 2093, 2, {25, 29}},
    {eQuantity::Current, 0, 117, 2, {57, 59}},
    {eQuantity::Current, 0, 25600, 2, {185, 217}},
    {eQuantity::Temperature, 3370, -894, 9, {88, 112, 113, 114, 115, 116, 117, 120, 121}},
};
constexpr std::uint32_t kAdcChannels = 256;

const AdcGroup* GroupOf(std::uint32_t channel) {
  for (const AdcGroup& group : kAdcGroups)
    if (std::count(group.channels, group.channels + group.count, channel)) return &group;
  return nullptr;
}

// To mV, µA or °C.
float Convert(const AdcGroup& group, std::uint16_t code) {
  // A code of 1000 at scale 12210 is 1221 mV. Temperatures fall as the code rises: 3400 gives 337
  // - 303.96 = 33.04 °C.
  const float scaled = static_cast<float>(code) * group.scale;
  if (group.quantity == eQuantity::Voltage) return static_cast<float>(scaled / 10000.0 + group.offset);
  if (group.quantity == eQuantity::Current) return static_cast<float>(scaled / 10.0 + group.offset * 1000);
  return static_cast<float>(group.offset / 10.0 + scaled / 10000.0);
}

}  // namespace

constinit CGPIODriverDorvik* CGPIODriverDorvik::instance = nullptr;

CGPIODriverDorvik::CGPIODriverDorvik(const char* name, CObject* parent, CSMBusController* bus)
    : CGPIODriver(name, parent, 0, std::size(kLineRegisters)) {
  CLogger::Print("%s: %lu\n", Name(), std::size(kLineRegisters));
  bus_ = defaultBus_ = bus;
  instance = this;
}

CGPIODriverDorvik::~CGPIODriverDorvik() { instance = nullptr; }

bool CGPIODriverDorvik::GpioSet(std::uint32_t line, bool on) {
  if (!IsValidLine(line)) return false;
  const std::uint8_t switchValue = on ? dorvik::kSwitchOn : dorvik::kSwitchOff;
  // A switch takes 0x81 or 0x80 and a regulator a plain 1 or 0. Bit 0 is the state in both, which
  // GpioRead relies on. The result tells only that the line exists, since the write does not pass
  // bus errors back.
  dorvik::Write(*bus_, kLineRegisters[line], line < kFirstRegulator ? switchValue : on);
  return true;
}

std::uint32_t CGPIODriverDorvik::GpioRead(std::uint32_t line) {
  return IsValidLine(line) ? dorvik::Read(*bus_, kLineRegisters[line]) & 1 : 0;
}

bool CGPIODriverDorvik::GetAdcChannel(std::uint32_t line, int& voltage, int& current) const {
  // A switch line wraps to a huge number, as 5 - 11 does, and so fails the range check too.
  const std::uint32_t regulator = line - kFirstRegulator;
  const bool measured = regulator < std::size(kRegulatorChannels);
  voltage = measured ? kRegulatorChannels[regulator].voltage : kNoAdcChannel;
  current = measured ? kRegulatorChannels[regulator].current : kNoAdcChannel;
  return measured;
}

bool CGPIODriverDorvik::ConversionWait() {
  constexpr int kPolls = 6;
  // Reads the status six times at most, with five delays between. A failed bus read gives 0 and
  // therefore counts as not ready.
  for (int poll = 1; !(dorvik::Read(*bus_, dorvik::kAdcStatus) & 1); ++poll) {
    if (poll == kPolls) return false;
    KS_delay(0, 1);
  }
  return true;
}

float CGPIODriverDorvik::GetOutputs(std::uint32_t channel, bool print) {
  dorvik::Write(*bus_, dorvik::kAdcSelect, static_cast<std::uint8_t>(channel));
  const AdcGroup* group = GroupOf(channel);
  if (!group) {
    if (LogsErrors()) FFW_ERROR("%s unsupported ADC channel %d\n", Name(), channel);
    return 0;
  }
  if (!ConversionWait()) {
    if (LogsErrors()) FFW_ERROR("%s: ADC timeout on channel %d\n", Name(), channel);
    return 0;
  }
  const dorvik::AdcResult result = dorvik::AdcRead(*bus_);
  if (result.Invalid() || result.Overflow()) {
    if (LogsErrors())
      FFW_ERROR(result.Invalid() ? "%s: Invalid read back (%x) on channel %d\n"
                                 : "%s: Overflow read back (%x) on channel %d\n",
                Name(), result.bytes[0], channel);
    return 0;
  }

  const float value = Convert(*group, result.Code());
  if (!print) return value;
  if (group->quantity == eQuantity::Current)
    CLogger::Print(" %s: ADC read[%d, %x] = %f mA\n", Name(), channel, result.Code(), value / 1000.0);
  else
    CLogger::Print(
        group->quantity == eQuantity::Voltage ? " %s: ADC read[%d, %x] = %f mV\n" : " %s: ADC read[%d, %x] = %f C\n",
        Name(), channel, result.Code(), value);
  return value;
}

void CGPIODriverDorvik::ChannelsPrint(std::span<const std::uint32_t> channels) {
  for (const std::uint32_t channel : channels) GetOutputs(channel, true);
}

std::uint64_t CGPIODriverDorvik::SpecialFn(std::uint64_t code, std::uint64_t list, std::uint64_t count, std::uint64_t) {
  constexpr std::uint64_t kPrintAdc = 0xADC;
  constexpr std::uint64_t kAllChannels = 0xCA1B;
  if (code != kPrintAdc) return 0;
  // 0xCA1B is beyond the 256 channels, so it cannot be mistaken for a single one.
  if (count == 0 && list == kAllChannels) {
    for (std::uint32_t channel = 0; channel < kAdcChannels; ++channel)
      if (GroupOf(channel)) GetOutputs(channel, true);
  } else if (count == 0) {
    GetOutputs(static_cast<std::uint32_t>(list), true);
  } else if (const std::uint64_t bytes = count * sizeof(std::uint32_t);
             count <= kAdcChannels && list % sizeof(std::uint32_t) == 0 && InSharedWindow(list, bytes)) {
    // The bound on `count` is tested before `bytes` is used, so a product that wraps never reaches
    // the window check, and an accepted list has at most 1024 bytes. `wired` has to live until the
    // printing is done.
    const auto* channels = reinterpret_cast<const std::uint32_t*>(list);
    CWired wired(channels, bytes);
    ChannelsPrint({channels, count});
  }
  return 0;
}
