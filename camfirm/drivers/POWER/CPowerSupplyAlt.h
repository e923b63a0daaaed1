#pragma once

#include "camfirm/drivers/POWER/CPowerSupply.h"

// The supply of boards without a power-management chip. It only drives the cameras' shutdown and clock lines.
class CPowerSupplyAlt : public CPowerSupply {
 public:
  // Returns the running supply on such a board, else null. The bus is not used.
  static CPowerSupply* IsAttached(CSMBusController* bus, const char* name, CObject* parent);
  using CPowerSupply::CPowerSupply;
  ~CPowerSupplyAlt() override { ShutDown(); }

  using CObject::Info;
  int Info() const override;
  int Standby(bool) override { return 1; }
  std::uint32_t ConvertPowerRailBitfields(std::uint64_t device, ePowerRail rail) const override;

 protected:
  void CmdInit(bool reset) override;
  int CmdTurnOnDevicePower(std::uint32_t bits) override;
  int CmdTurnOffDevicePower(std::uint32_t bits) override;
};
