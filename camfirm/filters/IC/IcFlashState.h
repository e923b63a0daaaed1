#pragma once

#include <cstdint>

#include "camfirm/bases/sMetaData.h"

// The flash sequence.
struct IcFlashState {
  sFlashMetaData status = {};  // Stands in for the frame record's while the sensor interface writes the frames.
  std::uint8_t afDone = 0;
  bool acknowledgeAfterFlash = false;  // CapturePrepare waits for the flash timer.
};
