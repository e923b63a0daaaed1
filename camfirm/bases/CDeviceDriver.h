#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

enum eRegisterBankSelection : std::uint32_t { REGISTER_BANK_0 = 0, REGISTER_BANK_1 = 1 };

enum eDeviceState : std::uint32_t { DEVICE_RESET = 0, DEVICE_STANDBY = 1, DEVICE_ACTIVE = 2 };

// The identifier of a device without registers of its own on the chip, usually its bus address.
struct sDeviceId {
  std::uint64_t value;
};

// One row of a register settings table.
struct sRegisterSetting {
  std::uint32_t offset;  // bytes
  std::uint32_t value;
};

// The driver of a device, on the chip or behind one of its buses. Registers are named by physical address. A driver
// has no lock: it is used from its owner's task.
class CDeviceDriver : public CObject {
 public:
  static constexpr std::uint32_t kNoId = 0xFFFF'FFFF;

  CDeviceDriver(const char* name, CObject* parent, std::uint64_t registerBase = 0);
  CDeviceDriver(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1);
  CDeviceDriver(const char* name, CObject* parent, sDeviceId id);

  using CObject::Info;
  int Info() const override;

  virtual std::uint32_t IDGet() const { return kNoId; }  // the part's model number
  virtual std::uint32_t AltIDGet() const { return kNoId; }
  std::uint32_t DataSizeGet() const { return dataSize_; }
  std::uint8_t* DataGet() const { return data_; }

  // A caller that provokes an expected failure, such as a probe, takes it back with ErrorCountAdd(-1).
  virtual std::uint32_t ErrorCountGet() const { return errorCount_; }
  virtual void ErrorCountAdd(int count) { errorCount_ += static_cast<std::uint32_t>(count); }
  virtual void ErrorCountReset() { errorCount_ = 0; }

  std::uint64_t RegisterBaseGet() const { return registerBase_; }
  virtual int Reset() = 0;
  virtual int Standby(bool on) = 0;

  // A driver that was built with an identifier starts in standby, which is 1, and all others with 0.
  std::uint32_t IdentifierBuiltGet() const { return state_; }
  eDeviceState StateGet() const { return state_; }

  // Writes a table of sRegisterSetting in its order. `size` is in bytes; an incomplete last row is ignored.
  virtual void RegisterSettingsLoad(const void* table, std::size_t size);
  static void RegisterSettingsLoad(std::uint64_t base, const void* table, std::size_t size);

  // Makes the bank the register base. Values other than 0 and 1 are only recorded.
  virtual void RegisterBankSelect(eRegisterBankSelection bank);
  eRegisterBankSelection RegisterBankGet() const { return bankInUse_; }
  bool IsUpperBankSelected() const { return upperBankSelected_; }  // the bank at the higher address

 protected:
  std::uint64_t id_ = kNoId;
  std::uint64_t registerBase_ = 0;
  std::uint64_t banks_[2] = {};
  eRegisterBankSelection bankInUse_ = REGISTER_BANK_0;
  bool upperBankSelected_ = false;
  eDeviceState state_ = DEVICE_RESET;
  std::uint8_t* data_ = nullptr;  // the subclass that fills it frees it
  std::uint32_t dataSize_ = 0;
  std::uint32_t errorCount_ = 0;
};
