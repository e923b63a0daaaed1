#pragma once

#include "camfirm/bases/CICBase.h"

// Switches between the contexts of the sensor.
struct IcContextState {
  eContextSwitchConfiguration target = CONTEXT_NONE;
  bool captureRestore = false;
};
