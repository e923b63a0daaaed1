#include "camfirm/common/misc/SysUtil.h"

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"

namespace {

constexpr char kLogSource[] = "common/misc/SysUtil";

constexpr std::uint32_t kTimeCodesPerMillisecond = 6000;
constexpr std::uint32_t kDelayTolerance = 600;  // time codes

constexpr std::uint64_t kChipIdentification = 0x2'2B80'0000;
constexpr std::uint32_t kOldestChip = 8;
constexpr std::uint32_t kSupportedChips = 4;
constexpr std::uint32_t kFirstChipId = 9;
constexpr std::uint32_t kUnsupportedChipId = 2;

std::uint32_t TimeCodeLow() { return static_cast<std::uint32_t>(IspTimeCodeGet()); }

}  // namespace

std::uint64_t IspTimeCodeGet() {
  std::uint32_t low = 0;
  std::uint32_t high = 0;
  CConfigDrv::Instance()->TimeCodeGet(&low, &high);
  return std::uint64_t{high} << 32 | low;
}

std::uint64_t IspTimeStampGet(std::uint64_t) { return IspTimeCodeGet(); }

std::uint64_t IspTimestampFrequency() { return CConfigDrv::Instance()->IspTimestampFrequency(); }

std::uint64_t IspMicrosecondsGet() { return HwRead64(GenericTimer::kCounter) / (GenericTimer::kHz / 1'000'000); }

std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) {
  return CConfigDrv::Instance()->ClockToMicroSecondConvert(ticks);
}

float ClockToSecondConvert(std::uint32_t ticks) { return static_cast<float>(ClockToMicroSecondConvert(ticks)) / 1e6f; }

double IspSecondsGet() { return static_cast<double>(IspTimeCodeGet()) / (1000.0 * kTimeCodesPerMillisecond); }

void ISP_delay(std::uint64_t, std::uint32_t milliseconds) {
  const std::uint32_t start = TimeCodeLow();
  const auto wanted = static_cast<std::int32_t>(milliseconds * kTimeCodesPerMillisecond - kDelayTolerance);
  KS_delay(0, milliseconds);
  while (wanted > static_cast<std::int32_t>(TimeCodeLow() - start)) KS_delay(0, 1);
}

std::uint32_t IspSensorInputClockInit(std::uint64_t channel, std::uint32_t frequency, bool flag) {
  CSystemConfigurator* configurator = CSystemConfigurator::instance;
  return configurator ? configurator->IspSensorInputClockInit(channel, frequency, flag) : 0;
}

std::uint32_t IspSensorInputClockOff(std::uint64_t channel) {
  CSystemConfigurator* configurator = CSystemConfigurator::instance;
  return configurator ? configurator->IspSensorInputClockOff(channel) : 0;
}

std::uint32_t SensorInputClockGet(std::uint64_t channel) {
  CSystemConfigurator* configurator = CSystemConfigurator::instance;
  return configurator ? configurator->SensorInputClockGet(channel) : 0;
}

void IspClockOff() {
  if (CSystemConfigurator::instance) CSystemConfigurator::instance->IspClockOff();
}

std::uint32_t ChipIDGet() {
  const std::uint32_t chip = (HwRead32(kChipIdentification) >> 16) - kOldestChip;
  if (chip < kSupportedChips) return chip + kFirstChipId;
  FFW_ERROR("Pre-Ulvex is not supported !!!");
  return kUnsupportedChipId;
}

std::uint32_t ChipRevGet() {
  const std::uint32_t identification = HwRead32(kChipIdentification);
  const std::uint32_t revision = identification & 0xFFFF;
  switch (identification >> 16) {
    case 8:
      return revision == 0x1C9;
    case 9:
      return revision != 0x1D4;
    case 10:
    case 11:
      return 0;
  }
  FFW_ERROR("Pre-Ulvex is not supported !!!");
  return 0;
}
