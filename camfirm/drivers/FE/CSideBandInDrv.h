#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/drivers/FE/IspTypes.h"

// Picks streams of embedded data out of a sensor link, one for each selection slot, and routes them to side-band
// outputs.
class CSideBandInDrv : public CDeviceDriver {
 public:
  CSideBandInDrv(const char* name, CObject* parent, std::uint64_t unit) : CDeviceDriver(name, parent), unit_(unit) {}

  std::uint64_t SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) override { return 0; }
  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }

  virtual void StreamIDSelect(bool enable, std::uint8_t slot, std::uint8_t id, eSBDataDestination destination) = 0;
  // Adds an output to those that Go arms; None removes all.
  virtual void Destination(eSBDataDestination destination) = 0;
  virtual void Go() = 0;
  virtual void Enable(bool on) = 0;  // unmasks or masks the unit's interrupt source; calls come in pairs

 protected:
  const std::uint64_t unit_;
};
