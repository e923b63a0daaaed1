#include "camfirm/drivers/FOCUS/CAutoFocusSTAMFI.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"

namespace {

constexpr char kLogSource[] = "drivers/FOCUS/CAutoFocusSTAMFI";

enum Register : std::uint8_t {
  kIdentity = 0x00,
  kStatus = 0x06,
  kControl = 0x07,
  kCommand = 0x08,
  kMode = 0x09,
  kPulseStart = 0x0A,
  kPulseCurrent = 0x11,
  kPulseWidthLow = 0x12,
  kPulseWidthHigh = 0x13,
  kLastSetting = 0x2D,
};

constexpr std::uint32_t kFrameNs = 33'333'000;
constexpr Focus::Identification kIdentification = {0x70, kIdentity, 2, 0x0800};
constexpr CAutoFocusSimple::Chip kChip = {.id = 0x57AF1,
                                          .minDac = 320,
                                          .maxDac = 620,
                                          .resetPosition = 320,
                                          .settlingUs = 30'000,
                                          .parkStepNs = kFrameNs,
                                          .unparkStepNs = kFrameNs,
                                          .parkNs = kFrameNs};

// The pulse that takes the actuator from one end to the other.
constexpr std::uint32_t kFullMicroamps = 500, kFullMicroseconds = 4000;
constexpr std::uint32_t kCurrentUnit = 10, kWidthUnit = 100;  // µA, µs

}  // namespace

CAutoFocusDevice* CAutoFocusSTAMFI::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo* info, std::uint64_t) {
  if (!Focus::Identify(bus, *info, {}, kIdentification)) return nullptr;
  return new CAutoFocusSTAMFI(name, parent, bus, kIdentification.address);
}

CAutoFocusSTAMFI::CAutoFocusSTAMFI(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusSimple(name, parent, bus, address, kChip) {
  dacLimiting_ = true;
  registerBase_ = address;
  if (Reset() != 0) LogInitFailure(kLogSource);
}

int CAutoFocusSTAMFI::Reset() {
  static constexpr Setting kSetUp[] = {{0x04, 0x01}, {0x05, 0x02}, {0x09, 0x04}, {0x0B, 0x08}, {0x0C, 0x04},
                                       {0x0D, 0x08}, {0x0E, 0x00}, {0x0F, 0x02}, {0x10, 0x00}, {0x14, 0x07},
                                       {0x1D, 0x30}, {0x1E, 0x00}, {0x29, 0x5A}, {0x2A, 0x6C}, {0x2B, 0x67},
                                       {0x2C, 0x01}, {0x2D, 0x00}};
  constexpr int kConditioningCycles = 10;
  const auto writeAndWait = [this](Setting setting, std::uint32_t milliseconds) {
    WriteRegister(setting.reg, setting.value);
    ISP_delay(0, milliseconds);
  };
  std::uint8_t unused;

  writeAndWait({kControl, 0x80}, 20);
  for (const Setting& setting : kSetUp) writeAndWait(setting, 2);
  ISP_delay(0, 20);
  ReadRegister(kLastSetting, &unused);
  ISP_delay(0, 10);
  for (int i = 0; i < 2; ++i) {
    writeAndWait({kCommand, 0x01}, 20);
    StatusRead();
  }
  writeAndWait({kMode, 0x04}, 20);
  const int result = ReadRegister(kMode, &unused);
  for (int i = 0; i < kConditioningCycles; ++i) {
    Discharge(kFullMicroamps, kFullMicroseconds);
    Charge(kFullMicroamps, kFullMicroseconds);
  }
  return result;
}

int CAutoFocusSTAMFI::StatusRead() {
  std::uint8_t unused;
  ReadRegister(kCommand, &unused);
  ReadRegister(kControl, &unused);
  return ReadRegister(kStatus, &unused);
}

int CAutoFocusSTAMFI::Pulse(bool charge, std::uint32_t microamps, std::uint32_t microseconds) {
  constexpr std::uint8_t kCharge = 0x80;
  const auto current = Saturate<std::uint8_t>((static_cast<double>(microamps) - kCurrentUnit) / kCurrentUnit + 0.5);
  const std::uint32_t width = (std::max(microseconds, kWidthUnit) - kWidthUnit) / kWidthUnit;
  WriteRegister(kPulseCurrent, charge ? current | kCharge : current);
  WriteRegister(kPulseWidthLow, width & 0xFF);
  WriteRegister(kPulseWidthHigh, width > 0xFF);
  if (charge) ISP_delay(0, 1);
  WriteRegister(kPulseStart, 0x00);
  ISP_delay(0, microseconds / 1000 + 4);
  return StatusRead();
}

// The charge is spread over the longest pulse that keeps the current at 240 µA or more.
void CAutoFocusSTAMFI::Move(std::uint16_t position, std::uint16_t fraction) {
  constexpr double kMicrocoulombsPerPosition = 0.00265098, kMicrocoulombsAtInfinity = 0.024, kMicroamps = 240;
  targetDac_ = static_cast<std::uint16_t>(
      minDac_ + Saturate<std::int64_t>((fraction / 65536.0 + position) * (maxDac_ - minDac_ + 1) / 256));
  Discharge(kFullMicroamps, kFullMicroseconds);
  const double picocoulombs = (position * kMicrocoulombsPerPosition + kMicrocoulombsAtInfinity) * 1e6;
  const std::uint32_t width =
      std::max(kWidthUnit, kWidthUnit * Saturate<std::uint32_t>(picocoulombs / kMicroamps / kWidthUnit));
  Charge(Saturate<std::uint32_t>(picocoulombs / width), width);
  position_ = position;
  dac_ = targetDac_;
}

void CAutoFocusSTAMFI::Park() {
  if (enabled_) dac_ = 0;
}

int CAutoFocusSTAMFI::FocusEnable(bool enable, std::uint16_t parkDac) {
  enabled_ = enable;
  parkDac_ = parkDac;
  return 0;
}

void CAutoFocusSTAMFI::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardsInfinity) const {
  *config = Focus::OneStepPerFrame(towardsInfinity, 16'666, 255);
}

int CAutoFocusSTAMFI::InfinityToStandby(std::uint32_t* delay) {
  if (!enabled_ || dac_ == 0) Standby(true);
  if (enabled_) dac_ = targetDac_ = 0;
  *delay = chip_.parkStepNs;
  return 1;
}

int CAutoFocusSTAMFI::StandbyToInfinity(std::uint32_t* delay) {
  *delay = chip_.unparkStepNs;
  if (!enabled_ || targetDac_ == minDac_) return 1;
  targetDac_ = dac_ = minDac_;
  return 0;
}
