#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"

#include <algorithm>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace Focus {

bool Identify(CSMBusController* bus, const sCImageSensorInfo& info, std::initializer_list<std::uint16_t> codes,
              const Identification& chip) {
  if (codes.size() != 0 && std::ranges::count(codes, info.module.actuator.id) == 0) return false;
  const std::uint8_t reg = chip.reg.value_or(0);
  std::uint8_t bytes[2] = {};
  if (bus->Read(chip.address, &reg, chip.reg ? 1 : 0, bytes, chip.length, kBusDefaultTimeout) != BUS_OK) {
    bus->ErrorCountAdd(-1);
    return false;
  }
  return !chip.expected || *chip.expected == (chip.length == 1 ? bytes[0] : bytes[0] << 8 | bytes[1]);
}

CAutoFocusSoftwareSlewRateConfigGet OneStepPerFrame(bool towardsInfinity, std::uint32_t stepDelayUs,
                                                    std::uint16_t maxStep) {
  return {.limit = static_cast<std::uint16_t>(towardsInfinity ? 255 : 0),
          .stepSize = 1,
          .stepDelay = stepDelayUs,
          .slewLimit = static_cast<std::uint16_t>(towardsInfinity ? 0 : 255),
          .slewStepSize = 1,
          .slewStepDelay = 1000,
          .stepControl = false,
          .rate = 1,
          .maxStep = maxStep};
}

}  // namespace Focus

CAutoFocusSimple::CAutoFocusSimple(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                                   const Chip& chip)
    : CAutoFocusDevice(name, parent, bus, address), chip_(chip) {
  minDac_ = chip.minDac;
  maxDac_ = chip.maxDac;
  stepSize_ = kStepSize;
  standbyStep_ = chip.standbyStep;
  position_ = resetPosition_ = chip.resetPosition;
}

int CAutoFocusSimple::Standby(bool on) {
  if (on && state_ == DEVICE_STANDBY) return 0;
  on ? Park() : Wake();
  state_ = on ? DEVICE_STANDBY : DEVICE_ACTIVE;
  return 0;
}

std::uint32_t CAutoFocusSimple::InfinityToStandbyDelayGet() const {
  return chip_.parkNs.value_or(Quotient(minDac_, standbyStep_) * chip_.parkStepNs);
}

int CAutoFocusSimple::MoveToPosition(std::uint16_t position, std::uint16_t fraction) {
  Move(position, fraction);
  return 0;
}

void CAutoFocusSimple::FocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  constexpr std::uint16_t kLargestCode = 1023;
  CAutoFocusDevice::FocusLimitsSet(std::min(min, kLargestCode), std::min(max, kLargestCode));
}

std::uint16_t CAutoFocusSimple::DacOf(std::uint16_t position) const {
  return static_cast<std::uint16_t>(minDac_ + (std::int64_t{maxDac_ - minDac_ + 1} * position >> 8));
}

int CAutoFocusSimple::WriteRegister(std::uint8_t reg, std::uint32_t value, std::size_t bytes) {
  bus_->EnqueueQuickWrite(Address(), reg, 1, value, bytes, kBusDefaultTimeout);
  return bus_->TriggerNow();
}

int CAutoFocusSimple::WriteWord(std::uint32_t word, std::size_t bytes) {
  bus_->EnqueueQuickWrite(Address(), 0, 0, word, bytes, kBusDefaultTimeout);
  return bus_->TriggerNow();
}

int CAutoFocusSimple::WriteNow(std::uint8_t reg, std::initializer_list<std::uint8_t> data) {
  return bus_->Write(Address(), &reg, 1, data.begin(), data.size(), kBusDefaultTimeout);
}

void CAutoFocusSimple::WriteNow(std::span<const Setting> settings) {
  for (const Setting& setting : settings) WriteNow(setting.reg, {setting.value});
}

int CAutoFocusSimple::ReadRegister(std::uint8_t reg, std::uint8_t* value) {
  return bus_->Read(Address(), &reg, 1, value, 1, kBusDefaultTimeout);
}

void CAutoFocusSimple::LogInitFailure(const char* kLogSource) const {
  if (LogsErrors()) FFW_ERROR("%s: Init failed\n", Name());
}
