#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/drivers/FE/IspTypes.h"

// Writes the embedded data that a side-band input routes to it into memory.
class CSideBandOutDrv : public CDeviceDriver {
 public:
  CSideBandOutDrv(const char* name, CObject* parent, eSBDataDestination destination)
      : CDeviceDriver(name, parent), destination_(destination) {}

  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }

  virtual void StreamSize(std::uint64_t bytes) = 0;
  virtual void QChainSet(std::uint32_t queue) = 0;
  virtual void UpdateBandwidth(std::uint32_t /*first*/, std::uint32_t /*second*/) {}
  virtual void OutputDMAConfig(const void* address, std::uint32_t bytes) = 0;
  virtual void OutputDMAEnable(bool on) = 0;
  virtual void Enable(bool on) = 0;  // unmasks or masks the unit's interrupt source; calls come in pairs

 protected:
  const eSBDataDestination destination_;
};
