#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The one object that knows the board. It exists while the ISP is powered.
class CSystemConfigurator : public CObject {
 public:
  CSystemConfigurator(const char* name, CObject* parent);
  ~CSystemConfigurator() override;

  // Non-zero when the call switched the clock on.
  virtual std::uint32_t IspSensorInputClockInit(std::uint64_t channel, std::uint32_t frequency, bool flag);
  virtual std::uint32_t IspSensorInputClockOff(std::uint64_t channel);
  virtual std::uint32_t SensorInputClockGet(std::uint64_t channel);
  virtual void IspClockOff();

  static CSystemConfigurator* instance;
};
