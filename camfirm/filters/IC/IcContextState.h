#pragma once

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/sAEMetaData.h"

// Switches between the contexts of the sensor.
struct IcContextState {
  eContextSwitchConfiguration target = CONTEXT_NONE;
  bool captureRestore = false;
  bool fullResCapture = false;
  std::uint8_t highFpsFocus = 0;  // 0 none, 1 switched by the host, 2 by auto-exposure.
  bool highFpsRestoresAE = false;

  sAEMetaDataExt saved = {};    // The result that asked for the switch, and is applied with it.
  sAEMetaDataExt capture = {};  // A bracket sequence that waits for the still context, if its `bktCount` is not 0.
};
