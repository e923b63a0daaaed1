#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"

// Tells the radio whether the device moves: bits 0 and 1, each on a line of its own.
VnxStatus radio_signal_motion(std::uint32_t bits);
