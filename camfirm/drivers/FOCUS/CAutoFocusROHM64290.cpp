#include "camfirm/drivers/FOCUS/CAutoFocusROHM64290.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr Focus::Identification kIdentification = {0x0C, std::nullopt, 2};
constexpr CAutoFocusSimple::Chip kChip = {
    .id = 0x64290, .standbyStep = 2, .parkStepNs = 1'000'000, .unparkStepNs = 1'000'000, .parkNs = 33'333'000};
constexpr std::uint16_t kIMX149Code = 23, kOV5690Code = 39;

}  // namespace

CAutoFocusROHM64290::CAutoFocusROHM64290(const char* name, CObject* parent, CSMBusController* bus,
                                         std::uint64_t address)
    : CAutoFocusGravityWindow(name, parent, bus, address, kChip) {}

int CAutoFocusROHM64290::FocusISRCEnableSet(bool on) {
  enableISRC_ = on;
  modeSelect_ = on ? 4 : 0;
  return 0;
}

void CAutoFocusROHM64290::ChipInfo() const {
  outputter_("  enableISRC     = 0x%02x\n", enableISRC_);
  outputter_("  modeSelect     = 0x%02x\n", modeSelect_);
}

void CAutoFocusROHM64290::MoveToDac(std::uint16_t dac) {
  constexpr std::uint16_t kSlewed = 0xC400;
  WriteWord(dac | kSlewed);
}

void CAutoFocusROHM64290::Park() {
  if (dac_ == 0) return;
  dac_ = commandedDac_ = position_ = 0;
  MoveToDac(0);
}

void CAutoFocusROHM64290::Wake() {
  static constexpr Setting kSlewSetUp[] = {{0xCC, 0x3A}, {0xD4, 0x01}, {0xDC, 0x02}, {0xF4, 0x01}, {0xE4, 0x21}};
  WriteNow(kSlewSetUp);
}

int CAutoFocusROHM64290::StandbyToInfinity(std::uint32_t* delay) {
  *delay = chip_.unparkStepNs;
  if (dac_ == window_.low) return 1;
  position_ = 0;
  dac_ = window_.low;
  commandedDac_ = applyAFDACLimits(window_.low);
  MoveToDac(commandedDac_);
  return 0;
}

CAutoFocusDevice* CAutoFocusROHM64290IMX149::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                        const sCImageSensorInfo* info, std::uint64_t) {
  if (!Focus::Identify(bus, *info, {kIMX149Code}, kIdentification)) return nullptr;
  CAutoFocusDevice* driver = new CAutoFocusROHM64290IMX149(name, parent, bus, kIdentification.address);
  CLogger::Print("CAutoFocusROHM64290IMX149::IsAttached: %d\n", kIMX149Code);
  return driver;
}

CAutoFocusROHM64290IMX149::CAutoFocusROHM64290IMX149(const char* name, CObject* parent, CSMBusController* bus,
                                                     std::uint64_t address)
    : CAutoFocusROHM64290(name, parent, bus, address) {
  ModuleOpticsSet();
  dacLimiting_ = true;
  FocusISRCEnableSet(true);
}

CAutoFocusDevice* CAutoFocusROHM64290OV5690::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                        const sCImageSensorInfo* info, std::uint64_t) {
  if (!Focus::Identify(bus, *info, {kOV5690Code}, kIdentification)) return nullptr;
  return new CAutoFocusROHM64290OV5690(name, parent, bus, kIdentification.address);
}

CAutoFocusROHM64290OV5690::CAutoFocusROHM64290OV5690(const char* name, CObject* parent, CSMBusController* bus,
                                                     std::uint64_t address)
    : CAutoFocusROHM64290(name, parent, bus, address) {
  ModuleOpticsSet();
  FocusISRCEnableSet(true);
}
