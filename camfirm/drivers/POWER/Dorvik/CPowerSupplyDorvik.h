#pragma once

#include <cstdint>
#include <span>

#include "camfirm/drivers/POWER/CameraPowerBits.h"

class CGPIODriverDorvik;

// The driver of the Dorvik power-management chip, with the sequences of the earlier boards. Bus errors are ignored: a
// sequence always runs to its end.
class CPowerSupplyDorvik : public CPowerSupply {
 public:
  // Returns the board's variant of this driver, with its chip initialised, or null if the chip is not on this bus.
  static CPowerSupply* IsAttached(CSMBusController* bus, const char* name, CObject* parent);
  CPowerSupplyDorvik(const char* name, CObject* parent, CSMBusController* bus);
  ~CPowerSupplyDorvik() override;

  using CObject::Info;
  int Info() const override;
  std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t, std::uint64_t) override;
  int Standby(bool) override { return 1; }

  std::uint32_t ConvertPowerRailBitfields(std::uint64_t device, ePowerRail rail) const override;
  int MeasurementsReadGet(sPowerSupplyMeasurements* measurements) override;
  int MiscOutputSet(ePowerOutputSrc source, float, int mode, std::uint64_t selector) override;
  std::uint16_t ManualConversionRead(std::uint16_t channel, std::uint16_t) override;  // a code of 12 bits

 protected:
  // The voltage registers of the rear sensors' ADC supplies.
  static constexpr std::uint16_t kWideAdcVoltage = 0x2200;
  static constexpr std::uint16_t kTeleAdcVoltage = 0x2B00;
  static constexpr std::uint8_t kAdcVoltageNormal = 0x64;

  void CmdInit(bool reset) override;
  int CmdTurnOnDevicePower(std::uint32_t bits) override;
  int CmdTurnOffDevicePower(std::uint32_t bits) override;
  int setCameraEnable(std::uint32_t bits, bool) override { return (bits & power::kRear) != 0; }
  void deinit() override;
  void ScriptWrite(std::uint16_t reg, std::uint8_t value) override;
  void ScriptUnknown(std::uint8_t command) override;

  std::uint8_t ReadOneByte(std::uint16_t reg);
  void CyclingLog(power::eCamera camera, std::uint32_t bits) const;

  CGPIODriverDorvik* const expander_;

 private:
  void sendInit(std::initializer_list<sConfigScript> writes) { sendScript(writes); }
  void readInit(std::span<const std::uint16_t> registers);
  void ShutdownLinesLog(const char* operation) const;

  void WideOn(std::uint32_t bits);
  void TeleOn(std::uint32_t bits);
  void TeleShortCheck(std::uint16_t lastSwitched);
  void TeleBusWait();
  void FcamOn(std::uint32_t bits);
  void CorvelOn();
  void CamerasOff(std::uint32_t bits);

  CSMBusController& bus_;
};
