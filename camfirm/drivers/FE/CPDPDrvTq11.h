#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/PDP.h"
#include "camfirm/drivers/FE/CPDPDrv.h"

// The block that corrects the gain of phase pixels. Each statistics unit and each vision unit has one.
class CPDPDrvTq11 : public CPDPDrv {
 public:
  using CPDPDrv::CPDPDrv;

  int Reset() override { return 1; }
  int Standby(bool) override { return 1; }

  void PDPBypass(bool bypass);
  // Generates the parameters for a read-out of the sensor, and loads them.
  void PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input);
  // Loads the parameters with the grids of phase pixels moved by (dx, dy). The control word includes the bypass.
  void PDPSetParams(const PDAF::ISP::PDP& params, int dx, int dy);
  void PDPSetBlackLevel(std::int16_t level);

 private:
  void GainsLoad(const PDAF::ISP::PDP& params);

  PDAF::ISP::PDP generated_{};
  decltype(PDAF::ISP::PDP::gainTables) gains_{};  // what was loaded last,
  std::uint32_t gainsVersion_ = 0;                // and the version that the hardware's table got; no table has 0
};
