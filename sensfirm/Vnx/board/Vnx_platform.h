#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"

// Pads, pins and buses of the board, and what of the services has to do with them. Comes before the services start.
void Vnx_platform_setup();

// The host's processor, for boards that wake it by themselves. This one doesn't.
VnxStatus Vnx_ap_force_wake(bool wake);
void Vnx_ap_power_hook(std::uint32_t hostState);
