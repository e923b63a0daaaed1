/*
 * Keeps a driver's identity, register base and bank choice, prints them and loads register tables
 * into the hardware. Selecting a bank changes registerBase_, which later table loads use unless
 * they are given a base of their own.
 */
#include "camfirm/bases/CDeviceDriver.h"

#include <cstring>

#include "hardware/Hw.h"

CDeviceDriver::CDeviceDriver(const char* name, CObject* parent, std::uint64_t registerBase)
    : CObject(name, parent), registerBase_(registerBase) {}

CDeviceDriver::CDeviceDriver(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
    : CObject(name, parent), registerBase_(bank0), banks_{bank0, bank1}, upperBankSelected_(bank1 <= bank0) {}

CDeviceDriver::CDeviceDriver(const char* name, CObject* parent, sDeviceId id)
    : CObject(name, parent), id_(id.value), state_(DEVICE_STANDBY) {}

int CDeviceDriver::Info() const {
  CObject::Info();
  if (registerBase_) {
    outputter_("  Base addr: %p (bank0 %p, bank1 %p)\n", reinterpret_cast<void*>(registerBase_),
               reinterpret_cast<void*>(banks_[0]), reinterpret_cast<void*>(banks_[1]));
    outputter_("  Register bank in use: %d\n", bankInUse_);
  }
  if (id_ != kNoId) outputter_("  ID: %#08x\n", static_cast<std::uint32_t>(id_));
  return 0;
}

void CDeviceDriver::RegisterSettingsLoad(const void* table, std::size_t size) {
  RegisterSettingsLoad(registerBase_, table, size);
}

void CDeviceDriver::RegisterSettingsLoad(std::uint64_t base, const void* table, std::size_t size) {
  sRegisterSetting setting;
  // `at` stays at or below size, so the unsigned subtraction cannot wrap: 20 bytes give rows at 0
  // and 8, and the last 4 are left.
  for (std::size_t at = 0; size - at >= sizeof setting; at += sizeof setting) {
    // The copy lets the table start at any alignment.
    std::memcpy(&setting, static_cast<const std::uint8_t*>(table) + at, sizeof setting);
    HwWrite32(base + setting.offset, setting.value);
  }
}

void CDeviceDriver::RegisterBankSelect(eRegisterBankSelection bank) {
  bankInUse_ = bank;
  if (bank > REGISTER_BANK_1) return;
  registerBase_ = banks_[bank];
  // With bank 1 higher, bank 0 gives true != true, so false, and bank 1 gives false != true, so
  // true.
  upperBankSelected_ = (registerBase_ == banks_[0]) != (banks_[1] > banks_[0]);
}
