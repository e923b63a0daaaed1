#pragma once

#include "camfirm/bases/CDeviceDriver.h"

// The receiver of the serial sensor links. There is none yet.
class CLPDPTq11 : public CDeviceDriver {
 public:
  using CDeviceDriver::CDeviceDriver;
};
