/*
 * Declares the driver for one PDP stage, where the base given at construction decides which stage
 * an instance controls and PDPSet keeps its generated parameters in the object.
 */
#pragma once

#include "camfirm/IspEngine/driver/CISPPDPDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

class CISPPDPDrvTq11 final : public CISPPDPDrv {
 public:
  // `base` is the offset of the stage's first register.
  CISPPDPDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image, std::uint32_t base)
      : CISPPDPDrv(name, parent), regs_(image, base) {}

  int Reset() override;
  int Standby(bool) override;
  void PDPBypass(bool bypass) override;
  bool IsPDPBypass() override;
  void PDPSetBlackLevel(std::int16_t level) override;
  void PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) override;
  void PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) override;

 private:
  const BlockRegisters regs_;
  // Filled by PDPSet alone; PDPSetParams with another set leaves it unchanged, so it need not
  // match the registers.
  PDAF::ISP::PDP params_ = {};
};
