#pragma once

#include <cstdint>

// How the focus actuator's absolute position system (APS) runs. Of modes 1 to 9, 1 and 3 close the position loop, and 6
// and 7 drive the lens open-loop with gravity compensation.
enum eLCAbsolutePositionSystemMode : std::uint32_t {
  LC_APS_MODE_OFF = 0,
  LC_APS_MODE_CLOSED_LOOP = 1,
  LC_APS_MODE_GCOL = 6,
  LC_APS_MODES = 10,
};
