#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/bases/PDAF/PDP.h"

// A stage that corrects the gain of phase-detection pixels.
class CISPPDPDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual int Standby(bool on) = 0;
  virtual void PDPBypass(bool bypass) = 0;
  virtual bool IsPDPBypass() = 0;
  virtual void PDPSet(const PDAF::Sensor& sensor,
                      const PDAF::ISP::PDP::Input& input) = 0;  // generates the parameters, then sets them
  virtual void PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) = 0;
  virtual void PDPSetBlackLevel(std::int16_t level) = 0;
};
