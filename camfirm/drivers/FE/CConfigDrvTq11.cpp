#include "camfirm/drivers/FE/CConfigDrvTq11.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "hardware/Hw.h"

namespace {

constexpr char kLogSource[] = "drivers/FE/CConfigDrvTq11";

constexpr std::uint64_t kIspRegisters = 0x2'2B80'0000;
constexpr std::uint64_t kTimerConfig = 0xCC;
constexpr std::uint64_t kTimeCodeLow = 0xD0;
constexpr std::uint64_t kTimeCodeHigh = 0xD4;

constexpr std::uint32_t kTimerEnable = 1u << 31;
constexpr std::uint32_t kTimerModeMask = 0xF;
constexpr std::uint8_t kTimeCodeMode = 2;  // the time code counts at the timer's frequency shifted right by the mode
constexpr std::uint64_t kTimerFrequency = 24'000'000;

}  // namespace

CConfigDrv* CConfigDrvTqxInit(CObject* parent) { return new CConfigDrvTq11("Tq11ConfigDrv", parent, kIspRegisters); }

CConfigDrvTq11::CConfigDrvTq11(const char* name, CObject* parent, std::uint64_t registers)
    : CConfigDrv(name, parent), registers_(registers) {
  TimerConfig(true, kTimeCodeMode);
}

std::uint32_t CConfigDrvTq11::TimerMode() const { return HwRead32(registers_ + kTimerConfig) & kTimerModeMask; }

void CConfigDrvTq11::TimerConfig(bool enable, std::uint8_t mode) {
  const std::uint32_t kept = HwRead32(registers_ + kTimerConfig) & ~(kTimerEnable | kTimerModeMask);
  HwWrite32(registers_ + kTimerConfig, kept | (enable ? kTimerEnable : 0) | (mode & kTimerModeMask));
}

void CConfigDrvTq11::TimeCodeGet(std::uint32_t* low, std::uint32_t* high) {
  const std::uint32_t mode = TimerMode();
  if (mode != kTimeCodeMode && LogsErrors()) FFW_ERROR("Isp TimerConfig invalid! %x\n", mode);
  *low = HwRead32(registers_ + kTimeCodeLow);
  *high = HwRead32(registers_ + kTimeCodeHigh);
}

std::uint64_t CConfigDrvTq11::IspTimestampFrequency() { return kTimerFrequency >> TimerMode(); }

void CConfigDrvTq11::IspClockOff() {
  HwWrite32(registers_ + kTimerConfig, HwRead32(registers_ + kTimerConfig) & ~kTimerEnable);
}

std::uint32_t CConfigDrvTq11::ClockToMicroSecondConvert(std::uint32_t ticks) {
  const float nanoseconds = 1e9f / static_cast<float>(IspTimestampFrequency());
  const float microseconds = static_cast<float>(ticks) * nanoseconds / 1000;
  return microseconds < 0x1p32f ? static_cast<std::uint32_t>(microseconds) : UINT32_MAX;
}

std::uint64_t CConfigDrvTq11::IspTimerFrequency() { return kTimerFrequency; }

int CConfigDrvTq11::Reset() { return 0; }

int CConfigDrvTq11::BEIFConfig(std::uint64_t, std::uint32_t, std::uint32_t, int, std::uint32_t) { return 0; }
