#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The driver of a device, on the chip or behind one of its buses.
class CDeviceDriver : public CObject {
 public:
  using CObject::CObject;

  virtual int Reset() = 0;
  virtual void ErrorCountReset() = 0;
};
