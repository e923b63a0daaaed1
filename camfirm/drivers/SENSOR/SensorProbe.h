#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/SensorFamily.h"

// The steps of a probe, for sensors that keep their identity elsewhere than the main family does.
class CSensorProbe {
 public:
  // Powers the sensor if the supply leaves that to the driver.
  CSensorProbe(const SensorFamily::Model& model, CSMBusController* bus, std::uint64_t channel);

  // A sensor that does not answer is powered off again, and not counted as an error of the bus.
  bool IdentityRead(std::uint16_t reg, std::span<std::uint8_t> identity) const;
  void PowerOff() const { SensorFamily::PowerSequenceRun(model_.powerOff, rails_, false); }
  // Tells a new driver, which may be null, its channel and its rails.
  CImageSensor* Finish(CImageSensor* driver) const;

 private:
  const SensorFamily::Model& model_;
  CSMBusController* const bus_;
  const std::uint64_t channel_;
  sPowerRailInfo rails_;
};

// The time code as the drivers' messages show it.
inline unsigned long long IspTimeCodeMicroseconds() { return IspTimeCodeGet() / 6; }
