#pragma once

#include "camfirm/bases/CDeviceDriver.h"

// Copies register values into the ISP. There is none yet.
class CPIODMA : public CDeviceDriver {
 public:
  using CDeviceDriver::CDeviceDriver;

  virtual void Init(bool again) = 0;

  inline static constinit CPIODMA* pInstance = nullptr;
  inline static constinit CPIODMA* pInstance2 = nullptr;
};
