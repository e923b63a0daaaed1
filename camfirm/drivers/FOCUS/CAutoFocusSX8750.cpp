#include "camfirm/drivers/FOCUS/CAutoFocusSX8750.h"

#include <algorithm>

#include "camfirm/drivers/I2C/CSMBusController.h"

namespace {

constexpr std::uint8_t kCodeRegister = 0x00;  // reads as the chip's identity
constexpr std::uint32_t kFrameNs = 33'333'000;
constexpr Focus::Identification kIdentification = {0x0C, kCodeRegister, 2, 0x0140};
constexpr CAutoFocusSimple::Chip kChip = {.id = 0x8750,
                                          .minDac = 320,
                                          .maxDac = 620,
                                          .resetPosition = 320,
                                          .settlingUs = 30'000,
                                          .parkStepNs = kFrameNs,
                                          .unparkStepNs = kFrameNs,
                                          .parkNs = kFrameNs};

}  // namespace

CAutoFocusDevice* CAutoFocusSX8750::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo* info, std::uint64_t) {
  if (!Focus::Identify(bus, *info, {}, kIdentification)) return nullptr;
  return new CAutoFocusSX8750(name, parent, bus, kIdentification.address);
}

CAutoFocusSX8750::CAutoFocusSX8750(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusSimple(name, parent, bus, address, kChip) {
  dac_ = kRestDac;
  dacLimiting_ = true;
  registerBase_ = address;
  Reset();
}

int CAutoFocusSX8750::Reset() {
  static constexpr Setting kSetUp[] = {{0x00, 0x01}, {0x01, 0x40}, {0x09, 0x2C}, {0x0A, 0x0D},
                                       {0x0B, 0x07}, {0x0C, 0x00}, {0x02, 0x00}};
  for (const Setting& setting : kSetUp)
    bus_->EnqueueQuickWrite(Address(), setting.reg, 1, setting.value, 2, kBusDefaultTimeout);
  bus_->TriggerNow();
  return 0;
}

void CAutoFocusSX8750::CodeWrite(std::uint16_t dac) {
  WriteRegister(kCodeRegister, std::clamp(dac, kChip.minDac, kChip.maxDac), 2);
}

void CAutoFocusSX8750::TargetSet(std::uint16_t dac) {
  targetDac_ = dac_ = dac;
  CodeWrite(dac);
}

void CAutoFocusSX8750::Move(std::uint16_t position, std::uint16_t) {
  TargetSet(DacOf(position));
  position_ = position;
}

void CAutoFocusSX8750::Park() {
  if (enabled_ && dac_ != kRestDac) CodeWrite(kRestDac);
  dac_ = kRestDac;
}

int CAutoFocusSX8750::FocusEnable(bool enable, std::uint16_t parkDac) {
  enabled_ = enable;
  parkDac_ = parkDac;
  if (!enable && state_ != DEVICE_STANDBY) CodeWrite(dac_);
  return 0;
}

void CAutoFocusSX8750::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardsInfinity) const {
  if (stepsOncePerFrame_) {
    *config = Focus::OneStepPerFrame(towardsInfinity, 16'667, 170);
    return;
  }
  CAutoFocusSimple::SoftwareSlewRateControlConfigGet(config, towardsInfinity);
  config->stepSize = config->rate = 4;
  config->stepDelay = 1900;
  config->slewStepDelay = 700;
  config->stepControl = true;
  config->maxStep = 6;
}

int CAutoFocusSX8750::InfinityToStandby(std::uint32_t* delay) {
  *delay = chip_.parkStepNs;
  if (!enabled_) {
    CodeWrite(parkDac_);
    Standby(true);
  } else if (dac_ != kRestDac) {
    TargetSet(kRestDac);
  } else {
    Standby(true);
    targetDac_ = kRestDac;
  }
  return 1;
}

int CAutoFocusSX8750::StandbyToInfinity(std::uint32_t* delay) {
  *delay = chip_.unparkStepNs;
  if (!enabled_) CodeWrite(parkDac_);
  if (!enabled_ || targetDac_ == minDac_) return 1;
  TargetSet(minDac_);
  return 0;
}
